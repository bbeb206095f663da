// Errors come as exceptions of the platform, of client libraries and our own, as parsed JSON bodies
// and as plain texts. Everything here accepts any of them and never fails itself, not even on
// members that throw when they are read.
import { cutText } from '../text/formatters.ts';

/** An error in one text, with the cause that explains it. */
export function getErrorMessage(error: unknown): string {
  try {
    if (isError(error)) return truncateStringifiedErrorMessage(describeWithCause(error));
    if (isPlainRecord(error)) return describeRecord(error);
    return String(error);
  } catch {
    return 'Failed to get error details';
  }
}

export function isNodeError(error: unknown): error is NodeJS.ErrnoException {
  return isError(error) && typeof read(error, 'code') === 'string';
}

/** Whether an error of the system has one of these codes, such as `ENOENT` for a missing file. */
export function hasErrorCode(error: unknown, ...codes: string[]): boolean {
  return isNodeError(error) && codes.includes(error.code ?? '');
}

/** Whether the user or the caller cancelled the work, which is no failure to report. */
export function isAbortError(error: unknown): boolean {
  if (!isObject(error)) return false;
  if (read(error, 'code') === 'ABORT_ERR') return true;
  return (
    isError(error) &&
    (read(error, 'name') === 'AbortError' || getClassName(error) === 'APIUserAbortError')
  );
}

/** The name of the reason for an abort; a time-out gives "TimeoutError". */
export function getAbortReasonName(signal: AbortSignal): string | undefined {
  const name = read(signal.reason, 'name');
  return typeof name === 'string' ? name : undefined;
}

export function normalizeError(value: unknown): Error {
  return isError(value) ? value : new Error(getErrorMessage(value), { cause: value });
}

/** The HTTP status that an error reports in one of the usual places. */
export function getErrorStatus(error: unknown): number | undefined {
  if (!isObject(error)) return undefined;
  const status =
    read(error, 'status') ??
    read(error, 'statusCode') ??
    read(read(error, 'response'), 'status') ??
    read(read(error, 'error'), 'code');
  if (isHttpStatus(status)) return status;

  const message = read(error, 'message');
  const inMessage = typeof message === 'string' && /HTTP_STATUS\/(\d{3})\b/.exec(message)?.[1];
  return inMessage && isHttpStatus(Number(inMessage)) ? Number(inMessage) : undefined;
}

/** A label for counting errors: the kind of error, with the code of its cause. */
export function getErrorType(error: unknown): string {
  if (!isObject(error)) return 'unknown';
  const label = getErrorKind(error);
  const causeCode = isError(error) && read(read(error, 'cause'), 'code');
  return causeCode ? `${label}:${causeCode}` : label;
}

/** What explains an error: the deepest cause with a code, else the deepest that says anything. */
export function describeErrorCause(cause: unknown): string | undefined {
  if (cause === undefined || cause === null) return undefined;
  return describeCodedCause(cause, 0, new Set()) ?? describeCauseFallback(cause);
}

export function describeCodedCause(
  cause: unknown,
  depth: number,
  seen: Set<unknown>,
): string | undefined {
  if (!isObject(cause) || seen.has(cause) || depth >= MAX_CAUSE_DEPTH) return undefined;
  seen.add(cause);

  const members = getAggregatedErrors(cause);
  const fromMembers = joinDistinct(
    members.map(member => describeCodedCause(member, depth + 1, seen)),
  );
  if (fromMembers) return fromMembers;

  const deeper = describeCodedCause(read(cause, 'cause'), depth + 1, seen);
  if (deeper) return deeper;
  const code = read(cause, 'code');
  return typeof code === 'string' && code ? describeSingleError(cause) : undefined;
}

const MAX_CAUSE_DEPTH = 8;

export function describeCauseFallback(cause: unknown, depth = 0): string | undefined {
  const inner = read(cause, 'cause');
  const isDeeper = inner !== undefined && inner !== null && depth < MAX_CAUSE_DEPTH;
  return (
    (isDeeper ? describeCauseFallback(inner, depth + 1) : undefined) ||
    joinDistinct(getAggregatedErrors(cause).map(describeSingleError)) ||
    describeSingleError(cause)
  );
}

