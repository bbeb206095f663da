/** For collectors that speak OTLP over gRPC. Loaded only when one is set up. */
import { OTLPLogExporter } from '@opentelemetry/exporter-logs-otlp-grpc';
import { OTLPMetricExporter } from '@opentelemetry/exporter-metrics-otlp-grpc';
import { OTLPTraceExporter } from '@opentelemetry/exporter-trace-otlp-grpc';
import { CompressionAlgorithm } from '@opentelemetry/otlp-exporter-base';
import { PeriodicExportingMetricReader } from '@opentelemetry/sdk-metrics';
import { type ExporterSet, METRIC_INTERVAL_MS } from './exporterSet.ts';

export function createGrpcExporters(endpoint: string): ExporterSet {
  // The exporters take every other scheme than this for an encrypted connection, "grpc" too.
  const url = endpoint.startsWith('https:') ? endpoint : endpoint.replace(/^[^:]+:/, 'http:');
  const options = { url, compression: CompressionAlgorithm.GZIP };
  return {
    spanExporter: new OTLPTraceExporter(options),
    logExporter: new OTLPLogExporter(options),
    metricReader: new PeriodicExportingMetricReader({
      exporter: new OTLPMetricExporter(options),
      exportIntervalMillis: METRIC_INTERVAL_MS,
      exportTimeoutMillis: METRIC_INTERVAL_MS,
    }),
  };
}
