/** The protocol between this process and one agent, over the agent's standard streams. */
import type { Readable, Writable } from 'node:stream';
import { createDeferred } from '@tarn-code/core/utils/async/deferred';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readMember } from '@tarn-code/core/utils/json/members';
import {
  CancellationReceiverStrategy,
  CancellationTokenSource,
  createMessageConnection,
  type DataCallback,
  ErrorCodes,
  Event,
  type MessageConnection,
  type MessageWriter,
  ResponseError,
} from 'vscode-jsonrpc/node';
import { AgentRequestError } from '../errors/agentRequestError.ts';
import { BridgeChannelClosedError, BridgeTimeoutError } from '../errors/serveErrors.ts';
import type { AgentRequestHandler, AgentRequestOptions } from '../process/agentChild.ts';
import {
  AcpInboundHandlerAdmission,
  createOutboundGuardedConnection,
  OutboundOperationBudget,
} from './connectionGuards.ts';
import { isRequest, isResponse, type JsonRpcMessage } from './jsonRpcShape.ts';
import { classifyLargePipeFrame } from './largePipeFrames.ts';
import { safeTransportFailureDetail, withLogSafeAcpError } from './logSafeErrors.ts';
import { BoundedInboundRequestLedger, BoundedOutstandingRequestLedger } from './ndJsonLedgers.ts';
import type { NdJsonStreamLimits } from './ndJsonLimits.ts';
import { NdJsonReader, type ObservedFrame } from './ndJsonStream.ts';
import { NdJsonWriter } from './ndJsonWriter.ts';

export interface AcpConnectionOptions {
  limits?: Partial<NdJsonStreamLimits> | undefined;
  /**
   * Looked up by the exact name of the method. They are copied into a map, so inherited names such
   * as `toString` find nothing.
   */
  handlers: Readonly<Record<string, AgentRequestHandler>>;
  /**
   * May return a promise. The message then counts as taken from the reader when that settles, so a
   * slow receiver holds back its place in the queue.
   */
  onNotification: (method: string, params: unknown) => void | Promise<void>;
  /** Called once at most, with what a log may say. The connection then ends by itself. */
  onTransportError: (error: Error, description: string) => void;
  /** Gets what was wrong, and nothing of what was said. */
  log: (line: string) => void;
}

/**
 * What the agent says goes from the reader through `receive` into the library's queue, then
 * through `dispatch` to a handler, to `onNotification` or to a waiting `request`. What is sent
 * passes the budget, the library and the writer. After a transport failure nothing more is read,
 * but the connection closes only when the messages already queued were dispatched.
 */
export class AcpConnection {
  /** Settles when nothing more can come. */
  readonly closed: Promise<void>;
  private readonly options: AcpConnectionOptions;
  private readonly output: Writable;
  private readonly handlers: ReadonlyMap<string, AgentRequestHandler>;
  private readonly reader: NdJsonReader;
  private readonly writer: NdJsonWriter;
  private readonly link: MessageConnection;
  private readonly budget = new OutboundOperationBudget(OPERATION_LIMITS);
  private readonly admission: AcpInboundHandlerAdmission;
  /** What the agent has asked, and was not answered yet. */
  private readonly questions = new Set<AbortController>();
  /** Of the message that was just to be sent. The library tells no more than its text. */
  private refusal: Error | undefined;
  /**
   * The first transport error. It is kept as the cause for whatever fails later because the
   * connection is gone.
   */
  private failure: Error | undefined;
  /** Messages that were read, and lie in the library's queue. */
  private undispatched = 0;
  private hasEnded = false;
  private heardAt = Date.now();
  private readonly end = createDeferred();