/** Code and message of one value, without its causes. */
export function describeSingleError(error: unknown): string | undefined {
  if (isError(error)) {
    const code = read(error, 'code');
    const name = read(error, 'name');
    return (
      combine(typeof code === 'string' ? code : '', read(error, 'message')) ||
      (typeof name === 'string' && name !== 'Error' ? name : '') ||
      undefined
    );
  }
  if (isPlainRecord(error)) {
    const code = read(error, 'code');
    const hasCode = typeof code === 'string' || typeof code === 'number';
    return combine(hasCode ? String(code) : '', read(error, 'message')) || undefined;
  }
  const text = toText(error);
  return text && text !== '[object Object]' ? text : undefined;
}

export function truncateStringifiedErrorMessage(text: string): string {
  if (text.length <= MAX_MESSAGE_LENGTH) return text;
  return `${cutText(text, MAX_MESSAGE_LENGTH - 3)}...`;
}

const MAX_MESSAGE_LENGTH = 4000;

function describeRecord(record: object): string {
  const message = read(record, 'message');
  if (typeof message === 'string' && message.trim()) {
    return truncateStringifiedErrorMessage(describeWithCause(record));
  }
  try {
    const json: string | undefined = JSON.stringify(record);
    return json === undefined ? String(record) : truncateStringifiedErrorMessage(json);
  } catch {
    const description = describeSingleError(record);
    return description ? truncateStringifiedErrorMessage(description) : String(record);
  }
}

function describeWithCause(error: object): string {
  const message = describeLongPath(error) ?? toText(read(error, 'message') ?? '');
  const detail = describeErrorCause(read(error, 'cause'));
  // A refused connection arrives as a list of errors without a message of its own.
  if (!message.trim()) return detail ?? describeErrorCause(error) ?? message;
  return detail && detail !== message ? `${message} (cause: ${detail})` : message;
}

/** The system's own words would name all of the path, and no way out. */
function describeLongPath(error: object): string | undefined {
  const path = read(error, 'code') === 'ENAMETOOLONG' && read(error, 'path');
  if (typeof path !== 'string') return undefined;
  return `The path is too long for this system, choose shorter names: ${cutText(path, MAX_PATH_CHARS)}`;
}

const MAX_PATH_CHARS = 120;

function combine(code: string, message: unknown): string {
  const text = typeof message === 'string' ? message.trim() : '';
  return code && text && !text.includes(code) ? `${code}: ${text}` : text || code;
}

function joinDistinct(texts: Array<string | undefined>): string {
  return [...new Set(texts.filter(Boolean))].join('; ');
}

function getAggregatedErrors(error: unknown): unknown[] {
  const errors = isError(error) ? read(error, 'errors') : undefined;
  return Array.isArray(errors) ? errors : [];
}

function getErrorKind(error: object): string {
  const className = isError(error) ? getClassName(error) : '';
  if (className && className !== 'Error') return className;
  const kind = read(error, 'type') ?? (isError(error) ? read(error, 'name') : undefined);
  return toText(kind ?? '') || 'unknown';
}

function getClassName(error: object): string {
  const name = read(read(error, 'constructor'), 'name');
  return typeof name === 'string' ? name : '';
}

function isHttpStatus(value: unknown): value is number {
  return typeof value === 'number' && value >= 100 && value <= 599;
}

/** Errors made in another context, such as a worker's, are of another class of the same name. */
function isError(value: unknown): value is Error {
  return value instanceof Error || toTag(value) === '[object Error]';
}

function isPlainRecord(value: unknown): value is object {
  return isObject(value) && typeof value !== 'function' && !isError(value) && !Array.isArray(value);
}

function isObject(value: unknown): value is object {
  return (typeof value === 'object' && value !== null) || typeof value === 'function';
}

function read(value: unknown, key: string): unknown {
  try {
    return isObject(value) ? Reflect.get(value, key) : undefined;
  } catch {
    return undefined;
  }
}

function toTag(value: unknown): string {
  try {
    return Object.prototype.toString.call(value);
  } catch {
    return '';
  }
}

function toText(value: unknown): string {
  try {
    return String(value);
  } catch {
    return '';
  }
}
