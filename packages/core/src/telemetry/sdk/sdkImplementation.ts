/** Puts the telemetry library together. Only this file and what it loads know it: off, none is read. */
import { randomUUID } from 'node:crypto';
import { context, DiagLogLevel, diag, metrics, trace } from '@opentelemetry/api';
import { logs } from '@opentelemetry/api-logs';
import { globalErrorHandler, setGlobalErrorHandler } from '@opentelemetry/core';
import { resourceFromAttributes } from '@opentelemetry/resources';
import { BatchLogRecordProcessor, LoggerProvider } from '@opentelemetry/sdk-logs';
import { MeterProvider, PeriodicExportingMetricReader } from '@opentelemetry/sdk-metrics';
import { BatchSpanProcessor, NodeTracerProvider } from '@opentelemetry/sdk-trace-node';
import { resolvePath } from '../../config/storage/homeFolder.ts';
import { setTraceContextReader } from '../../log/debugLogger.ts';
import { setShellTracePropagation } from '../../runtime/childTraceContext.ts';
import { hideUsedKeys, rememberUsedKeys } from '../../secrets/usedKeys.ts';
import { contentCapture } from '../genAi/contentCapture.ts';
import { exchangeReporters } from '../genAi/genAiExchange.ts';
import { setGenAiReporters } from '../genAi/reporters.ts';
import { initializeMetrics } from '../metrics/metrics.ts';
import { startPeriodicReport } from '../metrics/periodicReport.ts';
import type { TelemetryConfig } from '../telemetryConfig.ts';
import { getAttributeLengthLimit } from '../tracing/attributeLengthLimit.ts';
import { followHttpRequests } from '../tracing/httpSpans.ts';
import {
  createSessionRootContext,
  emitSessionEnd,
  emitSessionStart,
  getCurrentSessionId,
  setSessionContext,
} from '../tracing/sessionContext.ts';
import { endOpenSpans } from '../tracing/spanRegistry.ts';
import { startModelCallSpan, tracing } from '../tracing/spans.ts';
import { setTracing } from '../tracing/tracing.ts';
import {
  createExportErrorHandler,
  createTelemetryDiagLogger,
  createTerseDiagLogger,
} from './diagnostics.ts';
import {
  type OtlpSignal,
  parseOtlpEndpoint,
  resolveHttpOtlpUrl,
  validateUrl,
} from './endpoints.ts';
import { type ExporterSet, METRIC_INTERVAL_MS } from './exporterSet.ts';
import type { TelemetryHost } from './initializeTelemetry.ts';
import { toLogAttributes } from './logAttributes.ts';
import { noticeMissingCollector } from './missingCollector.ts';
import {
  coerceStringResourceAttributes,
  parseOtelResourceAttributes,
} from './resourceAttributes.ts';
import { DEFAULT_SENSITIVE_SPAN_ATTRIBUTE_MAX_LENGTH } from './sensitiveAttributeLength.ts';
import { SessionIdSpanProcessor } from './sessionIdSpanProcessor.ts';
import { SERVICE_NAME } from './telemetryConstants.ts';
import { setTelemetryExport } from './telemetrySdk.ts';
import { UsedKeysSpanProcessor } from './usedKeysSpanProcessor.ts';

export interface StartedTelemetry {
  shutdown(): Promise<void>;
}

/** Gives nothing when the settings name no place for telemetry. */
export async function startTelemetrySdk(
  config: TelemetryHost,
): Promise<StartedTelemetry | undefined> {
  // Comes first, so that what the library reports during the setup below already goes to this
  // logger.
  diag.setLogger(createTerseDiagLogger(), {
    logLevel: DiagLogLevel.WARN,
    suppressOverrideMessage: true,
  });
  setGlobalErrorHandler(createExportErrorHandler());
  const exporters = await createExporters(config.getTelemetrySettings());
  if (!exporters) {
    config.warnings.push(describeMissingPlace(config.getTelemetrySettings()));
    return undefined;
  }
  rememberCollectorKeys();
  const stopProviders = startProviders(config, exporters);
  installBorders(config);
  const endReports = startPeriodicReport();
  const leaveHttpRequests = followHttpRequests();
  return {
    async shutdown() {
      // The order matters. The session's end is reported while the borders stand, then they are
      // removed so that the program stops reporting, then open spans are ended. A span reaches the
      // exporter only when it ends, so this has to precede stopProviders, which sends the rest.
      const sessionId = getCurrentSessionId();
      if (sessionId !== undefined) emitSessionEnd(sessionId);
      removeBorders();
      leaveHttpRequests();
      endReports();
      endOpenSpans();
      await stopProviders();
    },
  };
}

