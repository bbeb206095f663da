import { delay as startDelay } from './skippableDelay.ts';

export interface RetryWaitContext {
  signal?: AbortSignal;
  /** Ends the wait early, as if the time were over. */
  skipSignal?: AbortSignal;
  /** Milliseconds between two heartbeats. */
  heartbeatInterval: number;
  heartbeatFn?: (heartbeat: RetryHeartbeat) => void;
  attempt: number;
  error: unknown;
}

export interface RetryHeartbeat {
  attempt: number;
  remainingMs: number;
  error: unknown;
}

/** A wait that tells from time to time that it is still going on. */
export async function sleepWithHeartbeat(
  totalMs: number,
  context: RetryWaitContext,
): Promise<void> {
  const { signal, skipSignal, heartbeatInterval, heartbeatFn, attempt, error } = context;
  let remainingMs = totalMs;
  while (remainingMs > 0 && !skipSignal?.aborted) {
    const slice = Math.max(1, Math.min(remainingMs, heartbeatInterval));
    await delay(slice, signal, skipSignal);
    remainingMs -= slice;
    if (remainingMs > 0 && !skipSignal?.aborted) heartbeatFn?.({ attempt, remainingMs, error });
  }
}

export async function delay(
  ms: number,
  signal?: AbortSignal,
  skipSignal?: AbortSignal,
): Promise<void> {
  const { promise, skip } = startDelay(ms, signal);
  skipSignal?.addEventListener('abort', skip, { once: true });
  try {
    await promise;
  } catch (reason) {
    throw new RetryAbortedError(reason);
  } finally {
    skipSignal?.removeEventListener('abort', skip);
  }
}

/** Every caller that looks for a cancellation recognises it as one. */
class RetryAbortedError extends Error {
  override name = 'AbortError';

  constructor(reason: unknown) {
    super('Retry aborted by signal', { cause: reason });
  }
}
