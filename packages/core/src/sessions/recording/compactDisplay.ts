// What a tool has shown can be megabytes. Transcript and history keep the beginning and the end. A
// display that is small enough comes back as the same value, so that it is not copied.
import type { AnsiLine, AnsiOutput } from '../../shell/execution/executionTypes.ts';
import {
  type FileDiffDisplay,
  isFileDiffDisplay,
  type StructuredDisplay,
  type ToolResultDisplay,
} from '../../tools/base/toolTypes.ts';
import { cutText, cutTextStart } from '../../utils/text/formatters.ts';

/** Where the shortened display is kept. */
export type CompactionPurpose = 'recording' | 'history';

export const MAX_RETAINED_TOOL_RESULT_DISPLAY_CHARS = 32 * 1024;
export const MAX_RETAINED_FILE_DIFF_CHARS = 64 * 1024;
export const MAX_RETAINED_FILE_CONTENT_CHARS = 32 * 1024;
export const MAX_RETAINED_ANSI_OUTPUT_LINES = 1_000;
export const MAX_RETAINED_AGENT_FIELD_CHARS = 4 * 1024;

/** A diff of which only a preview was kept. The lengths are those of the whole texts. */
export interface ReducedFileDiffDisplay extends FileDiffDisplay {
  truncatedForSession: true;
  fileDiffLength: number;
  originalContentLength: number;
  newContentLength: number;
  fileDiffTruncated: boolean;
  originalContentTruncated: boolean;
  newContentTruncated: boolean;
}

export function compactToolResultDisplayForRecording(
  display: ToolResultDisplay | undefined,
): ToolResultDisplay | undefined {
  return compactToolResultDisplay(display, 'recording');
}

export function compactToolResultDisplayForHistory(
  display: ToolResultDisplay | undefined,
): ToolResultDisplay | undefined {
  return compactToolResultDisplay(display, 'history');
}

export function compactToolResultDisplay(
  display: ToolResultDisplay | undefined,
  purpose: CompactionPurpose,
): ToolResultDisplay | undefined {
  if (typeof display === 'string') return compactString(display, purpose);
  if (!display) return display;
  if (isFileDiffDisplay(display)) return compactFileDiff(display, purpose);
  if (Array.isArray(display['findings'])) return compactFindingsResultDisplay(display, purpose);
  return compactStructuredDisplay(display, purpose);
}

/** Cuts out the middle of a text that is too long, and says so there. */
export function compactString(
  value: string,
  purpose: CompactionPurpose,
  limit = MAX_RETAINED_TOOL_RESULT_DISPLAY_CHARS,
): string {
  if (value.length <= limit) return value;
  const place = PLACES[purpose];
  const length = `${value.length} characters, ${countLines(value)} lines`;
  const marker = `\n[... shortened for ${place}; original length: ${length} ...]\n`;
  if (marker.length >= limit) return copyText(cutText(value, limit));
  const budget = limit - marker.length;
  const headLength = Math.ceil(budget * 0.6);
  const head = cutText(value, headLength);
  return copyText(`${head}${marker}${cutTextStart(value, budget - headLength)}`);
}

/** How many lines a text has, or had before it was shortened. */
export function countOriginalLines(text: string): number {
  const written = findShorteningMark(text)?.[1];
  return written === undefined ? countLines(text) : Number(written);
}

export function findShorteningMark(text: string): RegExpExecArray | null {
  return SHORTENING_MARK.exec(text);
}

const SHORTENING_MARK =
  /^\[\.\.\. shortened for .*; original length: \d+ characters, (\d+) lines \.\.\.\]$/m;

/** Without a copy of the lines: there may be millions. */
function countLines(text: string): number {
  const end = text.trimEnd().length;
  let count = 1;
  for (let at = text.indexOf('\n'); at >= 0 && at < end; at = text.indexOf('\n', at + 1)) count++;
  return count;
}

const PLACES = { recording: 'the saved session', history: 'the history' } as const;

export function compactFileDiff(
  display: FileDiffDisplay,
  purpose: CompactionPurpose,
): FileDiffDisplay | ReducedFileDiffDisplay {
  const { fileDiff, originalContent, newContent } = display;
  const fileDiffTruncated = fileDiff.length > MAX_RETAINED_FILE_DIFF_CHARS;
  const originalContentLength = originalContent?.length ?? 0;
  const originalContentTruncated = originalContentLength > MAX_RETAINED_FILE_CONTENT_CHARS;
  const newContentTruncated = newContent.length > MAX_RETAINED_FILE_CONTENT_CHARS;
  if (!fileDiffTruncated && !originalContentTruncated && !newContentTruncated) return display;
  const compactContent = (text: string) =>
    compactString(text, purpose, MAX_RETAINED_FILE_CONTENT_CHARS);
  return {
    ...display,
    fileDiff: compactString(fileDiff, purpose, MAX_RETAINED_FILE_DIFF_CHARS),
    originalContent: originalContent === null ? null : compactContent(originalContent),
    newContent: compactContent(newContent),
    truncatedForSession: true,
    fileDiffLength: fileDiff.length,
    originalContentLength,
    newContentLength: newContent.length,
    fileDiffTruncated,
    originalContentTruncated,
    newContentTruncated,
  };
}