  constructor(input: Readable, output: Writable, options: AcpConnectionOptions) {
    this.options = options;
    this.closed = this.end.promise;
    this.output = output;
    this.handlers = new Map(Object.entries(options.handlers));
    const limits = { ...STREAM_LIMITS, ...options.limits };
    // Reader and writer share both ledgers, because a request and its answer travel in opposite
    // directions.
    const outstanding = new BoundedOutstandingRequestLedger(OPERATION_LIMITS);
    const inbound = new BoundedInboundRequestLedger(OPERATION_LIMITS);
    this.reader = new NdJsonReader(input, {
      limits,
      outstanding,
      inbound,
      // The protocol names its parameters. Handlers need not reckon with a list.
      isAcceptable: ({ params }) => !Array.isArray(params),
      fatalCleanEof: true,
      minimumQueueCharge: MINIMUM_QUEUE_CHARGE,
      onTransportError: error => this.fail(error),
      onFrame: this.reportLargeFrame,
    });
    const { maxFrameBytes } = limits;
    this.writer = new NdJsonWriter(output, {
      maxFrameBytes,
      outstanding,
      inbound,
      budget: this.budget,
      onFrame: this.reportLargeFrame,
    });
    const reserveOutboundOperation = (args: unknown) => this.budget.reserve(args);
    this.admission = new AcpInboundHandlerAdmission({
      ...HANDLER_LIMITS,
      fail: error => this.fail(error),
      reserveOutboundOperation,
    });
    // A child that doesn't read any more is mostly about to end, and its last words are still to come.
    output.on('error', error => setTimeout(() => this.fail(error), LAST_WORDS_MS).unref());
    // Must stay last: `connect` starts to listen, and with that the reader begins to read, so
    // reader, writer and admission have to exist by then.
    this.link = createOutboundGuardedConnection(this.connect(), { reserveOutboundOperation });
  }

  /** On the clock of `Date.now`. While this process takes nothing, the agent can't be heard. */
  get lastHeard(): number {
    return this.reader.isFull ? Date.now() : this.heardAt;
  }

  /**
   * Settles with the first of four things: the answer, an error, the timeout or the abort of the
   * signal. Without `timeoutMs` it waits until the connection ends.
   */
  async request<Answer>(
    method: string,
    params: object,
    { timeoutMs, signal, label = method }: AgentRequestOptions = {},
  ): Promise<Answer> {
    signal?.throwIfAborted();
    if (this.hasEnded || !this.output.writable) {
      throw new BridgeChannelClosedError(label, this.failure);
    }
    const cancellation = new CancellationTokenSource();
    // Cleared first, so that a refusal found after the call belongs to this message. It is then
    // copied to a local, as the next message would overwrite the field before this promise
    // settles.
    this.refusal = undefined;
    // The message is written, or refused, before this call returns.
    const answer = this.link.sendRequest<Answer>(method, params, cancellation.token);
    const { refusal } = this;
    return await new Promise((resolve, reject) => {
      const stopWaiting = (reason: unknown) => {
        // Clears the timer and the listener before anything else, so that timeout and abort can't
        // both act on one request.
        settle();
        reject(reason);
        // The answer may still come, and is then taken in silence.
        if (!this.hasEnded) cancellation.cancel();
      };
      const onAbort = () => stopWaiting(signal?.reason);
      const timer =
        timeoutMs === undefined
          ? undefined
          : setTimeout(() => stopWaiting(new BridgeTimeoutError(label, timeoutMs)), timeoutMs);
      const settle = () => {
        clearTimeout(timer);
        signal?.removeEventListener('abort', onAbort);
      };
      signal?.addEventListener('abort', onAbort, { once: true });
      // The refusal goes first because it is the original error, where the library passes on only
      // its text. After a timeout or an abort this still handles a late rejection, but it no
      // longer changes the outcome.
      answer.then(resolve, error => reject(refusal ?? this.explain(error, label))).finally(settle);
    });
  }

  /**
   * Nobody waits for the result: after the end the message is dropped silently, and a failure to
   * send it is just logged.
   */
  notify(method: string, params: object): void {
    if (this.hasEnded) return;
    this.link
      .sendNotification(method, params)
      .catch(error => this.options.log(`${method} was not sent: ${getErrorMessage(error)}`));
  }

