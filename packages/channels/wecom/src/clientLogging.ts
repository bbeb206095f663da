/** What the kit of the platform says, fit for the log of the service. It may quote the secret of the bot. */
import { redactLogCredentials } from '@tarn-code/core/log/logRedaction';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';

export interface ClientLogger {
  debug(message: string): void;
  info(message: string): void;
  warn(message: string): void;
  error(message: string): void;
}

/** Further arguments hold whole messages, so only the first is written. */
export function createWeComLogger(name: string): ClientLogger {
  // Redaction sees the whole message before sanitizeLogText() does, as a changed or shortened
  // secret might no longer be recognized. String() covers a kit that passes something other than
  // text.
  const write = (level: string) => (message: string) =>
    writeLine(name, `SDK ${level}: ${sanitizeLogText(redactLogCredentials(String(message)), 200)}`);
  // What the kit says at debug and info level is dropped.
  return { debug() {}, info() {}, warn: write('warn'), error: write('error') };
}

export function writeLine(name: string, text: string): void {
  writeStderrLineSafe(`[WeCom:${sanitizeLogText(name, 64)}] ${text}`);
}

/** In one line, whatever the kit has thrown. */
export function formatSdkError(error: unknown): string {
  return sanitizeLogText(describeClientError(error), 200);
}

/**
 * Tries the shapes in turn: an Error, a value that is no record, a reply with errcode or errmsg, a
 * closed socket, and at last any other record as JSON.
 */
function describeClientError(error: unknown): string {
  if (error instanceof Error) return redactLogCredentials(error.message);
  if (!isRecord(error)) return redactLogCredentials(String(error));
  const { errcode, errmsg, code, reason, wasClean } = error;
  // One of the two is enough. A missing one prints as empty: { errcode: 40001 } gives
  // "errcode=40001 errmsg=".
  if (typeof errcode === 'number' || typeof errmsg === 'string') {
    return redactLogCredentials(`errcode=${errcode ?? ''} errmsg=${errmsg ?? ''}`);
  }
  const parts = [
    ...(typeof code === 'number' ? [`code=${code}`] : []),
    ...(typeof reason === 'string' ? [`reason=${redactLogCredentials(reason)}`] : []),
    ...(typeof wasClean === 'boolean' ? [`wasClean=${wasClean}`] : []),
  ];
  return parts.length > 0 ? parts.join(' ') : toSafeJson(error);
}

function toSafeJson(record: object): string {
  // JSON.stringify() calls this for nested keys too. Under a sensitive key the value goes as a
  // whole, even if it is an object.
  const hide = (key: string, value: unknown) => {
    if (SENSITIVE_ERROR_FIELDS.has(key.toLowerCase())) return '[REDACTED]';
    return typeof value === 'string' ? redactLogCredentials(value) : value;
  };
  try {
    return JSON.stringify(record, hide);
  } catch {
    // Cycles and BigInt values make JSON.stringify() throw.
    return String(record);
  }
}

/**
 * In lower case, since toSafeJson() lowers a key before it looks here.
 */
const SENSITIVE_ERROR_FIELDS: ReadonlySet<string> = new Set([
  'secret',
  'token',
  'access_token',
  'aeskey',
  'password',
  'authorization',
  'cookie',
]);
