/** What sessions write to each other: one JSON object on each line. */
import { randomUUID } from 'node:crypto';
import { readMember, readText } from '../utils/json/members.ts';
import { parseJsonObject } from '../utils/json/parseJson.ts';
import { isLocalIpcPath } from './socketPaths.ts';

export const PEER_FRAME_VERSION = 1;
/** Characters of one line. */
export const MAX_FRAME_BYTES = 256 * 1024;
/**
 * Holds in both directions: a longer list is cut when it is built and again when it is read.
 */
export const MAX_DROPPED_MSG_IDS = 32;

interface FrameBase {
  msgV: number;
  msgId: string;
}

export interface PeerUserFrame extends FrameBase {
  type: 'user';
  /** The sender's inbox, to which receipts go, and what has to be presented there. */
  from?: string | undefined;
  replyToken?: string | undefined;
  fromName?: string | undefined;
  /** The mode in which the sender's user has approved the text. Nobody can check that. */
  fromMode?: string | undefined;
  toSessionId?: string | undefined;
  priority: string;
  message: { role: 'user'; content: string };
}

export const DELIVERY_STATUSES = [
  'held',
  'delivered',
  'denied',
  'dropped',
  'expired',
  'misaddressed',
] as const;
export type DeliveryStatus = (typeof DELIVERY_STATUSES)[number];

export const DROP_REASONS = ['rate-limited', 'duplicate', 'queue-full'] as const;
export type DropReason = (typeof DROP_REASONS)[number];

/**
 * The reason always follows from the status. A reader puts in its own sentence and ignores the one
 * on the line.
 */
export interface DeliveryStatusFrame extends FrameBase {
  type: 'control';
  action: 'delivery_status';
  status: DeliveryStatus;
  origMsgId: string;
  from?: string | undefined;
  reason: string;
  dropReason?: DropReason | undefined;
  droppedMsgIds?: readonly string[] | undefined;
}

export type PeerFrame = PeerUserFrame | DeliveryStatusFrame;

export type UserFrameFields = Omit<
  PeerUserFrame,
  'msgV' | 'msgId' | 'type' | 'priority' | 'message'
> & { content: string; priority?: string };

export function buildUserFrame({
  content,
  priority = 'next',
  ...fields
}: UserFrameFields): PeerUserFrame {
  // Picked one by one, so that a further property on the object passed in does not reach the line.
  const { from, replyToken, fromName, fromMode, toSessionId } = fields;
  return {
    ...createFrameBase('user'),
    from,
    replyToken,
    fromName,
    fromMode,
    toSessionId,
    priority,
    message: { role: 'user', content },
  };
}

export type DeliveryStatusFields = Pick<
  DeliveryStatusFrame,
  'status' | 'origMsgId' | 'from' | 'dropReason' | 'droppedMsgIds'
>;

export function buildDeliveryStatusFrame(fields: DeliveryStatusFields): DeliveryStatusFrame {
  const { status, origMsgId, from, dropReason, droppedMsgIds = [] } = fields;
  // The list of dropped ids is left out altogether when it is empty, and otherwise holds the first
  // 32 at most.
  return {
    ...createFrameBase('control'),
    action: 'delivery_status',
    status,
    origMsgId,
    from,
    reason: REASONS[status],
    dropReason,
    ...(droppedMsgIds.length > 0 && {
      droppedMsgIds: droppedMsgIds.slice(0, MAX_DROPPED_MSG_IDS),
    }),
  };
}

/**
 * Used for building and for parsing alike. The Record type makes the compiler ask for a sentence
 * whenever a status is added.
 */
const REASONS: Record<DeliveryStatus, string> = {
  held: 'The message waits until the user of that session has looked at it.',
  delivered: 'The message has reached the conversation.',
  denied: 'The session does not take this message.',
  dropped: 'The session had no room for the message.',
  expired: 'The message was never read.',
  misaddressed: 'The process goes on with another session by now.',
};

/**
 * Each call draws a new id. The type parameter keeps 'user' or 'control' as a literal, which the
 * union of frames needs to tell them apart.
 */
function createFrameBase<Type extends string>(type: Type) {
  return { msgV: PEER_FRAME_VERSION, msgId: randomUUID(), type };
}

/** The first line of each connection. */
export function buildPeerAuthLine(token: string): string {
  // Has no msgId, so parsePeerFrame would refuse this line if it came after the first.
  return JSON.stringify({ msgV: PEER_FRAME_VERSION, type: 'auth', token });
}

