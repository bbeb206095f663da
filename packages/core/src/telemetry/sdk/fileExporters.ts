/** Write telemetry into a local file: one JSON document after the other. */
import { constants, createWriteStream, mkdirSync, openSync, type WriteStream } from 'node:fs';
import { dirname } from 'node:path';
import { type ExportResult, ExportResultCode } from '@opentelemetry/core';
import type { LogRecordExporter, ReadableLogRecord } from '@opentelemetry/sdk-logs';
import {
  AggregationTemporality,
  type PushMetricExporter,
  type ResourceMetrics,
} from '@opentelemetry/sdk-metrics';
import type { ReadableSpan, SpanExporter } from '@opentelemetry/sdk-trace-node';

type Report = (result: ExportResult) => void;

// To open a pipe without a reader would wait for one, and so would the end of the program.
const { O_NONBLOCK = 0 }: Partial<typeof constants> = constants;
const APPEND_FLAGS = constants.O_WRONLY | constants.O_APPEND | constants.O_CREAT | O_NONBLOCK;

class FileExporter {
  private readonly stream: WriteStream;

  constructor(path: string) {
    try {
      mkdirSync(dirname(path), { recursive: true });
    } catch {
      // To open the file fails, too, and says what is wrong.
    }
    this.stream = createWriteStream(path, { fd: openSync(path, APPEND_FLAGS, 0o600) });
    // Without a listener a full disk would end the program.
    this.stream.on('error', () => {});
  }

  serialize(item: unknown): string {
    const ancestors: unknown[] = [];
    const replace = function (this: unknown, _key: string, value: unknown): unknown {
      if (typeof value === 'bigint') return String(value);
      if (typeof value !== 'object' || value === null) return value;
      // `this` holds the value, so whatever lies behind it on the list is done.
      while (ancestors.length > 0 && ancestors.at(-1) !== this) ancestors.pop();
      if (ancestors.includes(value)) return '[Circular]';
      ancestors.push(value);
      return value;
    };
    return `${JSON.stringify(item, replace, 2)}\n`;
  }

  shutdown(): Promise<void> {
    return new Promise(resolve => {
      if (this.stream.closed) return resolve();
      this.stream.once('close', () => resolve());
      this.stream.end();
    });
  }

  protected write(items: readonly unknown[], report: Report): void {
    const text = items.map(item => this.serialize(item)).join('');
    this.stream.write(text, error =>
      report(error ? { code: ExportResultCode.FAILED, error } : { code: ExportResultCode.SUCCESS }),
    );
  }
}

export class FileSpanExporter extends FileExporter implements SpanExporter {
  export(spans: ReadableSpan[], report: Report): void {
    this.write(spans.map(toPlainSpan), report);
  }
}

/** The ids of a span stand behind functions, which JSON leaves out. */
function toPlainSpan(span: ReadableSpan): object {
  const { name, kind, parentSpanContext, startTime, endTime, status, attributes } = span;
  const { links, events, duration, resource, instrumentationScope } = span;
  return {
    name,
    kind,
    spanContext: span.spanContext(),
    parentSpanContext,
    startTime,
    endTime,
    duration,
    status,
    attributes,
    links,
    events,
    instrumentationScope,
    resource: { attributes: resource.attributes },
  };
}

export class FileLogExporter extends FileExporter implements LogRecordExporter {
  export(records: ReadableLogRecord[], report: Report): void {
    this.write(records.map(toPlainRecord), report);
  }

  async forceFlush(): Promise<void> {}
}

function toPlainRecord(record: ReadableLogRecord): object {
  const { hrTime, hrTimeObserved, spanContext, severityText, severityNumber, body } = record;
  const { eventName, attributes, resource, instrumentationScope } = record;
  return {
    hrTime,
    hrTimeObserved,
    spanContext,
    severityText,
    severityNumber,
    body,
    eventName,
    attributes,
    instrumentationScope,
    resource: { attributes: resource.attributes },
  };
}

export class FileMetricExporter extends FileExporter implements PushMetricExporter {
  export(metrics: ResourceMetrics, report: Report): void {
    const { resource, scopeMetrics } = metrics;
    this.write([{ resource: { attributes: resource.attributes }, scopeMetrics }], report);
  }

  getPreferredAggregationTemporality(): AggregationTemporality {
    return AggregationTemporality.CUMULATIVE;
  }

  async forceFlush(): Promise<void> {}
}
