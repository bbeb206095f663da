/** How many tools a prompt may still call, together with the agents that work for it. */
import { keepForWindow } from '../../config/sessionState.ts';
import { isUnseen } from '../../runtime/asyncContexts.ts';

export function beginCallBudget(config: object, limit = Number.POSITIVE_INFINITY): void {
  Object.assign(budgetOf(config), { limit, count: 0 });
}

/** Gives the limit when there is no room for the calls. */
export function takeCalls(config: object, count: number): number | undefined {
  // What the system does by itself doesn't count against the user's limit.
  if (isUnseen()) return undefined;
  const budget = budgetOf(config);
  budget.count += count;
  return budget.count > budget.limit ? budget.limit : undefined;
}

const budgetOf = keepForWindow(() => ({ limit: Number.POSITIVE_INFINITY, count: 0 }));
