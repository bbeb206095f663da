import { getAnswerBudget } from '../../models/answerBudget.ts';
import { hideUsedKeys } from '../../secrets/usedKeys.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { ToolErrorType } from '../../tools/base/toolTypes.ts';
import { cutText } from '../../utils/text/formatters.ts';
import type { LineRange } from '../fileReadCache.ts';
import { TextScanBudgetExceededError } from './largeTextReader.ts';
import { READ_FILE_CHAR_CAP } from './readLimits.ts';
import {
  type FileReadResult,
  type ReaderConfig,
  type ReadForModelOptions,
  type ReadSource,
  readFailure,
} from './readResult.ts';
import { readTextRange, type TextRangeResult } from './textRange.ts';

/** A window of lines as they are, so that the model can quote them in an edit. */
export async function readTextForModel(
  source: ReadSource,
  config: ReaderConfig,
  options: ReadForModelOptions,
): Promise<FileReadResult> {
  const first = Math.max(0, options.offset ?? 0);
  const limit = options.limit ?? MAX_LINES;
  let window: TextRangeResult;
  try {
    window = await readWindow(source, config, { ...options, offset: first, limit });
  } catch (error) {
    if (!(error instanceof TextScanBudgetExceededError)) throw error;
    const advice = `The parameter is byte_offset; the file has ${source.size} bytes.`;
    return readFailure(`${error.message} ${advice}`, ToolErrorType.INVALID_TOOL_PARAMS);
  }

  const isEmpty = window.content === '' && window.originalLineCount === 1;
  if (isEmpty && first === 0 && !options.byteOffset) {
    return { llmContent: '[The file is empty.]', returnDisplay: 'Empty file' };
  }
  const endsWithLineFeed = seesEnd(window, first)
    ? /(^|\n)$/.test(window.content)
    : await hasFinalLineFeed(source);
  const { lines, total, isCut } = takeLines(window, first, endsWithLineFeed);
  if (lines.length === 0) {
    const extent = total === undefined ? '' : ` The file has ${total} lines.`;
    const llmContent = options.byteOffset
      ? `[No such lines behind byte ${options.byteOffset}. The file has ${source.size} bytes.]`
      : `[No lines here.${extent}]`;
    return { llmContent, returnDisplay: 'Read nothing', isTruncated: true };
  }
  const shown = lines.map((line, index) => {
    // A single line can be had as it is, unless it is the whole text of some generated file.
    if (limit === 1 && line.length <= MAX_SINGLE_LINE_CHARS) return line;
    return cutLine(line, isCut, first + index, options.byteOffset);
  });
  const isNumbered = options.numbersLines && !options.byteOffset;
  const text = shown
    .map((line, index) => (isNumbered ? `${first + index + 1}: ${line}` : line))
    .join('\n');
  const isSeen = (line: string, index: number) => !isCut && line === lines[index];
  const seen = shown.flatMap((line, index): LineRange[] =>
    isSeen(line, index) ? [[first + index, first + index + 1]] : [],
  );
  const seenLines = total === undefined || options.byteOffset ? undefined : { total, ranges: seen };
  const isWhole = first === 0 && lines.length === total && !isCut && !options.byteOffset;
  if (isWhole) {
    const hasCutLine = shown.some((line, index) => line !== lines[index]);
    return {
      llmContent: endsWithLineFeed ? `${text}\n` : text,
      returnDisplay: `Read ${total === 1 ? '1 line' : `${total} lines`}`,
      ...(hasCutLine && { isTruncated: true, seenLines }),
    };
  }
  const next = first + lines.length;
  const range = options.byteOffset
    ? `${lines.length} lines from the first that starts at or behind byte ${options.byteOffset}`
    : `Lines ${first + 1}-${next} of ${total ?? 'a longer file'}`;
  const remarks = [
    `${range}.`,
    isCut && 'This is only the beginning of a very long line.',
    next !== total && adviseNext(options.byteOffset ? undefined : next, window.nextByteOffset),
    next === total && !isCut && 'This is the end of the file.',
  ];
  return {
    llmContent: `[${remarks.filter(Boolean).join(' ')}]\n${text}`,
    returnDisplay: `Read ${range.replace(/^L/, 'l')}`,
    isTruncated: true,
    seenLines,
  };
}

/** The most bytes of a text that may come back: what the threshold for outputs allows, and always some. */
export function getRangeReadByteLimit(
  config: Pick<ReaderConfig, 'getTruncateToolOutputThreshold'>,
): number {
  const threshold = config.getTruncateToolOutputThreshold();
  if (Number.isNaN(threshold)) return READ_FILE_CHAR_CAP;
  // A character takes at most four bytes.
  const bytes = Math.min(Math.floor(threshold) * 4, Number.MAX_SAFE_INTEGER);
  return Math.max(bytes, READ_FILE_CHAR_CAP);
}

