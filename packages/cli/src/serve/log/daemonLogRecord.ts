import { inspect } from 'node:util';
import type { TraceContext } from '@tarn-code/core/log/debugLogger';

export type DaemonLogLevel = 'INFO' | 'WARN' | 'ERROR';

/** What a record is about: the session, the workspace, the route. */
export type LogFields = Readonly<Record<string, unknown>>;

export interface DaemonLogRecord {
  level: DaemonLogLevel;
  message: string;
  time: Date;
  /** `error` is written below the record. */
  fields?: LogFields | undefined;
  trace?: TraceContext | undefined;
}

/** One record of the file. It begins a line, and nothing in it can begin another one that looks like a record. */
export function buildDaemonFileLogLine(
  { level, message, time, fields = {}, trace }: DaemonLogRecord,
  runId: string,
  pid: number,
): string {
  const traced = trace ? `traceId=${trace.traceId} spanId=${trace.spanId} ` : '';
  const head = `${time.toISOString()} [${level}] [DAEMON] runId=${runId} pid=${pid} `;
  return `${head}${traced}${renderContext(fields)}${escapeControl(message)}\n${renderError(fields['error'])}`;
}

/** The same for a person at a terminal. */
export function buildStderrLogLine({ message, fields = {} }: DaemonLogRecord): string {
  const context = renderContext(fields).trimEnd();
  const error = renderError(fields['error']);
  return `tarn serve: ${message}${context && ` (${context})`}${error && `\n${error.trimEnd()}`}`;
}

/** Cut between characters, with a note of how long it was. */
export function capUtf8Record(record: string, limit: number): string {
  // No character takes more than three bytes for each unit of the text.
  if (record.length * 3 <= limit) return record;
  const bytes = Buffer.from(record);
  if (bytes.length <= limit) return record;
  const marker = `\n[truncated originalBytes=${bytes.length}]\n`;
  if (marker.length >= limit) return '[truncated]\n'.slice(0, limit);
  let end = limit - marker.length;
  while (end > 0 && isContinuation(bytes[end])) end--;
  return bytes.toString('utf8', 0, end) + marker;
}

function isContinuation(byte: number | undefined): boolean {
  return byte !== undefined && (byte & 0xc0) === 0x80;
}

function renderContext(fields: LogFields): string {
  const items: string[] = [];
  const add = (key: string) => {
    const value = fields[key];
    if (value === undefined || value === null) return;
    items.push(`${escapeControl(key)}=${renderValue(value)}`);
  };
  FIXED_KEYS.forEach(add);
  Object.keys(fields)
    .filter(key => !KNOWN_KEYS.has(key))
    .sort()
    .forEach(add);
  return items.length > 0 ? `${items.join(' ')} ` : '';
}

function renderValue(value: unknown): string {
  const isText = typeof value !== 'object';
  return escapeControl(isText ? String(value) : inspect(value, { breakLength: Infinity }));
}

/** Each line is set in: only a record begins at the margin. */
function renderError(error: unknown): string {
  if (error === undefined || error === null) return '';
  const text = error instanceof Error ? (error.stack ?? String(error)) : inspect(error);
  return text
    .split(/\r\n|\r|\n/)
    .map(line => `    ${escapeControl(line)}\n`)
    .join('');
}

/** A path may hold a line feed, and would forge a record. */
function escapeControl(text: string): string {
  return text.replace(CONTROL, character =>
    JSON.stringify(character).slice(1, -1).replace(CONTROL, escapeCode),
  );
}

function escapeCode(character: string): string {
  return `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`;
}

const CONTROL = /[\p{Cc}\u2028\u2029]/gu;
const FIXED_KEYS = [
  'sessionId',
  'promptId',
  'clientId',
  'workspaceId',
  'workspaceCwd',
  'route',
  'tier',
  'key',
  'path',
];
/** Those of the log itself can't be given by a caller. */
const KNOWN_KEYS: ReadonlySet<string> = new Set([
  ...FIXED_KEYS,
  'runId',
  'pid',
  'traceId',
  'spanId',
  'error',
]);
