/** Turns log records into spans, for collectors that take no log records. */
import {
  type Attributes,
  type HrTime,
  INVALID_SPAN_CONTEXT,
  type SpanContext,
  SpanKind,
  type SpanStatus,
  SpanStatusCode,
} from '@opentelemetry/api';
import { ExportResultCode } from '@opentelemetry/core';
import type { LogRecordProcessor, SdkLogRecord } from '@opentelemetry/sdk-logs';
import {
  RandomIdGenerator,
  type ReadableSpan,
  type SpanExporter,
} from '@opentelemetry/sdk-trace-node';
import { EVENT_TOOL_CALL } from '../events/eventNames.ts';
import { createTelemetryDiagLogger } from './diagnostics.ts';

const DEFAULT_FLUSH_INTERVAL_MS = 5_000;
const DEFAULT_MAX_BUFFER_SIZE = 10_000;
/**
 * Drops within this time of the last warning are counted silently and told with a later one, at
 * shutdown at the latest.
 */
const BUFFER_OVERFLOW_WARNING_INTERVAL_MS = 60_000;
const EXPORT_TIMEOUT_MS = 10_000;
/** The record's own text may hold what the user has typed. */
const LOG_EVENT_ERROR_STATUS_MESSAGE = 'The event reports an error.';

export interface LogToSpanOptions {
  flushIntervalMs?: number;
  includeSensitiveSpanAttributes?: boolean;
  maxBufferSize?: number;
  diagnosticsSink?: (message: string) => void;
}

/**
 * A record becomes a span in onEmit and waits in the buffer until the timer, forceFlush or
 * shutdown hands the whole buffer to the exporter. One export runs at a time, and what comes in
 * meanwhile waits for the next. At the limit the oldest spans go first.
 */
export class LogToSpanProcessor implements LogRecordProcessor {
  private readonly spanExporter: SpanExporter;
  private readonly includeSensitiveSpanAttributes: boolean;
  private readonly maxBufferSize: number;
  private readonly diagnosticsSink: (message: string) => void;
  private readonly timer: NodeJS.Timeout;
  private buffer: ReadableSpan[] = [];
  private inFlightExport: Promise<void> | undefined;
  private isShutdown = false;
  private droppedSpansSinceLastBufferWarning = 0;
  private totalDroppedSpans = 0;
  private lastBufferOverflowWarningMs: number | undefined;

  constructor(
    spanExporter: SpanExporter,
    options: LogToSpanOptions | number = {},
    maxBufferSize?: number,
  ) {
    // A plain number is the flush interval, and the third parameter counts only in that form. With
    // an object, maxBufferSize is read from the object.
    const given: LogToSpanOptions =
      typeof options === 'number' ? { flushIntervalMs: options, maxBufferSize } : options;
    this.spanExporter = spanExporter;
    this.includeSensitiveSpanAttributes = given.includeSensitiveSpanAttributes ?? false;
    this.maxBufferSize = normalizeMaxBufferSize(given.maxBufferSize);
    this.diagnosticsSink =
      given.diagnosticsSink ?? (message => createTelemetryDiagLogger().warn(message));
    this.timer = setInterval(
      () => void this.flush(),
      given.flushIntervalMs ?? DEFAULT_FLUSH_INTERVAL_MS,
    );
    this.timer.unref();
  }

  onEmit(record: SdkLogRecord): void {
    if (this.isShutdown) return;
    this.buffer.push(toSpan(record, this.includeSensitiveSpanAttributes));
    // With a limit of 2, the third span makes the length 3 and the excess 1, and the span at index
    // 0 is dropped.
    const excess = this.buffer.length - this.maxBufferSize;
    if (excess <= 0) return;
    this.buffer.splice(0, excess);
    this.warnBufferOverflow(excess);
  }

  /** Never fails. Who asks during an export waits for that one. */
  flush(): Promise<void> {
    if (this.inFlightExport) return this.inFlightExport;
    if (this.buffer.length === 0) return Promise.resolve();
    // The exporter gets this array for itself. Spans that arrive during the export go into the new
    // one, and those of a failed export are not put back.
    const spans = this.buffer;
    this.buffer = [];
    // finally runs later than this assignment even if the exporter answers at once, and before
    // those who await the promise go on, so they find the field empty again.
    this.inFlightExport = this.export(spans).finally(() => {
      this.inFlightExport = undefined;
    });
    return this.inFlightExport;
  }

  async forceFlush(): Promise<void> {
    // flush alone would return the running export, which lacks the spans buffered since it began.
    // Waiting for it first lets flush start another with those.
    await this.inFlightExport;
    await this.flush();
  }

  async shutdown(): Promise<void> {
    if (this.isShutdown) return;
    // Set before the first await, so that records emitted during the last export are ignored and a
    // second call returns at once.
    this.isShutdown = true;
    clearInterval(this.timer);
    await this.forceFlush();
    // Tells of drops that the interval has held back. The exporter is closed last, since the flush
    // above still needs it.
    this.emitBufferOverflowWarning();
    await this.spanExporter.shutdown();
  }

