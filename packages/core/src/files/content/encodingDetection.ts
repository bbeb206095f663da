import { isAscii, isUtf8 } from 'node:buffer';
import { type FileHandle, open, readFile } from 'node:fs/promises';
import { analyse } from 'chardet';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { bomEncodingToName, decodeBOMBuffer, detectBOM } from './byteOrderMarks.ts';
import { getCachedSystemEncoding } from './systemEncoding.ts';

export interface DecodedFile {
  content: string;
  encoding: string;
  /** The file began with a byte order mark. */
  bom: boolean;
}

/** What the system uses of the library for character sets. */
export interface CharsetEncoder {
  encodingExists(encoding: string): boolean;
  encode(text: string, encoding: string, options?: { addBOM?: boolean }): Uint8Array;
  decode(bytes: Uint8Array, encoding: string, options?: { stripBOM?: boolean }): string;
}

/** Never fails: what nothing can decode is read as UTF-8 with replacement characters. */
export async function decodeBufferWithEncodingInfoAsync(bytes: Uint8Array): Promise<DecodedFile> {
  const mark = detectBOM(bytes);
  if (mark) {
    const encoding = bomEncodingToName(mark.encoding);
    return { content: decodeBOMBuffer(bytes, mark), encoding, bom: true };
  }
  const detected = isUtf8(bytes) ? undefined : detectEncodingFromBuffer(bytes);
  if (detected && !isUtf8CompatibleEncoding(detected)) {
    try {
      const encoder = await loadCharsetEncoder();
      if (encoder.encodingExists(detected)) {
        return { content: encoder.decode(bytes, detected), encoding: detected, bom: false };
      }
    } catch (error) {
      log.warn(`Failed to decode buffer as ${detected}: ${getErrorMessage(error)}`);
    }
  }
  return { content: toBuffer(bytes).toString('utf8'), encoding: UTF8, bom: false };
}

export async function readFileWithEncodingInfo(
  filePath: string,
  signal?: AbortSignal,
): Promise<DecodedFile> {
  return decodeBufferWithEncodingInfoAsync(await readFile(filePath, { signal }));
}

/** Judges by the beginning of the file. Any doubt means UTF-8. */
export async function detectFileEncoding(file: string | FileHandle): Promise<string> {
  let opened: FileHandle | undefined;
  try {
    const handle = typeof file === 'string' ? (opened = await open(file, 'r')) : file;
    const { size } = await handle.stat();
    const sample = Buffer.alloc(Math.min(ENCODING_SAMPLE_BYTES, size));
    const { bytesRead } = await handle.read(sample, 0, sample.length, 0);
    return detectSampleEncoding(sample.subarray(0, bytesRead), bytesRead < size);
  } catch {
    return UTF8;
  } finally {
    await opened?.close().catch(() => {});
  }
}

/** `isCut`: the sample may end inside a character. */
function detectSampleEncoding(sample: Uint8Array, isCut: boolean): string {
  const mark = detectBOM(sample);
  if (mark) return bomEncodingToName(mark.encoding);
  if (isUtf8(isCut ? withoutCutCharacter(sample) : sample)) return UTF8;
  const detected = detectEncodingFromBuffer(sample);
  return detected && !isUtf8CompatibleEncoding(detected) ? detected : UTF8;
}

/** For bytes that come from somewhere else than a file, such as the output of a command. */
export function getCachedEncodingForBuffer(bytes: Uint8Array): string {
  if (isUtf8(bytes)) return UTF8;
  return detectEncodingFromBuffer(bytes) ?? getCachedSystemEncoding() ?? UTF8;
}

/** For bytes that are no valid UTF-8. */
export function detectEncodingFromBuffer(bytes: Uint8Array): string | undefined {
  const sample = takeForeignBlocks(toBuffer(bytes));
  if (isDamagedUtf8(sample)) return UTF8;
  const [best] = analyse(sample);
  // A few words are too little for the detector: it then names the first set that has these bytes.
  if (!best || best.confidence <= MERE_GUESS) {
    const system = getCachedSystemEncoding();
    return system && isLegacyCharset(system) ? system : WESTERN;
  }
  const name = best.name.toLowerCase();
  // The same letters in both; but only the first has typographic quotes and the euro sign.
  return name === 'iso-8859-1' ? WESTERN : name;
}

