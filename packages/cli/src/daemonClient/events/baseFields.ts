import type { DaemonEventEnvelope } from '@tarn-code/acp-bridge/events/eventTypes';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { getNumber } from './accessors.ts';
import { redactSensitiveFields } from './redaction.ts';

/** From where an event comes and what it belongs to. Each field is there only when it is known. */
export interface UiEventBase {
  /** Its number in the stream. */
  eventId?: number;
  /** Milliseconds since 1970, by the clock of the daemon. */
  serverTimestamp?: number;
  /** The records of the transcript that say the same. */
  sourceRecordIds?: string[];
  /** Pieces of one text have the same one. */
  segmentId?: string;
  promptId?: string;
  /** From this record the session can be branched. */
  branchRecordId?: string;
  originatorClientId?: string;
  /** Only for those who look for faults. */
  rawEvent?: DaemonEventEnvelope;
}

export interface NormalizeOptions {
  includeRawEvent?: boolean;
}

export function createBase(
  event: DaemonEventEnvelope,
  { includeRawEvent = false }: NormalizeOptions = {},
): UiEventBase {
  const { id, promptId, originatorClientId } = event;
  const serverTimestamp = extractServerTimestamp(event);
  const transcript = readMember(
    readMember(getSessionUpdatePayload(event.data), '_meta'),
    'tarnTranscript',
  );
  const segmentId = readText(transcript, 'segmentId');
  const branchRecordId = readText(transcript, 'branchRecordId');
  const sourceRecordIds = readRecordIds(transcript);
  return {
    ...(id !== undefined && { eventId: id }),
    ...(serverTimestamp !== undefined && { serverTimestamp }),
    ...(sourceRecordIds && { sourceRecordIds }),
    ...(segmentId && segmentId.length <= MAX_SEGMENT_ID && { segmentId }),
    ...(promptId && { promptId }),
    ...(branchRecordId && { branchRecordId }),
    ...(originatorClientId && { originatorClientId }),
    ...(includeRawEvent && { rawEvent: { ...event, data: redactSensitiveFields(event.data) } }),
  };
}

/** The update of the agent, which some daemons send without a cover. */
export function getSessionUpdatePayload(data: unknown): unknown {
  const update = readMember(data, 'update');
  return isRecord(update) ? update : data;
}

/** The daemon's own stamp, or else the time that the transcript has kept. */
export function extractServerTimestamp(event: DaemonEventEnvelope): number | undefined {
  const { data, _meta } = event;
  const update = readMember(data, 'update');
  const updateMeta = readMember(update, '_meta');
  const dataMeta = readMember(data, '_meta');
  for (const holder of [event, _meta, dataMeta, updateMeta]) {
    const stamp = getNumber(holder, 'serverTimestamp');
    if (stamp !== undefined) return stamp;
  }
  for (const holder of [updateMeta, update, dataMeta, data]) {
    const stamp = parseTimestamp(readMember(holder, 'timestamp'));
    if (stamp !== undefined) return stamp;
  }
  return undefined;
}

/** Milliseconds, or a text with them or with a date. */
export function parseTimestamp(value: unknown): number | undefined {
  if (typeof value !== 'number' && typeof value !== 'string') return undefined;
  const isNumeric = typeof value === 'number' || /^\d+$/.test(value);
  const stamp = isNumeric ? Number(value) : Date.parse(value);
  return Number.isFinite(stamp) ? stamp : undefined;
}

function readRecordIds(transcript: unknown): string[] | undefined {
  const given = readMember(transcript, 'sourceRecordIds');
  if (!Array.isArray(given)) return undefined;
  const ids = new Set(given.filter(id => typeof id === 'string'));
  return ids.size > 0 ? [...ids] : undefined;
}

const MAX_SEGMENT_ID = 512;
