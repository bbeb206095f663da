import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { SESSION_META_KEYS } from '../protocol/metaKeys.ts';
import { type DaemonEventEnvelope, SESSION_EVENTS } from './eventTypes.ts';

export type Fields = Record<string, unknown>;

export function readRecord(value: unknown, name: string): Fields | undefined {
  const member = readMember(value, name);
  return isRecord(member) ? member : undefined;
}

/** What the agent has told, when the event is an update of the conversation. */
export function readUpdate({ type, data }: DaemonEventEnvelope): Fields | undefined {
  return type === SESSION_EVENTS.update ? readRecord(data, 'update') : undefined;
}

/**
 * The record of the transcript that the event comes from. Live updates have none, so the end of their
 * turn names the record with which the turn began.
 */
export function replayRecordId(event: DaemonEventEnvelope): string | undefined {
  const { turnComplete, turnError } = SESSION_EVENTS;
  const isEnd = event.type === turnComplete || event.type === turnError;
  const holder = isEnd ? event.data : readUpdate(event);
  return readText(readRecord(holder, '_meta'), SESSION_META_KEYS.recordId);
}

/** The call of the agent in whose work the update was told. */
export function readParentCall(update: Fields): string | undefined {
  return readText(readRecord(update, '_meta'), 'parentToolCallId');
}

/** Both lists without doubles; what is newer wins elsewhere. */
export function mergeTranscriptUpdateMeta(
  existing: Fields | undefined,
  incoming: Fields | undefined,
): Fields | undefined {
  if (!existing || !incoming) return existing ?? incoming;
  const [old, fresh] = [existing, incoming].map(meta => readRecord(meta, 'tarnTranscript'));
  const sourceRecordIds = [
    ...new Set([...readSourceRecordIds(old), ...readSourceRecordIds(fresh)]),
  ];
  const tarnTranscript = {
    ...old,
    ...fresh,
    ...(sourceRecordIds.length > 0 && { sourceRecordIds }),
  };
  return { ...existing, ...incoming, ...((old || fresh) && { tarnTranscript }) };
}

function readSourceRecordIds(transcript: Fields | undefined): string[] {
  const ids = transcript?.['sourceRecordIds'];
  return Array.isArray(ids) ? ids.filter(id => typeof id === 'string') : [];
}
