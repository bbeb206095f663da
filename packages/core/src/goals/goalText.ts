/*
 * Turns a goal into a few lines of plain text: status and objective first, then usage and reason
 * where there is something to tell. The operation matters only without a goal, to tell a clear
 * from a goal that was not set.
 */
import type { GoalSnapshot } from './goalState.ts';

/** The answer to a command about the goal, and the last words of a run that worked for one. */
export function formatGoalState({ goal }: Pick<GoalSnapshot, 'goal'>, operation: string): string {
  if (!goal)
    return operation === 'clear'
      ? 'Goal cleared.'
      : 'No Goal is set. Set one with: /goal <what has to be true>';
  const { status, objective, turnCount, tokensUsed, tokenBudget, lastReason } = goal;
  const shown = status === 'usage_limited' ? 'usage limited' : status;
  // With 3 turns and 1200 of 5000 tokens the line reads "Usage: 3 turns · 1,200 of 5,000 tokens".
  const usage: string[] = [];
  if (turnCount > 0) usage.push(`${turnCount} ${turnCount === 1 ? 'turn' : 'turns'}`);
  if (tokensUsed > 0) {
    const budget = tokenBudget === undefined ? '' : ` of ${formatCount(tokenBudget)}`;
    usage.push(`${formatCount(tokensUsed)}${budget} tokens`);
  }
  const lines = [`Goal ${shown}: ${objective}`];
  if (usage.length > 0) lines.push(`Usage: ${usage.join(' · ')}`);
  if (status !== 'active' && lastReason) lines.push(`Reason: ${lastReason}`);
  return lines.join('\n');
}

function formatCount(count: number): string {
  return count.toLocaleString('en-US');
}
