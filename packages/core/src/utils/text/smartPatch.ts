import { formatPatch, type StructuredPatch, structuredPatch } from 'diff';

/**
 * Unified diff of a change that somebody is asked about. White space is never ignored: a changed
 * indentation can change what a program does.
 */
export function createPatchSmart(
  fileName: string,
  oldText: string,
  newText: string,
  oldHeader?: string,
  newHeader?: string,
): string {
  return formatPatch(structuredPatchSmart(fileName, oldText, newText, oldHeader, newHeader));
}

export function structuredPatchSmart(
  fileName: string,
  oldText: string,
  newText: string,
  oldHeader?: string,
  newHeader?: string,
): StructuredPatch {
  const { start, oldEnd, newEnd } = findChangedPart(oldText, newText);
  const parts = [oldText.slice(start, oldEnd), newText.slice(start, newEnd)] as const;
  const patch =
    structuredPatch(fileName, fileName, ...parts, oldHeader, newHeader, {
      context: CONTEXT_LINES,
      timeout: TIME_LIMIT_MS,
    }) ?? replaceAll(fileName, ...parts, oldHeader, newHeader);
  const linesBefore = countLineBreaks(oldText, start);
  for (const hunk of patch.hunks) {
    hunk.oldStart += linesBefore;
    hunk.newStart += linesBefore;
  }
  return patch;
}

export function countChangedLines({ hunks }: Pick<StructuredPatch, 'hunks'>): {
  linesAdded: number;
  linesRemoved: number;
} {
  const lines = hunks.flatMap(hunk => hunk.lines);
  return {
    linesAdded: lines.filter(line => line.startsWith('+')).length,
    linesRemoved: lines.filter(line => line.startsWith('-')).length,
  };
}

/**
 * Most edits change a few lines of a file, which may have a million. Equal lines at both ends are not
 * compared, but for those that are shown around a change.
 */
function findChangedPart(oldText: string, newText: string) {
  const shorter = Math.min(oldText.length, newText.length);
  let start = 0;
  while (start < shorter && oldText.charCodeAt(start) === newText.charCodeAt(start)) start++;
  let oldEnd = oldText.length;
  let newEnd = newText.length;
  while (
    Math.min(oldEnd, newEnd) > start &&
    oldText.charCodeAt(oldEnd - 1) === newText.charCodeAt(newEnd - 1)
  ) {
    oldEnd--;
    newEnd--;
  }
  const equalEnd = oldText.length - skipLines(oldText, oldEnd);
  return {
    start: skipLinesBack(oldText, start),
    oldEnd: oldText.length - equalEnd,
    newEnd: newText.length - equalEnd,
  };
}

/** To the end of the line, and behind those that are shown. */
function skipLines(text: string, position: number): number {
  let end = position;
  for (let line = 0; line <= CONTEXT_LINES; line++) {
    end = text.indexOf('\n', end) + 1;
    if (end === 0) return text.length;
  }
  return end;
}

function skipLinesBack(text: string, position: number): number {
  // The line feed right before a line's start ends another line.
  let start = position + 1;
  for (let line = 0; line <= CONTEXT_LINES && start > 0; line++) {
    start = start < 2 ? 0 : text.lastIndexOf('\n', start - 2) + 1;
  }
  return start;
}

function countLineBreaks(text: string, end: number): number {
  let count = 0;
  for (let at = text.indexOf('\n'); at >= 0 && at < end; at = text.indexOf('\n', at + 1)) count++;
  return count;
}

/** For two texts that have too little in common to be compared in time. */
function replaceAll(
  fileName: string,
  oldText: string,
  newText: string,
  oldHeader?: string,
  newHeader?: string,
): StructuredPatch {
  const removed = toLines(oldText, '-');
  const added = toLines(newText, '+');
  return {
    oldFileName: fileName,
    newFileName: fileName,
    oldHeader,
    newHeader,
    hunks: [
      {
        oldStart: 1,
        oldLines: countLines(removed),
        newStart: 1,
        newLines: countLines(added),
        lines: [...removed, ...added],
      },
    ],
  };
}

function toLines(text: string, sign: '-' | '+'): string[] {
  if (text === '') return [];
  const lines = text.split('\n').map(line => sign + line);
  if (!text.endsWith('\n')) return [...lines, '\\ No newline at end of file'];
  return lines.slice(0, -1);
}

function countLines(lines: readonly string[]): number {
  return lines.filter(line => !line.startsWith('\\')).length;
}

const CONTEXT_LINES = 3;
const TIME_LIMIT_MS = 2_000;
