/** How long to wait before a failed model call is tried again. */
export interface RetryDelayOptions {
  /** The attempt that has just failed, counted from 1. */
  attempt: number;
  initialDelayMs: number;
  maxDelayMs: number;
  /** Whether the wait that the server asks for counts. */
  retryAfterMode?: 'ignore' | 'honor';
  /** Up to where the server is obeyed; `maxDelayMs` when left out. */
  retryAfterMaxDelayMs?: number;
  error: unknown;
  /** Half the width of the random deviation, as a share of the delay. */
  jitterRatio?: number;
  random?: () => number;
}

/** The longest delay that a timer can count; a longer one would fire at once. */
export const MAX_TIMEOUT_MS = 2_147_483_647;

export function getRetryDelayMs(options: RetryDelayOptions): number {
  const { attempt, initialDelayMs, maxDelayMs, error } = options;
  const { retryAfterMode = 'ignore', retryAfterMaxDelayMs = maxDelayMs } = options;
  const { jitterRatio = 0, random = Math.random } = options;

  const ceiling = Math.min(maxDelayMs, MAX_TIMEOUT_MS);
  const exponent = Math.min(Math.max(1, attempt) - 1, MAX_EXPONENT);
  const backoff = Math.min(initialDelayMs * 2 ** exponent, ceiling);

  const asked = retryAfterMode === 'ignore' ? undefined : getRetryAfterDelayMs(error);
  if (asked) return Math.max(backoff, Math.min(asked, retryAfterMaxDelayMs, MAX_TIMEOUT_MS));

  if (jitterRatio <= 0) return backoff;
  const jitter = backoff * jitterRatio * (2 * random() - 1);
  return Math.min(Math.max(0, backoff + jitter), ceiling);
}

const MAX_EXPONENT = 31;

/** The wait that the server asks for, in seconds or until a date. */
export function getRetryAfterDelayMs(error: unknown): number | undefined {
  const value = (
    getHeaderValue(error, 'retry-after') ?? getHeaderValue(read(error, 'response'), 'retry-after')
  )?.trim();
  if (value === undefined) return undefined;
  if (/^\d+(?:\.\d+)?$/.test(value)) return Math.min(Number(value) * 1000, MAX_TIMEOUT_MS);
  const instant = Date.parse(value);
  if (Number.isNaN(instant)) return undefined;
  return Math.min(Math.max(0, instant - Date.now()), MAX_TIMEOUT_MS);
}

/** A header of the response that an error carries, whatever the client library keeps them in. */
export function getHeaderValue(error: unknown, name: string): string | undefined {
  const headers = read(error, 'headers');
  if (!isObject(headers)) return undefined;
  const get = read(headers, 'get');
  const value =
    typeof get === 'function'
      ? get.call(headers, name)
      : Object.entries(headers).find(([key]) => key.toLowerCase() === name.toLowerCase())?.[1];
  return typeof value === 'string' ? value : undefined;
}

function read(value: unknown, key: string): unknown {
  return isObject(value) ? Reflect.get(value, key) : undefined;
}

function isObject(value: unknown): value is object {
  return typeof value === 'object' && value !== null;
}
