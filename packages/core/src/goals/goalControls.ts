/** What the wishes of the user make of a goal. */
import { randomUUID } from 'node:crypto';
import { GoalConflictError, GoalInvalidTransitionError } from './goalErrors.ts';
import type { GoalControlRequest } from './goalRuntimeTypes.ts';
import {
  createGoal,
  GOAL_STATE_VERSION,
  type GoalRecord,
  type GoalSnapshot,
  transitionGoal,
} from './goalState.ts';

export interface GoalChange {
  snapshot: GoalSnapshot;
  /** Why the work that is under way no longer counts. */
  endsWork?: string;
}

interface ChangeOptions {
  /** Of the record that will hold the change. */
  uuid: string;
  now: number;
  tokenBudget: number | undefined;
}

/** Refuses a request that was made for a state that is gone. */
export function assertExpectedGoal(request: GoalControlRequest, snapshot: GoalSnapshot): void {
  // Without an expected id nothing is compared, even if a revision was sent along.
  if (!('expectedGoalId' in request) || request.expectedGoalId === undefined) return;
  const { goal } = snapshot;
  // With an id alone, the revision falls back to the current one, so any revision of that goal is
  // accepted.
  const { expectedGoalId, expectedRevision = goal?.revision } = request;
  if (goal?.goalId === expectedGoalId && goal.revision === expectedRevision) return;
  // The error carries a copy, so whoever catches it cannot change the live state through it.
  throw new GoalConflictError('The Goal has changed meanwhile.', structuredClone(snapshot));
}

/** Nothing when the goal is as the user wants it. A pause needs more than another state. */
export function planGoalChange(
  request: Exclude<GoalControlRequest, { action: 'pause' }>,
  current: GoalSnapshot,
  { uuid, now, tokenBudget }: ChangeOptions,
): GoalChange | undefined {
  const { action } = request;
  const { goal } = current;
  if (action === 'create' && goal) {
    throw new GoalConflictError('The session has a Goal already.', structuredClone(current));
  }
  if (action === 'create' || action === 'replace') {
    const objective = readObjective(request.objective);
    // The cursor names the record that will hold this very change, so evidence begins just after
    // it. The caller has to write the change under the same `uuid`.
    const next = createGoal(randomUUID(), objective, now, { recordId: uuid }, tokenBudget);
    return { snapshot: holdGoal(next), endsWork: 'The Goal was replaced.' };
  }
  if (!goal) throw refuseGoalChange('There is no Goal.', current);
  // Stands before the check for a completed goal, so that one can still be cleared.
  if (request.action === 'clear') {
    const { goalId, revision } = goal;
    const clearedGoal = { goalId, revision, updatedAt: now };
    return { snapshot: { ...holdGoal(null), clearedGoal }, endsWork: 'The Goal was cleared.' };
  }
  // Nothing to write down: the caller gets no change for a goal that is already active.
  if (action === 'resume' && goal.status === 'active') return undefined;
  if (goal.status === 'complete') {
    throw refuseGoalChange('The Goal is met. Set a new one.', current);
  }
  if (request.action === 'resume')
    return { snapshot: holdGoal(resumeGoal(goal, now, tokenBudget)) };
  // Evidence is matched by goal id and revision, so raising the revision shuts out all that was
  // gathered for the old objective. The checkpoint has to go too, because its claims are taken
  // over without such a match.
  const edited = transitionGoal(goal, now, {
    objective: readObjective(request.objective),
    revision: goal.revision + 1,
    evidenceCursor: { recordId: uuid },
    evidenceCheckpoint: undefined,
    noProgressTurns: undefined,
    checkpointStalls: undefined,
  });
  return { snapshot: holdGoal(edited), endsWork: 'The Goal was edited.' };
}

export function refuseGoalChange(
  message: string,
  current: GoalSnapshot,
): GoalInvalidTransitionError {
  return new GoalInvalidTransitionError(message, structuredClone(current));
}

/**
 * Activity is put down as idle here. The ledger sets the real one when it writes the snapshot.
 */
function holdGoal(goal: GoalRecord | null): GoalSnapshot {
  return { v: GOAL_STATE_VERSION, goal, activity: 'idle' };
}

/** One that has used up its tokens gets as many again. */
function resumeGoal(goal: GoalRecord, now: number, tokenBudget: number | undefined): GoalRecord {
  // The new limit is counted on top of what was used: with 120 tokens used and a budget of 100 it
  // becomes 220. Without a budget in the options the goal's own limit is not touched here.
  const isSpent = goal.status === 'usage_limited';
  return transitionGoal(goal, now, {
    status: 'active',
    noProgressTurns: undefined,
    checkpointStalls: undefined,
    ...(isSpent && { windDownTurnId: undefined }),
    ...(isSpent && tokenBudget !== undefined && { tokenBudget: goal.tokensUsed + tokenBudget }),
  });
}

/**
 * Trims before the check, so an objective of blanks alone is refused with a plain error.
 */
function readObjective(text: string): string {
  const objective = text.trim();
  if (!objective) throw new Error('A Goal needs an objective.');
  return objective;
}
