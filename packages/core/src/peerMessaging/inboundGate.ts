/** Stands between the inbox and the conversation, and keeps what the user still has to look at. */
import { createDebugLogger } from '../log/debugLogger.ts';
import { getErrorMessage } from '../utils/errors/errors.ts';
import { DEFAULT_HELD_EXPIRY_MS, getHeldAge, type HeldTimes } from './heldExpiry.ts';
import {
  decideInbound,
  type HoldCause,
  type InboundPolicy,
  type PolicyScope,
} from './inboundPolicy.ts';
import { type PeerAdmission, peerSenderKey } from './peerAdmission.ts';
import type { PeerOrigin } from './peerAuthentication.ts';
import {
  canonicalizeMsgId,
  type DeliveryStatus,
  type DropReason,
  type PeerUserFrame,
} from './peerFrames.ts';

/**
 * Carries the fields of the origin itself, so an entry can be passed wherever a `PeerOrigin` is
 * wanted, as `release` and `deny` do.
 */
export interface HeldPeerMessage extends PeerOrigin, HeldTimes {
  frame: PeerUserFrame;
  cause: HoldCause;
  policyScope?: PolicyScope | undefined;
}

/**
 * The gate takes several of these functions out of the object and calls them bare, so they must
 * not rely on `this`.
 */
export interface InboundGateOptions {
  admission: PeerAdmission;
  getPolicy(): InboundPolicy;
  getHeldExpiryMs?(): number | null;
  /** Whom the window serves now. */
  getSessionId(): string;
  /** Throws when the conversation has no room. */
  deliver(frame: PeerUserFrame, origin: PeerOrigin): void;
  /** Tells the sender. */
  report(frame: PeerUserFrame, status: DeliveryStatus): Promise<void>;
  reportDropped(frame: PeerUserFrame, reason: DropReason, origin: PeerOrigin): void;
  /** Tells the user. */
  onDropped(frame: PeerUserFrame, origin: PeerOrigin, reason: DropReason): void;
}

/**
 * Ends that are remembered by id. A held message is still open, and a dropped one may be tried
 * again, so neither belongs here.
 */
type Verdict = Exclude<DeliveryStatus, 'held' | 'dropped'>;
type HeldListener = (held: readonly HeldPeerMessage[]) => void;

export class InboundGate {
  private readonly options: InboundGateOptions;
  private readonly listeners = new Set<HeldListener>();
  /**
   * Replaced by `changeHeld` and never changed in place, so a list given out earlier stays as it
   * was, and entries can be compared by identity.
   */
  private held: readonly HeldPeerMessage[] = [];
  /** What has become of the last messages, the newest last. */
  private readonly settled = new Map<string, Verdict>();
  private expiryTimer: NodeJS.Timeout | undefined;
  private shuttingDown = false;

  constructor(options: InboundGateOptions) {
    this.options = options;
  }

  /**
   * The order matters. Admission comes first, so what it turns away is neither looked up nor
   * judged; an id already known then gets its former answer without a second delivery; only after
   * that do the session, the policy and the room for held messages decide. Messages that come
   * during shutdown are answered with 'expired' at once.
   */
  arrive(frame: PeerUserFrame, origin: PeerOrigin): DeliveryStatus {
    const { admission, getPolicy, getSessionId } = this.options;
    if (this.shuttingDown) return this.settle(frame, origin, 'expired');
    const admitted = admission.admit(peerSenderKey(frame, origin), frame);
    if (admitted !== 'admitted') return this.drop(frame, origin, admitted);
    const earlier = this.findEarlier(frame.msgId);
    if (earlier) {
      this.report(frame, earlier);
      return earlier;
    }
    if (frame.toSessionId !== undefined && frame.toSessionId !== getSessionId()) {
      return this.settle(frame, origin, 'misaddressed');
    }
    const decision = decideInbound(frame, origin, getPolicy());
    if (decision.action === 'refuse') return this.settle(frame, origin, 'denied');
    if (decision.action === 'deliver') {
      return this.deliver(frame, origin) ? 'delivered' : this.drop(frame, origin, 'queue-full');
    }
    if (this.held.length >= MAX_HELD) return this.drop(frame, origin, 'queue-full');
    const { cause, policyScope } = decision;
    const times = { heldAt: Date.now(), monotonicAt: performance.now() };
    this.changeHeld([...this.held, { frame, ...origin, cause, policyScope, ...times }]);
    this.report(frame, 'held');
    return 'held';
  }

  // What the user decides

  getHeld(): readonly HeldPeerMessage[] {
    return this.held;
  }

