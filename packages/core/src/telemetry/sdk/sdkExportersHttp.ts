/** For collectors that speak OTLP over HTTP. Loaded only when one is set up. */
import { OTLPLogExporter } from '@opentelemetry/exporter-logs-otlp-http';
import { OTLPMetricExporter } from '@opentelemetry/exporter-metrics-otlp-http';
import { OTLPTraceExporter } from '@opentelemetry/exporter-trace-otlp-http';
import { PeriodicExportingMetricReader } from '@opentelemetry/sdk-metrics';
import type { ExporterSet } from './exporterSet.ts';
import { METRIC_INTERVAL_MS } from './exporterSet.ts';
import { LogToSpanProcessor } from './logToSpanProcessor.ts';

/**
 * An address that is left out switches its signal off.
 */
export interface HttpExporterOptions {
  tracesUrl?: string;
  logsUrl?: string;
  metricsUrl?: string;
  /** Left out: log records never become spans. */
  logToSpan?: {
    includeSensitiveSpanAttributes: boolean;
    diagnosticsSink?: (message: string) => void;
  };
}

/**
 * Each missing address leaves its key out of the result, since spreading undefined adds nothing.
 * With tracesUrl and logToSpan but no logsUrl, two trace exporters go to the same address: one for
 * real spans, and one owned by LogToSpanProcessor, which shuts it down itself.
 */
export function createHttpExporters({
  tracesUrl,
  logsUrl,
  metricsUrl,
  logToSpan,
}: HttpExporterOptions): ExporterSet {
  // The urls let the function that startProviders returns find out that no collector is there and
  // stop waiting.
  return {
    urls: [tracesUrl, logsUrl, metricsUrl].filter(url => url !== undefined),
    ...(tracesUrl && { spanExporter: new OTLPTraceExporter({ url: tracesUrl }) }),
    ...(logsUrl && { logExporter: new OTLPLogExporter({ url: logsUrl }) }),
    // A collector for traces alone gets the records as spans.
    ...(tracesUrl &&
      !logsUrl &&
      logToSpan && {
        logToSpanProcessor: new LogToSpanProcessor(
          new OTLPTraceExporter({ url: tracesUrl }),
          logToSpan,
        ),
      }),
    ...(metricsUrl && {
      metricReader: new PeriodicExportingMetricReader({
        exporter: new OTLPMetricExporter({ url: metricsUrl }),
        exportIntervalMillis: METRIC_INTERVAL_MS,
        exportTimeoutMillis: METRIC_INTERVAL_MS,
      }),
    }),
  };
}
