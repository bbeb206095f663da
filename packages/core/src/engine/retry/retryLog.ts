import { createDebugLogger } from '../../log/debugLogger.ts';
import { redactLogCredentials } from '../../log/logRedaction.ts';
import type { RetryHeartbeat } from '../../utils/async/retryWait.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import type { RateLimitErrorDetails } from './errorClassification.ts';

export function logRetryAttempt(
  attempt: number,
  error: unknown,
  diagnostics: RateLimitErrorDetails,
  status: number | undefined,
  delayMs: number | undefined,
): void {
  const backoff =
    delayMs === undefined
      ? 'Retrying with backoff...'
      : `Retrying with backoff in ${Math.ceil(delayMs / 1000)}s...`;
  const failure = status === undefined ? 'failed' : `failed with status ${status}`;
  logRetryAtStatusLevel(status, `Attempt ${attempt} ${failure}. ${backoff}`, diagnostics, error);
}

/** A provider may ask for minutes. The log shows that the program is not stuck. */
export function logRetryWait({ attempt, remainingMs }: RetryHeartbeat): void {
  logger.debug(`Attempt ${attempt + 1} follows in ${Math.ceil(remainingMs / 1000)}s.`);
}

/** Being throttled is daily life; a server that fails is worth a warning. */
function logRetryAtStatusLevel(
  status: number | undefined,
  line: string,
  diagnostics: RateLimitErrorDetails,
  error: unknown,
): void {
  const log = status === 429 ? logger.info : logger.warn;
  log(line, diagnostics, redactLogCredentials(getErrorMessage(error)));
}

const logger = createDebugLogger('RETRY');
