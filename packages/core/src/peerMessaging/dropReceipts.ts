/** Tells senders which messages were turned away, without answering a flood with another one. */
import { setTimeout as sleep } from 'node:timers/promises';
import { createDebugLogger } from '../log/debugLogger.ts';
import { getErrorMessage } from '../utils/errors/errors.ts';
import { peerSenderKey } from './peerAdmission.ts';
import type { PeerOrigin } from './peerAuthentication.ts';
import { type DropReason, MAX_DROPPED_MSG_IDS, type PeerUserFrame } from './peerFrames.ts';

export function describeDropReason(reason: DropReason): string {
  return DROP_SENTENCES[reason];
}

const DROP_SENTENCES: Record<DropReason, string> = {
  'rate-limited': 'you sent faster than that session accepts',
  duplicate: 'it repeated your previous message',
  'queue-full': 'its queue of undelivered peer messages was full',
};

export interface DropReceipt {
  /** The message that it is about, without its text. */
  target: PeerUserFrame;
  reason: DropReason;
  /**
   * Further messages beside the target, up to MAX_DROPPED_MSG_IDS. Empty when the receipt is about
   * the target alone.
   */
  droppedMsgIds: readonly string[];
}

/** One for each sender and reason. */
interface DropReceiptBatch {
  reason: DropReason;
  /**
   * Moves only when a drop is answered at once, not when a held batch goes out.
   */
  lastImmediateAt: number;
  /**
   * The first message held back, which becomes the target of the receipt. Its id therefore isn't
   * among the ids below.
   */
  frame?: PeerUserFrame | undefined;
  firstNotedAt: number;
  ids: string[];
  /** Listed or not. */
  pending: number;
  timer?: NodeJS.Timeout | undefined;
  /** Has left the map, and comes no more. */
  detached: boolean;
}

/**
 * Each pair of sender and reason has a batch. A drop is either dispatched at once or held in its
 * batch until a timer, an eviction or a flush calls sendBatch. All batches share one budget of
 * receipts for each window. A session that ends has to flush before it disposes, since sendBatch
 * does nothing afterwards.
 */
export class DropReceiptCoalescer {
  private readonly send: (receipt: DropReceipt) => unknown;
  private readonly now: () => number;
  /** Who was turned away last stands last. */
  private readonly batches = new Map<string, DropReceiptBatch>();
  private readonly inFlight = new Set<Promise<unknown>>();
  private sentInWindow = 0;
  private windowStartedAt = Number.NEGATIVE_INFINITY;
  private disposed = false;

  constructor(send: (receipt: DropReceipt) => unknown, now = () => performance.now()) {
    this.send = send;
    this.now = now;
  }

  /** The first one is answered at once, further ones together. */
  note(frame: PeerUserFrame, origin: PeerOrigin, reason: DropReason): void {
    if (this.disposed || !frame.from) return;
    // The reason is part of the key, so a sender turned away for two reasons gets a receipt for
    // each.
    const batch = this.touch(`${peerSenderKey(frame, origin)}\0${reason}`, reason);
    const now = this.now();
    // The text may be long, and nobody needs it any more.
    const target = { ...frame, message: { ...frame.message, content: '' } };
    // After an answer at 0 s, a drop at 30 s is held and its timer fires at 90 s. One at 70 s
    // joins it, although the window is over, because something is still pending. One at 91 s is
    // answered at once again.
    const isFirst = batch.pending === 0 && now - batch.lastImmediateAt >= DROP_REPORT_WINDOW_MS;
    if (isFirst && !this.isBudgetSpent()) {
      batch.lastImmediateAt = now;
      this.dispatch({ target, reason, droppedMsgIds: [] });
      return;
    }
    // Also reached by a first drop when the budget is spent: it waits like a further one.
    batch.pending++;
    if (!batch.frame) {
      batch.frame = target;
      batch.firstNotedAt = now;
      this.arm(batch);
    } else if (batch.ids.length < MAX_DROPPED_MSG_IDS) batch.ids.push(frame.msgId);
  }

  /** Before the session ends. What is not out within the time is lost. */
  async flush(boundMs = DROP_FLUSH_BOUND_MS): Promise<void> {
    const waiting = [...this.batches.values()].filter(({ pending }) => pending > 0);
    // Stopped so that no timer sends a batch between the groups below. The list of waiting ones is
    // already taken.
    for (const { timer } of this.batches.values()) clearTimeout(timer);
    const deadline = this.now() + boundMs;
    const drain = async () => {
      for (let start = 0; start < waiting.length; start += FLUSH_CONCURRENCY) {
        if (this.now() >= deadline) return;
        for (const batch of waiting.slice(start, start + FLUSH_CONCURRENCY)) {
          // Forced, so neither the budget nor the age holds it back. With 20 waiting batches the
          // groups are 8, 8 and 4, each started when the one before has settled.
          this.sendBatch(batch, true);
        }
        await Promise.allSettled(this.inFlight);
      }
      await Promise.allSettled(this.inFlight);
    };
    // Ends the wait even when a receipt never settles. The timer is not referenced, so it alone
    // doesn't keep the process alive.
    await Promise.race([drain(), sleep(boundMs, undefined, { ref: false })]);
  }

