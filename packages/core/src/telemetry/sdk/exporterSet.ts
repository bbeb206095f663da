import type { LogRecordExporter } from '@opentelemetry/sdk-logs';
import type { MetricReader } from '@opentelemetry/sdk-metrics';
import type { SpanExporter } from '@opentelemetry/sdk-trace-node';
import type { LogToSpanProcessor } from './logToSpanProcessor.ts';

/** Whatever carries telemetry out of the process. What is missing is not exported. */
export interface ExporterSet {
  spanExporter?: SpanExporter;
  logExporter?: LogRecordExporter;
  metricReader?: MetricReader;
  /** Takes the place of a log exporter. */
  logToSpanProcessor?: LogToSpanProcessor;
  /** Where all of it goes over HTTP. */
  urls?: string[];
}

export const METRIC_INTERVAL_MS = 10_000;
