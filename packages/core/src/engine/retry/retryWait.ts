import type { RetryInfo } from '../client/turnEvents.ts';

type Wait = Pick<RetryInfo, 'attempt' | 'maxRetries' | 'delayMs'>;

/** Somebody who sees nothing for a minute believes that the program hangs. */
export function describeRetryWait({ attempt, maxRetries, delayMs }: Wait): string {
  return `Trying again in ${Math.ceil(delayMs / 1_000)}s (${attempt}/${maxRetries})`;
}
