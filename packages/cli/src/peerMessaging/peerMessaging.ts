/** What an interactive session does with the messages that reach it. */
import { setTimeout as sleep } from 'node:timers/promises';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import {
  type PeerControllerRegistry,
  readPeerControllerRegistrySync,
} from '@tarn-code/core/peerMessaging/controllerRegistry';
import type { DropReceiptCoalescer } from '@tarn-code/core/peerMessaging/dropReceipts';
import type { HeldPeerMessage, InboundGate } from '@tarn-code/core/peerMessaging/inboundGate';
import { peerSenderKey } from '@tarn-code/core/peerMessaging/peerAdmission';
import type { PeerOrigin } from '@tarn-code/core/peerMessaging/peerAuthentication';
import type { DeliveryStatus, PeerUserFrame } from '@tarn-code/core/peerMessaging/peerFrames';
import type { PeerInbox } from '@tarn-code/core/peerMessaging/peerInbox';
import { formatPeerDisplay, formatPeerEnvelope } from '@tarn-code/core/peerMessaging/peerTexts';
import { sendDeliveryStatus } from '@tarn-code/core/peerMessaging/sendPeerFrame';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { showForeignText } from './foreignText.ts';
import { clearInheritedPeerMessagingEnv } from './peerMessagingEnv.ts';

export interface PeerDelivery {
  frame: PeerUserFrame;
  origin: PeerOrigin;
}

export interface QueuedPeerMessage
  extends Pick<PeerUserFrame, 'msgId' | 'from' | 'replyToken' | 'toSessionId'> {
  modelText: string;
  displayText: string;
  admissionKey: string;
}

/** Puts a message into the conversation. False when that has no room. */
export type SubmitPeerMessage = (message: QueuedPeerMessage) => boolean;

export interface DropNotice {
  /** For how many drops it stands. */
  count: number;
}

export interface PeerMessagingOptions {
  gate: InboundGate;
  dropReceipts: DropReceiptCoalescer;
  getSessionId(): string;
  /** The messages that wait in the conversation. */
  getQueuedPeerCount(): number;
  /** Takes the address out of the list of running sessions. */
  withdrawAddress(): Promise<void>;
}

export class PeerMessaging {
  readonly gate: InboundGate;
  /** Absent while it is opened, and when there was no place for it. */
  inbox: PeerInbox | undefined;
  private readonly options: PeerMessagingOptions;
  private readonly dropListeners = new Set<(notice: DropNotice) => void>();
  private readonly unheardDrops: DropNotice[] = [];
  private submitMessage: SubmitPeerMessage | undefined;
  private buffered: PeerDelivery[] = [];
  /** Accepted, and perhaps not read yet; the newest last. */
  private outstanding: PeerUserFrame[] = [];
  private closed: Promise<void> | undefined;

  constructor(options: PeerMessagingOptions) {
    this.options = options;
    this.gate = options.gate;
  }

  // On the way into the conversation

  /** What has come before goes in at once. */
  attach(submit: SubmitPeerMessage): void {
    this.submitMessage = submit;
    this.flushBuffered();
  }

  /** Throws when there is no room. */
  readonly deliver = (frame: PeerUserFrame, origin: PeerOrigin): void => {
    if (!this.submitMessage) {
      if (this.buffered.length >= MAX_ACCEPTED_BACKLOG) throw new Error(FULL);
      this.buffered.push({ frame, origin });
    } else if (!this.flushBuffered() || !this.submit({ frame, origin })) throw new Error(FULL);
    this.outstanding.push(frame);
    // More than these can't wait anywhere.
    this.outstanding = this.outstanding.slice(-2 * MAX_ACCEPTED_BACKLOG);
  };

  /** False when something had to stay. */
  private flushBuffered(): boolean {
    if (this.buffered.length === 0) return true;
    const registry = readPeerControllerRegistrySync();
    for (let next = this.buffered[0]; next; next = this.buffered[0]) {
      if (!this.submit(withValidController(next, registry))) return false;
      this.buffered.shift();
    }
    return true;
  }

  private submit({ frame, origin }: PeerDelivery): boolean {
    const { msgId, from, replyToken, toSessionId, fromName, message } = frame;
    const sender = from ?? describeUnknownSender(origin);
    const shown = { ...origin, from: sender, fromName };
    return (
      this.submitMessage?.({
        msgId,
        from,
        replyToken,
        toSessionId,
        admissionKey: peerSenderKey(frame, origin),
        modelText: formatPeerEnvelope({ ...shown, content: message.content }),
        displayText: formatPeerDisplay({ ...shown, content: showForeignText(message.content) }),
      }) ?? false
    );
  }

