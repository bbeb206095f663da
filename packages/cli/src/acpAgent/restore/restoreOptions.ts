/** How much of a stored conversation a client is shown. */
import { RequestError } from '@agentclientprotocol/sdk';
import { SESSION_META_KEYS } from '@tarn-code/acp-bridge/protocol/metaKeys';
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
  const limit = readLoadReplayPageSize(_meta);
  const isBulk = readMember(_meta, SESSION_META_KEYS.loadReplay) === true;
  return {
    isBulk,
    ...(isBulk && limit !== undefined && { limit }),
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

export function selectRecordsToShow(
  records: readonly ChatRecord[],
  { limit, hideInheritedHistory }: LoadReplayOptions,
): readonly ChatRecord[] {
  const visible = selectVisibleHistoryRecords(records, hideInheritedHistory);
  if (limit === undefined) return visible;
  const said = visible.flatMap(({ message }, index) => (message ? index : []));
  let place = Math.max(0, said.length - limit);
  // The result of a tool says nothing without the call before it.
  while (place > 0 && visible[said[place] ?? 0]?.type === 'tool_result') place--;
  return visible.slice(said[place] ?? 0);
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

/** Answers have a limit, and a client that gets too much loses the whole connection. */
export function validateLoadReplay(sessionId: string, updates: readonly SessionUpdate[]): void {
  const refuse = (reason: string, observed: number, limit: number) =>
    internalError(
      `Transcript replay for session ${sessionId} exceeds the ${reason} limit (${observed}, max ${limit})`,
      { errorKind: 'history_replay_limit', sessionId, reason, observed, limit },
    );
  if (updates.length > LOAD_REPLAY_MAX_UPDATES) {
    throw refuse('updates', updates.length, LOAD_REPLAY_MAX_UPDATES);
  }
  const bytes = updates.reduce((sum, update) => sum + Buffer.byteLength(JSON.stringify(update)), 0);
  if (bytes > LOAD_REPLAY_MAX_BYTES) throw refuse('bytes', bytes, LOAD_REPLAY_MAX_BYTES);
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
