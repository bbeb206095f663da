/**
 * What a failed model call says about itself. Provider clients raise exceptions with the parsed body,
 * gateways put JSON or whole event streams into the message, and some errors are plain records.
 */
import { getErrorStatus } from '../../utils/errors/errors.ts';
import { parseJson } from '../../utils/json/parseJson.ts';
import type { StreamErrorClassification } from '../chat/streamFailures.ts';

export interface RateLimitErrorDetails extends ProviderErrorFields {
  statusCode?: number;
  transport: 'sse' | 'http' | 'unknown';
}

export interface ProviderErrorFields {
  providerCode?: string;
  providerMessage?: string;
  requestId?: string;
}

export function getRateLimitErrorDetails(error: unknown): RateLimitErrorDetails {
  const statusCode = getErrorStatus(error);
  const message = getRawErrorMessage(error) ?? '';
  const isFromStream = message.includes('event:error') || message.includes('HTTP_STATUS/');
  return {
    ...(statusCode !== undefined && { statusCode }),
    ...findProviderFields(error),
    transport: isFromStream ? 'sse' : statusCode === undefined ? 'unknown' : 'http',
  };
}

/** Too many requests, or a quota that is used up. */
export function isThrottle(error: unknown): boolean {
  const status = getFailureStatus(error);
  return status === undefined ? isStatuslessThrottle(error) : status === 429;
}

/** Throttling that arrives without an HTTP status, in a body or inside a stream. */
export function isStatuslessThrottle(error: unknown): boolean {
  return [error, ...getJsonPayloads(error)].some(candidate => {
    const source = findErrorSource(candidate);
    if (!source) return false;
    if (THROTTLE_TYPES.has(source.type) || source.code === 'rate_limit_exceeded') return true;
    return source.type === 'invalid_request_error' && asksToWait(decodeMessage(source.message));
  });
}

const THROTTLE_TYPES = new Set(['rate_limit_error', 'overloaded_error']);

function asksToWait(message: string): boolean {
  return (
    /^\s*too many requests\b/i.test(message) && /\b(?:wait|try again|trying again)\b/i.test(message)
  );
}

/** The JSON in an error's message: the data of its event stream, else what stands in braces. */
export function getJsonPayloads(error: unknown): unknown[] {
  const message = getRawErrorMessage(error);
  if (!message) return [];
  const fromEvents = message
    .split(/\r?\n/)
    .filter(line => line.startsWith('data:'))
    .map(line => parseJson(line.slice('data:'.length)))
    .filter(payload => payload !== undefined);
  if (fromEvents.length > 0) return fromEvents;
  const payload = parseJson(message.slice(message.indexOf('{'), message.lastIndexOf('}') + 1));
  return payload === undefined ? [] : [payload];
}

/** The number that tells most about an error: the code in its body, else its HTTP status. */
export function getErrorCode(error: unknown): number | undefined {
  const isText = typeof error === 'string' || error instanceof Error;
  const code =
    toPositiveNumber(toApiErrorRecord(error)?.code) ??
    (isText ? toPositiveNumber(parseApiErrorRecord(getRawErrorMessage(error))?.code) : undefined);
  if (code !== undefined) return code;
  const status = getRawErrorMessage(error) === undefined ? undefined : read(error, 'status');
  return typeof status === 'number' ? status : getErrorStatus(error);
}

/** The HTTP status; gateways answer 400 to what the service behind them refused with a 429. */
export function getFailureStatus(error: unknown): number | undefined {
  const code = getErrorCode(error);
  return code !== undefined && code >= 400 && code < 600 ? code : getErrorStatus(error);
}

/**
 * Why the connection failed. The HTTP client puts the code on a cause; the error itself only says
 * "terminated" or "fetch failed".
 */
export function getTransportCode(error: unknown): string | undefined {
  let link = error;
  for (let depth = 0; depth <= MAX_TRANSPORT_CAUSE_DEPTH && isRecord(link); depth++) {
    const code = read(link, 'code');
    if (typeof code === 'string' && TRANSPORT_CODES.has(code)) return code;
    link = link instanceof Error ? link.cause : undefined;
  }
  return undefined;
}

const MAX_TRANSPORT_CAUSE_DEPTH = 5;

/** After these a new connection has a fair chance. */
const RETRYABLE_STREAM_CODES: ReadonlySet<string> = new Set([
  'ECONNRESET',
  'ETIMEDOUT',
  'UND_ERR_BODY_TIMEOUT',
  'UND_ERR_CONNECT_TIMEOUT',
  'UND_ERR_HEADERS_TIMEOUT',
  'UND_ERR_SOCKET',
]);

