import type { ModelFallbackEvent, RetryInfo } from '@tarn-code/core/engine/client/turnEvents';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';

/** One line for whoever would else look at nothing for a minute. */
export function describeRetry({ message, attempt, maxRetries, delayMs }: RetryInfo): string {
  const seconds = Math.ceil(delayMs / 1_000);
  return `${sanitizeLine(message)} Trying again in ${seconds}s (${attempt}/${maxRetries}).`;
}

export function describeFallback({ fromModel, toModel }: ModelFallbackEvent): string {
  return sanitizeLine(`${fromModel} does not answer. ${toModel} takes over.`);
}
