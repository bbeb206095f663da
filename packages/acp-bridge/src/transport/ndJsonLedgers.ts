/** Requests that wait for their answers, bounded in number and size. */
import { isRequest, isResponse, type JsonRpcId, type JsonRpcMessage } from './jsonRpcShape.ts';
import { NdJsonQueueLimitError, type QueueBudget } from './ndJsonErrors.ts';
import type { NdJsonStreamLimits } from './ndJsonLimits.ts';

export type LedgerLimits = Pick<NdJsonStreamLimits, 'maxQueuedMessages' | 'maxQueuedBytes'>;

/** What the child has asked, and this process has not answered yet. */
export class BoundedInboundRequestLedger {
  private readonly entries: Ledger;

  constructor(limits: LedgerLimits) {
    this.entries = new Ledger('inbound_request', limits);
  }

  /** Messages that are no requests are ignored. */
  admit(message: JsonRpcMessage, frameBytes: number): void {
    if (isRequest(message)) this.entries.admit(message.id, frameBytes);
  }

  release(message: JsonRpcMessage): void {
    if (isResponse(message)) this.entries.remove(message.id);
  }

  clear(): void {
    this.entries.clear();
  }
}

/**
 * What this process has asked, and the child has not answered yet. A request on which nobody waits any
 * more stays here: its late answer is legal.
 */
export class BoundedOutstandingRequestLedger {
  private readonly entries: Ledger;

  constructor(limits: LedgerLimits) {
    this.entries = new Ledger('outbound_request', limits);
  }

  admit(id: JsonRpcId, frameBytes: number): void {
    this.entries.admit(id, frameBytes);
  }

  /** False for an answer to what was never asked, or was answered before. */
  consumeResponse(id: JsonRpcId): boolean {
    return this.entries.remove(id);
  }

  clear(): void {
    this.entries.clear();
  }
}

class Ledger {
  private readonly sizes = new Map<JsonRpcId, number>();
  private readonly budget: QueueBudget;
  private readonly limits: LedgerLimits;
  private retainedBytes = 0;

  constructor(budget: QueueBudget, limits: LedgerLimits) {
    this.budget = budget;
    this.limits = limits;
  }

  admit(id: JsonRpcId, frameBytes: number): void {
    const { maxQueuedMessages, maxQueuedBytes } = this.limits;
    const isRepeated = this.sizes.has(id);
    const availableBytes = isRepeated ? 0 : Math.max(0, maxQueuedBytes - this.retainedBytes);
    if (isRepeated || this.sizes.size >= maxQueuedMessages || frameBytes > availableBytes) {
      throw new NdJsonQueueLimitError(this.budget, {
        maxQueuedMessages,
        maxQueuedBytes,
        requiredBytes: frameBytes,
        availableBytes,
      });
    }
    this.sizes.set(id, frameBytes);
    this.retainedBytes += frameBytes;
  }

  remove(id: JsonRpcId): boolean {
    const size = this.sizes.get(id);
    if (size === undefined) return false;
    this.retainedBytes -= size;
    return this.sizes.delete(id);
  }

  clear(): void {
    this.sizes.clear();
    this.retainedBytes = 0;
  }
}