const TRANSPORT_CODES: ReadonlySet<string> = new Set([
  ...RETRYABLE_STREAM_CODES,
  'EAI_AGAIN',
  'ECONNABORTED',
  'ECONNREFUSED',
  'EHOSTUNREACH',
  'ENETUNREACH',
  'ENOTFOUND',
  'EPIPE',
]);

export function isRetryableStreamTransportError(failure: StreamErrorClassification): boolean {
  const { kind, transportCode } = failure;
  return (
    kind === 'transport' && transportCode !== undefined && RETRYABLE_STREAM_CODES.has(transportCode)
  );
}

/** What one payload says in the provider's own words. */
export function getProviderFields(payload: unknown): ProviderErrorFields {
  if (!isRecord(payload)) return {};
  const isException = payload instanceof Error;
  const code = read(payload, 'code');
  const message = read(payload, 'message');
  const requestId = [read(payload, 'request_id'), read(payload, 'requestId')].find(isString);
  const providerCode = isProviderCode(code, isException) ? String(code) : undefined;
  const isProviderMessage = !isException || providerCode !== undefined || requestId !== undefined;
  return {
    ...(providerCode !== undefined && { providerCode }),
    ...(isString(message) && isProviderMessage && { providerMessage: message }),
    ...(requestId !== undefined && { requestId }),
  };
}

/** Codes of the platform's exceptions, and numbers that only repeat the HTTP status, say nothing. */
function isProviderCode(code: unknown, isException: boolean): code is string | number {
  if (typeof code === 'number') return code < 100 || code >= 600;
  return isString(code) && !(isException && code.startsWith('ERR_'));
}

export interface ApiErrorRecord {
  code?: unknown;
  message: string;
}

/** The `error` member of a provider's answer to a failed request. */
export function toApiErrorRecord(value: unknown): ApiErrorRecord | undefined {
  const inner = read(value, 'error');
  const message = read(inner, 'message');
  return isString(message) ? { code: read(inner, 'code'), message } : undefined;
}

export function parseApiErrorRecord(text = ''): ApiErrorRecord | undefined {
  const start = text.indexOf('{');
  return start < 0 ? undefined : toApiErrorRecord(parseJson(text.slice(start)));
}

export function getRawErrorMessage(error: unknown): string | undefined {
  const message = isString(error) ? error : read(error, 'message');
  return isString(message) ? message : undefined;
}

/** The provider's words stand in the innermost record; clients and gateways wrap it. */
function findProviderFields(error: unknown): ProviderErrorFields {
  const layers = [error, ...getJsonPayloads(error)].flatMap(candidate => unwrap(candidate));
  const found: ProviderErrorFields = Object.assign({}, ...layers.map(getProviderFields).reverse());
  const type = layers.map(layer => read(layer, 'type')).find(isString);
  if (type && !found.providerCode) found.providerCode = type;
  // The name that provider clients use.
  const requestId = read(error, 'requestID');
  if (isString(requestId)) found.requestId ??= requestId;
  return found;
}

/** A value and the `error` records inside it, the innermost first. */
function unwrap(value: unknown): unknown[] {
  const layers: unknown[] = [];
  let layer = value;
  while (isRecord(layer) && layers.length < MAX_WRAPPINGS) {
    layers.unshift(layer);
    layer = read(layer, 'error');
  }
  return layers;
}

const MAX_WRAPPINGS = 4;

function findErrorSource(
  candidate: unknown,
): { type: string; message: unknown; code: unknown } | undefined {
  for (const layer of unwrap(candidate)) {
    const type = read(layer, 'type');
    const message = read(layer, 'message');
    if (isString(type) && message !== undefined)
      return { type, message, code: read(layer, 'code') };
  }
  return undefined;
}

/** Some gateways put the JSON of the service behind them into the message. */
function decodeMessage(message: unknown): string {
  if (!isString(message)) return '';
  const inner = read(parseJson(message), 'message');
  return isString(inner) ? inner : message;
}

function toPositiveNumber(value: unknown): number | undefined {
  const number = isString(value) && value.trim() === '' ? Number.NaN : Number(value);
  return Number.isFinite(number) && number > 0 ? number : undefined;
}

function isRecord(value: unknown): value is object {
  return typeof value === 'object' && value !== null;
}

function isString(value: unknown): value is string {
  return typeof value === 'string';
}

/** Members of foreign errors may be getters that fail. */
function read(value: unknown, key: string): unknown {
  try {
    return isRecord(value) ? Reflect.get(value, key) : undefined;
  } catch {
    return undefined;
  }
}
