import { createHash } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import type { Storage } from '../../config/storage/storage.ts';
import type { SessionValues } from '../../config/values.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { ToolOutputTruncatedEvent } from '../../telemetry/events/toolEvents.ts';
import { logToolOutputTruncated } from '../../telemetry/loggers.ts';
import type { TelemetryConfig } from '../../telemetry/telemetryConfig.ts';
import { cutText, cutTextStart } from '../../utils/text/formatters.ts';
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
  content: PartUnion,
  limits?: OutputLimits,
  promptId?: string,
): Promise<TruncationResult<PartUnion>> {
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
  output: string,
  limits: OutputLimits = {},
  promptId = '',
): Promise<TruncationResult> {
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
  if (result.outputFile) {
    const details = {
      toolName,
      originalContentLength: output.length,
      truncatedContentLength: result.content.length,
      threshold,
      lines,
    };
    try {
      logToolOutputTruncated(config, new ToolOutputTruncatedEvent(promptId, details));
    } catch (error) {
      log.debug('Could not report a shortened output:', error);
    }
  }
  return result;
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
  const outputFile = path.join(folder, fileName);
  const isSaved = await save(outputFile, output);
  const place = isSaved
    ? `The full output is in ${outputFile}; read parts of it with the read_file tool. The file may be cleaned up after 24 hours.`
    : 'The full output could not be saved; ask for a smaller part of it.';
  const content = [
    `${TOOL_OUTPUT_TRUNCATED_PREFIX} ${place}`,
    `${FULL_OUTPUT_DIGEST_LABEL}${createHash('sha256').update(output).digest('hex')}`,
    STUB_TRUNCATED_PART_MARKER,
    shorten(output, previewChars, lines, keep),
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

function shorten(output: string, maxChars: number, maxLines: number, keep: KeptEnd): string {
  const isSplit = keep === 'both';
  const headShare = (limit: number) => (isSplit ? Math.ceil(limit / 2) : limit);
  const tailShare = (limit: number) => (isSplit ? Math.floor(limit / 2) : limit);
  const head = keep === 'tail' ? '' : takeHead(output, headShare(maxChars), headShare(maxLines));
  const rest = output.slice(head.length);
  const tail = keep === 'head' ? '' : takeTail(rest, tailShare(maxChars), tailShare(maxLines));
  const missing = rest.slice(0, rest.length - tail.length);
  if (!missing) return output;
  const lineCount = missing.replace(/\n$/, '').split('\n').length;
  const gap = `[... ${lineCount} lines with ${missing.length} characters left out ...]`;
  return [head.replace(/\n$/, ''), gap, tail].filter(Boolean).join('\n');
}

/** Ends at a line end, unless that would cost more than half of what may be kept. */
function takeHead(text: string, maxChars: number, maxLines: number): string {
  let end = 0;
  for (let line = 0; line < maxLines; line++) {
    const lineEnd = text.indexOf('\n', end) + 1 || text.length;
    if (lineEnd > maxChars)
      return end > maxChars / 2 ? text.slice(0, end) : cutText(text, maxChars);
    end = lineEnd;
    if (end === text.length) break;
  }
  return text.slice(0, end);
}

function takeTail(text: string, maxChars: number, maxLines: number): string {
  let start = text.length;
  for (let line = 0; line < maxLines && start > 0; line++) {
    // The line feed right before the start ends the line that is looked at.
    const lineStart = start < 2 ? 0 : text.lastIndexOf('\n', start - 2) + 1;
    if (text.length - lineStart > maxChars) {
      const isEnough = text.length - start > maxChars / 2;
      return isEnough ? text.slice(start) : cutTextStart(text, maxChars);
    }
    start = lineStart;
  }
  return text.slice(start);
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

const log = createDebugLogger('TOOL_OUTPUT');