  /** Asked right before the model gets it. The window may show another session by now. */
  drainQueuedFrame(message: Omit<QueuedPeerMessage, 'modelText' | 'displayText'>): boolean {
    const { msgId, toSessionId, admissionKey } = message;
    const own = this.options.getSessionId();
    if (toSessionId === undefined || !own || toSessionId === own) return true;
    logger.debug(
      `dropping queued peer message ${msgId}: addressed to session ${toSessionId}, this is ${own}`,
    );
    void this.report(message, 'misaddressed');
    this.gate.forgetAdmittedMessage(admissionKey, msgId);
    return false;
  }

  /** Tells a sender what has become of its message, if it wants to know. */
  readonly report = async (
    { msgId, from, replyToken }: Pick<PeerUserFrame, 'msgId' | 'from' | 'replyToken'>,
    status: DeliveryStatus,
  ): Promise<void> => {
    if (!from) return;
    const own = this.inbox?.socketPath;
    await sendDeliveryStatus(from, { status, origMsgId: msgId, from: own }, replyToken);
  };

  // What the user is told

  onHeldChange(listener: (held: readonly HeldPeerMessage[]) => void): () => void {
    return this.gate.onHeldChange(listener);
  }

  /** The first listener also gets what nobody has heard. */
  onDropped(listener: (notice: DropNotice) => void): () => void {
    this.dropListeners.add(listener);
    if (this.dropListeners.size === 1) {
      for (const notice of this.unheardDrops.splice(0)) {
        call(listener, notice, 'drop listener threw on replay');
      }
    }
    return () => void this.dropListeners.delete(listener);
  }

  emitDropped(notice: DropNotice): void {
    for (const listener of this.dropListeners) call(listener, notice, 'drop listener threw');
    if (this.dropListeners.size === 0 && this.unheardDrops.length < MAX_UNHEARD_DROP_NOTICES) {
      this.unheardDrops.push(notice);
    }
  }

  // The end

  close(): Promise<void> {
    this.closed ??= this.shutDown();
    return this.closed;
  }

  private async shutDown(): Promise<void> {
    const { dropReceipts, withdrawAddress } = this.options;
    const settled = this.gate.shutdown();
    await this.inbox?.close();
    const told = settled.then(() => this.settleUnconsumed());
    // A sender that hangs must not keep the user waiting.
    await Promise.race([told, sleep(CLOSE_RECEIPTS_BOUND_MS, undefined, { ref: false })]);
    clearInheritedPeerMessagingEnv();
    await withdrawAddress();
    await dropReceipts.flush(CLOSE_DROP_FLUSH_BOUND_MS);
    dropReceipts.dispose();
  }

  /** Their senders believe that they were read. */
  async settleUnconsumed(): Promise<void> {
    const count = this.buffered.length + this.options.getQueuedPeerCount();
    const unread = count > 0 ? this.outstanding.slice(-count) : [];
    await Promise.allSettled(unread.map(frame => this.report(frame, 'expired')));
  }
}

function withValidController(
  { frame, origin }: PeerDelivery,
  { controllers }: PeerControllerRegistry,
): PeerDelivery {
  const { controller, ...ordinary } = origin;
  const isValid = controllers.some(({ id }) => id === controller?.id);
  return { frame, origin: isValid ? origin : ordinary };
}

function describeUnknownSender({ controller, selfSent }: PeerOrigin): string {
  if (controller) return 'controller';
  return selfSent ? 'own process' : 'unknown session';
}

function call(listener: (notice: DropNotice) => void, notice: DropNotice, failure: string): void {
  try {
    listener(notice);
  } catch (error) {
    logger.debug(`${failure}: ${getErrorMessage(error)}`);
  }
}

/** For the backlog, and for what waits in the conversation. */
export const MAX_ACCEPTED_BACKLOG = 50;
const MAX_UNHEARD_DROP_NOTICES = 20;
const CLOSE_RECEIPTS_BOUND_MS = 1_500;
const CLOSE_DROP_FLUSH_BOUND_MS = 1_000;
const FULL = 'accepted-message backlog is full';

const logger = createDebugLogger('PEER_MESSAGING');
