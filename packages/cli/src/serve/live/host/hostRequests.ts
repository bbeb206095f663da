import { randomUUID } from 'node:crypto';

interface WaitingRequest<Result> {
  epoch: number;
  timer: NodeJS.Timeout;
  resolve: (result: Result) => void;
  reject: (error: Error) => void;
}

/** What the daemon has asked the host for. None outlives its time, its call or the host. */
export class HostRequests<Result> {
  private readonly waiting = new Map<string, WaitingRequest<Result>>();

  get size(): number {
    return this.waiting.size;
  }

  /** `send` says whether the host was reached. */
  ask(
    send: (requestId: string) => boolean,
    { epoch = 0, timeoutMs, late, unreached }: RequestTerms,
  ): Promise<Result> {
    return new Promise((resolve, reject) => {
      const requestId = randomUUID();
      const timer = setTimeout(
        () => this.take(requestId)?.reject(new Error(late)),
        timeoutMs,
      ).unref();
      this.waiting.set(requestId, { epoch, timer, resolve, reject });
      if (!send(requestId)) this.take(requestId)?.reject(new Error(unreached));
    });
  }

  /** The request that an answer belongs to, which is settled by the caller. */
  take(requestId: string): WaitingRequest<Result> | undefined {
    const request = this.waiting.get(requestId);
    clearTimeout(request?.timer);
    this.waiting.delete(requestId);
    return request;
  }

  fail(message: string, epoch?: number): void {
    for (const [requestId, request] of this.waiting) {
      if (epoch === undefined || request.epoch === epoch) {
        this.take(requestId)?.reject(new Error(message));
      }
    }
  }
}

interface RequestTerms {
  /** Of the call that the request belongs to. */
  epoch?: number;
  timeoutMs: number;
  late: string;
  unreached: string;
}
