/*
 * Packs the place where a read of a text stopped into a base64url string that the client hands
 * back, and unpacks it again. Decoding checks only the form of the members. Whether the file is
 * still the same one is a second check, which needs the status of the opened file and must come
 * before the offset is used.
 */
import type { BigIntStats } from 'node:fs';
import { readMember } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { FsError } from './fsError.ts';

/** Where a read of a text goes on, and in which file. */
export interface TextCursor {
  /** The byte at which the next window starts. */
  off: number;
  /**
   * As it was when the cursor was made. The file may have grown since, but not shrunk.
   */
  size: number;
  /**
   * Text, like `ino`, because such numbers can exceed what a JSON number holds exactly.
   */
  dev: string;
  ino: string;
  /** Its number, counted from 1. */
  line?: number;
}

export function encodeTextCursor(cursor: TextCursor): string {
  return Buffer.from(JSON.stringify({ v: CURSOR_VERSION, ...cursor })).toString('base64url');
}

export function decodeTextCursor(cursor: string): TextCursor {
  // Measured before decoding, so that an overlong string is never parsed.
  if (cursor === '' || cursor.length > MAX_TEXT_CURSOR_CHARS) {
    throw refuseCursor(
      `cursor must be a non-empty string of at most ${MAX_TEXT_CURSOR_CHARS} characters`,
    );
  }
  const record = parseJson(Buffer.from(cursor, 'base64url').toString('utf8'));
  const [v, off, size, dev, ino, line] = ['v', 'off', 'size', 'dev', 'ino', 'line'].map(name =>
    readMember(record, name),
  );
  const isValid = v === CURSOR_VERSION && isPosition(off) && isPosition(size);
  if (!isValid || typeof dev !== 'string' || typeof ino !== 'string') {
    throw refuseCursor('cursor is not a valid read cursor');
  }
  // A malformed line doesn't spoil the cursor; it is left out, and `readWindow` then numbers from
  // 1.
  return { off, size, dev, ino, ...(isPosition(line) && { line }) };
}

/** A file that has grown since is still the same one. */
export function assertCursorMatchesFile(
  { dev, ino, size }: TextCursor,
  status: Pick<BigIntStats, 'dev' | 'ino' | 'size'>,
  path: string,
): void {
  if (String(status.dev) === dev && String(status.ino) === ino && status.size >= size) return;
  throw new FsError(
    'hash_mismatch',
    `cursor no longer matches the file it was issued for: ${path}`,
    { hint: 're-read the file from the beginning to get a fresh cursor' },
  );
}

function isPosition(value: unknown): value is number {
  return typeof value === 'number' && Number.isSafeInteger(value) && value >= 0;
}

function refuseCursor(message: string): FsError {
  return new FsError('parse_error', message, { hint: 'pass a cursor returned by a previous read' });
}

const MAX_TEXT_CURSOR_CHARS = 512;
const CURSOR_VERSION = 1;
