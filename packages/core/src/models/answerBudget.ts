import type { SessionValues } from '../config/values.ts';
import { getCurrentContextWindow } from './currentContextWindow.ts';

export type AnswerBudgetConfig = Pick<SessionValues, 'getToolOutputBatchBudget'> &
  Parameters<typeof getCurrentContextWindow>[0];

/**
 * The characters that the results of all calls of one answer may have together. As many as the
 * context has tokens take about a quarter of it. Infinite when there is no limit.
 */
export function getAnswerBudget(config: AnswerBudgetConfig): number {
  const budget = config.getToolOutputBatchBudget();
  if (!Number.isFinite(budget) || budget <= 0) return Number.POSITIVE_INFINITY;
  return Math.min(budget, getCurrentContextWindow(config));
}
