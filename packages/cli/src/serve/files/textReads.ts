/*
 * Reads text for clients, whole or window by window. A file of at most `MAX_WRITE_BYTES` that is
 * asked for without a cursor is loaded completely and hashed; a larger one, or a read that goes on
 * from a cursor, is scanned through the open handle and gets no hash. In both cases the status
 * from opening is compared with a second one after the read, and a file that changed in between is
 * refused unless it only grew. Code that writes takes a snapshot instead, which holds the bytes,
 * text and hash of a single read.
 */
import { isUtf8 } from 'node:buffer';
import type { BigIntStats } from 'node:fs';
import type { FileHandle } from 'node:fs/promises';
import { hashContent, MAX_WRITE_BYTES } from '@tarn-code/acp-bridge/files/contentHash';
import { describeStatKind, sliceLineRange } from '@tarn-code/acp-bridge/files/lineRange';
import { isBinaryFile, isBinarySample } from '@tarn-code/core/files/content/binaryDetection';
import { decodeBufferWithEncodingInfoAsync } from '@tarn-code/core/files/content/encodingDetection';
import {
  readTextRange,
  type TextRangeResult,
  toWholeText,
  truncateUtf8,
} from '@tarn-code/core/files/content/textRange';
import { openNoFollow } from '@tarn-code/core/utils/files/fileIdentity';
import { countLineFeeds } from '@tarn-code/core/utils/text/largeText';
import { openWithin } from './enterFolder.ts';
import { FsError } from './fsError.ts';
import { assertCursorMatchesFile, decodeTextCursor, encodeTextCursor } from './textCursor.ts';

export interface TextReadOptions {
  /** The first line, counted from 1. */
  line?: number | undefined;
  /** The number of lines. */
  limit?: number | undefined;
  /** The most bytes of UTF-8 that come back. */
  maxBytes?: number | undefined;
  /** Goes on where an earlier read has ended; `line` then says nothing. */
  cursor?: string | undefined;
}

/**
 * The hash is also missing for a small file when a cursor was given, since only `readSnapshot`
 * sees all bytes.
 */
export interface ReadText
  extends Pick<TextRangeResult, 'content' | 'encoding' | 'bom' | 'lineEnding'> {
  /** Of the whole file. Missing for one that is too large to be written by a client. */
  hash?: string;
  /**
   * Of the whole file when it was opened, not of `content`.
   */
  sizeBytes: number;
  modifiedMs: number;
  startLine: number;
  endLine: number;
  /** More text follows. */
  truncated: boolean;
  /**
   * Can be missing although `truncated` is true, for instance when a single long line was cut or
   * the encoding isn't UTF-8.
   */
  cursor?: string;
}

export async function readTextFromResolvedFile(
  root: string,
  path: string,
  options: TextReadOptions,
): Promise<ReadText> {
  const { handle: file, status } = await openWithin(root, path);
  try {
    assertRegularFile(status, path);
    // A cursor holds a byte offset, which only `readWindow` can start from, so it decides before
    // the size does.
    const isSmall = options.cursor === undefined && status.size <= BigInt(MAX_WRITE_BYTES);
    const read = isSmall ? readSnapshot : readWindow;
    const text = await read(file, status, path, options);
    // Asks the handle and not the path, so the file compared is the one that was read, even if
    // another now has its name.
    assertStreamWindowStable(status, await file.stat({ bigint: true }), path);
    return { ...text, sizeBytes: Number(status.size), modifiedMs: Number(status.mtimeMs) };
  } finally {
    await file.close();
  }
}

/**
 * `bytes` is what lay on disk, including a mark, and `hash` is taken from it rather than from the
 * decoded text. Two files with equal text in different encodings therefore have different hashes.
 */
export interface TextSnapshot extends TextRangeResult {
  bytes: Buffer;
  hash: string;
}

/** All of a file that clients can write. `target` is where it is reached at the moment. */
export async function readTextSnapshot(target: string, path: string): Promise<TextSnapshot> {
  const file = await openNoFollow(target);
  try {
    const status = await file.stat({ bigint: true });
    assertRegularFile(status, path);
    // Checked before `takeSnapshot` allocates a buffer of the file's full size.
    if (status.size > BigInt(MAX_WRITE_BYTES)) throw createTooLargeError(path, MAX_WRITE_BYTES);
    // The `await` matters: without it, `finally` would close the handle while the snapshot is
    // still being read.
    return await takeSnapshot(file, status);
  } finally {
    await file.close();
  }
}

export function createTooLargeError(what: string, maxBytes: number): FsError {
  return new FsError('file_too_large', `${what} is larger than ${maxBytes} bytes`, {
    hint: 'change it with another program, or in smaller pieces',
  });
}

export function assertRegularFile(status: BigIntStats, path: string): void {
  if (status.isFile()) return;
  const kind = describeStatKind(status);
  throw new FsError('parse_error', `path is not a regular file: ${path}`, {
    hint: `it is a ${kind}`,
  });
}

/** A file that only grows, such as a log, is read all the same. */
export function assertStreamWindowStable(
  before: BigIntStats,
  after: BigIntStats,
  path: string,
): void {
  const isSameSize = after.size === before.size;
  // A file that was replaced meanwhile only loses its name, which changes this time, too.
  const hasNewStatus = after.ctimeNs !== before.ctimeNs && after.nlink === before.nlink;
  // With the same size, a new modification time means other content. From 100 bytes, growth to 120
  // passes whatever the times say, 90 fails, and 100 with a new `mtimeNs` fails.
  const isChanged = isSameSize && (after.mtimeNs !== before.mtimeNs || hasNewStatus);
  if (after.size >= before.size && !isChanged) return;
  throw new FsError('hash_mismatch', `file changed while it was read: ${path}`, {
    hint: 'retry after re-reading the latest file',
  });
}

