/** A goal that the model has drafted and the user has agreed to. */
import {
  GoalConflictError,
  GoalInvalidTransitionError,
  GoalPersistenceUnavailableError,
} from './goalErrors.ts';
import type { GoalRuntime } from './goalRuntime.ts';
import type { GoalRecord } from './goalState.ts';

/**
 * A refusal comes back as a value with a reason that can be shown, so the caller needs no catch
 * for the expected cases.
 */
export type AppliedProposal =
  { applied: true; goal: GoalRecord } | { applied: false; reason: string };

export async function applyPendingGoalProposal(
  runtime: Pick<GoalRuntime, 'getSnapshot' | 'dispatch'>,
  proposal: { objective: string },
): Promise<AppliedProposal> {
  const objective = proposal.objective.trim();
  const { goal: current } = runtime.getSnapshot();
  // An early answer that can name the revision. It does not replace refuseIfActive below, because
  // the goal may still change between this look and the moment when dispatch runs.
  if (current?.status === 'active') {
    const reason = `A Goal became active (revision ${current.revision}) before the approved proposal could be set.`;
    return { applied: false, reason };
  }
  try {
    // A resting goal is replaced under the id and revision seen above. If it has changed since,
    // dispatch refuses instead of overwriting a goal that the user was not asked about.
    const { snapshot } = current
      ? await runtime.dispatch(
          {
            action: 'replace',
            objective,
            expectedGoalId: current.goalId,
            expectedRevision: current.revision,
          },
          { refuseIfActive: true },
        )
      : await runtime.dispatch({ action: 'create', objective }, { refuseIfActive: true });
    if (snapshot.goal) return { applied: true, goal: snapshot.goal };
    const reason = 'The Goal runtime accepted the request but reported no Goal.';
    return { applied: false, reason };
  } catch (error) {
    // These three mean that the goal could not be set as things stand, and they become a refusal.
    // Any other error is thrown on, so that a real failure is not passed off as one.
    if (
      error instanceof GoalConflictError ||
      error instanceof GoalInvalidTransitionError ||
      error instanceof GoalPersistenceUnavailableError
    ) {
      return { applied: false, reason: error.message };
    }
    throw error;
  }
}

/**
 * The question names the status of the goal that would be lost, as in "Replace the paused Goal".
 */
export function proposalPromptHeadline(current: GoalRecord | null | undefined): string {
  const question = current
    ? `Replace the ${current.status} Goal and start working toward this objective?`
    : 'Set this as the session Goal?';
  return `${question} Approving sets it like /goal set: after each turn an independent verifier checks the transcript, and Tarn Code keeps working until it is met.`;
}
