import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import type { ControlContext } from '../controlContext.ts';

export type RequestPayload = { subtype: string; [field: string]: unknown };

/** Keeps the books on requests in both directions. */
export interface ControlRequests {
  /** Its signal fires when the request is cancelled or takes too long. */
  registerIncomingRequest(requestId: string): IncomingRequest;
  /** Asks the program, and gives the whole response once it has agreed. */
  sendRequest(options: OutgoingRequestOptions): Promise<Record<string, unknown>>;
}

export interface IncomingRequest {
  signal: AbortSignal;
  release(): void;
}

export interface OutgoingRequestOptions {
  timeoutMs: number;
  signal?: AbortSignal;
  write: (requestId: string) => void;
}

export abstract class BaseController {
  protected readonly context: ControlContext;
  protected readonly requests: ControlRequests;
  readonly name: string;

  constructor(context: ControlContext, requests: ControlRequests, name: string) {
    this.context = context;
    this.requests = requests;
    this.name = name;
  }

  /** Fails at once when the request is cancelled, whatever its handler still does. */
  async handleRequest(payload: RequestPayload, requestId: string): Promise<object> {
    const { signal, release } = this.requests.registerIncomingRequest(requestId);
    let fail = () => {};
    const cancelled = new Promise<never>((_resolve, reject) => {
      fail = () => reject(signal.reason);
      signal.addEventListener('abort', fail, { once: true });
    });
    try {
      return await Promise.race([this.handleRequestPayload(payload, signal), cancelled]);
    } finally {
      signal.removeEventListener('abort', fail);
      release();
    }
  }

  cleanup(): void {}

  protected abstract handleRequestPayload(
    payload: RequestPayload,
    signal: AbortSignal,
  ): Promise<object>;
}

export function throwIfAborted(signal: AbortSignal): void {
  if (signal.aborted) throw new Error('Request aborted');
}

/** What the program has answered, beside the envelope. */
export function readPayload(response: Record<string, unknown>): Record<string, unknown> {
  const { payload } = response;
  return isRecord(payload) ? payload : {};
}
