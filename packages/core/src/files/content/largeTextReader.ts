/** Finds a window of lines in a file that is too large to be held in memory. Reads UTF-8 only. */
import { isUtf8 } from 'node:buffer';
import { type FileHandle, open } from 'node:fs/promises';
import { detectBOM } from './byteOrderMarks.ts';
import { detectFileEncoding, detectLineEndingFromContent } from './encodingDetection.ts';
import type { TextRangeResult } from './textRange.ts';

/**
 * Thrown when a start offset lies inside a line too long to skip.
 */
export class CursorNotAtLineBoundaryError extends Error {
  readonly startOffset: number;
  readonly maxSnapBytes: number;

  constructor(startOffset: number, maxSnapBytes: number) {
    super(
      `Byte offset ${startOffset} is not the start of a line, and no line break was found within ${maxSnapBytes} bytes after it. Resume from a cursor this reader returned.`,
    );
    this.name = 'CursorNotAtLineBoundaryError';
    this.startOffset = startOffset;
    this.maxSnapBytes = maxSnapBytes;
  }
}

export class LargeNonUtf8TextError extends Error {
  readonly encoding: string;
  /**
   * Either the sample at the start shows another encoding, or that looked like UTF-8 and the
   * collected window turned out not to be.
   */
  readonly reason: 'invalid-utf8' | 'other-encoding';

  constructor(encoding: string, reason: 'invalid-utf8' | 'other-encoding') {
    super(
      reason === 'invalid-utf8'
        ? 'Large text file contains invalid UTF-8 byte sequence beyond the initial encoding sample. Convert or extract a smaller UTF-8 slice and read that instead.'
        : `Large non-UTF-8 text files are not supported for streaming reads (detected ${encoding}). Convert or extract a smaller UTF-8 slice and read that instead.`,
    );
    this.name = 'LargeNonUtf8TextError';
    this.encoding = encoding;
    this.reason = reason;
  }
}

export class TextScanBudgetExceededError extends Error {
  readonly scannedBytes: number;
  readonly maxScanBytes: number;

  constructor(scannedBytes: number, maxScanBytes: number) {
    super(
      `Locating the requested line window would read more than ${maxScanBytes} bytes (line offsets are resolved by scanning from the start of the file). Use a byte-offset read to reach this part of the file.`,
    );
    this.name = 'TextScanBudgetExceededError';
    this.scannedBytes = scannedBytes;
    this.maxScanBytes = maxScanBytes;
  }
}

export interface LargeRangeRequest {
  path: string;
  /** Read in place of the path. It stays open. */
  handle?: FileHandle;
  /** Counted from the start of the file, or from the byte where reading starts. */
  offset?: number;
  /**
   * Without it the window runs on until the byte limit or the end of the file.
   */
  limit?: number;
  /** A `nextByteOffset` of an earlier read. */
  startByte?: number;
  maxBytes: number;
  /**
   * Bounds the search for the first wanted line; once that line is reached, maxBytes is the limit
   * that counts.
   */
  maxScanBytes: number;
  size: number;
  signal?: AbortSignal;
}

export async function readLargeUtf8Range(request: LargeRangeRequest): Promise<TextRangeResult> {
  const { path, startByte = 0, size, signal } = request;
  const handle = request.handle ?? (await open(path, 'r'));
  try {
    // Looks at the start of the file even when reading starts further on.
    const bom = await checkEncoding(handle);
    // An offset of 0 means the start of the file, where a byte order mark is skipped so that it
    // doesn't end up in the text.
    const start = startByte
      ? await snapToLineStart(handle, startByte, size, MAX_SNAP_BYTES, signal)
      : bom
        ? UTF8_MARK_LENGTH
        : 0;
    const { bytes, ...found } = await collectWindow(handle, start, request);
    // Checks the collected window; lines skipped on the way to it are not validated. A cut window
    // ends between characters, so the cut itself doesn't cause this error.
    if (!isUtf8(bytes)) throw new LargeNonUtf8TextError('utf-8', 'invalid-utf8');
    const content = bytes.toString('utf8');
    const lineEnding = detectLineEndingFromContent(content);
    return { content, ...found, encoding: 'utf-8', bom, lineEnding };
  } finally {
    if (!request.handle) await handle.close();
  }
}

/** Gives the offset itself when a line starts there, else the start of the next line. */
export async function snapToLineStart(
  handle: FileHandle,
  startOffset: number,
  fileSize: number,
  maxSnapBytes: number,
  signal?: AbortSignal,
  mayBeEnd = true,
): Promise<number> {
  if (startOffset <= 0) return 0;
  // An offset at or behind the end is handed back, and the window that follows is empty.
  if (startOffset >= fileSize) return startOffset;
  const end = Math.min(fileSize, startOffset + maxSnapBytes);
  // Starts one byte early, so that a line feed just before the offset proves that a line starts
  // there. For offset 100, a line feed at 99 gives 100 again, and one at 105 gives 106.
  let position = startOffset - 1;
  for await (const chunk of chunksFromHandle(handle, position, end, signal)) {
    const found = chunk.indexOf(LF);
    if (found >= 0) return position + found + 1;
    position += chunk.length;
  }
  // The last line may have no line break; then the next line start is the end of the file, unless
  // the caller rules that out.
  if (mayBeEnd && end === fileSize) return fileSize;
  throw new CursorNotAtLineBoundaryError(startOffset, maxSnapBytes);
}