  /** Whatever still waits for the agent fails. */
  close(): void {
    if (this.hasEnded) return;
    // Set before `dispose`, which rejects the requests that are still open. `explain` looks at
    // this flag to turn those rejections into a closed channel error. It also makes a second call
    // harmless.
    this.hasEnded = true;
    this.reader.cancel();
    this.link.dispose();
    this.budget.close();
    const reason = new BridgeChannelClosedError('a question of the agent', this.failure);
    // Handlers that still run learn through their signal that nobody waits for their answer.
    // `closed` resolves after that.
    for (const question of this.questions) question.abort(reason);
    this.end.resolve();
  }

  /**
   * An arrow function, as reader and writer get it bare and would otherwise call it without
   * `this`.
   */
  private readonly reportLargeFrame = (frame: ObservedFrame): void => {
    const record = classifyLargePipeFrame(frame);
    if (record) this.options.log(`large message ${JSON.stringify(record)}`);
  };

  /**
   * The first error counts, later ones are ignored. `failure` is set before the callback runs, so
   * a failure reported from within it returns at once.
   */
  private fail(error: Error): void {
    if (this.failure || this.hasEnded) return;
    this.failure = error;
    this.reader.cancel();
    this.options.onTransportError(error, safeTransportFailureDetail(error) ?? error.message);
    this.closeWhenDispatched();
  }

  /** The last words of an agent count, too. */
  private closeWhenDispatched(): void {
    if (this.failure && this.undispatched === 0) this.close();
  }

  /**
   * The library rejects open requests with `PendingResponseRejected` when it is disposed. An agent
   * could answer with the same code, so it means a closed channel only after the end; before that
   * it is passed on as the agent's own error.
   */
  private explain(error: unknown, label: string): unknown {
    if (!(error instanceof ResponseError)) return error;
    const isOwn = error.code === ErrorCodes.PendingResponseRejected;
    if (isOwn && this.hasEnded) return new BridgeChannelClosedError(label, this.failure);
    return new AgentRequestError(error.code, error.message, error.data);
  }

  private connect(): MessageConnection {
    // The library's own events for errors and closing stay silent, since failures of the transport
    // arrive through `fail`.
    const quiet = { onError: Event.None, onClose: Event.None, dispose: () => {} };
    const writer: MessageWriter = {
      ...quiet,
      write: async message => {
        try {
          await this.writer.write(message);
        } catch (error) {
          // Kept for `request`, which reads it right after sending. The error is thrown again so
          // that the library rejects the request too.
          this.refusal = error instanceof Error ? error : new Error(String(error));
          throw error;
        }
      },
      end: () => {},
    };
    const reader = {
      ...quiet,
      onPartialMessage: Event.None,
      listen: (callback: DataCallback) => {
        void this.reader.read(message => this.receive(message, callback));
        return quiet;
      },
    };
    const connection = createMessageConnection(reader, writer, undefined, {
      messageStrategy: {
        handleMessage: (message, next) => {
          // `receive` queues cancellations without counting them, so they must not lower the count
          // here.
          if (isCancellation(message)) return next(message);
          // Lowered before dispatching and checked afterwards: if the transport has failed, the
          // last queued message is still delivered, and then the connection closes.
          this.undispatched--;
          try {
            return this.dispatch(message, () => next(message));
          } finally {
            this.closeWhenDispatched();
          }
        },
      },
      cancellationStrategy: {
        receiver: CancellationReceiverStrategy.Message,
        sender: {
          sendCancellation: (to, requestId) => to.sendNotification(CANCEL_METHOD, { requestId }),
          cleanup: () => {},
        },
      },
    });
    connection.onRequest((method, params, token) => {
      const handler = this.handlers.get(method);
      // Returned, not thrown: the library sends it to the agent as the answer.
      if (!handler) return new ResponseError(ErrorCodes.MethodNotFound, 'Method not found');
      const question = new AbortController();
      this.questions.add(question);
      token.onCancellationRequested(() =>
        question.abort(new Error('The agent has taken its question back')),
      );
      // The question keeps its place among the active handlers until the handler settles. If there
      // is no place left, the handler doesn't run and the whole connection fails.
      const answer = this.admission.run(params, () =>
        withLogSafeAcpError(() => handler(params, question.signal), this.writer.prepareError),
      );
      // On success and failure alike, so that `close` aborts just the questions that are still
      // open.
      return answer.finally(() => this.questions.delete(question));
    });
    // Comes after `onRequest`, so that the first request already finds its handler.
    connection.listen();
    return connection;
  }