type Window = Omit<ReadText, 'sizeBytes' | 'modifiedMs'>;

async function takeSnapshot(file: FileHandle, { size }: BigIntStats): Promise<TextSnapshot> {
  // The memory isn't cleared, so nothing beyond the `length` bytes really read may leave this
  // function.
  const buffer = Buffer.allocUnsafe(Number(size));
  let length = 0;
  while (length < buffer.length) {
    const { bytesRead } = await file.read(buffer, length, buffer.length - length, length);
    // The file has become shorter since its status was taken; what was read so far is kept.
    if (bytesRead === 0) break;
    length += bytesRead;
  }
  const bytes = buffer.subarray(0, length);
  const text = toWholeText(await decodeBufferWithEncodingInfoAsync(bytes));
  return { ...text, bytes, hash: hashContent(bytes) };
}

async function readSnapshot(
  file: FileHandle,
  status: BigIntStats,
  path: string,
  { line = 1, limit = Number.POSITIVE_INFINITY, maxBytes }: TextReadOptions,
): Promise<Window> {
  const snapshot = await takeSnapshot(file, status);
  const { bytes, hash, content: text, encoding, bom, lineEnding } = snapshot;
  if (isBinarySample(bytes)) throw createBinaryError(path);
  // Everything ahead of the first wanted line, without the line feed that ends it; the `+ 1` below
  // steps over that one. For a line beyond the end, `Math.min` keeps `start` at the end of the
  // text, so nothing counts as truncated.
  const before = line > 1 ? sliceLineRange(text, 0, line - 1) : undefined;
  const start = before === undefined ? 0 : Math.min(text.length, before.length + 1);
  const lines = sliceLineRange(text, line - 1, line - 1 + limit);
  const content = cutToLines(lines, clampMaxBytes(maxBytes));
  const end = start + content.length;
  const endLine = line + countLineFeeds(content);
  const truncated = end < text.length;
  // Only there a place in the text is a place in the file; others are read on by the line.
  const hasPlaces = truncated && text[end] === '\n' && encoding === 'utf-8' && isUtf8(bytes);
  const off = hasPlaces ? (bom ? 3 : 0) + Buffer.byteLength(text.slice(0, end + 1)) : 0;
  return {
    content,
    hash,
    encoding,
    bom,
    lineEnding,
    startLine: line,
    endLine,
    truncated,
    ...(hasPlaces && { cursor: makeCursor(status, off, endLine + 1) }),
  };
}

async function readWindow(
  file: FileHandle,
  status: BigIntStats,
  path: string,
  { line = 1, limit, maxBytes, cursor: given }: TextReadOptions,
): Promise<Window> {
  if (await isBinaryFile(file)) throw createBinaryError(path);
  const cursor = given === undefined ? undefined : decodeTextCursor(given);
  // Must precede the read: in another file the offset could point into the middle of a line or
  // character.
  if (cursor) assertCursorMatchesFile(cursor, status, path);
  const found = await readTextRange({
    path,
    handle: file,
    startByte: cursor?.off ?? 0,
    ...(!cursor && { offset: line - 1 }),
    ...(limit !== undefined && { limit }),
    maxOutputBytes: clampMaxBytes(maxBytes),
    maxScanBytes: MAX_SCAN_BYTES,
    stats: { size: Number(status.size) },
  });
  const { content, encoding, bom, lineEnding, nextByteOffset, truncatedByBytes } = found;
  const startLine = cursor ? (cursor.line ?? 1) : line;
  const endLine = startLine + countLineFeeds(content);
  const hasNext = nextByteOffset !== undefined;
  return {
    content,
    encoding,
    bom,
    lineEnding,
    startLine,
    endLine,
    truncated: hasNext || truncatedByBytes,
    ...(hasNext && { cursor: makeCursor(status, nextByteOffset, endLine + 1) }),
  };
}

function createBinaryError(path: string): FsError {
  return new FsError('parse_error', `path is a binary file: ${path}`, {
    hint: 'read its bytes with GET /file/bytes',
  });
}

function makeCursor({ size, dev, ino }: BigIntStats, off: number, line: number): string {
  return encodeTextCursor({ off, size: Number(size), dev: `${dev}`, ino: `${ino}`, line });
}

/** Whole lines, as long as there is one that fits. */
function cutToLines(text: string, maxBytes: number): string {
  // A cut text loses its last, possibly partial line: 'ab\ncdef' in 5 bytes is first 'ab\ncd',
  // then 'ab'. If the first line alone is too long, the cut piece is kept, so that a read still
  // yields something.
  const { content, truncated } = truncateUtf8(text, maxBytes);
  const lastLineEnd = truncated ? content.lastIndexOf('\n') : -1;
  return lastLineEnd > 0 ? content.slice(0, lastLineEnd) : content;
}

function clampMaxBytes(maxBytes = MAX_READ_BYTES): number {
  // Zero and negative numbers become 1, and anything above the maximum becomes the maximum.
  return Math.min(MAX_READ_BYTES, Math.max(1, maxBytes));
}

const MAX_READ_BYTES = 2 * 1024 * 1024;
/** A line far behind the start is found by reading up to it. */
const MAX_SCAN_BYTES = 256 * 1024 * 1024;
