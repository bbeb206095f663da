/**
 * Messages over the pipes of a child: each one is a line of JSON. Whatever doesn't fit ends the whole
 * transport. After one bad line no later one can be trusted.
 */
import { createHash } from 'node:crypto';
import type { Readable } from 'node:stream';
import { inspect } from 'node:util';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import {
  hasBoundedJsonStructure,
  isJsonRpcMessage,
  isResponse,
  type JsonRpcMessage,
} from './jsonRpcShape.ts';
import { MessageQueue } from './messageQueue.ts';
import {
  type FrameDirection,
  type InvalidMessageKind,
  NdJsonFrameTooLargeError,
  NdJsonIncompleteFrameError,
  NdJsonInvalidMessageError,
  NdJsonUnexpectedEofError,
} from './ndJsonErrors.ts';
import type {
  BoundedInboundRequestLedger,
  BoundedOutstandingRequestLedger,
} from './ndJsonLedgers.ts';
import { type NdJsonStreamLimits, validateNdJsonStreamLimits } from './ndJsonLimits.ts';

export interface NdJsonReaderOptions {
  limits: NdJsonStreamLimits;
  outstanding: BoundedOutstandingRequestLedger;
  inbound: BoundedInboundRequestLedger;
  isAcceptable?: (message: JsonRpcMessage) => boolean;
  /** Whether the child may close its output at all. */
  fatalCleanEof?: boolean;
  /** What even the smallest message counts in the queue. */
  minimumQueueCharge?: number;
  /** Called once at most. */
  onTransportError: (error: Error) => void;
  onFrame?: (frame: ObservedFrame) => void;
}

export interface ObservedFrame {
  direction: FrameDirection;
  bytes: number;
  message: JsonRpcMessage;
}

export class NdJsonReader {
  private readonly input: Readable;
  private readonly options: NdJsonReaderOptions;
  private readonly queue: MessageQueue;
  private readonly pending = new PendingFrame();
  private isCancelled = false;

  constructor(input: Readable, options: NdJsonReaderOptions) {
    validateNdJsonStreamLimits(options.limits);
    this.input = input;
    this.options = options;
    this.queue = new MessageQueue(options.limits);
  }

  /** Ends with the input, and never fails. */
  async read(deliver: (message: JsonRpcMessage) => void): Promise<void> {
    const { outstanding, inbound, onTransportError, fatalCleanEof } = this.options;
    try {
      for await (const chunk of this.input) {
        if (!this.isCancelled) await this.readChunk(chunk, deliver);
        if (this.isCancelled) return;
      }
      if (this.isCancelled) return;
      if (this.pending.length > 0) throw new NdJsonIncompleteFrameError(this.pending.length);
      if (fatalCleanEof) throw new NdJsonUnexpectedEofError();
    } catch (error) {
      this.pending.clear();
      if (!this.isCancelled)
        onTransportError(error instanceof Error ? error : new Error(`${error}`));
    } finally {
      this.pending.clear();
      outstanding.clear();
      inbound.clear();
      this.input.destroy();
    }
  }

  /** Whether the child has to wait until messages are taken. */
  get isFull(): boolean {
    return this.queue.isWaiting;
  }

  /** To be called for each message that was delivered. It makes room for others. */
  take(message: object): void {
    this.queue.remove(message);
  }

  /** Nothing is reported any more. */
  cancel(): void {
    if (this.isCancelled) return;
    this.isCancelled = true;
    this.queue.close();
    this.input.destroy();
  }