  private receive(message: JsonRpcMessage, queue: DataCallback): void {
    this.heardAt = Date.now();
    // Responses have no method and take this way too. Any message, even one that is ignored below,
    // has counted as a sign of life above.
    if (!message.method?.startsWith('$/')) {
      this.undispatched++;
      queue(message);
      return;
    }
    // These messages don't reach `dispatch` in this form, so their place in the reader is given
    // back here.
    this.reader.take(message);
    // The library has another name for it. What else begins like that may be ignored.
    const id = readMember(message.params, 'requestId');
    if (message.method !== CANCEL_METHOD || id === undefined) return;
    // For example, `$/cancel_request` with `requestId` 7 becomes `$/cancelRequest` with `id` 7,
    // which lets the library cancel the token of question 7.
    const cancellation: JsonRpcMessage = {
      jsonrpc: '2.0',
      method: CANCEL_METHOD_OF_LIBRARY,
      params: { id },
    };
    queue(cancellation);
  }

  /** Without an `await` before an update is passed on: an answer must not overtake it. */
  private dispatch(
    message: JsonRpcMessage,
    next: () => void | Promise<void>,
  ): void | Promise<void> {
    const { method } = message;
    // Requests and responses leave the reader's queue at once. What a request costs from here on
    // is counted by the admission of handlers.
    if (isResponse(message) || isRequest(message)) {
      this.reader.take(message);
      return next();
    }
    const taken = () => this.reader.take(message);
    const failed = (error: unknown) =>
      this.options.log(`${method} was not taken: ${getErrorMessage(error)}`);
    try {
      // Called synchronously, so updates arrive in the order in which they were read, and before
      // an answer that follows them. A promise is not awaited for the next message.
      const pending = this.options.onNotification(method ?? '', message.params);
      if (!pending) taken();
      else pending.catch(failed).finally(taken);
    } catch (error) {
      // A receiver that throws must still give the place back, or the queue would slowly fill up.
      // The error is logged and the connection goes on.
      taken();
      failed(error);
    }
  }
}

function isCancellation({ method }: JsonRpcMessage): boolean {
  return method === CANCEL_METHOD_OF_LIBRARY;
}

const CANCEL_METHOD = '$/cancel_request';
const CANCEL_METHOD_OF_LIBRARY = '$/cancelRequest';
const LAST_WORDS_MS = 1_000;
const MIB = 1024 * 1024;

/**
 * One frame may be as large as half of what the queue holds. Options can replace these values one
 * by one.
 */
const STREAM_LIMITS: NdJsonStreamLimits = {
  maxFrameBytes: 64 * MIB,
  maxQueuedMessages: 4_096,
  maxQueuedBytes: 128 * MIB,
};
const MINIMUM_QUEUE_CHARGE = 1_024;
/**
 * Used three times, for the budget and for each ledger, and each of them counts for itself.
 */
const OPERATION_LIMITS = { maxQueuedMessages: 4_096, maxQueuedBytes: 256 * MIB };
/**
 * A question costs at least 2,048 bytes, so 1,024 small ones make about 2 MiB: they run out of
 * places long before they run out of bytes.
 */
const HANDLER_LIMITS = { maxActiveHandlers: 1_024, maxActiveHandlerBytes: 512 * MIB };
