import { sanitizeLine } from '../../utils/text/sanitizeText.ts';
import type { ModelFallbackEvent, RetryInfo } from '../client/turnEvents.ts';

// A user who sees nothing for a minute believes that the program hangs. The interface counts the
// seconds in a text of its own.

/** Why the provider is asked again, and when. */
export function describeRetry(info: RetryInfo): string {
  return `${sanitizeLine(info.message)} ${describeRetryWait(info)}.`;
}

export function describeRetryWait({ attempt, maxRetries, delayMs }: RetryInfo): string {
  return `Trying again in ${Math.ceil(delayMs / 1_000)}s (${attempt}/${maxRetries})`;
}

export function describeFallback({ fromModel, toModel }: ModelFallbackEvent): string {
  return sanitizeLine(`${fromModel} does not answer. ${toModel} takes over.`);
}
