import { isValidContextUsage } from './modelCallSpan.ts';

/** Longer than any honest snapshot. */
const MAX_CONTEXT_USAGE_ATTRIBUTE_LENGTH = 4_096;

/** Nothing for what is no snapshot, and for one that a collector would cut in the middle. */
export function serializeContextUsage(snapshot: object | undefined): string | undefined {
  if (!isValidContextUsage(snapshot)) return undefined;
  const text = JSON.stringify(snapshot);
  return text.length <= getLimit() ? text : undefined;
}

function getLimit(): number {
  const limit = Number(process.env['OTEL_SPAN_ATTRIBUTE_VALUE_LENGTH_LIMIT']);
  return limit > 0
    ? Math.min(limit, MAX_CONTEXT_USAGE_ATTRIBUTE_LENGTH)
    : MAX_CONTEXT_USAGE_ATTRIBUTE_LENGTH;
}
