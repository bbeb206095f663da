/*
 * Cuts the equal start and end off both texts, compares what is left line by line, and builds
 * hunks in the form of the `diff` library. Places of lines count from the cut and begin at 0; they
 * become line numbers of the file only when a hunk is built. The printed patch is made from these
 * hunks, and changed lines are counted in them.
 */
import { formatPatch, type StructuredPatch, type StructuredPatchHunk } from 'diff';
import {
  countEqualEnd,
  countEqualStart,
  countLineFeeds,
  skipLines,
  skipLinesBack,
} from './largeText.ts';
import { findLineChanges, type LineChange } from './lineChanges.ts';

/**
 * Unified diff of a change that the user is asked about. White space is never ignored: a changed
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
  const before = splitLines(oldText.slice(start, oldEnd));
  const after = splitLines(newText.slice(start, newEnd));
  // Both texts are equal up to `start`, so one count serves the old and the new line numbers.
  const linesBefore = countLineFeeds(oldText, start);
  const hunks = groupChanges(findLineChanges(before, after, TIME_LIMIT_MS)).map(changes =>
    createHunk(before, after, changes, linesBefore),
  );
  return { oldFileName: fileName, newFileName: fileName, oldHeader, newHeader, hunks };
}

export function countChangedLines({ hunks }: Pick<StructuredPatch, 'hunks'>): {
  linesAdded: number;
  linesRemoved: number;
} {
  // The mark for a missing last line feed begins with a backslash and is not counted. Hunks hold
  // no file headers, so a removed line `--x`, which stands here as `---x`, is rightly counted.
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
  const start = countEqualStart(oldText, newText);
  // Start and end must not claim the same characters. When seven lines `a` become eight, all 14
  // old characters are equal at the start, and 0 are left for the end.
  const most = Math.min(oldText.length, newText.length) - start;
  const oldEnd = oldText.length - countEqualEnd(oldText, newText, most);
  // Kept as a distance from the end, because the equal end lies at different places in texts of
  // different length.
  const equalEnd = oldText.length - skipLines(oldText, oldEnd, CONTEXT_LINES);
  return {
    start: skipLinesBack(oldText, start, CONTEXT_LINES),
    oldEnd: oldText.length - equalEnd,
    newEnd: newText.length - equalEnd,
  };
}

/**
 * Lines keep their line feed, so that a last line without one differs from the same line with one.
 * An empty text has no lines.
 */
function splitLines(text: string): string[] {
  return text.match(/[^\n]*\n|[^\n]+$/g) ?? [];
}

/** Changes whose surroundings meet are shown together. */
function groupChanges(changes: readonly LineChange[]): LineChange[][] {
  const groups: LineChange[][] = [];
  for (const change of changes) {
    const last = groups.at(-1);
    const end = last?.at(-1)?.oldEnd;
    // Needs the changes in ascending order. `oldEnd` is exclusive: from an end at 4 to a start at
    // 10 there are six equal lines, three for each change, so they join. With a start at 11 one
    // line would stay hidden, and a new group begins.
    if (last && end !== undefined && change.oldStart - end <= 2 * CONTEXT_LINES) last.push(change);
    else groups.push([change]);
  }
  return groups;
}

function createHunk(
  before: readonly string[],
  after: readonly string[],
  changes: readonly LineChange[],
  linesBefore: number,
): StructuredPatchHunk {
  const lines: string[] = [];
  const add = (sign: string, source: readonly string[], from: number, to: number) => {
    for (const line of source.slice(from, to)) {
      lines.push(sign + line.replace(/\n$/, ''));
      if (!line.endsWith('\n')) lines.push('\\ No newline at end of file');
    }
  };
  const [first = { oldStart: 0, newStart: 0 }] = changes;
  const oldStart = Math.max(0, first.oldStart - CONTEXT_LINES);
  // The lines before the first change are equal, so the new side goes back by as many as the old
  // one, which near the top are fewer than three.
  const newStart = first.newStart - (first.oldStart - oldStart);
  let oldPlace = oldStart;
  let newPlace = newStart;
  for (const change of changes) {
    add(' ', before, oldPlace, change.oldStart);
    add('-', before, change.oldStart, change.oldEnd);
    add('+', after, change.newStart, change.newEnd);
    [oldPlace, newPlace] = [change.oldEnd, change.newEnd];
  }
  const end = Math.min(before.length, oldPlace + CONTEXT_LINES);
  add(' ', before, oldPlace, end);
  // The lines shown at the end are counted on the old side and added to the new one. If the line
  // at index 3 of seven is removed, there are 7 old lines and 3 + 7 - 4 - 0 = 6 new ones.
  return {
    oldStart: linesBefore + oldStart + 1,
    oldLines: end - oldStart,
    newStart: linesBefore + newStart + 1,
    newLines: newPlace + end - oldPlace - newStart,
    lines,
  };
}

const CONTEXT_LINES = 3;
const TIME_LIMIT_MS = 2_000;
