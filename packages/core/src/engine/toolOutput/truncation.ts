import { createHash } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import type { Storage } from '../../config/storage/storage.ts';
import type { SessionValues } from '../../config/values.ts';
import { noteOutputFile } from '../../files/sessionFiles.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { hideUsedKeys, hideUsedKeysIn } from '../../secrets/usedKeys.ts';
import { ToolOutputTruncatedEvent } from '../../telemetry/events/toolEvents.ts';
import { logToolOutputTruncated } from '../../telemetry/loggers.ts';
import type { TelemetryConfig } from '../../telemetry/telemetryConfig.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { cutText, cutTextStart } from '../../utils/text/formatters.ts';
import { countLineFeeds } from '../../utils/text/largeText.ts';
import type { Part, PartUnion } from '../content/contentTypes.ts';
import { toParts } from '../content/parts.ts';
import { createOutputFileName } from './outputFileName.ts';
import {
  FULL_OUTPUT_DIGEST_LABEL,
  STUB_TRUNCATED_PART_MARKER,
  TOOL_OUTPUT_TRUNCATED_PREFIX,
} from './stubTexts.ts';

export type KeptEnd = 'both' | 'head' | 'tail';

export interface OutputLimits {
  /** The most characters an output may have. 0 switches shortening off. */
  threshold?: number;
  /** The most lines; may be infinite. 0 switches shortening off. */
  lines?: number;
  keep?: KeptEnd;
  /** How many characters are kept of an output that is too long; as many as the threshold if not given. */
  previewChars?: number;
}

export interface TruncationResult<Content extends PartUnion = string> {
  content: Content;
  /** Where the whole output lies, when it was shortened. */
  outputFile?: string;
}

export type TruncationConfig = TelemetryConfig &
  Pick<SessionValues, 'getTruncateToolOutputThreshold' | 'getTruncateToolOutputLines'> & {
    getStorage(): Storage;
  };

/** Brings whatever a tool returned into the size that the model may see. Media stay. */
export async function truncateLlmContent(
  config: TruncationConfig,
  toolName: string,
  given: PartUnion,
  limits?: OutputLimits,
  promptId?: string,
): Promise<TruncationResult<PartUnion>> {
  // Before anything is cut or saved: half a key would not be found any more.
  const content = hideUsedKeysIn(given);
  const parts = Array.isArray(content) && content.length === 0 ? [] : toParts(content);
  const texts = parts.flatMap(({ text }) => text ?? []);
  const media = parts.filter(({ text }) => text === undefined);
  const joined = texts.join('\n');
  if (!joined.trim() && media.length === 0) {
    const note = `(${toolName} completed with no output)`;
    return { content: typeof content === 'string' ? note : [{ text: note }] };
  }
  if (texts.some(text => text.startsWith(TOOL_OUTPUT_TRUNCATED_PREFIX))) return { content };

  const result = await truncateToolOutput(config, toolName, joined, limits, promptId);
  if (result.content === joined) return { content };
  if (typeof content === 'string') return result;
  const shortened: Part = { text: result.content };
  return { ...result, content: [shortened, ...media] };
}

export async function truncateToolOutput(
  config: TruncationConfig,
  toolName: string,
  given: string,
  limits: OutputLimits = {},
  promptId = '',
): Promise<TruncationResult> {
  const output = hideUsedKeys(given);
  const threshold = limits.threshold ?? config.getTruncateToolOutputThreshold();
  const lines = limits.lines ?? config.getTruncateToolOutputLines();
  if (threshold <= 0 || lines <= 0) return { content: output };
  if (output.length <= threshold && lines === Number.POSITIVE_INFINITY) return { content: output };

  const result = await truncateAndSaveToFile(
    output,
    createOutputFileName(toolName),
    config.getStorage().getProjectTempDir(),
    threshold,
    lines,
    limits.keep,
    limits.previewChars,
  );
  reportTruncation(config, toolName, output, result, { threshold, lines }, promptId);
  return result;
}

export function reportTruncation(
  config: TelemetryConfig,
  toolName: string,
  output: string,
  { content, outputFile }: TruncationResult,
  limits: Required<Pick<OutputLimits, 'threshold' | 'lines'>>,
  promptId: string,
): void {
  if (!outputFile) return;
  noteOutputFile(config, outputFile);
  const details = {
    toolName,
    originalContentLength: output.length,
    truncatedContentLength: content.length,
    ...limits,
  };
  try {
    logToolOutputTruncated(config, new ToolOutputTruncatedEvent(promptId, details));
  } catch (error) {
    log.debug('Could not report a shortened output:', error);
  }
}

/** An output within both limits is returned as it is, and nothing is written. */
export async function truncateAndSaveToFile(
  output: string,
  fileName: string,
  folder: string,
  threshold: number,
  lines: number,
  keep: KeptEnd = 'both',
  previewChars = threshold,
): Promise<TruncationResult> {
  if (output.length <= threshold && !hasMoreLines(output, lines)) return { content: output };
  const shown = shortenOutput(output, previewChars, lines, keep);
  return saveShortened(output, path.join(folder, fileName), shown);
}

