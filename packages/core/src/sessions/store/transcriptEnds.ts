// Lists of sessions look into thousands of transcripts, and only at both ends of each. They do it at
// once: to wait for the thread pool takes several times as long as reading does.
import { closeSync, fstatSync, readSync } from 'node:fs';
import { isNodeError } from '../../utils/errors/errors.ts';
import { type JsonlRecord, parseLineTolerant } from '../../utils/files/jsonl.ts';
import { openRegularFileSync } from '../../utils/files/regularFile.ts';
import { readByteLines } from '../reader/byteLines.ts';

export interface TranscriptHead {
  /** The first one, and after it those that may tell what the session is about. */
  records: JsonlRecord[];
  /** Whether the file ends there. */
  isWhole: boolean;
}

/** Fails without the file. An image in the first line is read with it, later ones only up to a limit. */
export function readTranscriptHead(path: string, maxRecords: number): TranscriptHead {
  const records: JsonlRecord[] = [];
  let count = 0;
  let length = 0;
  for (const { bytes: line } of readByteLines(path)) {
    if (count >= maxRecords || length >= MAX_HEAD_BYTES) return { records, isWhole: false };
    length += line.length;
    if (records.length > 0 && isAnswerOrResult(line)) {
      count++;
      continue;
    }
    const text = line.toString('utf8').trim();
    const found = text ? parseLineTolerant(text, path) : [];
    for (const record of found) records.push(record);
    if (found.length > 0) count++;
  }
  return { records, isWhole: true };
}

/** Long tool results may fill the first records. A session that has no prompt by then has none. */
export const MAX_HEAD_BYTES = 1024 * 1024;

/** The longest records say nothing about a session as a whole. */
function isAnswerOrResult(line: Buffer): boolean {
  const type = readRecordType(line);
  return type === 'assistant' || type === 'tool_result';
}

/** Without parsing: the type stands near the start of a record, before any free text. */
export function readRecordType(line: Buffer): string | undefined {
  return /"type":"(\w+)"/.exec(line.toString('latin1', 0, 400))?.[1];
}

/**
 * What is found in the last line that holds the text and tells anything. The buffer may serve for many
 * files; its size is how far back is looked.
 */
export function findInLastLines<Found>(
  path: string,
  buffer: Buffer,
  lineText: string,
  find: (line: string) => Found | undefined,
): Found | undefined {
  let bytes = readTail(path, buffer);
  for (;;) {
    const index = bytes.lastIndexOf(lineText);
    if (index < 0) return undefined;
    const start = bytes.lastIndexOf(LINE_FEED, index) + 1;
    const end = bytes.indexOf(LINE_FEED, index);
    const found = find(bytes.toString('utf8', start, end < 0 ? bytes.length : end));
    if (found !== undefined) return found;
    bytes = bytes.subarray(0, start);
  }
}

/** The last bytes of a file. One that can't be read has none. */
function readTail(path: string, buffer: Buffer): Buffer {
  let file: number | undefined;
  try {
    file = openRegularFileSync(path);
    const { size } = fstatSync(file);
    const length = Math.min(size, buffer.length);
    return buffer.subarray(0, readSync(file, buffer, 0, length, size - length));
  } catch (error) {
    if (isNodeError(error)) return buffer.subarray(0, 0);
    throw error;
  } finally {
    if (file !== undefined) closeSync(file);
  }
}

const LINE_FEED = 0x0a;
