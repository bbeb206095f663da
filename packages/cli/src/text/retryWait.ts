import type { RetryInfo } from '@tarn-code/core/engine/client/turnEvents';
import { describeRetryWait } from '@tarn-code/core/engine/retry/retryWait';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';

export function explainRetryWait(info: RetryInfo): string {
  return `${sanitizeLine(info.message)} ${describeRetryWait(info)}.`;
}
