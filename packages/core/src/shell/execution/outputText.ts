import { closeSync, constants, fstatSync, openSync, readSync } from 'node:fs';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { hideUsedKeys } from '../../secrets/usedKeys.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { cutText, formatMemoryUsage } from '../../utils/text/formatters.ts';

/** How many bytes of a command's output are kept. */
export function getMaxBufferedOutputBytes(configured: unknown): number {
  const bytes = Number.isFinite(configured) ? Math.floor(Number(configured)) : 0;
  return bytes > 0 ? Math.min(bytes, MAX_CAPTURED_BYTES) : DEFAULT_CAPTURED_BYTES;
}

export function appendOutputCaptureLimitNotice(
  text: string,
  wasExceeded: boolean,
  totalBytes: number,
  maxBytes: number,
): string {
  if (!wasExceeded) return text;
  const max = formatMemoryUsage(maxBytes);
  const notice = `[Output exceeded the maximum captured size of ${max}; captured the first ${max} of ${formatMemoryUsage(totalBytes)} and discarded the rest to avoid building an oversized string in memory.]`;
  return text ? `${text}\n\n${notice}` : notice;
}

export function stripOutputControlChars(text: string): string {
  return text.replace(OUTPUT_CONTROL_CHARACTERS, '');
}

export type OutputTail = { text: string; truncated: boolean } | { error: string };

/** The end of a file that a command writes. Nothing when there is no text. Never fails. */
export function readOutputTail(path: string): OutputTail | undefined {
  let file: number | undefined;
  try {
    // A pipe in its place would keep us waiting.
    const { O_RDONLY, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = constants;
    file = openSync(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
    const status = fstatSync(file);
    if (!status.isFile() || status.size === 0) return undefined;
    // A key that begins before the end of the output must be known as one.
    const start = Math.max(0, status.size - TAIL_BYTES - KEY_BYTES);
    const bytes = Buffer.alloc(status.size - start);
    const length = readSync(file, bytes, 0, bytes.length, start);
    const first = start > 0 ? countContinuationBytes(bytes) : 0;
    const whole = stripOutputControlChars(bytes.toString('utf8', first, length)).trimEnd();
    const shown = Buffer.from(hideUsedKeys(whole));
    const end = shown.subarray(-TAIL_BYTES);
    const text = end.toString('utf8', end.length < shown.length ? countContinuationBytes(end) : 0);
    return text ? { text, truncated: status.size > TAIL_BYTES } : undefined;
  } catch (error) {
    log.warn('Failed to read shell output tail:', error);
    return { error: getErrorMessage(error) };
  } finally {
    if (file !== undefined) closeSync(file);
  }
}

/** A command as it is named in a notice to the model: on one line and not too long. */
export function truncateCommandForModel(command: string): { text: string; truncated: boolean } {
  const text = command.replace(COMMAND_CONTROL_CHARACTERS, '');
  if (text.length <= MAX_COMMAND_LENGTH) return { text, truncated: false };
  return { text: `${cutText(text, MAX_COMMAND_LENGTH - 3)}...`, truncated: true };
}

function countContinuationBytes(bytes: Buffer): number {
  const first = bytes.findIndex(byte => (byte & 0xc0) !== 0x80);
  return Math.max(first, 0);
}

const DEFAULT_CAPTURED_BYTES = 10 * 1024 * 1024;
const MAX_CAPTURED_BYTES = 100 * 1024 * 1024;
const TAIL_BYTES = 4_096;
const KEY_BYTES = 1_024;
const MAX_COMMAND_LENGTH = 400;
const OUTPUT_CONTROL_CHARACTERS =
  /[\x00-\x08\x0b\x0c\x0e-\x1f\x80-\x9f\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g;
const COMMAND_CONTROL_CHARACTERS =
  /[\x00-\x08\x0a-\x1f\x7f-\x9f\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g;
const log = createDebugLogger('SHELL');
