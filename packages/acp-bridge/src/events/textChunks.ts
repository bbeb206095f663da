import { readText } from '@tarn-code/core/utils/json/members';
import type { DaemonEventEnvelope } from './eventTypes.ts';
import { type Fields, readParentCall, readRecord, readUpdate } from './sessionUpdateEvent.ts';

/** A piece of a message that can be joined with its neighbours without losing anything. */
export interface TextChunk {
  /** Pieces with the same key belong to one message: same speaker, same agent, same segment. */
  key: string;
  text: string;
}

/** Only shapes whose every member is known: what is new to this code stays as it was published. */
export function readTextChunk(event: DaemonEventEnvelope): TextChunk | undefined {
  const update = readUpdate(event);
  const kind = update && readText(update, 'sessionUpdate');
  if (!update || kind === undefined || !CHUNK_KINDS.has(kind)) return undefined;
  if (!hasOnly(event.data, DATA_KEYS) || !hasOnly(update, UPDATE_KEYS)) return undefined;
  const { content } = update;
  const text = readText(content, 'text');
  const isText = readText(content, 'type') === 'text' && hasOnly(content, CONTENT_KEYS);
  if (!isText || text === undefined) return undefined;
  const meta = readRecord(update, '_meta');
  if ('_meta' in update && !hasKnownMeta(meta)) return undefined;
  const segmentId = readText(readRecord(meta, 'tarnTranscript'), 'segmentId') ?? '';
  const messageId = readText(update, 'messageId') ?? '';
  // A line feed stands in no id.
  return { key: `${kind}\n${readParentCall(update) ?? ''}\n${segmentId}\n${messageId}`, text };
}

/** One event in place of many: the frame of the last piece, with all the words. */
export function joinTextChunks(
  first: DaemonEventEnvelope,
  last: DaemonEventEnvelope,
  texts: readonly string[],
): DaemonEventEnvelope {
  const [firstUpdate, lastUpdate] = [first, last].map(readUpdate);
  const content = { type: 'text', text: texts.join('') };
  return {
    ...first,
    ...last,
    data: {
      ...(first.data as Fields),
      ...(last.data as Fields),
      update: { ...firstUpdate, ...lastUpdate, content },
    },
  };
}

function hasKnownMeta(meta: Fields | undefined): boolean {
  if (!meta || meta['tarnDiscreteMessage'] || !hasOnly(meta, META_KEYS)) return false;
  const transcript = meta['tarnTranscript'];
  return transcript === undefined || hasOnly(transcript, TRANSCRIPT_KEYS);
}

function hasOnly(value: unknown, keys: ReadonlySet<string>): boolean {
  if (typeof value !== 'object' || value === null) return false;
  // Asked for every word of an answer, so it makes no list.
  for (const key in value) if (!keys.has(key)) return false;
  return true;
}

const CHUNK_KINDS: ReadonlySet<string> = new Set(['agent_message_chunk', 'agent_thought_chunk']);
const DATA_KEYS: ReadonlySet<string> = new Set(['sessionId', 'update']);
// The agent sends the ids of message and segment with every word.
const UPDATE_KEYS: ReadonlySet<string> = new Set([
  'sessionUpdate',
  'content',
  '_meta',
  'messageId',
]);
const CONTENT_KEYS: ReadonlySet<string> = new Set(['type', 'text']);
const META_KEYS: ReadonlySet<string> = new Set([
  'timestamp',
  'serverTimestamp',
  'parentToolCallId',
  'subagentType',
  'tarnTranscript',
]);
const TRANSCRIPT_KEYS: ReadonlySet<string> = new Set([
  'sourceRecordIds',
  'planToolCallId',
  'segmentId',
]);