  /**
   * Success, refusal, a throw and the timeout all end in resolve, and the failures go to
   * diagnosticsSink. An answer after the timeout can still add its complaint, but resolves nothing
   * more.
   */
  private export(spans: ReadableSpan[]): Promise<void> {
    return new Promise(resolve => {
      const timer = setTimeout(() => {
        this.diagnosticsSink(
          `[LogToSpan] export timeout after ${EXPORT_TIMEOUT_MS}ms (${spans.length} span(s))`,
        );
        resolve();
      }, EXPORT_TIMEOUT_MS);
      timer.unref();
      const settle = (complaint?: string) => {
        clearTimeout(timer);
        if (complaint) this.diagnosticsSink(complaint);
        resolve();
      };
      try {
        this.spanExporter.export(spans, ({ code, error }) =>
          settle(
            code === ExportResultCode.SUCCESS
              ? undefined
              : `[LogToSpan] export failed: code=${code} ${formatExportError(error)}`,
          ),
        );
      } catch (error) {
        const reason =
          error instanceof Error
            ? formatExportError(error)
            : `error=${JSON.stringify(String(error))}`;
        settle(`[LogToSpan] export threw: ${reason}`);
      }
    });
  }

  private warnBufferOverflow(count: number): void {
    this.droppedSpansSinceLastBufferWarning += count;
    this.totalDroppedSpans += count;
    const last = this.lastBufferOverflowWarningMs;
    // Both counts are already raised here, so a silent return loses nothing.
    if (last !== undefined && Date.now() - last < BUFFER_OVERFLOW_WARNING_INTERVAL_MS) return;
    this.emitBufferOverflowWarning();
  }

  private emitBufferOverflowWarning(): void {
    const count = this.droppedSpansSinceLastBufferWarning;
    if (count === 0) return;
    this.droppedSpansSinceLastBufferWarning = 0;
    this.lastBufferOverflowWarningMs = Date.now();
    this.diagnosticsSink(
      `[LogToSpan] buffer exceeded max size (${this.maxBufferSize}); dropped ${count} oldest span(s) since last warning, ${this.totalDroppedSpans} total`,
    );
  }
}

/**
 * Zero, negative numbers, fractions, NaN and Infinity give the default too, so the buffer has a
 * finite limit that holds at least one span.
 */
function normalizeMaxBufferSize(size: number | undefined): number {
  return size !== undefined && Number.isSafeInteger(size) && size > 0
    ? size
    : DEFAULT_MAX_BUFFER_SIZE;
}

const ids = new RandomIdGenerator();

/**
 * The span starts and ends at the record's time and lasts zero. With a span context on the record
 * it becomes a child in that trace; without one it gets a trace of its own, with flag 1 for
 * sampled.
 */
function toSpan(record: SdkLogRecord, includeSensitive: boolean): ReadableSpan {
  const { hrTime, attributes, resource, instrumentationScope } = record;
  const parent = record.spanContext;
  const context: SpanContext = {
    ...(parent ?? INVALID_SPAN_CONTEXT),
    traceId: parent?.traceId ?? ids.generateTraceId(),
    spanId: ids.generateSpanId(),
    traceFlags: parent?.traceFlags ?? 1,
  };
  return {
    name: String(attributes['event.name'] ?? record.body ?? 'log'),
    kind: SpanKind.INTERNAL,
    spanContext: () => context,
    ...(parent && { parentSpanContext: parent }),
    startTime: hrTime,
    endTime: hrTime,
    duration: NO_TIME,
    ended: true,
    status: deriveSpanStatus(attributes),
    attributes: toSpanAttributes(attributes, includeSensitive),
    links: [],
    events: [],
    resource,
    instrumentationScope,
    droppedAttributesCount: 0,
    droppedEventsCount: 0,
    droppedLinksCount: 0,
  };
}

const NO_TIME: HrTime = [0, 0];

/** These hold words of users, models, tools and hooks. */
const SENSITIVE = new Set([
  'prompt',
  'function_args',
  'error',
  'error.message',
  'error_message',
  'request_text',
  'response_text',
  'result',
  'hook_input',
  'hook_output',
  'stdout',
  'stderr',
]);

function toSpanAttributes(
  attributes: SdkLogRecord['attributes'],
  includeSensitive: boolean,
): Attributes {
  // An empty list drops the attribute. An array or object is turned into its JSON text.
  const entries = Object.entries(attributes).flatMap(([name, value]) => {
    if (value === undefined || value === null) return [];
    if (SENSITIVE.has(name) && !includeSensitive) return [];
    // Spans know no objects.
    return [[name, typeof value === 'object' ? JSON.stringify(value) : value] as const];
  });
  return Object.fromEntries(entries);
}

export function deriveSpanStatus(
  attributes: Readonly<Record<string, unknown>> | undefined,
): SpanStatus {
  if (!attributes) return { code: SpanStatusCode.OK };
  const isToolCall = attributes['event.name'] === EVENT_TOOL_CALL;
  // Comes before the search for errors, since a cancelled call may carry an error text and is
  // still no failure.
  if (isToolCall && attributes['status'] === 'cancelled') return { code: SpanStatusCode.UNSET };
  const names = ['error', 'error.message', 'error_message', 'error_type'];
  // Truthiness decides: an empty error text counts as no error.
  return names.some(name => attributes[name])
    ? { code: SpanStatusCode.ERROR, message: LOG_EVENT_ERROR_STATUS_MESSAGE }
    : { code: SpanStatusCode.OK };
}

/**
 * Gives one line such as error="refused" httpCode=503. JSON quoting escapes quotes and line breaks
 * in foreign text, and data is cut to 200 characters before that.
 */
export function formatExportError(error: Error | undefined): string {
  if (!error) return 'error="unknown"';
  const { code, data }: { code?: unknown; data?: unknown } = Object(error);
  return [
    `error=${JSON.stringify(error.message || error.name || 'unknown')}`,
    ...(typeof code === 'number' ? [`httpCode=${code}`] : []),
    ...(typeof data === 'string' && data ? [`data=${JSON.stringify(data.slice(0, 200))}`] : []),
  ].join(' ');
}
