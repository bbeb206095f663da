import { NdJsonQueueLimitError } from './ndJsonErrors.ts';
import type { NdJsonStreamLimits } from './ndJsonLimits.ts';

/**
 * Counts the messages that have been read, and not been taken yet. While there is no room, the pipe is
 * not read, so that a fast child waits for a slow parent instead of filling its memory.
 */
export class MessageQueue {
  private readonly limits: NdJsonStreamLimits;
  private readonly charges = new Map<object, number>();
  private bytes = 0;
  private waiting: { charge: number; proceed: () => void } | undefined;

  constructor(limits: NdJsonStreamLimits) {
    this.limits = limits;
  }

  /** A message that is larger than all the room goes alone. */
  hasRoom(charge: number): boolean {
    const { maxQueuedMessages, maxQueuedBytes } = this.limits;
    const { size } = this.charges;
    return size === 0 || (size < maxQueuedMessages && this.bytes + charge <= maxQueuedBytes);
  }

  get isWaiting(): boolean {
    return this.waiting !== undefined;
  }

  /** Used by one reader only. Fails when the queue stays full for too long. */
  waitForRoom(charge: number): Promise<void> {
    const { maxQueuedMessages, maxQueuedBytes, queueSaturationGraceMs } = this.limits;
    return new Promise((resolve, reject) => {
      const giveUp = () => {
        this.waiting = undefined;
        const availableBytes = Math.max(0, maxQueuedBytes - this.bytes);
        const shortage = {
          maxQueuedMessages,
          maxQueuedBytes,
          requiredBytes: charge,
          availableBytes,
        };
        reject(new NdJsonQueueLimitError('inbound_message', shortage));
      };
      const timer = queueSaturationGraceMs && setTimeout(giveUp, queueSaturationGraceMs).unref();
      const proceed = () => {
        if (timer) clearTimeout(timer);
        this.waiting = undefined;
        resolve();
      };
      this.waiting = { charge, proceed };
    });
  }

  add(message: object, charge: number): void {
    this.charges.set(message, charge);
    this.bytes += charge;
  }

  /** Called when a message has been taken. */
  remove(message: object): void {
    this.bytes -= this.charges.get(message) ?? 0;
    this.charges.delete(message);
    const { waiting } = this;
    if (!waiting || !this.hasRoom(waiting.charge)) return;
    // Waking the reader for each single place would cost more than the messages themselves.
    const isHalfEmpty =
      this.charges.size <= this.limits.maxQueuedMessages / 2 &&
      this.bytes <= this.limits.maxQueuedBytes / 2;
    if (isHalfEmpty) waiting.proceed();
  }

  /** Lets a reader that waits see that it has been cancelled. */
  close(): void {
    this.waiting?.proceed();
  }
}
