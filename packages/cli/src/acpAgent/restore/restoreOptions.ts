/** How much of a stored conversation a client is shown. */
import { RequestError } from '@agentclientprotocol/sdk';
import { SESSION_META_KEYS } from '@tarn-code/acp-bridge/protocol/metaKeys';
import { projectAcpToolResultUpdate } from '@tarn-code/acp-bridge/replay/toolResultProjection';
import { parseGoalStateRecordPayloadV2 } from '@tarn-code/core/goals/goalState';
import { SESSION_TRANSCRIPT_MAX_LIMIT } from '@tarn-code/core/sessions/reader/pageSelection';
import type { ChatRecord } from '@tarn-code/core/sessions/records/chatRecord';
import { SessionIdCaseConflictError } from '@tarn-code/core/sessions/store/sessionErrors';
import type { SessionService } from '@tarn-code/core/sessions/store/sessionService';
import type { SessionUpdate } from '@tarn-code/core/sessions/updates/sessionUpdate';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { internalError, invalidParams } from '../requestErrors.ts';

export interface LoadReplayOptions {
  /** A daemon keeps the history for clients that come later, and wants it in one piece. */
  isBulk: boolean;
  /** Only the newest records of the conversation. All if not given. */
  limit?: number;
  hideInheritedHistory: boolean;
}

export function readLoadReplayOptions({ _meta }: { _meta?: unknown }): LoadReplayOptions {
  const isBulk = readMember(_meta, SESSION_META_KEYS.loadReplay) === true;
  const limit = isBulk ? readLoadReplayPageSize(_meta) : undefined;
  return {
    isBulk,
    ...(limit !== undefined && { limit }),
    hideInheritedHistory: readMember(_meta, SESSION_META_KEYS.hideInheritedHistory) === true,
  };
}

function readLoadReplayPageSize(meta: unknown): number | undefined {
  const size = readMember(meta, SESSION_META_KEYS.loadReplayPageSize);
  if (size === undefined) return undefined;
  const isValid = typeof size === 'number' && Number.isSafeInteger(size) && size >= 1;
  if (isValid && size <= SESSION_TRANSCRIPT_MAX_LIMIT) return size;
  throw invalidParams(`Invalid load replay page size; expected 1..${SESSION_TRANSCRIPT_MAX_LIMIT}`);
}

export interface RecordsToShow {
  records: readonly ChatRecord[];
  /** There are older ones. */
  hasMore: boolean;
  /** What the replay has to know of the records before these. */
  initialState: object;
}

export function selectRecordsToShow(
  records: readonly ChatRecord[],
  { limit, hideInheritedHistory }: LoadReplayOptions,
): RecordsToShow {
  const visible = selectVisibleHistoryRecords(records, hideInheritedHistory);
  const start = limit === undefined ? 0 : findStartOfNewest(visible, limit);
  return {
    records: visible.slice(start),
    hasMore: visible.slice(0, start).some(({ message }) => message !== undefined),
    initialState: { v: 1, ...replayInitialGoalState(visible.slice(0, start)) },
  };
}

function findStartOfNewest(records: readonly ChatRecord[], limit: number): number {
  const said = records.flatMap(({ message }, index) => (message ? index : []));
  let place = Math.max(0, said.length - limit);
  // The result of a tool says nothing without the call before it.
  while (place > 0 && records[said[place] ?? 0]?.type === 'tool_result') place--;
  return said[place] ?? 0;
}

/** A change of the goal can be told only by what the goal was before. */
function replayInitialGoalState(earlier: readonly ChatRecord[]): object {
  const last = earlier.findLast(({ subtype }) => subtype === 'goal_state');
  const state = parseGoalStateRecordPayloadV2(last?.systemPayload);
  return state ? { goalState: state.snapshot, goalCause: state.cause } : {};
}

/** A task on the side of another session never shows what was said there. */
export function selectVisibleHistoryRecords(
  records: readonly ChatRecord[],
  hideInheritedHistory: boolean,
): readonly ChatRecord[] {
  const start = records.findIndex(
    ({ type, subtype, systemPayload }) =>
      type === 'system' &&
      subtype === 'session_source' &&
      readText(systemPayload, 'sourceType') === 'side_task',
  );
  if (start < 0 && !hideInheritedHistory) return records;
  return records.slice(Math.max(start, 0)).filter(({ forkedFrom }) => !forkedFrom);
}

/**
 * The history for an answer in one piece. Answers have a limit, and a client that gets too much loses
 * the whole connection.
 */
export class LoadReplayEnvelope {
  readonly updates: SessionUpdate[] = [];
  hasMore = false;
  private readonly sessionId: string;
  private bytes = Buffer.byteLength(JSON.stringify({ updates: [] }));

  constructor(sessionId: string) {
    this.sessionId = sessionId;
  }

  /** Fails at the first one that is too much: a long history is not made as a whole before. */
  add(given: SessionUpdate): void {
    const update = projectAcpToolResultUpdate(given);
    const comma = this.updates.length > 0 ? 1 : 0;
    this.updates.push(update);
    this.bytes += Buffer.byteLength(JSON.stringify(update)) + comma;
    this.assertWithin('updates', this.updates.length, LOAD_REPLAY_MAX_UPDATES);
    this.assertWithin('bytes', this.bytes, LOAD_REPLAY_MAX_BYTES);
  }

  private assertWithin(reason: string, observed: number, limit: number): void {
    if (observed <= limit) return;
    const { sessionId } = this;
    throw internalError(
      `Transcript replay for session ${sessionId} exceeds the ${reason} limit (${observed}, max ${limit})`,
      { errorKind: 'history_replay_limit', sessionId, reason, observed, limit },
    );
  }
}

const LOAD_REPLAY_MAX_UPDATES = 20_000;
const LOAD_REPLAY_MAX_BYTES = 16 * 1024 * 1024;

/** Ids are the names of files, which some systems tell apart by their case and others don't. */
export async function resolvePersistedSessionIdForRestore(
  store: Pick<SessionService, 'findSessionIdIgnoringCase'>,
  sessionId: string,
): Promise<string> {
  try {
    return (await store.findSessionIdIgnoringCase(sessionId)) ?? sessionId;
  } catch (error) {
    if (!(error instanceof SessionIdCaseConflictError)) throw error;
    const isSame = error.reason === 'case_conflict' && error.candidateSessionId === sessionId;
    if (isSame) return sessionId;
    throw new RequestError(-32603, error.message, { errorKind: 'session_conflict', sessionId });
  }
}