/** The exporters send these to the collector. Tools that print them must not send them to a model. */
function rememberCollectorKeys(): void {
  for (const signal of ['', 'TRACES_', 'METRICS_', 'LOGS_']) {
    const headers = process.env[`OTEL_EXPORTER_OTLP_${signal}HEADERS`]?.split(',') ?? [];
    // A header is written name=value, and x-key=abc gives abc. Without an equals sign indexOf
    // gives -1, slice starts at 0 and the whole text is remembered.
    rememberUsedKeys(...headers.map(header => header.slice(header.indexOf('=') + 1).trim()));
  }
}

type Settings = ReturnType<TelemetryHost['getTelemetrySettings']>;

/**
 * Runs after createExporters has found no signal with a usable address. The common endpoint is
 * named first, then those of traces, metrics and logs.
 */
function describeMissingPlace({ otlpEndpoint, ...settings }: Settings): string {
  const { otlpTracesEndpoint, otlpMetricsEndpoint, otlpLogsEndpoint } = settings;
  const address = otlpEndpoint || otlpTracesEndpoint || otlpMetricsEndpoint || otlpLogsEndpoint;
  return address
    ? `Telemetry is on, but "${address}" is no address of a collector. Write it like "http://localhost:4317".`
    : 'Telemetry is on, but has nowhere to go. Set "telemetry.otlpEndpoint" or "telemetry.outfile".';
}

/** A file takes the place of a collector; a signal's own endpoint that of the common one. */
async function createExporters(settings: Settings): Promise<ExporterSet | undefined> {
  const { otlpProtocol = 'grpc', otlpEndpoint } = settings;
  if (settings.outfile) {
    const outfile = resolvePath(settings.outfile);
    const { FileLogExporter, FileMetricExporter, FileSpanExporter } = await import(
      './fileExporters.ts'
    );
    return {
      spanExporter: new FileSpanExporter(outfile),
      logExporter: new FileLogExporter(outfile),
      metricReader: new PeriodicExportingMetricReader({
        exporter: new FileMetricExporter(outfile),
        exportIntervalMillis: METRIC_INTERVAL_MS,
        exportTimeoutMillis: METRIC_INTERVAL_MS,
      }),
    };
  }
  const isGrpc = otlpProtocol === 'grpc';
  const common = parseOtlpEndpoint(otlpEndpoint, otlpProtocol);
  // Gives the address for one signal, or undefined. Over HTTP the common address gets the signal's
  // path, such as /v1/traces, while a signal's own address is used with the path it has. Over gRPC
  // the path is cut off in both cases.
  const find = (signal: OtlpSignal, own: string | undefined) => {
    // A signal whose own address is wrong goes nowhere, and not to a server that is meant for others.
    if (own) return isGrpc ? parseOtlpEndpoint(validateUrl(own), 'grpc') : validateUrl(own);
    return common && !isGrpc ? resolveHttpOtlpUrl(common, signal) : common;
  };
  const tracesUrl = find('traces', settings.otlpTracesEndpoint);
  const metricsUrl = find('metrics', settings.otlpMetricsEndpoint);
  const logsUrl = find('logs', settings.otlpLogsEndpoint);
  if (!tracesUrl && !metricsUrl && !logsUrl) return undefined;
  if (isGrpc) {
    const { createGrpcExporters } = await import('./sdkExportersGrpc.ts');
    // createGrpcExporters takes one address, but each signal may have its own, so it is called per
    // signal and one exporter is taken from each result. The empty object leaves that exporter
    // undefined.
    const create = (endpoint?: string) => (endpoint ? createGrpcExporters(endpoint) : {});
    const { spanExporter }: ExporterSet = create(tracesUrl);
    const { metricReader }: ExporterSet = create(metricsUrl);
    const { logExporter }: ExporterSet = create(logsUrl);
    return { spanExporter, metricReader, logExporter };
  }
  // Records may become spans only if no logs endpoint is set: one that is set but wrong must not
  // send log data to the collector for traces. This takes effect when logsUrl is missing, as with
  // an otlpTracesEndpoint and no common endpoint.
  const { createHttpExporters } = await import('./sdkExportersHttp.ts');
  return createHttpExporters({
    tracesUrl,
    metricsUrl,
    logsUrl,
    ...(!settings.otlpLogsEndpoint && {
      logToSpan: {
        includeSensitiveSpanAttributes: settings.includeSensitiveSpanAttributes ?? false,
        diagnosticsSink: message => diag.warn(message),
      },
    }),
  });
}

/**
 * Registers the three providers for the whole process and returns the function that stops them. A
 * signal without an exporter still gets its provider, so callers need no special case.
 */
