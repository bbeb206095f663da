import type { Writable } from 'node:stream';
import type { OutboundOperationBudget } from './connectionGuards.ts';
import { isRequest, isResponse, type JsonRpcMessage } from './jsonRpcShape.ts';
import { NdJsonFrameTooLargeError } from './ndJsonErrors.ts';
import type {
  BoundedInboundRequestLedger,
  BoundedOutstandingRequestLedger,
} from './ndJsonLedgers.ts';
import type { ObservedFrame } from './ndJsonStream.ts';

export interface NdJsonWriterOptions {
  maxFrameBytes: number;
  outstanding: BoundedOutstandingRequestLedger;
  inbound: BoundedInboundRequestLedger;
  /** Holds each answer until the child has read it. */
  budget: OutboundOperationBudget;
  onFrame?: (frame: ObservedFrame) => void;
}

/** Writes each message as a line. One that is refused leaves no trace, and the others go on. */
export class NdJsonWriter {
  private readonly output: Writable;
  private readonly options: NdJsonWriterOptions;
  private readonly preparedErrors = new WeakMap<object, () => void>();

  constructor(output: Writable, options: NdJsonWriterOptions) {
    this.output = output;
    this.options = options;
  }

  /** Takes place for an error answer. One for which there is none is sent all the same. */
  readonly prepareError = (error: object): void => {
    this.preparedErrors.set(error, this.options.budget.reserve(error));
  };

  /** Throws at once when the message is refused. Settles when the pipe has taken it. */
  write(message: JsonRpcMessage): Promise<void> {
    const { maxFrameBytes, outstanding, inbound, onFrame } = this.options;
    // A child that was told to end gets no answers any more.
    if (!this.output.writable) return Promise.resolve();
    const line = Buffer.from(`${JSON.stringify(message)}\n`);
    if (line.length > maxFrameBytes) {
      throw new NdJsonFrameTooLargeError('sent', maxFrameBytes, line.length);
    }
    let release = () => {};
    if (isRequest(message)) outstanding.admit(message.id, line.length);
    else if (isResponse(message)) {
      release = this.reserveAnswer(message);
      inbound.release(message);
    }
    onFrame?.({ direction: 'sent', bytes: line.length, message });
    return new Promise(resolve => {
      // A pipe that breaks tells so itself, and ends all that waits.
      this.output.write(line, () => {
        release();
        resolve();
      });
    });
  }

  private reserveAnswer({ error, result }: JsonRpcMessage): () => void {
    if (!error) return this.options.budget.reserve(result);
    return this.preparedErrors.get(error) ?? (() => {});
  }
}
