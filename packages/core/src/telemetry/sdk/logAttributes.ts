import type { LogAttributes } from '@opentelemetry/api-logs';
import { hideUsedKeysIn } from '../../secrets/usedKeys.ts';
import { jsonValue } from '../genAi/genAiJson.ts';
import type { TelemetryAttributes } from './telemetrySdk.ts';

/**
 * The library leaves a structure out in which the same object stands twice, as the arguments and the result
 * of a tool may have it. In a copy each place has its own. The user's keys stay here.
 */
export function toLogAttributes(attributes: TelemetryAttributes): LogAttributes {
  const copies = Object.entries(attributes).map(
    ([name, value]) => [name, hideUsedKeysIn(jsonValue(value))] as const,
  );
  return Object.fromEntries(copies.filter(([, copy]) => copy !== undefined));
}
