/** The goal in the older form, which clients without the newer one still read. */
import type {
  GoalRecord,
  GoalSnapshot,
  GoalStateCause,
  GoalStateRecord,
  GoalStatus,
} from './goalState.ts';

/**
 * The words that older clients know. Newer causes and statuses have to be mapped onto one of these
 * by legacyStatusKind.
 */
export type LegacyGoalKind =
  'set' | 'checking' | 'paused' | 'cleared' | 'achieved' | 'failed' | 'aborted';

export interface LegacyGoalStatus {
  type: 'goal_status';
  kind: LegacyGoalKind;
  condition: string;
  iterations?: number;
  setAt?: number;
  durationMs?: number;
  lastReason?: string;
}

/**
 * Looked up before the status, so a goal that was just edited reads as 'set' whatever its status
 * is. A cause without an entry, such as 'turn_finished', leaves the choice to the table below.
 */
const KINDS_BY_CAUSE: Partial<Record<GoalStateCause, LegacyGoalKind>> = {
  create: 'set',
  replace: 'set',
  edit: 'set',
  resume: 'set',
  complete: 'achieved',
  clear: 'cleared',
  pause: 'paused',
  migrated: 'paused',
  blocked: 'aborted',
  usage_limited: 'aborted',
};
/**
 * Reached when the cause has no entry above: 'verifier_accept' on a goal with status 'complete'
 * gives 'achieved'. A status that is not listed here, such as 'active', ends as 'checking'.
 */
const KINDS_BY_STATUS: Partial<Record<GoalStatus, LegacyGoalKind>> = {
  complete: 'achieved',
  blocked: 'aborted',
  usage_limited: 'aborted',
};
const TERMINAL_KINDS: readonly LegacyGoalKind[] = ['achieved', 'failed', 'aborted'];

export function legacyStatusKind({ cause, snapshot: { goal } }: GoalStateRecord): LegacyGoalKind {
  return KINDS_BY_CAUSE[cause] ?? (goal && KINDS_BY_STATUS[goal.status]) ?? 'checking';
}

export function projectGoalStateToLegacy(
  payload: GoalStateRecord,
  previousGoal: GoalRecord | null = null,
) {
  const kind = legacyStatusKind(payload);
  const current = payload.snapshot.goal;
  // After a clear the snapshot may hold no goal, and the caller's previous one then supplies the
  // objective and the counts for the card.
  const shown = current ?? previousGoal;
  // Leaves the member out when there is no reason, or an empty one, instead of writing it as
  // undefined.
  const reasonOf = ({ lastReason }: GoalRecord) => (lastReason ? { lastReason } : {});
  const goalStatus: LegacyGoalStatus = {
    type: 'goal_status',
    kind,
    condition: shown?.objective ?? '',
    ...(shown && {
      iterations: shown.turnCount,
      setAt: shown.createdAt,
      durationMs: shown.activeTimeMs,
      ...reasonOf(shown),
    }),
  };
  // activeGoal reads the current goal alone, so a previous one that merely fills the card is not
  // shown as running. goalTerminal may use the previous one, but needs a kind from TERMINAL_KINDS;
  // 'cleared' is not among them and gives null.
  return {
    goalStatus,
    activeGoal:
      current?.status === 'active'
        ? {
            condition: current.objective,
            iterations: current.turnCount,
            setAt: current.createdAt,
            ...reasonOf(current),
          }
        : null,
    goalTerminal:
      shown && TERMINAL_KINDS.includes(kind)
        ? {
            kind,
            condition: shown.objective,
            iterations: shown.turnCount,
            durationMs: shown.activeTimeMs,
            ...reasonOf(shown),
          }
        : null,
  };
}

/** Nothing that a card about the goal shows has changed, except for the time. */
export function isGoalCheckpointBookkeepingTransition(
  previous: GoalSnapshot,
  next: GoalSnapshot,
): boolean {
  const before = previous.goal;
  const after = next.goal;
  // A goal that appears or goes away is a visible change, and two empty snapshots do not count as
  // bookkeeping either.
  if (!before || !after) return false;
  // A member that is not listed, such as activeTimeMs, may differ and the answer is still true.
  // Whatever a card newly shows has to be added here, or its changes are taken for bookkeeping.
  const shown = [
    ...(['goalId', 'revision', 'objective', 'status', 'turnCount'] as const),
    ...(['createdAt', 'lastReason'] as const),
  ];
  return shown.every(member => before[member] === after[member]);
}
