import { delay } from '@tarn-code/core/utils/async/skippableDelay';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { GithubError, GithubLoginError } from './githubClient.ts';

export interface RetryOptions {
  retries?: number;
  mayRepeat?: (error: unknown) => boolean;
  signal?: AbortSignal | undefined;
  log: (text: string) => void;
}

/** Every call of the channel passes here. It is repeated after a failure, when GitHub wants that. */
export async function githubApi<Result>(
  call: () => Promise<Result>,
  label: string,
  { retries = 3, mayRepeat = () => true, signal, log }: RetryOptions,
): Promise<Result> {
  for (let attempt = 1; ; attempt++) {
    if (signal?.aborted) throw new Error(`${label} aborted`);
    try {
      return await call();
    } catch (error) {
      const isFinal = attempt >= retries || error instanceof GithubLoginError || !mayRepeat(error);
      if (signal?.aborted || isFinal) throw error;
      const waitMs = chooseWait(error, attempt);
      const status = (error instanceof GithubError && error.status) || 'none';
      log(
        `${label} failed (attempt ${attempt}/${retries}, status=${status}), retrying in ${waitMs}ms: ${getErrorMessage(error)}`,
      );
      await sleepForRetry(waitMs, signal);
    }
  }
}

/** Whether GitHub has certainly not done what it was asked for, and will do it later. */
export function isSurelyUndone(error: unknown): boolean {
  return error instanceof GithubError && (error.isUnsent || isRateLimited(error));
}

/** It is gone, or hidden from this account. Asking again changes nothing. */
export function isOutOfReach(error: unknown): boolean {
  if (!(error instanceof GithubError) || isRateLimited(error)) return false;
  return [403, 404, 410, 451].includes(error.status ?? 0);
}

function isRateLimited({ status, headers }: GithubError): boolean {
  if (status === 429) return true;
  const isLimit = headers?.has('retry-after') || headers?.get('x-ratelimit-remaining') === '0';
  return status === 403 && isLimit === true;
}

function chooseWait(error: unknown, attempt: number): number {
  const backoffMs = 1_000 * 2 ** (attempt - 1);
  const { status, headers } = error instanceof GithubError ? error : {};
  const retryAfter = headers?.get('retry-after');
  if (retryAfter) {
    const seconds = Number(retryAfter);
    return Number.isFinite(seconds) ? limit(seconds * 1_000) : backoffMs;
  }
  const reset = Number(headers?.get('x-ratelimit-reset'));
  const isUsedUp = headers?.get('x-ratelimit-remaining') === '0' && reset > 0;
  if ((status === 403 || status === 429) && isUsedUp) {
    const now = Date.parse(headers?.get('date') ?? '') || Date.now();
    return limit(reset * 1_000 - now) + 1_000;
  }
  return backoffMs;
}

/** GitHub's limits last an hour. */
function limit(waitMs: number): number {
  return Math.min(Math.max(waitMs, 0), 60 * 60_000);
}

async function sleepForRetry(waitMs: number, signal: AbortSignal | undefined): Promise<void> {
  // The next attempt tells that it was stopped.
  await delay(waitMs, signal).promise.catch(() => {});
}
