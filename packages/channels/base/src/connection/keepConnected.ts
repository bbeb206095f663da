import { delay } from '@tarn-code/core/utils/async/skippableDelay';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';

export interface ConnectionOptions {
  signal: AbortSignal;
  /** With nothing when the connection is well again. */
  reportProblem: (text?: string) => void;
}

/**
 * Repeats a piece of work, such as a long poll, until the signal ends it. After a failure it waits, and
 * longer each time. Never fails.
 */
export async function keepConnected(
  work: () => Promise<void>,
  { signal, reportProblem }: ConnectionOptions,
): Promise<void> {
  let waitMs = FIRST_WAIT_MS;
  while (!signal.aborted) {
    try {
      await work();
      if (waitMs > FIRST_WAIT_MS) reportProblem();
      waitMs = FIRST_WAIT_MS;
    } catch (error) {
      if (signal.aborted) return;
      reportProblem(getErrorMessage(error));
      await delay(Math.max(waitMs, readRetryAfter(error)), signal).promise.catch(() => {});
      waitMs = Math.min(waitMs * 2, LONGEST_WAIT_MS);
    }
  }
}

/** Platforms say how long they want to be left alone. */
function readRetryAfter(error: unknown): number {
  const wanted = error instanceof Error && 'retryAfterMs' in error ? error.retryAfterMs : 0;
  return typeof wanted === 'number' ? wanted : 0;
}

const FIRST_WAIT_MS = 1_000;
const LONGEST_WAIT_MS = 60_000;