/** Through the session's file service, so that an editor can give the text that isn't saved yet. */
async function readWindow(
  { path, handle, size, isHandleBinding }: ReadSource,
  config: ReaderConfig,
  { offset, limit, byteOffset, signal, ...options }: ReadForModelOptions,
): Promise<TextRangeResult> {
  const { maxScanBytes = MAX_SCAN_BYTES, textRoom = getAnswerBudget(config) } = options;
  const bounds = {
    path,
    limit,
    signal,
    maxScanBytes,
    stats: { size },
    maxOutputBytes: Math.min(
      getRangeReadByteLimit(config),
      Math.max(textRoom - HEADER_CHARS, MIN_READ_BYTES),
    ),
  };
  const service = config.getFileSystemService();
  const isBound = isHandleBinding && !service?.holdsUnsavedText;
  if (!service || isBound || byteOffset !== undefined) {
    return readTextRange({ ...bounds, handle, offset, startByte: byteOffset });
  }
  const { content, _meta } = await service.readTextFile({
    ...bounds,
    line: offset,
    isForModel: true,
  });
  return { truncatedByBytes: false, ..._meta, content };
}

interface FoundLines {
  lines: string[];
  /** The number of lines in the file, or from the start byte on; nothing when not all were seen. */
  total: number | undefined;
  /** The text ends in the middle of a line. */
  isCut: boolean;
}

function takeLines(
  { content, originalLineCount, originalLineCountExact, ...window }: TextRangeResult,
  first: number,
  endsWithLineFeed: boolean,
): FoundLines {
  // What follows the last line feed is no line.
  const total = originalLineCountExact ? originalLineCount - (endsWithLineFeed ? 1 : 0) : undefined;
  const isCut = window.truncatedByBytes && window.nextByteOffset === undefined;
  const pieces = content.split('\n');
  // The next read starts with the line that didn't fit.
  const whole = isCut && pieces.length > 1 ? pieces.slice(0, -1) : pieces;
  const lines = total === undefined ? whole : whole.slice(0, Math.max(0, total - first));
  return { lines, total, isCut: isCut && pieces.length === 1 };
}

function adviseNext(offset: number | undefined, byteOffset: number | undefined): string {
  const ways = [
    offset !== undefined && `offset ${offset}`,
    byteOffset !== undefined && `byte_offset ${byteOffset}`,
  ].filter(Boolean);
  return ways.length > 0 ? `To go on, read with ${ways.join(' or ')}.` : 'There is more.';
}

function cutLine(
  line: string,
  isIncomplete: boolean,
  index: number,
  byteOffset: number | undefined,
): string {
  if (line.length <= MAX_LINE_CHARS) return line;
  const length = `${isIncomplete ? 'more than ' : ''}${line.length} characters`;
  const place = `${byteOffset ? `byte_offset ${byteOffset}, ` : ''}offset ${index}`;
  const advice =
    line.length <= MAX_SINGLE_LINE_CHARS
      ? `to see it whole, read with ${place} and limit 1`
      : `take what you need of it with ${ToolNames.GREP_SEARCH} or a program`;
  // Of a key of the user, a part would stay that is known as none.
  return `${cutText(hideUsedKeys(line), MAX_LINE_CHARS)}... [line cut, it has ${length}; ${advice}]`;
}

/** An editor may have other text than the disk, so what was read counts where it can. */
function seesEnd({ content, ...window }: TextRangeResult, first: number): boolean {
  const { originalLineCount, originalLineCountExact, truncatedByBytes } = window;
  const count = content.split('\n').length;
  return originalLineCountExact && !truncatedByBytes && first + count === originalLineCount;
}

/** Also in encodings with several bytes for each character. */
async function hasFinalLineFeed({ handle, size }: ReadSource): Promise<boolean> {
  const end = Buffer.alloc(Math.min(4, size));
  await handle.read(end, 0, end.length, size - end.length);
  return end.findLast(byte => byte !== 0) === 0x0a;
}

const MAX_LINES = 2_000;
const MAX_LINE_CHARS = 2_000;
const MAX_SINGLE_LINE_CHARS = 20_000;
const MAX_SCAN_BYTES = 256 * 1024 * 1024;
/** For the first line, which tells what of the file is there. */
export const HEADER_CHARS = 200;
const MIN_READ_BYTES = 500;