/** Keeps the last lines: there a command says how it ended. */
export function compactAnsiOutput(output: AnsiOutput, purpose: CompactionPurpose): AnsiOutput {
  if (output.length <= MAX_RETAINED_ANSI_OUTPUT_LINES) {
    return mapUnlessSame(output, line => compactAnsiLine(line, purpose));
  }
  const omitted = output.length - MAX_RETAINED_ANSI_OUTPUT_LINES + 1;
  const text = `[... ${omitted} lines omitted for ${PLACES[purpose]} ...]`;
  const marker = { text, ...MARKER_STYLE };
  const kept = output.slice(omitted).map(line => compactAnsiLine(line, purpose));
  return [[marker], ...kept];
}

const MARKER_STYLE = {
  bold: false,
  italic: false,
  underline: false,
  inverse: false,
  dim: true,
  fg: '',
  bg: '',
};

export function compactAnsiLine(line: AnsiLine, purpose: CompactionPurpose): AnsiLine {
  return mapUnlessSame(line, token => {
    const text = compactString(token.text, purpose);
    return text === token.text ? token : { ...token, text };
  });
}

/** The findings come in the order of their weight, so those at the end are left out. */
export function compactFindingsResultDisplay(
  display: StructuredDisplay,
  purpose: CompactionPurpose,
): StructuredDisplay {
  const given: readonly unknown[] = Array.isArray(display['findings']) ? display['findings'] : [];
  const findings = given.map(finding => compactMember(finding, purpose, 1));
  let size = 0;
  const end = findings.findIndex(finding => {
    size += findingRetainedSize(finding);
    return size > MAX_RETAINED_TOOL_RESULT_DISPLAY_CHARS;
  });
  if (end < 0) return { ...display, findings };
  return { ...display, findings: findings.slice(0, end), omittedFindings: findings.length - end };
}

export function findingRetainedSize(finding: unknown): number {
  const values = typeof finding === 'object' && finding !== null ? Object.values(finding) : [];
  const lengths = values.map(value => (value === undefined ? 0 : String(value).length));
  return lengths.reduce((sum, length) => sum + length, 20);
}

/** Task lists, plans, reports of agents: each long text in them is shortened. */
function compactStructuredDisplay(
  display: StructuredDisplay,
  purpose: CompactionPurpose,
): StructuredDisplay {
  return changeMembers(display, (value, name) =>
    name === 'ansiOutput' && isAnsiOutput(value)
      ? compactAnsiOutput(value, purpose)
      : compactMember(value, purpose, 0),
  );
}

/** Texts of the display itself may be as long as a plain one, those of its entries may not. */
function compactMember(value: unknown, purpose: CompactionPurpose, depth: number): unknown {
  if (typeof value === 'string') {
    const limit =
      depth === 0 ? MAX_RETAINED_TOOL_RESULT_DISPLAY_CHARS : MAX_RETAINED_AGENT_FIELD_CHARS;
    return compactString(value, purpose, limit);
  }
  if (typeof value !== 'object' || value === null || depth > MAX_DEPTH) return value;
  if (Array.isArray(value)) {
    return mapUnlessSame(value, member => compactMember(member, purpose, depth + 1));
  }
  return changeMembers(value, member => compactMember(member, purpose, depth + 1));
}

const MAX_DEPTH = 8;

function isAnsiOutput(value: unknown): value is AnsiOutput {
  return Array.isArray(value) && value.every(Array.isArray);
}

function changeMembers<T extends object>(
  value: T,
  change: (member: unknown, name: string) => unknown,
): T {
  const changes = Object.entries(value).flatMap(([name, member]) => {
    const changed = change(member, name);
    return changed === member ? [] : [[name, changed]];
  });
  return changes.length > 0 ? { ...value, ...Object.fromEntries(changes) } : value;
}

function mapUnlessSame<T>(list: T[], change: (member: T) => T): T[] {
  const changed = list.map(change);
  return changed.every((member, index) => member === list[index]) ? list : changed;
}

/** A slice keeps the whole text it was cut from in memory; a copy doesn't. */
function copyText(text: string): string {
  return Buffer.from(text, 'utf16le').toString('utf16le');
}