  private async readChunk(
    chunk: Buffer,
    deliver: (message: JsonRpcMessage) => void,
  ): Promise<void> {
    const { minimumQueueCharge = 0 } = this.options;
    let start = 0;
    for (let end = chunk.indexOf(LINE_FEED); end >= 0; end = chunk.indexOf(LINE_FEED, start)) {
      const part = chunk.subarray(start, end);
      start = end + 1;
      const frameBytes = this.pending.length + part.length + 1;
      this.checkSize(frameBytes);
      if (this.pending.isBlankWith(part)) {
        this.pending.clear();
        continue;
      }
      const charge = Math.max(frameBytes, minimumQueueCharge);
      if (!this.queue.hasRoom(charge)) {
        await this.queue.waitForRoom(charge);
        if (this.isCancelled) return;
      }
      const message = this.readFrame(this.pending.take(part));
      if (!message) continue;
      this.queue.add(message, charge);
      deliver(message);
      this.options.onFrame?.({ direction: 'received', bytes: frameBytes, message });
    }
    if (start === chunk.length) return;
    const rest = chunk.subarray(start);
    // A line without an end must not fill the memory first.
    this.checkSize(this.pending.length + rest.length + 1);
    this.pending.append(rest);
  }

  private checkSize(frameBytes: number): void {
    const { maxFrameBytes } = this.options.limits;
    if (frameBytes > maxFrameBytes) {
      throw new NdJsonFrameTooLargeError('received', maxFrameBytes, frameBytes);
    }
  }

  private readFrame(line: Buffer): JsonRpcMessage | undefined {
    // Takes away more than JSON calls white space, such as a byte-order mark.
    const text = line.toString('utf8').trim();
    if (text === '') return undefined;
    let value: unknown;
    try {
      value = JSON.parse(text);
    } catch {
      throw logBoundedInvalidMessage('ndjson_parse_error', line);
    }
    if (!isJsonRpcMessage(value) || !this.isExpected(value, line.length)) {
      throw logBoundedInvalidMessage('ndjson_invalid_message', line);
    }
    this.options.inbound.admit(value, line.length + 1);
    return hidePayload(value);
  }

  private isExpected(message: JsonRpcMessage, bytes: number): boolean {
    const { isAcceptable, outstanding } = this.options;
    const isAnswer = isResponse(message);
    // What is that short can't be deep.
    if (!isAnswer && bytes > SHORT_FRAME_BYTES && !hasBoundedJsonStructure(message)) return false;
    if (isAcceptable && !isAcceptable(message)) return false;
    return !isAnswer || outstanding.consumeResponse(message.id);
  }
}

/** Says what came without a word of it: it may hold whatever the agent has read. */
export function logBoundedInvalidMessage(
  errorKind: InvalidMessageKind,
  line: Buffer,
): NdJsonInvalidMessageError {
  const bytes = line.length;
  const sha256 = createHash('sha256').update(line).digest('hex');
  const record = { errorKind, bytes, sha256, payloadOmitted: true };
  writeStderrLineSafe(`Failed to parse JSON message: ${JSON.stringify(record)}`);
  return new NdJsonInvalidMessageError(errorKind, bytes);
}

/** Logs that are given the whole message print what it is, not what it says. */
function hidePayload(message: JsonRpcMessage): JsonRpcMessage {
  return Object.defineProperty(message, inspect.custom, { value: describeMessage });
}

function describeMessage(this: JsonRpcMessage): object {
  const { id, method } = this;
  return { ...(id !== undefined && { id }), ...(method && { method }), payloadOmitted: true };
}

/** The beginning of a line whose end has not come yet. Its parts are joined only once. */
class PendingFrame {
  private parts: Buffer[] = [];
  length = 0;

  append(part: Buffer): void {
    this.parts.push(part);
    this.length += part.length;
  }

  take(end: Buffer): Buffer {
    if (this.length === 0) return end;
    const line = Buffer.concat([...this.parts, end]);
    this.clear();
    return line;
  }

  isBlankWith(end: Buffer): boolean {
    return isBlank(end) && this.parts.every(isBlank);
  }

  clear(): void {
    this.parts = [];
    this.length = 0;
  }
}

/** As JSON sees it. */
function isBlank(bytes: Buffer): boolean {
  for (const byte of bytes) {
    if (byte !== 0x20 && byte !== 0x09 && byte !== 0x0d) return false;
  }
  return true;
}

const LINE_FEED = 0x0a;
const SHORT_FRAME_BYTES = 256;
