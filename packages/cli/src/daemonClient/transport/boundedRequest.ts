import { readMember } from '@tarn-code/core/utils/json/members';
import { DaemonTimeoutError, DaemonUnreachableError } from '../daemonClientErrors.ts';
import { followSignal, toAbortError } from '../stream/abortSignals.ts';
import { MAX_TIMER_DELAY_MS } from './timeouts.ts';

export interface RequestBounds {
  /** For errors: "POST /session/:id/prompt". */
  label: string;
  url: string;
  /** 0 means that there is none. */
  timeoutMs: number;
  signal?: AbortSignal | null | undefined;
}

/** Runs what sends a request, and says clearly why there is no answer if there is none. */
export async function boundRequest<Result>(
  { label, url, timeoutMs, signal }: RequestBounds,
  run: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const controller = new AbortController();
  const unfollow = followSignal(controller, signal);
  const end = () => controller.abort(new DaemonTimeoutError(label, timeoutMs));
  const hasTimeout = timeoutMs > 0 && timeoutMs <= MAX_TIMER_DELAY_MS;
  const timer = hasTimeout ? setTimeout(end, timeoutMs) : undefined;
  try {
    if (signal?.aborted) throw signal.reason;
    return await run(controller.signal);
  } catch (error) {
    if (signal?.aborted) throw toAbortError(signal);
    if (controller.signal.aborted) throw controller.signal.reason;
    // So `fetch` says that the connection has failed, also in the middle of an answer.
    throw error instanceof TypeError ? describeLostRequest(label, url, error) : error;
  } finally {
    clearTimeout(timer);
    unfollow();
  }
}

function describeLostRequest(label: string, url: string, cause: Error): DaemonUnreachableError {
  const page = readMember(readMember(globalThis, 'location'), 'origin');
  const isForeign = typeof page === 'string' && /^https?:/.test(page) && !isBelow(url, page);
  const reason = readMember(cause.cause, 'code') ?? cause.message;
  const hint = isForeign
    ? `Is it running, and was it started with --allow-origin ${page}?`
    : `Is it running? (${reason})`;
  return new DaemonUnreachableError(`${label}: the daemon can't be reached. ${hint}`, cause);
}

/** Pages of the daemon itself may leave out its address. */
function isBelow(url: string, origin: string): boolean {
  return url.startsWith('/') || url.startsWith(`${origin}/`);
}
