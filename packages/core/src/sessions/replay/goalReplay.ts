/*
 * Recorded changes of a goal become the text of a command to show, and stored status objects of
 * unknown shape become typed ones. The two functions share no state, and both give undefined where
 * there is nothing to show or the value doesn't fit.
 */
import {
  GOAL_PAUSE_REASON_COMMAND,
  type GoalSnapshot,
  type GoalStateCause,
} from '../../goals/goalState.ts';
import { isRecord } from '../../utils/json/isRecord.ts';

/** The command of the user that a change of the goal stands for. */
export function projectGoalControlCommand(
  cause: GoalStateCause,
  { goal }: Pick<GoalSnapshot, 'goal'>,
): string | undefined {
  switch (cause) {
    case 'create':
    case 'replace':
      return goal ? `/goal ${goal.objective}` : undefined;
    case 'edit':
      return goal ? `/goal edit ${goal.objective}` : undefined;
    case 'pause': {
      const { lastReason } = goal ?? {};
      // Without a reason the pause counts as the user's own, also when there is no goal. Any other
      // reason gives no command.
      const isByCommand = !lastReason || lastReason === GOAL_PAUSE_REASON_COMMAND;
      return isByCommand ? '/goal pause' : undefined;
    }
    case 'resume':
    case 'clear':
      return `/goal ${cause}`;
    default:
      return undefined;
  }
}

export const TRANSCRIPT_GOAL_STATUS_KINDS = [
  ...(['set', 'achieved', 'cleared', 'failed', 'aborted', 'paused', 'checking'] as const),
];

export interface TranscriptGoalStatus {
  kind: (typeof TRANSCRIPT_GOAL_STATUS_KINDS)[number];
  condition: string;
  iterations?: number;
  setAt?: number;
  durationMs?: number;
  lastReason?: string;
}

/** As older sessions have kept it among the output of commands. */
export function parseTranscriptGoalStatus(value: unknown): TranscriptGoalStatus | undefined {
  if (!isRecord(value) || value['type'] !== 'goal_status') return undefined;
  const { condition, lastReason } = value;
  // `find` gives the kind its narrow type, and undefined for one that is not listed.
  const kind = TRANSCRIPT_GOAL_STATUS_KINDS.find(each => each === value['kind']);
  if (!kind || typeof condition !== 'string') return undefined;
  // Only finite numbers are kept, and nothing is converted: `iterations: 3` with `setAt: '5'`
  // leaves just `iterations`.
  const counts = ['iterations', 'setAt', 'durationMs'].flatMap(name =>
    Number.isFinite(value[name]) ? [[name, value[name]]] : [],
  );
  return {
    kind,
    condition,
    ...Object.fromEntries(counts),
    ...(typeof lastReason === 'string' && { lastReason }),
  };
}