export function isUtf8CompatibleEncoding(encoding: string): boolean {
  const name = encoding.toLowerCase().replace(/[^a-z0-9]/g, '');
  return UTF8_COMPATIBLE.has(name);
}

/**
 * CR LF only when every line ends so: else writing would change lines that the model never touched.
 * Some programs turn CR LF into CR CR LF, which would lose a CR.
 */
export function detectLineEndingFromContent(content: string): 'lf' | 'crlf' {
  return content.includes('\r\n') && !/(?:^|[^\r])\n|\r\r\n/.test(content) ? 'crlf' : 'lf';
}

/** Loaded on first need, for the whole process. A failed load is remembered too. */
export function loadCharsetEncoder(): Promise<CharsetEncoder> {
  encoderPromise ??= import('iconv-lite').then(module => {
    const encoder: unknown = module.default ?? module;
    if (!isCharsetEncoder(encoder)) {
      throw new Error('The character set library does not match the expected interface.');
    }
    return encoder;
  });
  return encoderPromise;
}

let encoderPromise: Promise<CharsetEncoder> | undefined;

function isCharsetEncoder(value: unknown): value is CharsetEncoder {
  if (typeof value !== 'object' || value === null) return false;
  const operations: Partial<Record<keyof CharsetEncoder, unknown>> = value;
  return [operations.encode, operations.decode, operations.encodingExists].every(
    operation => typeof operation === 'function',
  );
}

/** A locale may also name just a language, or a Unicode encoding with a modifier behind it. */
function isLegacyCharset(name: string): boolean {
  return /\d|gb|big5|jis|euc/.test(name) && !/^utf/.test(name) && !isUtf8CompatibleEncoding(name);
}

/**
 * The library looks at each byte many times, which would hold up everything else for seconds. And
 * only the parts that are not ASCII tell it anything.
 */
function takeForeignBlocks(bytes: Buffer): Buffer {
  if (bytes.length <= MAX_BLOCKS * BLOCK_BYTES) return bytes;
  const blocks: Buffer[] = [];
  for (let start = 0; start < bytes.length && blocks.length < MAX_BLOCKS; ) {
    const rest = bytes.subarray(start + BLOCK_BYTES, start + 2 * BLOCK_BYTES);
    const end = start + BLOCK_BYTES + (rest.indexOf('\n') + 1 || BLOCK_BYTES);
    const block = bytes.subarray(start, end);
    if (!isAscii(block)) blocks.push(block);
    start = end;
  }
  return Buffer.concat(blocks);
}

/**
 * In an old Western character set any byte is a letter, so a few stray bytes make UTF-8 look like
 * one. Other texts hardly ever have more sequences that happen to be UTF-8 than such that aren't.
 * And no text has 0xff as its only letter.
 */
function isDamagedUtf8(bytes: Buffer): boolean {
  const text = bytes.toString('utf8');
  const characters = text.match(/[^\0-\x7f\ufffd]/gu)?.length ?? 0;
  const strayBytes = text.match(/\ufffd/g)?.length ?? 0;
  return characters > strayBytes || bytes.every(byte => byte < 0x80 || byte === 0xff);
}

/** Drops the bytes of a last character that is not there as a whole. */
function withoutCutCharacter(bytes: Uint8Array): Uint8Array {
  for (let length = bytes.length - 1; length >= Math.max(0, bytes.length - 4); length--) {
    const byte = bytes[length] ?? 0;
    if (byte < 0x80) return bytes;
    if (byte >= 0xc0) return bytes.subarray(0, length);
  }
  return bytes;
}

function toBuffer(bytes: Uint8Array): Buffer {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
}

const ENCODING_SAMPLE_BYTES = 8_192;
// The last is how a system without a locale calls ASCII.
const UTF8_COMPATIBLE: ReadonlySet<string> = new Set(['utf8', 'ascii', 'usascii', 'ansix341968']);
const BLOCK_BYTES = 4_096;
const MAX_BLOCKS = 4;
const UTF8 = 'utf-8';
const WESTERN = 'windows-1252';
const MERE_GUESS = 10;
const log = createDebugLogger('ENCODING');
