/** Where a collector listens, as users write it. */
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { createTelemetryDiagLogger } from './diagnostics.ts';

/** The common endpoint: for gRPC only the server counts, for HTTP also the path. */
export function parseOtlpEndpoint(
  setting: string | undefined,
  protocol: string,
): string | undefined {
  if (!setting) return undefined;
  const text = setting.trim().replace(/^["']/, '').replace(/["']$/, '');
  try {
    const url = new URL(text);
    // The origin of other schemes than the web's, such as "grpc://host:4317", is the text "null".
    if (protocol === 'grpc' && url.host) return `${url.protocol}//${url.host}`;
    if (protocol !== 'grpc' && /^https?:$/.test(url.protocol)) return url.href;
    throw new Error('it is not like http://localhost:4317');
  } catch (error) {
    diag.error('Invalid OTLP endpoint URL provided:', text, getErrorMessage(error));
    return undefined;
  }
}

/** The endpoint of one signal, which is used as it was written. */
export function validateUrl(value: string | undefined): string | undefined {
  if (!value) return undefined;
  const url = URL.canParse(value) ? new URL(value) : undefined;
  if (!url) diag.error('Invalid OTLP signal endpoint URL, skipping:', value);
  else if (!['http:', 'https:'].includes(url.protocol)) {
    diag.error(`OTLP endpoint must use http or https, got ${url.protocol}`);
  } else if (!url.hostname) diag.error('OTLP endpoint missing hostname');
  else return value;
  return undefined;
}

export type OtlpSignal = keyof typeof OTLP_SIGNAL_PATHS;

const OTLP_SIGNAL_PATHS = {
  traces: 'v1/traces',
  metrics: 'v1/metrics',
  logs: 'v1/logs',
} as const;

export function resolveHttpOtlpUrl(baseEndpoint: string, signal: OtlpSignal): string {
  const url = new URL(baseEndpoint);
  const folder = url.pathname.replace(/(?<!\/)\/+$/, '');
  const path = OTLP_SIGNAL_PATHS[signal];
  if (!folder.endsWith(path)) url.pathname = `${folder}/${path}`;
  return url.href;
}

const diag = createTelemetryDiagLogger();
