/** Spans that have not ended yet. Each ends once, also when the code that has opened it does not come back. */
import { isSpanContextValid, type Span, SpanStatusCode } from '@opentelemetry/api';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';

interface SpanRecord {
  span: Span;
  parentId: string | undefined;
  lastActivityTime: number;
  /** Something still waits for an answer or a result, however long that takes. */
  isWaiting: boolean;
}

const openSpans = new Map<string, SpanRecord>();
let sweep: NodeJS.Timeout | undefined;

interface RegisterOptions {
  /** Work within it keeps a span alive. */
  parent?: Span | undefined;
  isWaiting?: boolean | undefined;
}

export function registerSpan(
  span: Span,
  { parent, isWaiting = false }: RegisterOptions = {},
): Span {
  // Without an exporter all spans are the same one, which never ends and would be its own parent.
  if (!isSpanContextValid(span.spanContext())) return span;
  const parentId = parent?.spanContext().spanId;
  recordActivity(parentId);
  openSpans.set(span.spanContext().spanId, {
    span,
    parentId,
    isWaiting,
    lastActivityTime: Date.now(),
  });
  if (!sweep) {
    sweep = setInterval(endAbandonedSpans, SWEEP_INTERVAL_MS);
    sweep.unref();
  }
  return span;
}

/** Keeps a span and all around it from being taken for abandoned. */
export function recordActivity(spanId: string | undefined): void {
  const now = Date.now();
  for (const record of getAncestors(spanId)) record.lastActivityTime = now;
}

/** Those that are open, the innermost first. */
function* getAncestors(spanId: string | undefined): Generator<SpanRecord> {
  for (let id = spanId; id !== undefined; ) {
    const record = openSpans.get(id);
    if (!record) return;
    yield record;
    id = record.parentId;
  }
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
    warnTelemetryOperationFailed('completion', error);
  }
  span.end();
}

function endAbandonedSpans(): void {
  const limit = Date.now() - TIME_TO_LIVE_MS;
  const needed = new Set<SpanRecord>();
  for (const record of openSpans.values()) {
    if (!record.isWaiting) continue;
    needed.add(record);
    // A prompt waits as long as one of its tools does.
    for (const ancestor of getAncestors(record.parentId)) needed.add(ancestor);
  }
  for (const record of openSpans.values()) {
    if (!needed.has(record) && record.lastActivityTime < limit)
      endSpan(record.span, markAsAbandoned);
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

let lastWarningTime: number | undefined;
let suppressedWarnings = 0;

/** One failing exporter can fail thousands of times. */
function warnTelemetryOperationFailed(operation: string, error: unknown): void {
  const now = Date.now();
  if (lastWarningTime !== undefined && now - lastWarningTime < TELEMETRY_WARNING_INTERVAL_MS) {
    suppressedWarnings += 1;
    return;
  }
  const others =
    suppressedWarnings > 0 ? `; suppressed ${suppressedWarnings} similar warning(s)` : '';
  logger.warn(`OTel span ${operation} failed: ${getErrorMessage(error)}${others}`);
  suppressedWarnings = 0;
  lastWarningTime = now;
}

const TELEMETRY_WARNING_INTERVAL_MS = 60_000;

const logger = createDebugLogger('TELEMETRY');
