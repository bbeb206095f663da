/** What has become of the messages that this session has written. */
import { canonicalizeMsgId, type DeliveryStatus } from './peerFrames.ts';

type SentState = 'sent' | DeliveryStatus;

interface SentPeerMessage {
  state: SentState;
  /** As the model wrote it. */
  address: string;
  ipcPath: string;
  /** The receiver was too slow, and the model waits to hear whether it has read it after all. */
  isUncertain?: boolean;
}

const sent = new Map<string, SentPeerMessage>();

/** Before it goes out: the receipt may be faster than the end of the sending. */
export function rememberSentPeerMessage(
  messageId: string,
  message: Pick<SentPeerMessage, 'address' | 'ipcPath'>,
): void {
  sent.set(canonicalizeMsgId(messageId), { ...message, state: 'sent' });
  for (const oldest of sent.keys()) {
    if (sent.size <= MAX_SENT_MESSAGES) break;
    sent.delete(oldest);
  }
}

const MAX_SENT_MESSAGES = 512;

export function forgetSentPeerMessage(messageId: string): void {
  sent.delete(canonicalizeMsgId(messageId));
}

export function markSentPeerMessageUncertain(messageId: string): void {
  const message = sent.get(canonicalizeMsgId(messageId));
  if (message) message.isUncertain = true;
}

export interface SettledPeerMessage {
  address: string;
  ipcPath: string;
  previous: SentState;
  wasUncertain: boolean;
}

/** Nothing for a message that is not ours, and for news that can't be true any more. */
export function settleSentPeerMessage(
  messageId: string,
  status: DeliveryStatus,
): SettledPeerMessage | undefined {
  const message = sent.get(canonicalizeMsgId(messageId));
  if (!message || !RECEIPT_TRANSITIONS[message.state].includes(status)) return undefined;
  const { state: previous, address, ipcPath, isUncertain: wasUncertain = false } = message;
  Object.assign(message, { state: status, isUncertain: false });
  return { address, ipcPath, previous, wasUncertain };
}

const FINAL = ['delivered', 'denied', 'dropped', 'expired', 'misaddressed'] as const;

const RECEIPT_TRANSITIONS: Record<SentState, readonly DeliveryStatus[]> = {
  sent: ['held', ...FINAL],
  held: FINAL,
  delivered: ['expired', 'misaddressed'],
  denied: [],
  dropped: [],
  expired: [],
  misaddressed: [],
};
