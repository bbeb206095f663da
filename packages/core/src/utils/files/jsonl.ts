// Files with one JSON object per line, appended to over time. A crash or a full disk may tear a
// line, so readers take what can be saved of it and go on.
import {
  closeSync,
  fdatasyncSync,
  fstatSync,
  mkdirSync,
  openSync,
  readSync,
  writeSync,
} from 'node:fs';
import { type FileHandle, mkdir, open } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { StringDecoder } from 'node:string_decoder';
import { hasErrorCode } from '../errors/errors.ts';
import { isRecord } from '../json/isRecord.ts';
import { warn } from '../warnings.ts';
import { openRegularFile } from './regularFile.ts';

export type JsonlRecord = Record<string, unknown>;

export interface JsonlParseResult {
  records: JsonlRecord[];
  /** Whether there was nothing but whole objects. */
  complete: boolean;
}

/** All records of a file. A missing file has none. */
export async function read(
  path: string,
  options: { throwOnNonEnoentError?: boolean } = {},
): Promise<JsonlRecord[]> {
  try {
    const records: JsonlRecord[] = [];
    for await (const line of readNonBlankLines(path)) {
      // Not spread into `push`: a damaged line may hold more records than a call takes arguments.
      for (const record of parseLineTolerant(line, path)) records.push(record);
    }
    return records;
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return [];
    warn('JSONL', `Error reading ${path}:`, error);
    if (options.throwOnNonEnoentError) throw error;
    return [];
  }
}

/** The records in the first lines that hold any: a torn one hides none. Fails without the file. */
export async function readLines(
  path: string,
  maxLines: number,
  options: FirstLinesOptions = {},
): Promise<JsonlRecord[]> {
  return (await readFirstLines(path, maxLines, options)).records;
}

export interface FirstLinesOptions {
  signal?: AbortSignal;
  /** No further line is read once so many characters were. The first one comes whole. */
  maxLength?: number;
}

/** As `readLines`; complete only when each of the lines was. */
export async function readLinesWithIntegrity(
  path: string,
  maxLines: number,
  options: FirstLinesOptions = {},
): Promise<JsonlParseResult> {
  return await readFirstLines(path, maxLines, options);
}

/**
 * Appends a record and has it on the disk before it returns. Records for one file are written in
 * the order of the calls. The folder is made once; one that was removed since stays removed.
 */
export async function writeLine(path: string, value: object): Promise<void> {
  await writeSerializedLine(path, serializeLine(value));
}

/** The same for a record that is text already, with its line feed. */
export async function writeSerializedLine(path: string, line: string): Promise<void> {
  const key = resolve(path);
  const append = (lastAppends.get(key) ?? Promise.resolve()).then(() => appendLine(key, line));
  const settled = append.catch(() => {});
  lastAppends.set(key, settled);
  try {
    await append;
  } finally {
    if (lastAppends.get(key) === settled) lastAppends.delete(key);
  }
}

/** The end of the queue of each file. */
const lastAppends = new Map<string, Promise<void>>();

export function writeLineSync(path: string, value: object): void {
  const line = serializeLine(value);
  const folder = dirname(resolve(path));
  if (!madeFolders.has(folder)) {
    mkdirSync(folder, { recursive: true });
    madeFolders.add(folder);
  }
  const file = openSync(path, 'a+', OWNER_ONLY);
  try {
    const { size } = fstatSync(file);
    const last = Buffer.alloc(1);
    if (size > 0) readSync(file, last, 0, 1, size - 1);
    let rest = toBytes(line, size > 0 && last[0] !== LINE_FEED);
    while (rest.length > 0) rest = rest.subarray(writeSync(file, rest));
    fdatasyncSync(file);
  } finally {
    closeSync(file);
  }
}

const madeFolders = new Set<string>();
/** They hold conversations, and the folder above may be open to other users. */
const OWNER_ONLY = 0o600;

/**
 * The records of whole lines. As one list they are parsed in much less time than one by one; only where
 * that does not give one record for each line, each is looked at by itself.
 */
export function parseLinesTolerant(text: string, path: string): JsonlRecord[] {
  const lines = text.split('\n');
  try {
    const values: unknown[] = JSON.parse(`[${lines.join(',')}]`);
    if (values.length === lines.length && values.every(isRecord)) return values;
  } catch {
    // A torn line, or an empty one.
  }
  return lines.flatMap(line => (line.trim() ? parseLineTolerant(line.trim(), path) : []));
}

export function parseLineTolerant(line: string, path: string): JsonlRecord[] {
  return parseLineTolerantWithIntegrity(line, path).records;
}

