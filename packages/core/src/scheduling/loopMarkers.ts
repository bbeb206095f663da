import { createDebugLogger } from '../log/debugLogger.ts';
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

/** A loop with a schedule of its own needs an interface. Elsewhere it is skipped, and taken away. */
export function skipHeadlessLoopSentinel(
  scheduler: { delete(id: string): Promise<unknown> },
  job: { id: string; prompt: string; recurring?: boolean; durable?: boolean },
): boolean {
  if (!isHeadlessLoopSentinel(job.prompt)) return false;
  if (job.recurring && !job.durable) {
    logger.debug(
      'skipHeadlessLoopSentinel: cleaning up recurring session loop.md cron in headless mode',
      job.id,
    );
    // If it stays, it comes up again at its next time.
    scheduler.delete(job.id).catch(() => {});
  }
  return true;
}

const logger = createDebugLogger('CRON');