/** Each chunk is valid until the next one is read: all use one buffer. */
export async function* chunksFromHandle(
  handle: FileHandle,
  from: number,
  toExclusive: number,
  signal?: AbortSignal,
): AsyncGenerator<Buffer> {
  const buffer = Buffer.allocUnsafe(Math.max(0, Math.min(CHUNK_BYTES, toExclusive - from)));
  let position = from;
  while (position < toExclusive) {
    signal?.throwIfAborted();
    const length = Math.min(buffer.length, toExclusive - position);
    const { bytesRead } = await handle.read(buffer, 0, length, position);
    signal?.throwIfAborted();
    // The file may be shorter than the caller's size, and then reading ends quietly.
    if (bytesRead === 0) return;
    yield buffer.subarray(0, bytesRead);
    position += bytesRead;
  }
}

/** Answers whether the file begins with a byte order mark. */
async function checkEncoding(handle: FileHandle): Promise<boolean> {
  const encoding = await detectFileEncoding(handle);
  if (encoding !== 'utf-8') throw new LargeNonUtf8TextError(encoding, 'other-encoding');
  // Filled with zeros, so that a file shorter than the mark can't leave old memory that looks like
  // one.
  const start = Buffer.alloc(UTF8_MARK_LENGTH);
  await handle.read(start, 0, start.length, 0);
  return detectBOM(start) !== undefined;
}

interface Window
  extends Pick<
    TextRangeResult,
    'originalLineCount' | 'originalLineCountExact' | 'truncatedByBytes' | 'nextByteOffset'
  > {
  bytes: Buffer;
}

async function collectWindow(
  handle: FileHandle,
  start: number,
  { offset = 0, limit = Number.POSITIVE_INFINITY, ...request }: LargeRangeRequest,
): Promise<Window> {
  const { maxBytes, maxScanBytes, size, signal } = request;
  const firstLine = Math.max(0, offset);
  // A limit of 0 or less gives an empty window at the first line.
  const endLine = firstLine + Math.max(0, limit);
  const pieces: Buffer[] = [];
  let collected = 0;
  /** The line in which the position lies. */
  let line = 0;
  let position = start;

  for await (const chunk of chunksFromHandle(handle, start, size, signal)) {
    let from = 0;
    while (from < chunk.length && line < endLine) {
      const found = chunk.indexOf(LF, from);
      const to = found < 0 ? chunk.length : found + 1;
      if (line >= firstLine) {
        // A copy is needed, because the next chunk overwrites the buffer under this one.
        pieces.push(Buffer.from(chunk.subarray(from, to)));
        collected += to - from;
      }
      // A line that runs over a chunk's end is counted once, at its line feed, and its parts are
      // collected as separate pieces.
      if (found >= 0) line++;
      from = to;
      // A window of exactly maxBytes is kept whole; one more byte leads to a cut.
      if (collected > maxBytes) return cutWindow(pieces, maxBytes, position + from, line);
    }
    // Adds the bytes used, not the chunk's length, so the position is the start of the next line
    // when the window ends inside a chunk.
    position += from;
    if (line >= endLine) return finishWindow(pieces, line, position, position >= size);
    // Tested once per chunk, so the scan can run past the limit by part of one. With full chunks
    // and a limit of 1,000,000 bytes it stops after 1,048,576.
    if (line < firstLine && position - start >= maxScanBytes && position < size) {
      throw new TextScanBudgetExceededError(position - start, maxScanBytes);
    }
  }
  return finishWindow(pieces, line, position, true);
}

/**
 * With lines a, b and c and a limit of 2, the content is a and b without the line feed behind b,
 * the count is 3 and inexact, and the next read starts at byte 4. At the end of the file a closing
 * line feed is kept and counts as one more, empty line.
 */
function finishWindow(pieces: Buffer[], line: number, position: number, isEnd: boolean): Window {
  const bytes = Buffer.concat(pieces);
  // Lines are joined by line feeds: the one behind the last line only shows that there is another.
  const isFollowed = !isEnd && bytes.at(-1) === LF;
  return {
    bytes: isFollowed ? bytes.subarray(0, -1) : bytes,
    originalLineCount: line + 1,
    originalLineCountExact: isEnd,
    truncatedByBytes: false,
    ...(!isEnd && { nextByteOffset: position }),
  };
}

/** Keeps whole lines where there are any, so that the next read can start behind them. */
function cutWindow(pieces: Buffer[], maxBytes: number, position: number, line: number): Window {
  const all = Buffer.concat(pieces);
  // The pieces lie next to each other in the file, so the offset of the first follows from the end
  // and their total length.
  const windowStart = position - all.length;
  // Searches up to the last allowed byte. With maxBytes 10 and line feeds at 4 and 9, the cut
  // falls at 9 and the next read starts 10 bytes behind the window's start.
  const lastLineEnd = all.lastIndexOf(LF, Math.max(0, maxBytes - 1));
  let end = maxBytes <= 0 ? 0 : lastLineEnd > 0 ? lastLineEnd : Math.floor(maxBytes);
  // Steps back over UTF-8 continuation bytes, so no character is split: a cut at 5 between the two
  // bytes of an é moves to 4. A cut at a line feed stays where it is.
  while (end > 0 && ((all[end] ?? 0) & 0xc0) === 0x80) end--;
  return {
    bytes: all.subarray(0, end),
    originalLineCount: line + 1,
    originalLineCountExact: false,
    truncatedByBytes: true,
    ...(lastLineEnd > 0 && maxBytes > 0 && { nextByteOffset: windowStart + lastLineEnd + 1 }),
  };
}

const LF = 0x0a;
const UTF8_MARK_LENGTH = 3;
/**
 * Also how often an abort is noticed and the scan limit is tested.
 */
const CHUNK_BYTES = 512 * 1024;
const MAX_SNAP_BYTES = 1024 * 1024;