/** Gives the token. */
export function parsePeerAuthLine(line: string): string | undefined {
  const value = parseJsonObject(line);
  if (!isKnownVersion(value) || readText(value, 'type') !== 'auth') return undefined;
  // An empty token counts as none, and the connection then ends without any comparison.
  return readText(value, 'token') || undefined;
}

/** Takes over only what is as it should be: whoever has a token can write anything. */
export function parsePeerFrame(line: string): PeerFrame | undefined {
  const value = parseJsonObject(line);
  const msgId = readId(value, 'msgId');
  // Without a usable id a frame cannot be named in a receipt, so it is refused whole.
  if (!isKnownVersion(value) || msgId === undefined) return undefined;
  // Carries our own version and not the one on the line: a frame sent with 0 goes on as 1.
  const base = { msgV: PEER_FRAME_VERSION, msgId };
  // An address that is not on this machine is dropped, but the frame itself still counts.
  const from = readAddress(value);
  switch (readText(value, 'type')) {
    case 'user': {
      const content = readText(readMember(value, 'message'), 'content');
      // Trimmed for the test alone. A text of mere blanks is refused, while the blanks around a
      // real text are passed on.
      if (!content?.trim()) return undefined;
      // The priority on the line is not read: whatever a sender asks for, the frame gets 'next'.
      // An optional field that is missing, empty or too long becomes undefined without costing the
      // message.
      return {
        ...base,
        type: 'user',
        from,
        priority: 'next',
        replyToken: readShort(value, 'replyToken'),
        fromName: readShort(value, 'fromName'),
        fromMode: readShort(value, 'fromMode'),
        toSessionId: readShort(value, 'toSessionId'),
        message: { role: 'user', content },
      };
    }
    case 'control': {
      // Looking it up in the list gives back one of the known literals, or undefined for a foreign
      // word, which the check below turns away.
      const status = DELIVERY_STATUSES.find(each => each === readText(value, 'status'));
      const origMsgId = readId(value, 'origMsgId');
      if (readText(value, 'action') !== 'delivery_status' || !status || !origMsgId) {
        return undefined;
      }
      const ids = readMember(value, 'droppedMsgIds');
      // An unknown drop reason only becomes undefined. The ids are cut before they are filtered,
      // so no more than 32 entries are looked at: 32 numbers followed by a string give an empty
      // list.
      return {
        ...base,
        type: 'control',
        action: 'delivery_status',
        status,
        origMsgId,
        from,
        reason: REASONS[status],
        dropReason: DROP_REASONS.find(each => each === readText(value, 'dropReason')),
        droppedMsgIds: (Array.isArray(ids) ? ids : [])
          .slice(0, MAX_DROPPED_MSG_IDS)
          .filter(id => typeof id === 'string'),
      };
    }
    default:
      return undefined;
  }
}

/** Ids are compared in this form. */
export function canonicalizeMsgId(id: string): string {
  // ' AB-1 ' and 'ab-1' are the same id. Both sides of a comparison have to go through here, as
  // parsing trims an id but keeps its case.
  return id.trim().toLowerCase();
}

export const SHORT_MSG_ID_LENGTH = 8;

function isKnownVersion(value: unknown): boolean {
  const version = readMember(value, 'msgV');
  // Older versions are taken and newer ones are not: 0 and 1 pass, 2 does not, and neither does
  // "1" as a string.
  return typeof version === 'number' && version <= PEER_FRAME_VERSION;
}

function readId(value: unknown, name: string): string | undefined {
  // Measured after trimming, so blanks around an id of 128 characters do no harm.
  const id = readText(value, name)?.trim();
  return id && id.length <= MAX_ID_LENGTH ? id : undefined;
}

/** Longer ones are nobody's. */
function readShort(value: unknown, name: string): string | undefined {
  const text = readText(value, name);
  // Exactly 512 characters pass and 513 give undefined. Nothing is cut to fit, because a shortened
  // token or path would be a different one.
  return text && text.length <= MAX_FIELD_LENGTH ? text : undefined;
}

function readAddress(value: unknown): string | undefined {
  const address = readShort(value, 'from');
  return address !== undefined && isLocalIpcPath(address) ? address : undefined;
}

const MAX_ID_LENGTH = 128;
const MAX_FIELD_LENGTH = 512;