  /** Told at once, and whenever the list has changed. Gives a function that unsubscribes. */
  onHeldChange(listener: HeldListener): () => void {
    this.listeners.add(listener);
    this.tell(listener);
    return () => void this.listeners.delete(listener);
  }

  /** "missing" when it is not held any more. Without room in the conversation it stays. */
  release(msgId: string): 'delivered' | 'full' | 'missing' {
    const entry = this.findHeld(msgId);
    if (!entry) return 'missing';
    // Delivered before it is taken off the list: when the conversation throws, the entry stays
    // with its old times and can be released later.
    if (!this.deliver(entry.frame, entry)) return 'full';
    this.changeHeld(this.held.filter(each => each !== entry));
    return 'delivered';
  }

  /** False when it is not held any more. */
  deny(msgId: string): boolean {
    const entry = this.findHeld(msgId);
    if (!entry) return false;
    this.changeHeld(this.held.filter(each => each !== entry));
    this.settle(entry.frame, entry, 'denied');
    return true;
  }

  /** Without its controller a message counts as that of any sender. Gives the number of changes. */
  forgetControllersWhere(isGone: (controllerId: string) => boolean): number {
    let count = 0;
    const held = this.held.map(entry => {
      if (!entry.controller || !isGone(entry.controller.id)) return entry;
      count++;
      const { controller: _, ...ordinary } = entry;
      const decision = decideInbound(entry.frame, ordinary, this.options.getPolicy());
      // Judged anew only for its cause. Should the policy now say 'deliver' or 'refuse', the
      // message still waits for the user, with the cause it had.
      if (decision.action !== 'hold') return ordinary;
      return { ...ordinary, cause: decision.cause, policyScope: decision.policyScope };
    });
    if (count > 0) this.changeHeld(held);
    return count;
  }

  // What becomes of messages by itself

  /** The window goes on with another session: what was for the last one has missed it. */
  noteSessionChange(): void {
    // `getSessionId` has to give the new session already. The admission starts over even when
    // nothing is held; messages without a `toSessionId` stay.
    const { admission, getSessionId } = this.options;
    admission.reset();
    const isForOther = ({ frame: { toSessionId } }: HeldPeerMessage) =>
      toSessionId !== undefined && toSessionId !== getSessionId();
    const gone = this.held.filter(isForOther);
    if (gone.length === 0) return;
    this.changeHeld(this.held.filter(entry => !isForOther(entry)));
    for (const entry of gone) this.settle(entry.frame, entry, 'misaddressed');
  }

  forgetAdmittedMessage(senderKey: string, messageId: string): void {
    this.options.admission.forgetMessage(senderKey, messageId);
  }

  getHeldExpiryMs(): number | null {
    const { getHeldExpiryMs = () => DEFAULT_HELD_EXPIRY_MS } = this.options;
    // Also called from the timer, where nobody would catch an error of the getter.
    try {
      return getHeldExpiryMs();
    } catch (error) {
      const message = getErrorMessage(error);
      logger.warn(`held-expiry getter threw; falling back to the default: ${message}`);
      return DEFAULT_HELD_EXPIRY_MS;
    }
  }

  /** By the lifetime of now, and not by that of their arrival. */
  expireOverdue(): void {
    const lifetime = this.getHeldExpiryMs();
    if (lifetime === null) return;
    // An age equal to the lifetime counts: at 30 minutes and a lifetime of 30 the message goes,
    // one millisecond before it stays.
    const overdue = this.held.filter(entry => getHeldAge(entry) >= lifetime);
    if (overdue.length === 0) return;
    for (const entry of overdue) {
      logger.debug(`held peer message ${entry.frame.msgId} expired after ${lifetime} ms`);
      this.settle(entry.frame, entry, 'expired');
    }
    this.changeHeld(this.held.filter(entry => !overdue.includes(entry)));
  }

  /** Done when all senders have been told. */
  async shutdown(): Promise<void> {
    // Set before the list is emptied, so `changeHeld` starts no new timer, and late arrivals are
    // not held.
    this.shuttingDown = true;
    clearTimeout(this.expiryTimer);
    const { held } = this;
    if (held.length === 0) return;
    logger.debug(`shutdown: expiring ${held.length} held peer message(s)`);
    this.changeHeld([]);
    // One receipt that fails does not end the waiting for the others. `settle` is not used here
    // because it hands back no promise to wait for.
    await Promise.allSettled(
      held.map(entry => {
        this.options.admission.forgetMessage(peerSenderKey(entry.frame, entry), entry.frame.msgId);
        return this.options.report(entry.frame, 'expired');
      }),
    );
  }

