/** Spans that have not ended yet. Each ends once, also when the code that has opened it does not come back. */
import { type Span, SpanStatusCode } from '@opentelemetry/api';
import { createDebugLogger } from '../../log/debugLogger.ts';

interface SpanRecord {
  span: Span;
  lastActivityTime: number;
  /** Something still waits for an answer or a result, however long that takes. */
  isWaiting: boolean;
}

const openSpans = new Map<string, SpanRecord>();
let sweep: NodeJS.Timeout | undefined;

export function registerSpan(span: Span, { isWaiting = false } = {}): Span {
  openSpans.set(span.spanContext().spanId, { span, lastActivityTime: Date.now(), isWaiting });
  if (!sweep) {
    sweep = setInterval(endAbandonedSpans, SWEEP_INTERVAL_MS);
    sweep.unref();
  }
  return span;
}

/** Work within it keeps a span alive. */
export function touchSpan(span: Span | undefined): void {
  const record = span && openSpans.get(span.spanContext().spanId);
  if (record) record.lastActivityTime = Date.now();
}

/** `finish` writes what is known only at the end. */
export function endSpan(span: Span, finish: (span: Span) => void = () => {}): void {
  const { spanId } = span.spanContext();
  if (!openSpans.delete(spanId)) {
    logger.debug(`span ${spanId} already ended (possible TTL sweep race)`);
    return;
  }
  try {
    finish(span);
  } catch (error) {
    logger.warn('A span could not be completed:', error);
  }
  span.end();
}

function endAbandonedSpans(): void {
  const limit = Date.now() - TIME_TO_LIVE_MS;
  for (const { span, lastActivityTime, isWaiting } of openSpans.values()) {
    if (!isWaiting && lastActivityTime < limit) endSpan(span, markAsAbandoned);
  }
}

/** For the end of the process: what is still open is exported with the rest. */
export function endOpenSpans(): void {
  clearInterval(sweep);
  sweep = undefined;
  // The innermost first.
  for (const { span } of [...openSpans.values()].reverse()) endSpan(span, markAsAbandoned);
}

function markAsAbandoned(span: Span): void {
  span.setStatus({ code: SpanStatusCode.UNSET });
  span.setAttribute('tarn-code.abandoned', true);
}

const SWEEP_INTERVAL_MS = 60_000;
const TIME_TO_LIVE_MS = 30 * 60_000;

const logger = createDebugLogger('TELEMETRY');
