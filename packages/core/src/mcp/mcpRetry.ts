/** Time limits and second attempts for the steps of talking to a tool server. */
import { createDebugLogger } from '../log/debugLogger.ts';
import { delay } from '../utils/async/retryWait.ts';
import { getErrorMessage } from '../utils/errors/errors.ts';

/** The task goes on when its time is up: its caller ends it. */
export async function runWithTimeout<Result>(
  task: Promise<Result>,
  timeoutMs: number,
  label: string,
): Promise<Result> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(
      () =>
        reject(
          new Error(`${TIMED_OUT_PREFIX}${timeoutMs}ms: ${label}. The MCP server may be hung.`),
        ),
      timeoutMs,
    ).unref();
  });
  try {
    return await Promise.race([task, late]);
  } finally {
    clearTimeout(timer);
  }
}

/** How callers recognise that `runWithTimeout` gave up. */
export const TIMED_OUT_PREFIX = 'Timed out after ';

export interface RetryOptions {
  maxRetries?: number;
  baseDelayMs?: number;
  signal?: AbortSignal;
}

export async function retryWithBackoff<Result>(
  operation: () => Promise<Result>,
  label: string,
  {
    maxRetries = DEFAULT_MAX_RETRIES,
    baseDelayMs = DEFAULT_BASE_DELAY_MS,
    signal,
  }: RetryOptions = {},
): Promise<Result> {
  for (let attempt = 0; ; attempt++) {
    try {
      return await operation();
    } catch (error) {
      if (attempt >= maxRetries || !isTransientNetworkError(error)) throw error;
      const wait = baseDelayMs * 2 ** attempt;
      log.info(
        `Transient error on '${label}' (attempt ${attempt + 1}/${maxRetries + 1}), retrying in ${wait}ms: ${getErrorMessage(error)}`,
      );
      await waitOrAbort(wait, signal);
    }
  }
}

async function waitOrAbort(ms: number, signal: AbortSignal | undefined): Promise<void> {
  try {
    await delay(ms, signal);
  } catch (error) {
    throw new Error('Retry aborted', { cause: error });
  }
}

/** Whether a second attempt may help. A sign-in problem never goes away by itself. */
export function isTransientNetworkError(error: unknown): boolean {
  if (!error) return false;
  if (PERMANENT_RPC_CODES.has(readCode(error))) return false;
  const message = getErrorMessage(error);
  if (message.includes('401') || message.includes('403')) return false;
  return (
    TRANSIENT_CODES.some(code => message.includes(code)) ||
    TRANSIENT_STATUS.test(message) ||
    TRANSIENT_TEXTS.some(text => message.includes(text))
  );
}

/** Answers to a method that the server doesn't have, which is no failure for optional ones. */
export function isMethodNotFound(error: unknown): boolean {
  return readCode(error) === METHOD_NOT_FOUND;
}

function readCode(error: unknown): unknown {
  return typeof error === 'object' && error !== null && 'code' in error ? error.code : undefined;
}

const METHOD_NOT_FOUND = -32601;
const PERMANENT_RPC_CODES: ReadonlySet<unknown> = new Set([METHOD_NOT_FOUND, -32600, -32602]);
const TRANSIENT_CODES = [
  'ECONNRESET',
  'ECONNREFUSED',
  'ETIMEDOUT',
  'EPIPE',
  'EAI_AGAIN',
  'ENOTFOUND',
  'EHOSTUNREACH',
  'ENETUNREACH',
];
const TRANSIENT_STATUS =
  /\b(?:HTTP|status|code)\D{0,8}(?:408|429|50[0234])\b|\b(?:408|429|50[0234]) [A-Z]/i;
const TRANSIENT_TEXTS = ['Connection closed', 'transport error', 'Streamable HTTP connection'];

const DEFAULT_MAX_RETRIES = 3;
const DEFAULT_BASE_DELAY_MS = 500;

const log = createDebugLogger('MCP');