  /**
   * False when the conversation threw; then nothing is recorded or reported, and the caller
   * chooses between keeping the message and dropping it.
   */
  private deliver(frame: PeerUserFrame, origin: PeerOrigin): boolean {
    try {
      this.options.deliver(frame, origin);
    } catch (error) {
      logger.debug(`A message could not be delivered: ${getErrorMessage(error)}`);
      return false;
    }
    this.recordSettled(frame.msgId, 'delivered');
    this.report(frame, 'delivered');
    return true;
  }

  /**
   * Ends a message: its id is remembered, and the sender is told. After 'denied' the admission
   * keeps its memory, so the same text may still count as a repetition.
   */
  private settle(frame: PeerUserFrame, origin: PeerOrigin, verdict: Verdict): Verdict {
    this.recordSettled(frame.msgId, verdict);
    // Nobody has read it, so the same text is no repetition.
    if (verdict !== 'denied') {
      this.forgetAdmittedMessage(peerSenderKey(frame, origin), frame.msgId);
    }
    this.report(frame, verdict);
    return verdict;
  }

  /** Leaves no trace: another attempt is judged afresh. */
  private drop(frame: PeerUserFrame, origin: PeerOrigin, reason: DropReason): 'dropped' {
    const { reportDropped, onDropped } = this.options;
    logger.debug(`dropped peer message ${frame.msgId} (${reason})`);
    // It had passed the admission, so another attempt could look like a repetition unless
    // forgotten. For the other reasons the admission itself said no, and its memory stays.
    if (reason === 'queue-full') {
      this.forgetAdmittedMessage(peerSenderKey(frame, origin), frame.msgId);
    }
    // Each callback has its own guard, so a failing `reportDropped` does not keep the user from
    // being told.
    const guard = (name: string, run: () => void) => {
      try {
        run();
      } catch (error) {
        logger.warn(`${name}(${reason}) threw: ${getErrorMessage(error)}`);
      }
    };
    guard('reportDropped', () => reportDropped(frame, reason, origin));
    guard('onDropped', () => onDropped(frame, origin, reason));
    return 'dropped';
  }

  private report(frame: PeerUserFrame, status: DeliveryStatus): void {
    this.options.report(frame, status).catch(error => logger.debug('A receipt is lost:', error));
  }

  private recordSettled(msgId: string, verdict: Verdict): void {
    const id = canonicalizeMsgId(msgId);
    // A `Map` keeps the place of a key that is set again; deleting it first makes it the newest.
    this.settled.delete(id);
    this.settled.set(id, verdict);
    // Runs from the oldest: the 513th id pushes out one, and then the loop ends.
    for (const oldest of this.settled.keys()) {
      if (this.settled.size <= MAX_SETTLED_IDS) break;
      this.settled.delete(oldest);
    }
  }

  /** A sender that did not hear from us may send a message twice. */
  private findEarlier(msgId: string): DeliveryStatus | undefined {
    return this.findHeld(msgId) ? 'held' : this.settled.get(canonicalizeMsgId(msgId));
  }

  private findHeld(msgId: string): HeldPeerMessage | undefined {
    const id = canonicalizeMsgId(msgId);
    return this.held.find(({ frame }) => canonicalizeMsgId(frame.msgId) === id);
  }

  /**
   * The one place that replaces the list. The timer is set for the new list before listeners hear
   * of it.
   */
  private changeHeld(held: readonly HeldPeerMessage[]): void {
    this.held = held;
    this.rescheduleExpiry();
    for (const listener of this.listeners) this.tell(listener);
  }

  private tell(listener: HeldListener): void {
    try {
      listener(this.held);
    } catch (error) {
      logger.debug(`held-change listener threw: ${getErrorMessage(error)}`);
    }
  }

  private rescheduleExpiry(): void {
    clearTimeout(this.expiryTimer);
    const lifetime = this.getHeldExpiryMs();
    if (this.shuttingDown || lifetime === null || this.held.length === 0) return;
    // The oldest entry sets the time: with a lifetime of 30 minutes and ages of 20 and 0, 10 are
    // left.
    const left = lifetime - Math.max(...this.held.map(getHeldAge));
    // A delay cut to the maximum fires too early; then nothing is overdue, and the callback only
    // sets the next one. `unref` lets the process end while messages are held.
    this.expiryTimer = setTimeout(
      () => {
        this.expireOverdue();
        this.rescheduleExpiry();
      },
      Math.min(Math.max(left, 1), MAX_TIMEOUT_MS),
    ).unref();
  }
}

const MAX_HELD = 100;
const MAX_SETTLED_IDS = 512;
/** A timer with a longer delay would fire at once. */
const MAX_TIMEOUT_MS = 2 ** 31 - 1;

const logger = createDebugLogger('PEER_MESSAGING');
