/**
 * Finds the text that the model quotes. Models get typographic characters and trailing blanks
 * wrong, but what is found is always the file's own text.
 */
import { diffArrays } from 'diff';
import { skipLines, skipLinesBack } from '../../utils/text/largeText.ts';
import { safeLiteralReplace } from '../../utils/text/literalReplace.ts';

export interface MatchedSlice {
  /** The exact text of the file. */
  slice: string;
  /** The quote ends in a line break that the file doesn't have there. */
  removedTrailingFinalEmptyLine: boolean;
}

export interface LineIndex {
  /** Without their LF; a CR stays. */
  lines: string[];
  /** Where each line begins, and behind them the length of the text. */
  offsets: number[];
}

type Transform = (line: string) => string;

/** All places that match in the first way in which any place does. */
export function findMatchedSlices(haystack: string, needle: string): MatchedSlice[] {
  if (!needle) return [];
  let positions = findPositions(haystack, needle);
  if (positions.length === 0) {
    const normalHaystack = normalizeBasicCharacters(haystack);
    const normalNeedle = normalizeBasicCharacters(needle);
    positions = findPositions(normalHaystack, normalNeedle);
    if (positions.length === 0) {
      return findLineMatches(cutToCandidates(haystack, normalHaystack, normalNeedle), needle);
    }
  }
  return positions.map(position => ({
    slice: haystack.slice(position, position + needle.length),
    removedTrailingFinalEmptyLine: false,
  }));
}

export function findMatchedSlice(haystack: string, needle: string): MatchedSlice | undefined {
  return findMatchedSlices(haystack, needle)[0];
}

/** Gives the strings that do to the file what the model's own were meant to do. */
export function normalizeEditStrings(
  fileContent: string | null,
  oldString: string,
  newString: string,
): { oldString: string; newString: string } {
  const match = fileContent === null ? undefined : findMatchedSlice(fileContent, oldString);
  if (!match) return { oldString, newString };
  const { slice, removedTrailingFinalEmptyLine: isCut } = match;
  const dropBreak = (text: string) => (isCut ? text.replace(/\n$/, '') : text);
  return {
    oldString: slice,
    newString: keepUnchangedLines(slice, dropBreak(oldString), dropBreak(newString)),
  };
}

export function applyReplacement(
  currentContent: string | null,
  oldString: string,
  newString: string,
  isNewFile: boolean,
): string {
  if (isNewFile) return newString;
  if (currentContent === null) return oldString === '' ? newString : '';
  return safeLiteralReplace(currentContent, oldString, newString);
}

/** The first line at which the pattern's lines follow one another. */
export function seekSequenceWithTransform(
  lines: readonly string[],
  pattern: readonly string[],
  transform: Transform,
): number | undefined {
  if (pattern.length === 0) return 0;
  return findSequences(lines.map(transform), pattern.map(transform)).next().value;
}

/**
 * All lines at which the others follow one another. A file may have a hundred thousand equal lines, so
 * after a failure it goes on with as many of them as may still be the beginning.
 */
function* findSequences(lines: readonly string[], wanted: readonly string[]): Generator<number> {
  const overlaps = [0];
  const extend = (length: number, line: string | undefined) => {
    let fitting = length;
    while (fitting > 0 && wanted[fitting] !== line) fitting = overlaps[fitting - 1] ?? 0;
    return wanted[fitting] === line ? fitting + 1 : 0;
  };
  for (let end = 1; end < wanted.length; end++) {
    overlaps.push(extend(overlaps[end - 1] ?? 0, wanted[end]));
  }
  let length = 0;
  for (const [index, line] of lines.entries()) {
    length = extend(length, line);
    if (length === wanted.length) yield index + 1 - length;
  }
}

export function buildLineIndex(text: string): LineIndex {
  const lines = text.split('\n');
  const offsets: number[] = [];
  let offset = 0;
  for (const line of lines) {
    offsets.push(offset);
    offset += line.length + 1;
  }
  offsets.push(text.length);
  return { lines, offsets };
}

export function sliceFromLines(
  text: string,
  offsets: readonly number[],
  lines: readonly string[],
  startLine: number,
  lineCount: number,
  includeTrailingNewline: boolean,
): string {
  if (lineCount === 0) return includeTrailingNewline ? '\n' : '';
  const lastLine = startLine + lineCount - 1;
  const start = offsets[startLine] ?? text.length;
  const end = (offsets[lastLine] ?? text.length) + (lines[lastLine]?.length ?? 0);
  return text.slice(start, includeTrailingNewline ? (offsets[lastLine + 1] ?? text.length) : end);
}

/** One unit for one unit: positions stay the same. */
export function normalizeBasicCharacters(text: string): string {
  return text
    .replace(/[\u2018-\u201b\u2032]/g, "'")
    .replace(/[\u201c-\u201f\u2033]/g, '"')
    .replace(/[\u2010-\u2015\u2212]/g, '-')
    .replace(/[\u00a0\u2000-\u200a\u202f\u205f\u3000]/g, ' ');
}

/**
 * Lines that the model quotes only for context stay as the file has them, with their own blanks and
 * line ends. New lines among lines that end in CR LF end so too.
 */
