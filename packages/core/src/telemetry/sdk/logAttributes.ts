import type { LogAttributes } from '@opentelemetry/api-logs';
import { jsonValue } from '../genAi/genAiJson.ts';
import type { TelemetryAttributes } from './telemetrySdk.ts';

/**
 * The library leaves a structure out in which the same object stands twice, as the arguments and the result
 * of a tool may have it. In a copy each place has its own.
 */
export function toLogAttributes(attributes: TelemetryAttributes): LogAttributes {
  const copies = Object.entries(attributes).map(
    ([name, value]) => [name, jsonValue(value)] as const,
  );
  return Object.fromEntries(copies.filter(([, copy]) => copy !== undefined));
}
