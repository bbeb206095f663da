/** Bounds what goes on at the same time between this process and one agent, in both directions. */

import { NdJsonQueueLimitError } from './ndJsonErrors.ts';
import type { NdJsonStreamLimits } from './ndJsonLimits.ts';
import { estimateAcpHandlerBytes, estimateSerializedBytes } from './sizeEstimates.ts';

export interface AcpTransportGuard {
  maxActiveHandlers: number;
  maxActiveHandlerBytes: number;
  /** Ends the transport. */
  fail: (error: Error) => void;
  /** Gives the function that makes room again. */
  reserveOutboundOperation: (operationArguments: unknown) => () => void;
}

/**
 * Counts the operations under way and their estimated bytes. Whoever reserves must call the
 * function it gets once the operation is over, or the place stays taken until `close`.
 */
export class OutboundOperationBudget {
  private readonly limits: Pick<NdJsonStreamLimits, 'maxQueuedMessages' | 'maxQueuedBytes'>;
  private retainedCount = 0;
  private retainedBytes = 0;
  private generation = 0;
  private closed = false;

  constructor(limits: Pick<NdJsonStreamLimits, 'maxQueuedMessages' | 'maxQueuedBytes'>) {
    this.limits = limits;
  }

  reserve(value: unknown): () => void {
    if (this.closed) return () => {};
    const { maxQueuedMessages, maxQueuedBytes } = this.limits;
    const availableBytes = Math.max(0, maxQueuedBytes - this.retainedBytes);
    const envelope = Math.min(ENVELOPE_BYTES, maxQueuedBytes);
    // The estimate needs to go no further than the free room, as one byte more is already a
    // refusal. With 2,948 bytes free, 900 remain after the envelope.
    const room = Math.max(0, availableBytes - envelope);
    const charge = envelope + estimateSerializedBytes(value, room);
    if (this.retainedCount >= maxQueuedMessages || charge > availableBytes) {
      // Thrown before anything is counted, so a refused operation has nothing to release.
      throw new NdJsonQueueLimitError('outbound_operation', {
        maxQueuedMessages,
        maxQueuedBytes,
        requiredBytes: charge,
        availableBytes,
      });
    }
    this.retainedCount++;
    this.retainedBytes += charge;
    const { generation } = this;
    let isReleased = false;
    return () => {
      // A second call, or one after `close`, must not subtract again: the counts would drop below
      // what is really held and let too much in.
      if (isReleased || this.closed || this.generation !== generation) return;
      isReleased = true;
      this.retainedCount--;
      this.retainedBytes -= charge;
    };
  }

  /** Nothing is refused any more, and what is released later changes nothing. */
  close(): void {
    this.closed = true;
    this.generation++;
    this.retainedCount = 0;
    this.retainedBytes = 0;
  }
}

/** The same connection, but its sending operations need a place among those that are under way. */
export function createOutboundGuardedConnection<Connection extends object>(
  connection: Connection,
  guard: Pick<AcpTransportGuard, 'reserveOutboundOperation'>,
): Connection {
  // One wrapper for each name, so that reading the same member twice gives the same function.
  const wrappers = new Map<PropertyKey, unknown>();
  return new Proxy(connection, {
    get(target, name) {
      const member: unknown = Reflect.get(target, name);
      if (typeof member !== 'function' || !OUTBOUND_GUARDED_CONNECTION_METHODS.has(name)) {
        return member;
      }
      const known = wrappers.get(name);
      if (known) return known;
      // Being async, it turns a refusal by the budget into a rejected promise. The reservation
      // itself still happens during the call, before the message is handed on.
      const wrapper = async (...args: unknown[]): Promise<unknown> => {
        const release = guard.reserveOutboundOperation(args);
        try {
          // Applied to the target and not to the proxy, so that its inner calls don't reserve a
          // second time. The `await` keeps the place until the operation has settled: for a
          // request, until its answer.
          return await Reflect.apply(member, target, args);
        } finally {
          release();
        }
      };
      wrappers.set(name, wrapper);
      return wrapper;
    },
  });
}

const OUTBOUND_GUARDED_CONNECTION_METHODS: ReadonlySet<PropertyKey> = new Set([
  'sendRequest',
  'sendNotification',
]);

/** An agent that asks for more at once than this process can hold has lost its way. */
export class AcpInboundHandlerAdmission {
  private readonly guard: AcpTransportGuard;
  private activeHandlers = 0;
  private activeBytes = 0;

  constructor(guard: AcpTransportGuard) {
    this.guard = guard;
  }

  /**
   * Checks and counts without an `await` in between, so two questions can't both take the last
   * place.
   */
  async run<Result>(params: unknown, operation: () => Result | Promise<Result>): Promise<Result> {
    const { maxActiveHandlers, maxActiveHandlerBytes } = this.guard;
    const envelope = Math.min(ENVELOPE_BYTES, maxActiveHandlerBytes);
    const room = Math.max(0, maxActiveHandlerBytes - envelope);
    const requiredBytes = envelope + estimateAcpHandlerBytes(params, room);
    const availableBytes = Math.max(0, maxActiveHandlerBytes - this.activeBytes);
    if (this.activeHandlers >= maxActiveHandlers || requiredBytes > availableBytes) {
      const error = new AcpInboundHandlerLimitError({
        maxActiveHandlers,
        maxActiveHandlerBytes,
        requiredBytes,
        availableBytes,
      });
      // One question too many ends the whole transport, beside rejecting this call. The operation
      // was not started.
      this.guard.fail(error);
      throw error;
    }
    this.activeHandlers++;
    this.activeBytes += requiredBytes;
    try {
      // Without this `await` the place would be free again while the operation still runs.
      return await operation();
    } finally {
      this.activeHandlers--;
      this.activeBytes -= requiredBytes;
    }
  }
}

/**
 * `availableBytes` can exceed `requiredBytes` here, namely when the number of handlers was what
 * ran out.
 */
export interface HandlerShortage {
  maxActiveHandlers: number;
  maxActiveHandlerBytes: number;
  requiredBytes: number;
  availableBytes: number;
}

export class AcpInboundHandlerLimitError extends Error {
  override readonly name = 'AcpInboundHandlerLimitError';
  readonly code = 'acp_handler_limit_exceeded';
  readonly maxActiveHandlers: number;
  readonly maxActiveHandlerBytes: number;
  readonly requiredBytes: number;
  readonly availableBytes: number;

  constructor(shortage: HandlerShortage) {
    super('ACP inbound handler capacity exceeded');
    this.maxActiveHandlers = shortage.maxActiveHandlers;
    this.maxActiveHandlerBytes = shortage.maxActiveHandlerBytes;
    this.requiredBytes = shortage.requiredBytes;
    this.availableBytes = shortage.availableBytes;
  }
}

/** Each operation costs something beside its content. */
const ENVELOPE_BYTES = 2_048;
