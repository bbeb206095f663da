import { appendFileSync } from 'node:fs';
import { appendFile, mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { inspect } from 'node:util';
import { Storage } from '../config/storage/storage.ts';
import { debugSessionContext, sessionIdContext } from '../runtime/asyncContexts.ts';
import { hideUsedKeys } from '../secrets/usedKeys.ts';
import { stripAnsiAndControl } from '../utils/text/sanitizeText.ts';
import { setWarningWriter } from '../utils/warnings.ts';
import { updateLatestDebugLogAlias } from './latestLogAlias.ts';

export type DebugLogLevel = 'DEBUG' | 'INFO' | 'WARN' | 'ERROR';

export interface DebugLogger {
  /** Whether there is a session to log for. */
  isEnabled(): boolean;
  debug(...values: unknown[]): void;
  info(...values: unknown[]): void;
  warn(...values: unknown[]): void;
  error(...values: unknown[]): void;
}

/** Whatever can name the session whose log is written, such as its `Config`. */
export interface DebugSession {
  getSessionId(): string;
}

export interface TraceContext {
  traceId: string;
  spanId: string;
  /** 1 when the span is exported. */
  traceFlags: number;
}

/**
 * Logs to the file of the session on whose behalf the code runs, never to the terminal. A call
 * neither fails nor waits for the disk.
 */
export function createDebugLogger(tag = ''): DebugLogger {
  const log =
    (level: DebugLogLevel) =>
    (...values: unknown[]): void => {
      const session = getActiveSession();
      if (session) writeLog(session, level, tag, values);
    };
  return {
    isEnabled: () => getActiveSession() !== undefined,
    debug: log('DEBUG'),
    info: log('INFO'),
    warn: log('WARN'),
    error: log('ERROR'),
  };
}

setWarningWriter((tag, message, error) => {
  createDebugLogger(tag).warn(message, ...(error === undefined ? [] : [error]));
});

/** The session of code that runs in no context of its own. */
export function setDebugLogSession(session: DebugSession | undefined): void {
  processWideSession = session;
}

let processWideSession: DebugSession | undefined;

export function getActiveSession(): DebugSession | undefined {
  const session = debugSessionContext.getStore();
  if (session !== undefined) return session || undefined;
  const sessionId = sessionIdContext.getStore();
  return sessionId ? { getSessionId: () => sessionId } : processWideSession;
}

export function isDebugLogFileEnabled(): boolean {
  const value = process.env['TARN_DEBUG_LOG_FILE']?.trim().toLowerCase() ?? '';
  return !['0', 'false', 'off', 'no'].includes(value);
}

/** Telemetry says which span is active; the log itself knows no tracing library. */
export function setTraceContextReader(reader: (() => TraceContext | undefined) | undefined): void {
  readTraceContext = reader;
}

/** The span that is active where this is called, if there is any. */
export function getTraceContext(): TraceContext | undefined {
  return readTraceContext?.();
}

let readTraceContext: (() => TraceContext | undefined) | undefined;

export function writeLog(
  session: DebugSession,
  level: DebugLogLevel,
  tag: string,
  values: readonly unknown[],
): void {
  if (!isDebugLogFileEnabled()) return;
  try {
    const sessionId = session.getSessionId();
    const line = buildLogLine(level, formatArgs(values), tag, readTraceContext?.());
    const path = Storage.getDebugLogPath(sessionId);
    updateLatestDebugLogAlias(sessionId, path, ensureDebugDirExists);
    appendInOrder(path, line);
  } catch {
    // Logging must never be the reason why something else fails.
  }
}

export function buildLogLine(
  level: DebugLogLevel,
  message: string,
  tag?: string,
  trace?: TraceContext,
): string {
  const tagPart = tag ? ` [${tag}]` : '';
  const tracePart = trace ? ` [trace_id=${trace.traceId} span_id=${trace.spanId}]` : '';
  return `${new Date().toISOString()} [${level}]${tagPart}${tracePart} ${message}\n`;
}

function formatArgs(values: readonly unknown[]): string {
  return hideUsedKeys(stripAnsiAndControl(values.map(formatValue).join(' ')));
}

function formatValue(value: unknown): string {
  if (typeof value === 'string') return value;
  try {
    return inspect(value, {
      depth: 4,
      breakLength: Number.POSITIVE_INFINITY,
      maxStringLength: 10_000,
    });
  } catch {
    return '[unprintable value]';
  }
}

/** Whether the log lacks lines that could not be written. It stays so for the life of the process. */
export function isDebugLogIncomplete(): boolean {
  return hasFailed;
}

let hasFailed = false;

/** Lines that wait for the disk, by file. */
const queues = new Map<string, LogQueue>();

interface LogQueue {
  lines: string[];
  written: Promise<void>;
  endRest: () => void;
}

/**
 * The system may reorder appends that run side by side, so each file has one writer. It takes all
 * lines that have gathered in one append, and rests after each: a busy session logs all the time.
 */
function appendInOrder(path: string, line: string): void {
  const known = queues.get(path);
  if (known) {
    known.lines.push(line);
    return;
  }
  if (queues.size === 0) process.once('exit', writeRest);
  const queue: LogQueue = { lines: [line], written: Promise.resolve(), endRest: () => {} };
  queues.set(path, queue);
  queue.written = writeGathered(path, queue);
}

async function writeGathered(path: string, queue: LogQueue): Promise<void> {
  const { lines } = queue;
  while (lines.length > 0) {
    await ensureFolder(dirname(path));
    try {
      await appendFile(path, lines.splice(0).join(''), { mode: 0o600 });
    } catch {
      // The folder may have been cleaned away; the next lines make it again.
      pendingFolder = undefined;
      hasFailed = true;
    }
    if (flushes > 0) continue;
    await new Promise<void>(resolve => {
      queue.endRest = resolve;
      setTimeout(resolve, REST_MS).unref();
    });
  }
  queues.delete(path);
  if (queues.size === 0) process.off('exit', writeRest);
}

const REST_MS = 50;
let flushes = 0;

/** Waits until the lines logged so far have reached their files. */
export async function flushDebugLog(): Promise<void> {
  flushes++;
  try {
    await Promise.all(
      [...queues.values()].map(queue => {
        queue.endRest();
        return queue.written;
      }),
    );
  } finally {
    flushes--;
  }
}

/** The process ends without a flush, for example by an error. */
function writeRest(): void {
  for (const [path, { lines }] of queues) {
    try {
      if (lines.length > 0) appendFileSync(path, lines.splice(0).join(''), { mode: 0o600 });
    } catch {
      // Nobody is left who could be told.
    }
  }
}

/** Creates the debug folder once for each place where it has to lie; never fails. */
export function ensureDebugDirExists(): Promise<void> {
  return ensureFolder(Storage.getGlobalDebugDir());
}

let pendingFolder: { path: string; created: Promise<void> } | undefined;

function ensureFolder(path: string): Promise<void> {
  if (pendingFolder?.path !== path) pendingFolder = { path, created: createFolder(path) };
  return pendingFolder.created;
}

async function createFolder(path: string): Promise<void> {
  try {
    await mkdir(path, { recursive: true, mode: 0o700 });
  } catch {
    hasFailed = true;
    // The next line tries again.
    if (pendingFolder?.path === path) pendingFolder = undefined;
  }
}
