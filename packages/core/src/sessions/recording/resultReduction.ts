/*
 * Shortens the display part of a tool result before it is recorded. File diffs are measured here:
 * a diff text over its limit is replaced whole by a short synthetic one, while old and new
 * contents over theirs lose their middle. Other displays go to
 * compactToolResultDisplayForRecording. A result whose display comes back unchanged is returned as
 * the same object, and otherwise a copy is made, so the input is not modified.
 */
import { type FileDiffDisplay, isFileDiffDisplay } from '../../tools/base/toolTypes.ts';
import { cutText, cutTextStart } from '../../utils/text/formatters.ts';
import type { RecordedToolCall } from '../records/chatRecord.ts';
import {
  compactToolResultDisplayForRecording,
  MAX_RETAINED_FILE_CONTENT_CHARS,
  MAX_RETAINED_FILE_DIFF_CHARS,
  type ReducedFileDiffDisplay,
} from './compactDisplay.ts';

export { isFileDiffDisplay };

/** Keeps transcripts small: what a tool showed is shortened, what the model got is not. */
export function sanitizeToolCallResultForRecording<
  Result extends Pick<RecordedToolCall, 'resultDisplay'>,
>(result: Result): Result {
  const { resultDisplay } = result;
  const reduced = isFileDiffDisplay(resultDisplay)
    ? reduceFileDiff(resultDisplay)
    : compactToolResultDisplayForRecording(resultDisplay);
  return reduced === resultDisplay ? result : { ...result, resultDisplay: reduced };
}

function reduceFileDiff(display: FileDiffDisplay): FileDiffDisplay | ReducedFileDiffDisplay {
  const { fileDiff, originalContent, newContent } = display;
  const limit = MAX_RETAINED_FILE_CONTENT_CHARS;
  // Measured before anything is cut, since these lengths are stored beside the shortened texts. A
  // null original counts as 0 and is therefore not marked as truncated.
  const lengths = {
    fileDiffLength: fileDiff.length,
    originalContentLength: originalContent?.length ?? 0,
    newContentLength: newContent.length,
  };
  const cut = {
    // Half a diff would be shown as if it were one.
    fileDiffTruncated: lengths.fileDiffLength > MAX_RETAINED_FILE_DIFF_CHARS,
    originalContentTruncated: lengths.originalContentLength > limit,
    newContentTruncated: lengths.newContentLength > limit,
  };
  // Returning the same object matters: the caller compares identities to decide whether a copy is
  // needed.
  if (!Object.values(cut).includes(true)) return display;
  return {
    ...display,
    fileDiff: cut.fileDiffTruncated ? buildSyntheticDiffPreview(display) : fileDiff,
    originalContent:
      originalContent === null ? null : truncateMiddleForSession(originalContent, limit),
    newContent: truncateMiddleForSession(newContent, limit),
    truncatedForSession: true,
    ...lengths,
    ...cut,
  };
}

/** The beginning and the end of a text, with a word about what is missing. */
export function truncateMiddleForSession(value: string, limit: number): string {
  if (value.length <= limit) return value;
  const marker = `\n[... truncated for saved session preview; original length: ${value.length} characters ...]\n`;
  // The marker counts against the limit. A limit shorter than the marker gives a budget of 0, and
  // the marker stands alone.
  const budget = Math.max(0, limit - marker.length);
  // The head gets the larger share: a budget of 101 gives 61 characters of head and 40 of tail.
  const headLength = Math.ceil(budget * 0.6);
  return `${cutText(value, headLength)}${marker}${cutTextStart(value, budget - headLength)}`;
}

/** Stands where a diff was, and reads as one. */
export function buildSyntheticDiffPreview(display: FileDiffDisplay): string {
  const { fileName, fileDiff, originalContent, newContent } = display;
  // The hunk header announces one old and one new line, and exactly those two follow.
  return [
    `--- ${fileName}`,
    `+++ ${fileName}`,
    '@@ -1 +1 @@',
    `-Full diff omitted from saved session history; original fileDiff length: ${fileDiff.length} characters.`,
    `+Saved session preview only; originalContent length: ${originalContent?.length ?? 0} characters, newContent length: ${newContent.length} characters.`,
  ].join('\n');
}
