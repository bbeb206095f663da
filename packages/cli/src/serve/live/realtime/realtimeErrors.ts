import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';

/** Only what is transient can be tried again. For "configuration", the user has to change settings. */
export type RealtimeErrorKind = 'transient' | 'configuration' | 'protocol';

export class TarnRealtimeError extends Error {
  override readonly name = 'TarnRealtimeError';
  readonly code: string;
  readonly kind: RealtimeErrorKind;
  readonly status: number | undefined;
  readonly closeCode: number | undefined;

  constructor(message: string, { code, kind, status, closeCode }: RealtimeErrorDetails) {
    super(message);
    this.code = code;
    this.status = status;
    this.closeCode = closeCode;
    this.kind = kind ?? classifyRealtimeErrorKind(code, message, status);
  }
}

interface RealtimeErrorDetails {
  code: string;
  kind?: RealtimeErrorKind;
  status?: number | undefined;
  closeCode?: number | undefined;
}

export function classifyRealtimeErrorKind(
  code: string | undefined,
  message: string,
  status?: number,
): RealtimeErrorKind {
  const text = `${code ?? ''} ${message}`.toLowerCase();
  const isBusy = status !== undefined && (status === 429 || (status >= 500 && status <= 599));
  if (isBusy || TRANSIENT_CODES.has(code ?? '') || TRANSIENT.test(text)) return 'transient';
  const isRefused = status !== undefined && [400, 401, 403, 404].includes(status);
  return isRefused || CONFIGURATION.test(text) ? 'configuration' : 'protocol';
}

const TRANSIENT_CODES = new Set([
  'connection_closed',
  'connection_failed',
  'connection_timeout',
  'socket_error',
  'send_failed',
]);

const TRANSIENT = new RegExp(
  [
    '\\b429\\b',
    'rate[ _.-]?limit',
    'throttl',
    'limit_requests',
    'limitrequests',
    'resource_?exhausted',
    'limit_burst_rate',
    'insufficient_quota',
    'service_unavailable',
    'internal[ _.-]?error',
    'system[ _.-]?error',
    'modelservicefailed',
    'timeout',
    'temporar',
  ].join('|'),
);

const CONFIGURATION = new RegExp(
  [
    'invalid[ _.-]?(?:api[ _.-]?key|endpoint|model|request)',
    'authentication',
    'unauthori[sz]ed',
    'forbidden',
    'permission',
    'model[ _.-]?not[ _.-]?(?:found|supported)',
  ].join('|'),
);

/** Services repeat the key of the request, and worse, in what they say of it. */
export function sanitizeErrorText(raw: unknown, apiKey: string): string {
  const isText = typeof raw === 'string' || raw instanceof Uint8Array;
  const text = isText ? Buffer.from(raw as string).toString() : 'Tarn Realtime request failed.';
  const clean = sanitizeLine(apiKey ? text.replaceAll(apiKey, '[REDACTED]') : text);
  return clean.slice(0, MAX_ERROR_MESSAGE_CHARS);
}

const MAX_ERROR_MESSAGE_CHARS = 300;

/** The service has answered the upgrade with a status, or there was no connection at all. */
export function describeOpeningFailure(reason: string): TarnRealtimeError {
  const status = readRefusal(reason);
  if (status === undefined) return new TarnRealtimeError(reason, { code: 'socket_error' });
  const message = `Realtime provider rejected the WebSocket upgrade (${status}).`;
  return new TarnRealtimeError(message, { code: `http_${status}`, status });
}

/** "Unexpected server response: 401" */
function readRefusal(text: string): number | undefined {
  const status = /unexpected server response:\s*(\d{3})/i.exec(text)?.[1];
  return status === undefined ? undefined : Number(status);
}

export function describeClose(closeCode: number, reason: string): TarnRealtimeError {
  // Number 1005 says that none was sent.
  const tail = reason && `: ${reason}`;
  const detail = closeCode === 1005 ? '' : ` (${closeCode}${tail})`;
  return new TarnRealtimeError(`Realtime connection closed unexpectedly${detail}.`, {
    code: 'connection_closed',
    closeCode,
    kind: TRANSIENT_CLOSES.has(closeCode)
      ? 'transient'
      : classifyRealtimeErrorKind(undefined, reason),
  });
}

const TRANSIENT_CLOSES = new Set([1001, 1006, 1011, 1012, 1013]);
