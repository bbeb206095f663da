/** Finds the goal that a session had when it was left. */
import type { ChatRecord } from '../sessions/records/chatRecord.ts';
import { isRecord } from '../utils/json/isRecord.ts';
import { readMember, readText } from '../utils/json/members.ts';
import {
  createMigratedGoalState,
  type GoalStateRecord,
  parseGoalStateRecordPayloadV2,
} from './goalState.ts';

/**
 * The recordUuid names the record that decided the outcome. 'unsupported' is kept apart from
 * 'none', so that a goal which can't be read is not mistaken for a session without one.
 */
export type GoalRecovery =
  | { kind: 'none' }
  | { kind: 'v2'; payload: GoalStateRecord; recordUuid: string }
  | { kind: 'unsupported'; reason: string; recordUuid: string }
  /** Of the older kind, which has to be written down anew. */
  | { kind: 'legacy'; payload: GoalStateRecord; recordUuid: string };

type RecoveryRecord = Pick<ChatRecord, 'uuid' | 'type' | 'subtype' | 'systemPayload'>;

/** The newest state that can be read wins. */
export function selectGoalRecoveryFromRecords(records: readonly RecoveryRecord[]): GoalRecovery {
  let unreadable: RecoveryRecord | undefined;
  // Walks from the newest to the oldest on a copy, so the caller's list keeps its order.
  for (const record of records.toReversed()) {
    if (record.subtype !== 'goal_state') continue;
    const payload = readGoalState(record);
    if (payload) return { kind: 'v2', payload, recordUuid: record.uuid };
    // The first one met is the newest, and it is the one the reason names. An older record that
    // can be read still wins over it.
    unreadable ??= record;
  }
  // Reached without an unreadable record only if there is no 'goal_state' record at all. The older
  // form is thus not used to cover up a damaged newer one.
  if (!unreadable) return recoverLegacyGoal(records);
  const { uuid: recordUuid } = unreadable;
  const reason = `Goal lifecycle record ${recordUuid} is malformed or uses an unsupported version`;
  return { kind: 'unsupported', reason, recordUuid };
}

/**
 * Counts a 'goal_state' record even when its payload is malformed, since recovery has to see it to
 * report it.
 */
export function isGoalRecoveryCandidate(record: RecoveryRecord): boolean {
  return record.subtype === 'goal_state' || listGoalStatusItems(record).length > 0;
}

function readGoalState({ type, systemPayload }: RecoveryRecord): GoalStateRecord | undefined {
  return type === 'system' ? parseGoalStateRecordPayloadV2(systemPayload) : undefined;
}

/**
 * The older form kept the goal among the output items of a slash command. Only the 'result' phase
 * of a system record is read, and whatever lacks the expected shape gives an empty list.
 */
function listGoalStatusItems({ type, subtype, systemPayload }: RecoveryRecord): object[] {
  if (type !== 'system' || subtype !== 'slash_command') return [];
  if (readMember(systemPayload, 'phase') !== 'result') return [];
  const items = readMember(systemPayload, 'outputHistoryItems');
  const isStatus = (item: unknown) => isRecord(item) && item['type'] === 'goal_status';
  return Array.isArray(items) ? items.filter(isStatus) : [];
}

/** Its last word decides whether it was still running. */
function recoverLegacyGoal(records: readonly RecoveryRecord[]): GoalRecovery {
  for (const record of records.toReversed()) {
    // One record may hold several status items; the last of them is the latest.
    const item = listGoalStatusItems(record).at(-1);
    if (!item) continue;
    const objective = readText(item, 'condition')?.trim();
    const isRunning = ['set', 'checking'].includes(readText(item, 'kind') ?? '');
    // Stops at the newest item instead of looking further back. Otherwise a goal that was 'set'
    // and later 'cleared' would come back to life.
    if (!isRunning || !objective) return { kind: 'none' };
    const { uuid } = record;
    // The id is derived from the record, so reading the same record again gives the same goal:
    // uuid 'a1' becomes 'legacy-a1'.
    const input = { goalId: `legacy-${uuid}`, objective, recordUuid: uuid, now: Date.now() };
    return { kind: 'legacy', payload: createMigratedGoalState(input), recordUuid: uuid };
  }
  return { kind: 'none' };
}