function startProviders(config: TelemetryHost, exporters: ExporterSet): () => Promise<void> {
  const { spanExporter, logExporter, logToSpanProcessor, metricReader, urls = [] } = exporters;
  const resource = resourceFromAttributes(collectResourceAttributes(config));
  // Processors are called in this order. The batch that takes spans for export stands last, so
  // that UsedKeysSpanProcessor has done its work before.
  const spanProcessors = [
    new SessionIdSpanProcessor(),
    new UsedKeysSpanProcessor(),
    ...(spanExporter ? [new BatchSpanProcessor(spanExporter)] : []),
  ];
  const tracerProvider = new NodeTracerProvider({ resource, spanProcessors });
  tracerProvider.register();
  const processors = [
    ...(logExporter ? [new BatchLogRecordProcessor({ exporter: logExporter })] : []),
    ...(logToSpanProcessor ? [logToSpanProcessor] : []),
  ];
  const loggerProvider = new LoggerProvider({ resource, processors });
  logs.setGlobalLoggerProvider(loggerProvider);
  const meterProvider = new MeterProvider({
    resource,
    readers: metricReader ? [metricReader] : [],
  });
  metrics.setGlobalMeterProvider(meterProvider);

  return async () => {
    const providers = [tracerProvider, loggerProvider, meterProvider];
    // allSettled waits for the other providers when one fails. noticeMissingCollector settles only
    // if each address refuses, and then ends the wait early, with the reason going to the error
    // handler. File and gRPC exporters give no urls; with an empty list it never settles, and the
    // providers alone decide.
    await Promise.race([
      Promise.allSettled(providers.map(provider => provider.shutdown())),
      noticeMissingCollector(urls).then(globalErrorHandler),
    ]);
    // The API keeps the first provider registered for the process, so without this a later start
    // in the same process could not put in its own.
    trace.disable();
    logs.disable();
    metrics.disable();
    context.disable();
  };
}

/** The program's own name and version can't be replaced. */
function collectResourceAttributes(config: TelemetryHost): Record<string, string> {
  const warnings: string[] = [];
  // Later entries win, so the settings override the environment, and either of them may replace
  // the random instance id.
  const attributes = {
    // Else the figures of two processes would be taken for those of one.
    'service.instance.id': randomUUID(),
    ...parseOtelResourceAttributes(process.env['OTEL_RESOURCE_ATTRIBUTES'], warnings),
    ...coerceStringResourceAttributes(config.getTelemetrySettings().resourceAttributes, warnings),
    'service.name': SERVICE_NAME,
    'service.version': config.getCliVersion() ?? 'unknown',
  };
  // The two parsers only collect their complaints. They are told here through the diagnostics
  // logger, and not on the list for the user in config.warnings.
  const logger = createTelemetryDiagLogger();
  for (const warning of warnings) logger.warn(warning);
  return attributes;
}

/** From now on the rest of the program reports to the library. */
function installBorders(config: TelemetryHost): void {
  const sessionId = config.getSessionId();
  setSessionContext(createSessionRootContext(sessionId), sessionId);
  emitSessionStart(sessionId);
  const settings = config.getTelemetrySettings();
  // Changes the shared object in place, so modules that have imported it see the new values. The
  // smaller limit holds: 5000 from the settings and 1000 from getAttributeLengthLimit give 1000.
  Object.assign(contentCapture, {
    isEnabled: settings.includeSensitiveSpanAttributes ?? false,
    maxLength: Math.min(
      settings.sensitiveSpanAttributeMaxLength ?? DEFAULT_SENSITIVE_SPAN_ATTRIBUTE_MAX_LENGTH,
      getAttributeLengthLimit(),
    ),
  });
  // Log bodies and attributes pass through here on their way to the library, and the keys the user
  // signs in with are hidden in both before emit. The part for metrics is what initializeMetrics
  // returns.
  setTelemetryExport({
    emit: (body, attributes) =>
      logs.getLogger(SERVICE_NAME).emit({
        body: hideUsedKeys(body),
        attributes: toLogAttributes(attributes),
      }),
    commonAttributes: getCommonAttributes,
    ...initializeMetrics(getCommonAttributes),
  });
  setGenAiReporters({ ...exchangeReporters, modelCall: startModelCallSpan });
  setTracing(tracing);
  setTraceContextReader(() => trace.getActiveSpan()?.spanContext());
  setShellTracePropagation(config.getOutboundCorrelationPropagateTraceContext());
}

/**
 * Undoes the setters of installBorders; a new setter there needs its counterpart here. Runs before
 * the providers stop, so the program no longer reports while the last data is sent.
 */
function removeBorders(): void {
  setTelemetryExport(undefined);
  setGenAiReporters(undefined);
  setTracing(undefined);
  setTraceContextReader(undefined);
  setShellTracePropagation(false);
}

/**
 * Reads the session id on each call and keeps no copy, so the attributes follow what config
 * reports at that time.
 */
function getCommonAttributes(config: TelemetryConfig): Record<string, string> {
  return { 'session.id': config.getSessionId() };
}
