import type { SessionValues } from '../config/values.ts';
import { getCurrentContextWindow } from './currentContextWindow.ts';

export type AnswerBudgetConfig = Pick<SessionValues, 'getToolOutputBatchBudget'> &
  Parameters<typeof getCurrentContextWindow>[0];

/**
 * The characters that the results of all calls of one answer may have together. As many as the
 * context has tokens take about a quarter of it; half as many where instructions and tools leave
 * little of it. Infinite when there is no limit.
 */
export function getAnswerBudget(config: AnswerBudgetConfig): number {
  const budget = config.getToolOutputBatchBudget();
  if (!Number.isFinite(budget) || budget <= 0) return Number.POSITIVE_INFINITY;
  const window = getCurrentContextWindow(config);
  return Math.min(budget, window < TIGHT_WINDOW ? Math.floor(window / 2) : window);
}

/** In tokens. */
const TIGHT_WINDOW = 16_000;