function keepUnchangedLines(slice: string, oldString: string, newString: string): string {
  // A new text with CR LF says itself which line ends are wanted.
  if (slice === oldString || newString.includes('\r\n')) return newString;
  const held = slice.split('\n');
  const quoted = oldString.split('\n');
  const lines = newString.split('\n');
  const sources = findKeptLines(quoted, lines);
  const needsCr = slice.includes('\r\n');
  return lines
    .map((line, index) => {
      const source = sources[index];
      const own = source === undefined ? line : (held[source] ?? line);
      if (index === lines.length - 1) return own.replace(/\r$/, '');
      const hasOwnBreak = source !== undefined && source < held.length - 1;
      return hasOwnBreak || !needsCr ? own : `${own}\r`;
    })
    .join('\n');
}

/** For each new line the place of the quoted one that it repeats. A quote may be changed at several places. */
function findKeptLines(quoted: readonly string[], lines: readonly string[]) {
  const most = Math.min(quoted.length, lines.length);
  let atStart = 0;
  while (atStart < most && quoted[atStart] === lines[atStart]) atStart++;
  // What follows the last line break is no blank line, although it looks like one.
  if (atStart === lines.length && lines.at(-1) === '' && quoted.length > atStart) atStart--;
  let atEnd = 0;
  while (atEnd < most - atStart && quoted.at(-1 - atEnd) === lines.at(-1 - atEnd)) atEnd++;
  const [quotedEnd, end] = [quoted.length - atEnd, lines.length - atEnd];
  const sources = lines.map((_, index): number | undefined =>
    index < atStart ? index : index < end ? undefined : index + quotedEnd - end,
  );
  const changes = diffArrays(quoted.slice(atStart, quotedEnd), lines.slice(atStart, end), {
    maxEditLength: MAX_COMPARED_CHANGES,
  });
  let [from, to] = [atStart, atStart];
  for (const { added, removed, count } of changes ?? []) {
    for (let step = 0; !added && !removed && step < count; step++) sources[to + step] = from + step;
    if (!added) from += count;
    if (!removed) to += count;
  }
  return sources;
}

const MAX_COMPARED_CHANGES = 100;

/**
 * A file may have a million lines, but only few of them the longest one of the quote. The others are
 * not compared, except for as many around these as the quote has.
 */
function cutToCandidates(haystack: string, normalHaystack: string, normalNeedle: string): string {
  const pattern = normalNeedle.split('\n').map(dropTrailingBlanks);
  const longest = pattern.reduce((best, line) => (line.length > best.length ? line : best), '');
  const first = normalHaystack.indexOf(longest);
  if (first < 0) return '';
  const last = normalHaystack.lastIndexOf(longest);
  return haystack.slice(
    skipLinesBack(haystack, first, pattern.length),
    skipLines(haystack, last, pattern.length),
  );
}

/** Indentation always counts: the new text goes in as given, and has to fit. */
function findLineMatches(haystack: string, needle: string): MatchedSlice[] {
  const endsWithBreak = needle.endsWith('\n');
  const pattern = (endsWithBreak ? needle.slice(0, -1) : needle).split('\n');
  // Blank lines are everywhere.
  if (pattern.every(line => line.trim() === '')) return [];
  const index = buildLineIndex(haystack);
  for (const includesBreak of endsWithBreak ? [true, false] : [false]) {
    for (const transform of LINE_TRANSFORMS) {
      const slices = findRuns(haystack, index, pattern, transform, includesBreak);
      if (slices.length === 0) continue;
      const removedTrailingFinalEmptyLine = endsWithBreak && !includesBreak;
      return slices.map(slice => ({ slice, removedTrailingFinalEmptyLine }));
    }
  }
  return [];
}

function findRuns(
  text: string,
  { lines, offsets }: LineIndex,
  pattern: readonly string[],
  transform: Transform,
  includesBreak: boolean,
): string[] {
  const slices: string[] = [];
  for (const start of findSequences(lines.map(transform), pattern.map(transform))) {
    const end = start + pattern.length;
    if (includesBreak && end >= lines.length) continue;
    const slice = sliceFromLines(text, offsets, lines, start, pattern.length, includesBreak);
    // The CR belongs to the line break, which stays.
    slices.push(includesBreak ? slice : slice.replace(/\r$/, ''));
  }
  return slices;
}

/** Places may overlap: then it is not clear which one is meant. */
function findPositions(text: string, wanted: string): number[] {
  const positions: number[] = [];
  let position = text.indexOf(wanted);
  while (position >= 0) {
    positions.push(position);
    position = text.indexOf(wanted, position + 1);
  }
  return positions;
}

/** A regular expression would begin anew at each blank of a long row of them within the line. */
const dropTrailingBlanks: Transform = line => {
  let end = line.length;
  while (' \t\r'.includes(line[end - 1] ?? '-')) end--;
  return line.slice(0, end);
};
const LINE_TRANSFORMS: readonly Transform[] = [
  dropTrailingBlanks,
  line => dropTrailingBlanks(normalizeBasicCharacters(line)),
];
