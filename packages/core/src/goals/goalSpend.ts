/** What agents spend while they work for the session's goal. */
import { keepForSession } from '../config/sessionState.ts';

/** Those in the background may do so between two turns: it counts for the next one. */
export function addGoalTurnSpend(
  config: object & { getGoalRuntime(): GoalSource | undefined },
  tokens: number,
): void {
  if (config.getGoalRuntime()?.getSnapshot().goal?.status !== 'active') return;
  spendOf(config).tokens += Math.max(0, tokens);
}

export function takeAgentSpend(config: object): number {
  const spend = spendOf(config);
  const { tokens } = spend;
  spend.tokens = 0;
  return tokens;
}

interface GoalSource {
  getSnapshot(): { goal: { status: string } | null };
}

const spendOf = keepForSession(() => ({ tokens: 0 }));
