/** A goal as its runtime describes it; the members that a turn needs. */
export interface GoalSnapshot {
  goal?: {
    status: string;
    objective: string;
    turnCount: number;
    createdAt: string | number;
    goalId: string;
    revision: number;
    lastReason?: string;
  };
}

/** The goal that front ends show while the agent works for it. */
export interface ActiveGoalProjection {
  condition: string;
  iterations: number;
  setAt: string | number;
  tokensAtStart: 0;
  hookId: string;
  lastReason?: string;
}

export function projectActiveGoal({ goal }: GoalSnapshot): ActiveGoalProjection | undefined {
  if (goal?.status !== 'active') return undefined;
  return {
    condition: goal.objective,
    iterations: goal.turnCount,
    setAt: goal.createdAt,
    tokensAtStart: 0,
    hookId: `goal-v2:${goal.goalId}:${goal.revision}`,
    ...(goal.lastReason && { lastReason: goal.lastReason }),
  };
}
