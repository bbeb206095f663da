/** Writes text back the way it was read: character set, byte order mark and line ends. */
import path from 'node:path';
import { getBOMBytesForEncoding } from './byteOrderMarks.ts';
import {
  type CharsetEncoder,
  detectLineEndingFromContent,
  isUtf8CompatibleEncoding,
  loadCharsetEncoder,
} from './encodingDetection.ts';
import { getCachedSystemEncoding } from './systemEncoding.ts';
import { readFileWithLineAndLimit, type TextRangeResult } from './textRange.ts';

export interface TextFileMeta {
  lineEnding?: 'lf' | 'crlf';
  bom?: boolean;
  encoding?: string;
  /** Of the bytes that were read, from services that look whether they are still there before a write. */
  hash?: string;
  /** How the file stood on the disk before it was read. Nothing is written over a newer one. */
  state?: string;
}

export interface PreparedTextFile {
  data: string | Uint8Array;
  /** There when the data is text. */
  encoding?: 'utf-8';
}

export interface ReadTextFileRequest {
  path: string;
  /** The number of lines. */
  limit?: number;
  /** The first line, counted from 0. */
  line?: number;
  maxOutputBytes?: number;
  /** The most bytes that may be looked through to find the lines. */
  maxScanBytes?: number;
  signal?: AbortSignal;
  stats?: { size: number };
  /** The model reads it, and may change the file on the ground of what it has seen. */
  isForModel?: boolean;
}

export interface ReadTextFileResponse {
  content: string;
  _meta: Required<Omit<TextFileMeta, 'hash' | 'state'>> & {
    hash?: string;
    state?: string;
    originalLineCount: number;
    originalLineCountExact: boolean;
    truncatedByBytes?: boolean;
    nextByteOffset?: number;
  };
}

export async function readTextFileStandard(
  request: ReadTextFileRequest,
): Promise<ReadTextFileResponse> {
  const { limit = Number.POSITIVE_INFINITY } = request;
  return toReadTextFileResponse(await readFileWithLineAndLimit({ ...request, limit }));
}

export function toReadTextFileResponse(result: TextRangeResult): ReadTextFileResponse {
  const { content, truncatedByBytes, nextByteOffset } = result;
  return {
    content,
    _meta: {
      bom: result.bom,
      encoding: result.encoding,
      originalLineCount: result.originalLineCount,
      originalLineCountExact: result.originalLineCountExact,
      lineEnding: result.lineEnding ?? detectLineEndingFromContent(content),
      ...(truncatedByBytes !== undefined && { truncatedByBytes }),
      ...(nextByteOffset !== undefined && { nextByteOffset }),
    },
  };
}

/** Loads the encoder only for text that needs it. */
export async function prepareTextFileContentAsync(
  filePath: string,
  text: string,
  meta?: TextFileMeta,
): Promise<PreparedTextFile> {
  const prepared = prepareTextFileContent(filePath, text, meta);
  if (prepared) return prepared;
  const encoder = await loadCharsetEncoder();
  return prepareTextFileContent(filePath, text, meta, encoder) ?? { data: text, encoding: 'utf-8' };
}

/** Gives nothing when the encoding needs the encoder. Fails when characters would get lost. */
export function prepareTextFileContent(
  filePath: string,
  text: string,
  { lineEnding, bom = false, encoding }: TextFileMeta = {},
  encoder?: CharsetEncoder,
): PreparedTextFile | undefined {
  const needsCrlf = lineEnding === 'crlf' || hasExtension(filePath, CRLF_EXTENSIONS);
  const content = needsCrlf ? text.replace(/\r?\n/g, '\r\n') : text;
  if (encoding && !isUtf8CompatibleEncoding(encoding)) {
    if (!encoder) return undefined;
    if (encoder.encodingExists(encoding)) return encode(content, encoding, bom, encoder);
  }
  if (!bom) return { data: content, encoding: 'utf-8' };
  return { data: withMark('utf-8', Buffer.from(content)) };
}

/** Some Windows programs take a script without the mark for text in the system's own character set. */
export function needsUtf8Bom(filePath: string): boolean {
  if (!hasExtension(filePath, UTF8_BOM_EXTENSIONS) || process.platform !== 'win32') return false;
  return getCachedSystemEncoding() !== 'utf-8';
}

function encode(
  text: string,
  encoding: string,
  bom: boolean,
  encoder: CharsetEncoder,
): PreparedTextFile {
  const bytes = encoder.encode(text, encoding, { addBOM: false });
  if (encoder.decode(bytes, encoding, { stripBOM: false }) !== text) {
    throw new Error(
      `This text has characters that don't exist in the file's encoding, ${encoding}. The file was not changed. Leave them out, or convert the file to UTF-8 first.`,
    );
  }
  return { data: bom ? withMark(encoding, bytes) : bytes };
}

function withMark(encoding: string, bytes: Uint8Array): Uint8Array {
  const mark = getBOMBytesForEncoding(encoding);
  return mark ? Buffer.concat([mark, bytes]) : bytes;
}

function hasExtension(filePath: string, extensions: ReadonlySet<string>): boolean {
  return extensions.has(path.extname(filePath).toLowerCase());
}

const UTF8_BOM_EXTENSIONS: ReadonlySet<string> = new Set(['.ps1', '.psm1', '.psd1']);
const CRLF_EXTENSIONS: ReadonlySet<string> = new Set(['.bat', '.cmd']);
