/** The only place where model calls are tried again. Provider clients run without retries. */
import { modelAttemptContext, subagentNameContext } from '../../runtime/asyncContexts.ts';
import { ApiRetryEvent } from '../../telemetry/events/conversationEvents.ts';
import { logApiRetry } from '../../telemetry/modelRequestLoggers.ts';
import { reportSafely } from '../../telemetry/reportSafely.ts';
import type { TelemetryConfig } from '../../telemetry/telemetryConfig.ts';
import { sleepWithHeartbeat } from '../../utils/async/retryWait.ts';
import { parseAndFormatApiError } from '../../utils/errors/apiErrorText.ts';
import { getErrorType } from '../../utils/errors/errors.ts';
import { classifyStreamError } from '../chat/streamFailures.ts';
import type { RetryInfo } from '../client/turnEvents.ts';
import {
  getFailureStatus,
  getRateLimitErrorDetails,
  isRetryableStreamTransportError,
  isThrottle,
  isUnreachable,
} from './errorClassification.ts';
import { isQuotaExhausted, QuotaExhaustedError } from './quotaMessage.ts';
import { getRetryAfterDelayMs, getRetryDelayMs } from './retryDelay.ts';
import { logRetryAttempt, logRetryWait } from './retryLog.ts';

export interface RetryOptions {
  /** The session's `Config`, for telemetry. */
  config: TelemetryConfig;
  model: string;
  promptId?: string;
  authType?: string;
  signal?: AbortSignal;
  maxAttempts?: number;
  /** Shared by several calls whose attempts count together. */
  budget?: RetryBudget;
  /**
   * A failure that came after the last call had counted as successful, such as a stream that broke
   * in mid-answer. The loop begins with judging it and waiting, as after a failure of its own.
   */
  previousFailure?: unknown;
}

export interface RetryBudget {
  /** Attempts made so far. */
  attempts: number;
}

export const DEFAULT_MAX_ATTEMPTS = 7;

/** A wrong address stays wrong, and its owner should hear of it soon. */
const MAX_ATTEMPTS_WITHOUT_SERVER = 4;

/** Runs the operation until it succeeds or trying again makes no sense. */
export async function retryModelCall<T>(
  operation: () => Promise<T>,
  options: RetryOptions & { onRetry?: (notice: RetryInfo) => void },
): Promise<T> {
  const attempts = attemptModelCall(operation, options);
  for (;;) {
    const step = await attempts.next();
    if (step.done) return step.value;
    options.onRetry?.(step.value);
  }
}

/**
 * The same for callers that show the waits: yields a notice when a wait begins, goes on when the
 * next one is asked for, and returns the result.
 */
export async function* attemptModelCall<T>(
  operation: () => Promise<T>,
  options: RetryOptions,
): AsyncGenerator<RetryInfo, T, void> {
  const { signal, budget = { attempts: 0 } } = options;
  if (options.previousFailure !== undefined) {
    yield* waitBeforeRetry(options.previousFailure, budget, options);
  }
  for (;;) {
    signal?.throwIfAborted();
    budget.attempts++;
    try {
      return await modelAttemptContext.run(budget.attempts, operation);
    } catch (error) {
      yield* waitBeforeRetry(error, budget, options);
    }
  }
}

/** Fails with the error when there is to be no further attempt. */
async function* waitBeforeRetry(
  error: unknown,
  budget: RetryBudget,
  options: RetryOptions,
): AsyncGenerator<RetryInfo, void, void> {
  const { signal } = options;
  if (signal?.aborted) throw error;
  const maxAttempts = limitAttempts(error, options.maxAttempts);
  if (isQuotaExhausted(error)) throw new QuotaExhaustedError(error);
  if (!isWorthRetrying(error) || budget.attempts >= maxAttempts) throw error;

  const attempt = budget.attempts;
  const delayMs = Math.round(getRetryDelayMs({ ...DELAYS, attempt, error }));
  reportRetry(error, attempt, delayMs, options);

  const startedAt = performance.now();
  const skip = new AbortController();
  yield {
    message: parseAndFormatApiError(error, options.authType),
    attempt,
    maxRetries: maxAttempts - 1,
    delayMs,
    skipDelay: () => skip.abort(),
  };
  await sleepWithHeartbeat(delayMs - (performance.now() - startedAt), {
    signal,
    skipSignal: skip.signal,
    heartbeatInterval: HEARTBEAT_MS,
    heartbeatFn: logRetryWait,
    attempt,
    error,
  });
}

function limitAttempts(error: unknown, maxAttempts = DEFAULT_MAX_ATTEMPTS): number {
  return isUnreachable(classifyStreamError(error))
    ? Math.min(maxAttempts, MAX_ATTEMPTS_WITHOUT_SERVER)
    : maxAttempts;
}

const HEARTBEAT_MS = 10_000;

const DELAYS = {
  initialDelayMs: 1_000,
  maxDelayMs: 30_000,
  jitterRatio: 0.2,
  retryAfterMode: 'honor',
  retryAfterMaxDelayMs: 300_000,
} as const;

/** Whether the same request can succeed a little later. */
export function isWorthRetrying(error: unknown): boolean {
  const failure = classifyStreamError(error);
  if (failure.kind !== 'provider') {
    return isRetryableStreamTransportError(failure) || isUnreachable(failure);
  }
  // Coming back earlier than the server asks for only burns attempts.
  if ((getRetryAfterDelayMs(error) ?? 0) > DELAYS.retryAfterMaxDelayMs) return false;
  return isThrottle(error) || (getFailureStatus(error) ?? 0) >= 500;
}

function reportRetry(
  error: unknown,
  attempt: number,
  delayMs: number,
  { config, model, promptId }: RetryOptions,
): void {
  const status = getFailureStatus(error);
  logRetryAttempt(attempt, error, getRateLimitErrorDetails(error), status, delayMs);
  const event = new ApiRetryEvent({
    model,
    prompt_id: promptId,
    attempt_number: attempt,
    error_type: getErrorType(error),
    status_code: status,
    retry_delay_ms: delayMs,
    subagent_name: subagentNameContext.getStore(),
  });
  reportSafely(() => logApiRetry(config, event));
}