  dispose(): void {
    // Receipts already dispatched still go out; only held ones are dropped.
    this.disposed = true;
    for (const { timer } of this.batches.values()) clearTimeout(timer);
    this.batches.clear();
  }

  private sendBatch(batch: DropReceiptBatch, isForced: boolean): void {
    if (this.disposed) return;
    const { frame: target, reason, ids, firstNotedAt } = batch;
    if (target && !isForced) {
      const age = this.now() - firstNotedAt;
      // Comes before the look at the budget. A batch that finds the budget spent each minute is
      // armed again nine times and given up at the tenth firing, even if there is room by then.
      if (age >= MAX_DEFERRED_RECEIPT_AGE_MS) {
        logger.debug(`abandoning a dropped receipt held ${Math.round(age)} ms by a spent budget`);
        clear(batch);
        return;
      }
      if (this.isBudgetSpent()) {
        // It is not in the map any more, so nobody would stop its timer.
        if (batch.detached) clear(batch);
        else this.arm(batch);
        return;
      }
    }
    // The fields were taken out above, and clearing puts a new array in the batch, so the ids on
    // their way to the receipt stay as they are.
    clear(batch);
    if (target) this.dispatch({ target, reason, droppedMsgIds: ids });
  }

  private dispatch(receipt: DropReceipt): void {
    // Counts forced receipts too, so a flush can push the number beyond the limit.
    this.sentInWindow++;
    const log = (error: unknown) =>
      logger.debug(`sending a dropped receipt threw: ${getErrorMessage(error)}`);
    // Sending starts in a later microtask. An error thrown by the callback thus becomes a
    // rejection that is logged, and never reaches whoever noted the drop.
    const sent = Promise.resolve()
      .then(() => this.send(receipt))
      .catch(log)
      .finally(() => this.inFlight.delete(sent));
    this.inFlight.add(sent);
  }

  private touch(key: string, reason: DropReason): DropReceiptBatch {
    const known = this.batches.get(key);
    // Taking the key out and setting it again below moves it to the end of the map. It also keeps
    // the loop from evicting the very batch that is asked for.
    this.batches.delete(key);
    for (const [oldestKey, oldest] of this.batches) {
      // Goes on until 255 are left, so that the batch set below makes 256.
      if (this.batches.size < MAX_DROP_REPORT_KEYS) break;
      this.batches.delete(oldestKey);
      // Set before the sending, which then drops the batch instead of arming it when the budget is
      // spent.
      oldest.detached = true;
      this.sendBatch(oldest, false);
    }
    const batch = known ?? {
      reason,
      lastImmediateAt: Number.NEGATIVE_INFINITY,
      firstNotedAt: 0,
      ids: [],
      pending: 0,
      detached: false,
    };
    this.batches.set(key, batch);
    return batch;
  }

  private arm(batch: DropReceiptBatch): void {
    clearTimeout(batch.timer);
    // Not referenced, so a held receipt doesn't keep the process running.
    batch.timer = setTimeout(() => this.sendBatch(batch, false), DROP_REPORT_WINDOW_MS).unref();
  }

  private isBudgetSpent(): boolean {
    const now = this.now();
    // Asking also opens the next window when the last one is over. The start at minus infinity
    // makes the first question open one.
    if (now - this.windowStartedAt >= DROP_REPORT_WINDOW_MS) {
      this.windowStartedAt = now;
      this.sentInWindow = 0;
    }
    return this.sentInWindow >= MAX_RECEIPTS_IN_WINDOW;
  }
}

function clear(batch: DropReceiptBatch): void {
  clearTimeout(batch.timer);
  // The time of the last immediate answer stays, so a sender isn't answered at once again merely
  // because its batch has gone out.
  Object.assign(batch, { frame: undefined, timer: undefined, ids: [], pending: 0 });
}

export const DROP_REPORT_WINDOW_MS = 60_000;
const MAX_RECEIPTS_IN_WINDOW = 20;
const MAX_DEFERRED_RECEIPT_AGE_MS = 10 * 60_000;
const MAX_DROP_REPORT_KEYS = 256;
const DROP_FLUSH_BOUND_MS = 1_000;
const FLUSH_CONCURRENCY = 8;

const logger = createDebugLogger('PEER_MESSAGING');
