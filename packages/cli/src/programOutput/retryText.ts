import type { ModelFallbackEvent, RetryInfo } from '@tarn-code/core/engine/client/turnEvents';
import { describeRetryWait } from '@tarn-code/core/engine/retry/retryWait';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';

/** One line for whoever would else look at nothing for a minute. */
export function describeRetry(info: RetryInfo): string {
  return `${sanitizeLine(info.message)} ${describeRetryWait(info)}.`;
}

export function describeFallback({ fromModel, toModel }: ModelFallbackEvent): string {
  return sanitizeLine(`${fromModel} does not answer. ${toModel} takes over.`);
}