/** Reads one trimmed line that is not empty. The path only names the file in warnings. */
export function parseLineTolerantWithIntegrity(line: string, path: string): JsonlParseResult {
  let value: unknown;
  try {
    value = JSON.parse(line);
  } catch {
    const recovered = recoverObjectsFromLine(line);
    const count = recovered.records.length;
    warn(
      'JSONL',
      count === 0
        ? `Failed to parse line in ${path}`
        : `Recovered ${count} record(s) from malformed line in ${path}`,
    );
    return recovered;
  }
  if (isRecord(value)) return { records: [value], complete: true };
  warn('JSONL', `Skipping non-object JSONL value in ${path}`);
  return { records: [], complete: false };
}

/** Finds the whole objects in a line that is no valid JSON as a whole. */
export function recoverObjectsFromLine(line: string): JsonlParseResult {
  const records: JsonlRecord[] = [];
  let isClean = true;
  let depth = 0;
  let start = -1;
  let isInString = false;

  for (let index = 0; index < line.length; index++) {
    const character = line[index]!;
    if (isInString) {
      if (character === '\\') index++;
      else if (character === '"') isInString = false;
    } else if (character === '"') {
      isInString = true;
      if (depth === 0) isClean = false;
    } else if (character === '{') {
      if (depth === 0) start = index;
      depth++;
    } else if (character === '}') {
      depth--;
      if (depth < 0) {
        depth = 0;
        isClean = false;
      } else if (depth === 0) {
        const record = parseObject(line.slice(start, index + 1));
        if (record) records.push(record);
        else isClean = false;
        start = -1;
      }
    } else if (depth === 0 && character.trim()) {
      isClean = false;
    }
  }
  return { records, complete: isClean && records.length > 0 && depth === 0 && !isInString };
}

async function readFirstLines(
  path: string,
  maxLines: number,
  { signal, maxLength = Infinity }: FirstLinesOptions,
): Promise<JsonlParseResult> {
  const result: JsonlParseResult = { records: [], complete: true };
  if (maxLines <= 0) return result;
  let count = 0;
  let length = 0;
  for await (const line of readNonBlankLines(path, signal)) {
    const { records, complete } = parseLineTolerantWithIntegrity(line, path);
    for (const record of records) result.records.push(record);
    result.complete &&= complete;
    length += line.length;
    if (records.length > 0) count++;
    if (count >= maxLines || length >= maxLength) break;
  }
  return result;
}

/**
 * Node's own line reader also ends lines at U+2028 and U+2029, which JSON leaves unescaped inside
 * strings, and would tear whole records.
 */
export async function* readNonBlankLines(
  path: string,
  signal?: AbortSignal,
): AsyncGenerator<string> {
  signal?.throwIfAborted();
  const file = await openRegularFile(path);
  try {
    const decoder = new StringDecoder('utf8');
    const buffer = Buffer.allocUnsafe(CHUNK_BYTES);
    let rest = '';
    for (;;) {
      signal?.throwIfAborted();
      const { bytesRead } = await file.read(buffer, 0, CHUNK_BYTES);
      const pieces = (
        bytesRead > 0 ? decoder.write(buffer.subarray(0, bytesRead)) : `${decoder.end()}\n`
      ).split(/[\r\n]/);
      pieces[0] = rest + pieces[0];
      rest = pieces.pop() ?? '';
      for (const piece of pieces) {
        const line = piece.trim();
        if (line) yield line;
      }
      if (bytesRead === 0) return;
    }
  } finally {
    await file.close();
  }
}

const CHUNK_BYTES = 64 * 1024;

async function appendLine(path: string, line: string): Promise<void> {
  const folder = dirname(path);
  if (!madeFolders.has(folder)) {
    await mkdir(folder, { recursive: true });
    madeFolders.add(folder);
  }
  const file = await open(path, 'a+', OWNER_ONLY);
  try {
    let rest = toBytes(line, await endsInsideLine(file));
    while (rest.length > 0) rest = rest.subarray((await file.write(rest)).bytesWritten);
    await file.datasync();
  } finally {
    await file.close();
  }
}

async function endsInsideLine(file: FileHandle): Promise<boolean> {
  const { size } = await file.stat();
  if (size === 0) return false;
  const last = Buffer.alloc(1);
  await file.read(last, 0, 1, size - 1);
  return last[0] !== LINE_FEED;
}

/**
 * One piece of bytes, since the system keeps single appends of several processes apart. Glued to a
 * torn line, the record would be lost with it, so it gets a line feed in front.
 */
function toBytes(line: string, isAfterTornLine: boolean): Buffer {
  return Buffer.from(isAfterTornLine ? `\n${line}` : line);
}

const LINE_FEED = 0x0a;

function serializeLine(value: object): string {
  const json: string | undefined = JSON.stringify(value);
  if (json === undefined) throw new TypeError('Only what has a JSON form can be recorded.');
  return `${json}\n`;
}

function parseObject(text: string): JsonlRecord | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}
