import type { LoopMode } from './loopTicks.ts';

/** Prompts of schedules and wakeups that stand for a tick, whose text is made when its turn begins. */
export interface LoopMarker {
  mode: LoopMode;
  /** The tasks come from `loop.md`. */
  hasTaskFile: boolean;
}

const MARKERS: Readonly<Record<string, LoopMarker>> = {
  '<<loop.md>>': { mode: 'fixed', hasTaskFile: true },
  '<<loop.md dynamic>>': { mode: 'dynamic', hasTaskFile: true },
  '<<loop>>': { mode: 'fixed', hasTaskFile: false },
  '<<loop dynamic>>': { mode: 'dynamic', hasTaskFile: false },
};

export function readLoopMarker(prompt: string): LoopMarker | undefined {
  const text = prompt.trim();
  return Object.hasOwn(MARKERS, text) ? MARKERS[text] : undefined;
}

/** Such a prompt means nothing to a run that ends with its answer. */
export function isHeadlessLoopSentinel(prompt: string): boolean {
  return readLoopMarker(prompt) !== undefined;
}
