import {
  DaemonHttpError,
  DaemonStreamSilentError,
  DaemonTimeoutError,
  DaemonUnreachableError,
} from '../daemonClientErrors.ts';

/** Whether it may be different the next time. A wrong token or a bad request stays wrong. */
export function isPassingFailure(error: unknown): boolean {
  if (error instanceof DaemonHttpError) {
    const { status, code } = error;
    if (error._daemonTurnError) return false;
    // A daemon that is about to end no longer knows its own address, and refuses all.
    if (status === 403) return code === undefined;
    // No daemon answers a question so: a network that wants a sign-in first shows its own page.
    if (status < 400) return true;
    // While a daemon starts, the proxy in front of it may know nothing of it.
    return status >= 500 || [404, 408, 409, 425, 429].includes(status);
  }
  return (
    error instanceof DaemonUnreachableError ||
    error instanceof DaemonTimeoutError ||
    error instanceof DaemonStreamSilentError
  );
}

/** 0.5, 1, 2 … 30 s, or longer when the daemon says so. */
export function delayBeforeRetry(failures: number, error?: unknown): number {
  const wanted = error instanceof DaemonHttpError ? (error.retryAfterSeconds ?? 0) * 1_000 : 0;
  return Math.max(Math.min(500 * 2 ** failures, LONGEST_DELAY_MS), wanted);
}

const LONGEST_DELAY_MS = 30_000;

/** After that, who waits for the end of a prompt learns that it can't be told. */
export const GIVE_UP_PROMPTS_MS = 20_000;
