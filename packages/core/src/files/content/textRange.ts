/** Reads a window of lines, and never more of a huge file than that takes. */
import { type FileHandle, readFile, stat } from 'node:fs/promises';
import { countLineFeeds } from '../../utils/text/largeText.ts';
import {
  type DecodedFile,
  decodeBufferWithEncodingInfoAsync,
  detectLineEndingFromContent,
  readFileWithEncodingInfo,
} from './encodingDetection.ts';
import { chunksFromHandle, readLargeUtf8Range } from './largeTextReader.ts';

export interface TextRangeRequest {
  path: string;
  /** An open file, read in place of the path. It stays open. */
  handle?: FileHandle;
  /** Reading starts at the first line from this byte on, and lines are counted from there. UTF-8 only. */
  startByte?: number;
  /** The first line, counted from 0. */
  offset?: number;
  /** The number of lines; to the end if not given. */
  limit?: number;
  /** The most bytes of UTF-8 that come back. */
  maxOutputBytes?: number;
  /** The most bytes that may be looked through to find the window. */
  maxScanBytes?: number;
  stats?: { size: number };
  signal?: AbortSignal;
}

export interface TextRangeResult {
  /** The lines, joined by LF. */
  content: string;
  /** A file that ends in LF has one more, empty, line. */
  originalLineCount: number;
  originalLineCountExact: boolean;
  truncatedByBytes: boolean;
  encoding: string;
  bom: boolean;
  lineEnding: 'lf' | 'crlf';
  /** Where a following read goes on; only known for large files. */
  nextByteOffset?: number;
}

export async function readTextRange(request: TextRangeRequest): Promise<TextRangeResult> {
  const { path, handle, offset = 0, limit, signal } = request;
  signal?.throwIfAborted();
  const { size } = request.stats ?? (await (handle?.stat() ?? stat(path)));
  const maxBytes = normalizeMaxBytes(request.maxOutputBytes);
  const maxScanBytes = request.maxScanBytes ?? Number.POSITIVE_INFINITY;
  const isStreamed = size >= TEXT_RANGE_FAST_PATH_MAX_SIZE || size > maxScanBytes;
  if (isStreamed || request.startByte !== undefined) {
    return readLargeUtf8Range({ ...request, maxBytes, maxScanBytes, size });
  }
  const { content, encoding, bom } = await decodeBufferWithEncodingInfoAsync(
    handle ? await readWholeHandle(handle, signal) : await readFile(path, { signal }),
  );
  signal?.throwIfAborted();
  const lineEnding = detectLineEndingFromContent(content);
  return { ...sliceDecodedContent(content, offset, limit, maxBytes), encoding, bom, lineEnding };
}

/** The whole file when nothing is said, else a range of it. */
export async function readFileWithLineAndLimit({
  path,
  line = 0,
  limit = Number.POSITIVE_INFINITY,
  maxOutputBytes,
  signal,
  stats,
  maxScanBytes,
}: Omit<TextRangeRequest, 'offset' | 'handle' | 'startByte'> & {
  line?: number;
}): Promise<TextRangeResult> {
  if (line > 0 || Number.isFinite(limit) || maxOutputBytes !== undefined) {
    return readTextRange({
      path,
      offset: line,
      limit,
      maxOutputBytes,
      maxScanBytes,
      signal,
      stats,
    });
  }
  signal?.throwIfAborted();
  const decoded = await readFileWithEncodingInfo(path, signal);
  signal?.throwIfAborted();
  return toWholeText(decoded);
}

/** All of a file, for callers that have read its bytes themselves. */
export function toWholeText({ content, encoding, bom }: DecodedFile): TextRangeResult {
  return {
    content,
    originalLineCount: countLineFeeds(content) + 1,
    originalLineCountExact: true,
    truncatedByBytes: false,
    encoding,
    bom,
    lineEnding: detectLineEndingFromContent(content),
  };
}

export function sliceDecodedContent(
  text: string,
  offset: number,
  limit: number | undefined,
  maxBytes: number,
): Pick<
  TextRangeResult,
  'content' | 'originalLineCount' | 'originalLineCountExact' | 'truncatedByBytes'
> {
  const lines = text.split('\n');
  const first = Math.min(Math.max(0, offset), lines.length);
  const end = limit === undefined ? lines.length : first + Math.max(0, limit);
  const { content, truncated } = truncateUtf8(lines.slice(first, end).join('\n'), maxBytes);
  return {
    content,
    originalLineCount: lines.length,
    originalLineCountExact: true,
    truncatedByBytes: truncated,
  };
}

/** Cuts in front of the first character that would cross the limit. */
export function truncateUtf8(
  text: string,
  maxBytes: number,
): { content: string; truncated: boolean } {
  if (Buffer.byteLength(text) <= maxBytes) return { content: text, truncated: false };
  if (maxBytes <= 0) return { content: '', truncated: true };
  const bytes = Buffer.from(text);
  let end = Math.floor(maxBytes);
  while (end > 0 && ((bytes[end] ?? 0) & 0xc0) === 0x80) end--;
  return { content: bytes.toString('utf8', 0, end), truncated: true };
}

/** From its first byte, wherever others have read in it. */
export async function readWholeHandle(handle: FileHandle, signal?: AbortSignal): Promise<Buffer> {
  const { size } = await handle.stat();
  // What the system makes up, as in /proc, says that it is empty.
  const end = size || TEXT_RANGE_FAST_PATH_MAX_SIZE;
  const chunks: Buffer[] = [];
  for await (const chunk of chunksFromHandle(handle, 0, end, signal)) {
    chunks.push(Buffer.from(chunk));
  }
  return Buffer.concat(chunks);
}

/** Without a limit, or with one that makes no sense, everything may come back. */
function normalizeMaxBytes(maxBytes: number | undefined): number {
  return maxBytes === undefined || Number.isNaN(maxBytes) ? Number.POSITIVE_INFINITY : maxBytes;
}

export const TEXT_RANGE_FAST_PATH_MAX_SIZE = 10 * 1024 * 1024;
