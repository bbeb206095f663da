import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { firstString } from './jsonSearch.ts';

/** A stream of events: each has a process of its own. */
export type SkivImSource =
  /** Messages that mention the account; direct ones; all of all groups. */
  { kind: 'at' | 'direct' | 'group-all' } | { kind: 'group'; conversationId: string };

export const IM_EVENT_TYPES = [
  'user_im_message_receive_at',
  'user_im_message_receive_o2o',
  'user_im_message_receive_o2o_all',
  'user_im_message_receive_group',
  'user_im_message_receive_group_all',
] as const;
export type SkivImEventType = (typeof IM_EVENT_TYPES)[number];

export interface SkivImMessage {
  type: SkivImEventType;
  eventId: string;
  messageId: string;
  conversationId: string;
  content: string;
  senderId: string;
  senderName: string;
  /** The text of the message that this one quotes. */
  referencedText?: string;
  /** In milliseconds. */
  eventTime?: number;
}

export type SkivImTarget =
  { kind: 'group'; conversationId: string } | { kind: 'direct'; openChimewellId: string };

/** Reads a line of an event process. Fails when it is no message. */
export function parseSkivImEvent(line: string): SkivImMessage {
  const event = parseJson(line);
  const name = isRecord(event)
    ? firstString(event, ['type', 'event_type', 'eventType'])
    : undefined;
  const type = IM_EVENT_TYPES.find(each => each === name);
  const message = type && readImMessage(event, type);
  if (!message) throw new Error('SKIV told of something that is no message.');
  return message;
}

/** Reads a message of an event or of a list. What surrounds it may hold what it lacks. */
export function readImMessage(
  value: unknown,
  type: SkivImEventType,
  { around, structured = false }: { around?: unknown; structured?: boolean } = {},
): SkivImMessage | undefined {
  if (!isRecord(value)) return undefined;
  const read = (...keys: string[]) => firstString(value, keys) ?? firstString(around, keys);
  const messageId = read('message_id', 'messageId', 'msg_id', 'msgId');
  const conversationId = read('conversation_id', 'conversationId');
  const senderId = read('sender_id', 'senderId');
  if (!messageId || !conversationId || !senderId) return undefined;
  const content = value['content'] ?? value['text'];
  const quoted = firstString(value, ['referenced_text', 'referencedText', 'quoted_text']);
  const time = eventTime(value);
  return {
    type,
    eventId: firstString(value, ['event_id', 'eventId']) ?? messageId,
    messageId,
    conversationId,
    content: messageContent(content, structured && !readDocumentNotification(content)),
    senderId,
    senderName: read('sender_name', 'senderName', 'sender_nick', 'senderNick') ?? senderId,
    ...(quoted !== undefined && { referencedText: quoted }),
    ...(Number.isSafeInteger(time) && time !== undefined && time >= 0 && { eventTime: time }),
  };
}

/** A comment in a document that asks something of the account. */
export interface DocumentNotification {
  documentId: string;
  commentKey: string;
  request: string;
}

/** The platform tells of such a comment by a direct message, which is written as JSON. */
export function readDocumentNotification(content: unknown): DocumentNotification | undefined {
  if (typeof content !== 'string' || !content.trim().startsWith('{')) return undefined;
  const card = parseJson(content);
  const documentId = firstString(card, ['documentId', 'document_id']);
  const commentKey = firstString(card, ['commentKey', 'comment_key']);
  const request = firstString(card, ['content', 'text'])?.trim();
  if (!documentId || !commentKey || !request) return undefined;
  const isSafe = [documentId, commentKey].every(id => ID_PATTERN.test(id));
  return isSafe ? { documentId, commentKey, request } : undefined;
}

/** Lists hold a text as `{"text":"Hello"}`, events hold it as it is. */
export function messageContent(value: unknown, structured = false): string {
  if (typeof value !== 'string') return '';
  if (!structured || !value.trim().startsWith('{')) return value;
  return firstString(parseJson(value), ['content', 'text']) ?? value;
}

/** Some times are in seconds, some in milliseconds, and some are written out. */
export function eventTime(...records: unknown[]): number | undefined {
  for (const record of records) {
    if (!isRecord(record)) continue;
    const key = TIME_KEYS.find(each => record[each] !== undefined && record[each] !== null);
    const time = key === undefined ? undefined : readTime(record[key]);
    if (time !== undefined) return time;
  }
  return undefined;
}

function readTime(value: unknown): number | undefined {
  if (typeof value === 'string' && value.trim()) {
    const number = Number(value);
    const time = Number.isNaN(number) ? Date.parse(value) : readTime(number);
    return time === undefined || Number.isNaN(time) ? undefined : time;
  }
  if (typeof value !== 'number' || !Number.isFinite(value)) return undefined;
  return Math.round(value < 10 ** 12 ? value * 1_000 : value);
}

/** As the program takes it, in local time: "2026-03-09 08:05:00". */
export function formatSkivDateTime(time: number): string {
  const date = new Date(time);
  const two = (part: number) => String(part).padStart(2, '0');
  const day = [date.getFullYear(), two(date.getMonth() + 1), two(date.getDate())].join('-');
  const clock = [date.getHours(), date.getMinutes(), date.getSeconds()].map(two).join(':');
  return `${day} ${clock}`;
}

/** People can write such a message by hand, and no id may be taken for an option of the program. */
const ID_PATTERN = /^[^\s-]\S{0,255}$/;
const TIME_KEYS = ['event_time', 'eventTime', 'timestamp', 'create_time', 'createTime'];
