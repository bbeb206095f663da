/*
 * Decides which failures may pass, and repeats a call after them. The error class carries the
 * codes of the answer, `isRetryableError` reads them, and `retryWithBackoff` asks it after each
 * failed attempt.
 */
import { delay } from '@tarn-code/core/utils/async/skippableDelay';
import { PASSING_ERRORS, SESSION_EXPIRED } from './platform.ts';

/** What the API has refused. */
export class WeixinApiError extends Error {
  override readonly name = 'WeixinApiError';
  /** Of the HTTP answer. */
  readonly status: number;
  readonly ret: number | undefined;
  readonly errcode: number | undefined;

  constructor(message: string, status: number, ret?: number, errcode?: number) {
    super(message);
    this.status = status;
    this.ret = ret;
    this.errcode = errcode;
  }
}

export function isRetryableError(error: unknown): boolean {
  if (!(error instanceof WeixinApiError)) {
    // Below HTTP: no connection, or no answer in time.
    return error instanceof TypeError || (error instanceof Error && 'code' in error);
  }
  const { status, ret, errcode } = error;
  if (errcode === SESSION_EXPIRED) return false;
  // Comes before the look at `ret`, so a passing `errcode` is tried again even when `ret` is set
  // as well.
  if (errcode !== undefined && PASSING_ERRORS.includes(errcode)) return true;
  if (ret) return false;
  return status === 0 || status === 429 || status >= 500;
}

export async function retryWithBackoff<Result>(
  action: (attempt: number) => Promise<Result>,
  retries = 3,
  baseDelayMs = 1_000,
): Promise<Result> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await action(attempt);
    } catch (error) {
      // With the defaults there are up to four attempts, with pauses of 1, 2 and 4 seconds; the
      // fourth failure is thrown as it is.
      if (attempt > retries || !isRetryableError(error)) throw error;
      await delay(baseDelayMs * 2 ** (attempt - 1)).promise;
    }
  }
}
