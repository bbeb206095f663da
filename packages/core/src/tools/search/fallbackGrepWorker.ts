/** Searches for text without ripgrep, on a thread of its own: a bad pattern can hold one for ever. */
import { isAscii } from 'node:buffer';
import { closeSync, openSync, readFileSync, readSync } from 'node:fs';
import { parentPort, workerData } from 'node:worker_threads';
import { decodeBOMBuffer, detectBOM } from '../../files/content/byteOrderMarks.ts';
import {
  createIgnoreCheck,
  findFiles,
  type SearchedPlace,
} from '../../files/search/searchedFiles.ts';
import { takeUsedKeys } from '../../secrets/usedKeys.ts';
import { describeFoundLine, type FoundLine } from './foundLines.ts';
import { createNameFilter } from './globPattern.ts';
import { compileSearchPattern } from './searchPattern.ts';

export interface FallbackGrepTask {
  place: SearchedPlace;
  pattern: string;
  glob: string | undefined;
  usedKeys: ReadonlyMap<string, RegExp>;
}

/** The lines of one file, or the sign that all files were searched. */
export type FallbackGrepMessage = FoundLine[] | 'end';

if (!parentPort) throw new Error('The text search runs on a worker thread only.');
const port = parentPort;
const { place, pattern, glob, usedKeys }: FallbackGrepTask = workerData;
takeUsedKeys(usedKeys);
const asciiPattern = compileSearchPattern(pattern, true);
const unicodePattern = compileSearchPattern(pattern, false);
const buffer = Buffer.allocUnsafe(4 * 1024 * 1024);
/** As much as ripgrep looks at. */
const BINARY_TEST_BYTES = 64 * 1024;

for (const file of await listFiles()) {
  const found = searchFile(file);
  if (found.length > 0) send(found);
}
send('end');

async function listFiles(): Promise<string[]> {
  const isIgnored = createIgnoreCheck(place);
  if (!place.isFolder) return isIgnored(place.path) ? [] : [place.path];
  const files = await findFiles(place.path, { isIgnored });
  return glob ? files.filter(createNameFilter(place.path, glob)) : files;
}

function searchFile(file: string): FoundLine[] {
  let descriptor: number;
  try {
    descriptor = openSync(file, 'r');
  } catch {
    return [];
  }
  try {
    return searchOpenFile(file, descriptor);
  } catch {
    // Gone, locked, or too large for a text: the others still count.
    return [];
  } finally {
    closeSync(descriptor);
  }
}

/** Piece by piece, since a log may be larger than the memory. */
function searchOpenFile(filePath: string, descriptor: number): FoundLine[] {
  const found: FoundLine[] = [];
  let line = 1;
  let kept = 0;
  for (let isStart = true; ; isStart = false) {
    const count = readSync(descriptor, buffer, kept, buffer.length - kept, null);
    const filled = kept + count;
    let from = 0;
    if (isStart) {
      const bytes = buffer.subarray(0, filled);
      const mark = detectBOM(bytes);
      if (mark && mark.encoding !== 'utf8') {
        const text = decodeBOMBuffer(readFileSync(filePath), mark);
        searchText(text, unicodePattern, filePath, line, found);
        return found;
      }
      // A binary file is searched only when the call names it.
      if (place.isFolder && bytes.subarray(0, BINARY_TEST_BYTES).includes(0)) return found;
      from = mark?.length ?? 0;
    }
    const isEnd = count === 0;
    const lastBreak = buffer.subarray(0, filled).lastIndexOf('\n');
    // A line that fills the buffer is searched in parts.
    const end = isEnd || (lastBreak < 0 && filled === buffer.length) ? filled : lastBreak + 1;
    const piece = buffer.subarray(Math.min(from, end), end);
    const expression = isAscii(piece) ? asciiPattern : unicodePattern;
    line = searchText(piece.toString('utf8'), expression, filePath, line, found);
    if (isEnd) return found;
    buffer.copy(buffer, 0, end, filled);
    kept = filled - end;
  }
}

/** Gives the number of the line behind the text. */
function searchText(
  text: string,
  expression: RegExp,
  filePath: string,
  firstLine: number,
  found: FoundLine[],
): number {
  let line = firstLine;
  for (let start = 0; start < text.length; line++) {
    const lineBreak = text.indexOf('\n', start);
    const end = lineBreak < 0 ? text.length : lineBreak;
    const content = text.slice(start, text[end - 1] === '\r' && end > start ? end - 1 : end);
    const match = expression.exec(content);
    const shown = match && describeFoundLine(content, match.index, pattern);
    if (shown !== null && shown !== undefined) found.push({ filePath, line, text: shown });
    start = end + 1;
  }
  return line;
}

function send(message: FallbackGrepMessage): void {
  port.postMessage(message);
}
