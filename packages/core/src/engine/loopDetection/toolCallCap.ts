import { GLOBAL_DUPLICATE_THRESHOLD } from './repeatedToolCalls.ts';

export interface ToolCallCapState {
  /** Calls of this turn, the current one included. */
  total: number;
  /** How often the most frequent call occurred among them. */
  maxRepeats: number;
}

/**
 * A cap that the user has set is hard. The default one ends a turn only when it also repeats itself:
 * a long task with ever new calls goes on, up to a backstop.
 */
export function isOverToolCallCap(
  { total, maxRepeats }: ToolCallCapState,
  cap: number,
  isExplicit: boolean,
): boolean {
  if (total <= cap) return false;
  return isExplicit || maxRepeats >= GLOBAL_DUPLICATE_THRESHOLD || total > cap * BACKSTOP_FACTOR;
}

const BACKSTOP_FACTOR = 5;
