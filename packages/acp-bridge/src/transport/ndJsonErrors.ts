/** What ends a transport, or keeps a message from being sent. None of them quotes a message. */

export class NdJsonFrameTooLargeError extends Error {
  override readonly name = 'NdJsonFrameTooLargeError';
  /**
   * Lets a handler tell the errors of this module apart without their classes or texts.
   */
  readonly code = 'ndjson_frame_too_large';
  readonly direction: FrameDirection;
  readonly limitBytes: number;
  /**
   * At least what had been read when the limit was passed; with a limit of 1024 and a frame of
   * 1025 bytes, it is 1025.
   */
  readonly observedBytes: number;

  constructor(direction: FrameDirection, limitBytes: number, observedBytes: number) {
    super(
      `NDJSON ${direction} frame exceeds ${limitBytes} bytes (observed ${observedBytes} bytes)`,
    );
    this.direction = direction;
    this.limitBytes = limitBytes;
    this.observedBytes = observedBytes;
  }
}

/**
 * Seen from this process: `received` is what its reader gets from the pipe.
 */
export type FrameDirection = 'received' | 'sent';

/** `inbound_message` is the queue of messages that the connection has not taken yet. */
export type QueueBudget =
  'inbound_message' | 'inbound_request' | 'outbound_request' | 'outbound_operation';

/**
 * The limits and the state at the moment of refusal. `MessageQueue` and the ledgers in
 * `ndJsonLedgers.ts` fill it in.
 */
export interface QueueShortage {
  maxQueuedMessages: number;
  maxQueuedBytes: number;
  requiredBytes: number;
  /**
   * Never negative where this is filled in. A ledger gives 0 for an id that is already open,
   * however much room there is.
   */
  availableBytes: number;
}

/**
 * Thrown by a ledger that can't admit a request, and the reason for rejection when `MessageQueue`
 * has waited too long.
 */
export class NdJsonQueueLimitError extends Error {
  override readonly name = 'NdJsonQueueLimitError';
  /**
   * `safeTransportFailureDetail` looks for this very text and reads the sizes by their names, so a
   * change here has to be made there too.
   */
  readonly code = 'ndjson_queue_limit_exceeded';
  readonly budget: QueueBudget;
  /**
   * Not part of the message text. When the number of messages is the limit that was hit,
   * `requiredBytes` can be smaller than `availableBytes`.
   */
  readonly maxQueuedMessages: number;
  readonly maxQueuedBytes: number;
  readonly requiredBytes: number;
  readonly availableBytes: number;

  constructor(budget: QueueBudget, shortage: QueueShortage) {
    const { requiredBytes, availableBytes } = shortage;
    super(
      `NDJSON ${budget} queue limit exceeded (required ${requiredBytes} bytes, available ${availableBytes} bytes)`,
    );
    this.budget = budget;
    this.maxQueuedMessages = shortage.maxQueuedMessages;
    this.maxQueuedBytes = shortage.maxQueuedBytes;
    this.requiredBytes = requiredBytes;
    this.availableBytes = availableBytes;
  }
}

/**
 * For input that ends behind the last line break with something left over. Even a single blank
 * counts.
 */
export class NdJsonIncompleteFrameError extends Error {
  override readonly name = 'NdJsonIncompleteFrameError';
  readonly code = 'ndjson_incomplete_frame';
  readonly observedBytes: number;

  constructor(observedBytes: number) {
    super(`NDJSON input ended with an incomplete ${observedBytes}-byte frame`);
    this.observedBytes = observedBytes;
  }
}

/**
 * Tells text that can't be parsed from JSON that is not accepted as a message.
 */
export type InvalidMessageKind = 'ndjson_parse_error' | 'ndjson_invalid_message';

export class NdJsonInvalidMessageError extends Error {
  override readonly name = 'NdJsonInvalidMessageError';
  /**
   * The same for both kinds; only `errorKind` tells them apart, although one of them has the same
   * name as this code.
   */
  readonly code = 'ndjson_invalid_message';
  readonly errorKind: InvalidMessageKind;
  /**
   * The size stands in for the content, which must not get into the error.
   */
  readonly bytes: number;

  constructor(errorKind: InvalidMessageKind, bytes: number) {
    const what = errorKind === 'ndjson_parse_error' ? 'no JSON' : 'no acceptable message';
    super(`NDJSON received frame of ${bytes} bytes is ${what}`);
    this.errorKind = errorKind;
    this.bytes = bytes;
  }
}

/**
 * Has no size, unlike `NdJsonIncompleteFrameError`, which reports the bytes that were left over.
 */
export class NdJsonUnexpectedEofError extends Error {
  override readonly name = 'NdJsonUnexpectedEofError';
  readonly code = 'ndjson_unexpected_eof';

  constructor() {
    super('NDJSON input ended unexpectedly');
  }
}
