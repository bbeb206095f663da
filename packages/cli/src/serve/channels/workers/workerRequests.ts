/*
 * Pairs orders sent to a channel worker with the results it reports back. ask() stores a promise
 * under a fresh id and sends the order. settle(), the timer, a failed send or failAll() later take
 * that entry out by its id. Removal and settling go through take(), so whichever comes first wins
 * and later ones find nothing.
 */
import { randomUUID } from 'node:crypto';
import type {
  WorkerOrder,
  WorkerReport,
  WorkerRequest,
} from '../../../channels/worker/workerMessages.ts';

/** How long an answer may take, and how many of a kind may be awaited at once. */
const LIMITS: Readonly<Record<WorkerRequest['type'], { timeoutMs: number; atOnce: number }>> = {
  channel_loop_mcp_message: { timeoutMs: 30_000, atOnce: 32 },
  channel_delivery: { timeoutMs: 60_000, atOnce: 100 },
  channel_webhook_task: { timeoutMs: 10_000, atOnce: 100 },
};

/** What a worker has refused, or not answered. */
export class WorkerRequestError extends Error {
  override readonly name = 'WorkerRequestError';
  readonly reason: 'refused' | 'timeout' | 'queue-full' | 'unavailable';
  /** As the worker has named it. */
  readonly code: string | undefined;

  constructor(reason: WorkerRequestError['reason'], message: string, code?: string) {
    super(message);
    this.reason = reason;
    this.code = code;
  }
}

interface OpenRequest {
  type: WorkerRequest['type'];
  resolve: (value: unknown) => void;
  reject: (error: WorkerRequestError) => void;
  timer: NodeJS.Timeout;
}

/** The requests to one process. Each is settled once: by its answer, its time, or the end of the process. */
export class WorkerRequests {
  private readonly open = new Map<string, OpenRequest>();
  private readonly send: (order: WorkerOrder, onFailure: () => void) => void;

  constructor(send: (order: WorkerOrder, onFailure: () => void) => void) {
    this.send = send;
  }

  /**
   * Refuses by a rejected promise, not a throw. The limit counts only open requests of the same
   * type: with 32 loop messages waiting, the 33rd is refused with "queue-full", while a delivery
   * still goes out.
   */
  ask(request: WorkerRequest): Promise<unknown> {
    const { type } = request;
    const { timeoutMs, atOnce } = LIMITS[type];
    const waiting = [...this.open.values()].filter(each => each.type === type).length;
    if (waiting >= atOnce) {
      const error = new WorkerRequestError('queue-full', 'The channel worker is busy.');
      return Promise.reject(error);
    }
    const id = randomUUID();
    return new Promise((resolve, reject) => {
      const timer = setTimeout(
        () => this.fail(id, new WorkerRequestError('timeout', 'The channel worker is too slow.')),
        timeoutMs,
      ).unref();
      // Must be stored before sending: if send reports its failure at once, fail() has to find the
      // entry, or the caller would wait for the timeout.
      this.open.set(id, { type, resolve, reject, timer });
      this.send({ ...request, id }, () =>
        this.fail(id, new WorkerRequestError('unavailable', 'Channel worker is unavailable.')),
      );
    });
  }

  /**
   * A result whose id is no longer open, such as one that comes after its timeout, is dropped
   * silently.
   */
  settle({ id, value, error }: Extract<WorkerReport, { type: 'result' }>): void {
    if (error) this.fail(id, new WorkerRequestError('refused', error.message, error.code));
    else this.take(id)?.resolve(value);
  }

  failAll(message: string): void {
    for (const id of [...this.open.keys()]) {
      this.fail(id, new WorkerRequestError('unavailable', message));
    }
  }

  private fail(id: string, error: WorkerRequestError): void {
    this.take(id)?.reject(error);
  }

  /**
   * Clears the timer as well, so an answered request leaves nothing running.
   */
  private take(id: string): OpenRequest | undefined {
    const request = this.open.get(id);
    this.open.delete(id);
    clearTimeout(request?.timer);
    return request;
  }
}
