import { sanitizeLine } from '../../utils/text/sanitizeText.ts';
import type { RetryInfo } from '../client/turnEvents.ts';

/** For a user who looks at nothing for a minute, and would believe that the program hangs. */
export function describeRetryWait({ message, attempt, maxRetries, delayMs }: RetryInfo): string {
  const seconds = Math.ceil(delayMs / 1_000);
  return `${sanitizeLine(message)} Trying again in ${seconds}s (${attempt}/${maxRetries}).`;
}