/** Saves an output, and puts in front of what is shown of it where the rest lies. */
export async function saveShortened(
  output: string,
  outputFile: string,
  shown: string,
  what = 'The full output is',
): Promise<TruncationResult> {
  const isSaved = await save(outputFile, output);
  const place = isSaved
    ? `${what} in ${outputFile}; search it with ${ToolNames.GREP_SEARCH}, or read parts of it with ${ToolNames.READ_FILE}. The file may be cleaned up after 24 hours.`
    : 'The full output could not be saved; ask for a smaller part of it.';
  const content = [
    `${TOOL_OUTPUT_TRUNCATED_PREFIX} ${place}`,
    `${FULL_OUTPUT_DIGEST_LABEL}${createHash('sha256').update(output).digest('hex')}`,
    STUB_TRUNCATED_PART_MARKER,
    shown,
  ].join('\n');
  return { content, ...(isSaved && { outputFile }) };
}

async function save(file: string, output: string): Promise<boolean> {
  try {
    await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
    await writeFile(file, output, { flag: 'wx', mode: 0o600 });
    return true;
  } catch (error) {
    log.warn(`Could not save an output to ${file}:`, error);
    return false;
  }
}

/**
 * Whole lines from the beginning and more from the end, where most programs say what came of it. Very
 * long lines are cut, and it always says how much is missing, and quotes what the caller chooses of it.
 */
export function shortenOutput(
  output: string,
  maxChars: number,
  maxLines: number,
  keep: KeptEnd = 'both',
  quoteMissing: (missing: string, firstLine: number) => string = () => '',
): string {
  const headShare = (limit: number) => (keep === 'both' ? Math.ceil(limit / 5) : limit);
  const tailShare = (limit: number) => (keep === 'both' ? Math.floor((limit * 4) / 5) : limit);
  const headEnd =
    keep === 'tail' ? 0 : findHeadEnd(output, headShare(maxChars), headShare(maxLines));
  const tailStart =
    keep === 'head'
      ? output.length
      : findTailStart(output, headEnd, tailShare(maxChars), tailShare(maxLines));
  const missing = output.slice(headEnd, tailStart);
  const lineCount = missing.replace(/\n$/, '').split('\n').length;
  if (!missing) return cutLongLines(output);
  const head = output.slice(0, headEnd);
  const quoted = quoteMissing(missing, countLineFeeds(head) + 1);
  const leftOut = `[... ${lineCount} lines with ${missing.length} characters left out`;
  const gap = quoted ? `${leftOut}, but for these: ...]\n${quoted}\n[...]` : `${leftOut} ...]`;
  return [cutLongLines(head.replace(/\n$/, '')), gap, cutLongLines(output.slice(tailStart))]
    .filter(Boolean)
    .join('\n');
}

/** Ends at a line end, unless that would cost more than half of what may be kept. */
function findHeadEnd(text: string, maxChars: number, maxLines: number): number {
  let end = 0;
  let used = 0;
  for (let line = 0; line < maxLines && end < text.length; line++) {
    const lineEnd = text.indexOf('\n', end) + 1 || text.length;
    const size = Math.min(lineEnd - end, MAX_LINE_CHARS);
    if (used + size > maxChars) {
      return used > maxChars / 2 ? end : end + cutText(text.slice(end), maxChars - used).length;
    }
    used += size;
    end = lineEnd;
  }
  return end;
}

function findTailStart(text: string, from: number, maxChars: number, maxLines: number): number {
  let start = text.length;
  let used = 0;
  for (let line = 0; line < maxLines && start > from; line++) {
    // The line feed right before the start ends the line that is looked at.
    const previous = start < 2 ? -1 : text.lastIndexOf('\n', start - 2);
    const lineStart = Math.max(from, previous + 1);
    const size = Math.min(start - lineStart, MAX_LINE_CHARS);
    if (used + size > maxChars) {
      if (used > maxChars / 2) return start;
      return start - cutTextStart(text.slice(lineStart, start), maxChars - used).length;
    }
    used += size;
    start = lineStart;
  }
  return start;
}

/** One line can be a megabyte, and then nothing else would be seen. */
function cutLongLines(text: string): string {
  if (text.length <= MAX_LINE_CHARS) return text;
  const half = MAX_LINE_CHARS / 2;
  const cut = (line: string) => {
    if (line.length <= MAX_LINE_CHARS) return line;
    const gap = `[... ${line.length - MAX_LINE_CHARS} characters of this line left out ...]`;
    return cutText(line, half) + gap + cutTextStart(line, half);
  };
  return text.split('\n').map(cut).join('\n');
}

function hasMoreLines(text: string, limit: number): boolean {
  if (limit === Number.POSITIVE_INFINITY) return false;
  let position = -1;
  for (let line = 0; line < limit; line++) {
    position = text.indexOf('\n', position + 1);
    if (position < 0) return false;
  }
  // A line feed at the very end begins no further line.
  return position < text.length - 1;
}

const MAX_LINE_CHARS = 2_000;
const log = createDebugLogger('TOOL_OUTPUT');
