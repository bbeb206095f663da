/** Where vim's motions lead. Columns count code points. Nothing means that a motion leaves the text. */

import { toCodePoints } from '../../../text/textWidth.ts';
import type { LogicalPosition } from '../../textBuffer/textPositions.ts';

/**
 * Rows of text without their line breaks. A row outside the list is read as an empty line.
 */
type Lines = readonly string[];
type Step = (lines: Lines, position: LogicalPosition) => LogicalPosition | undefined;

/** The start of the next word. */
export function findNextWordCol(
  lines: Lines,
  row: number,
  column: number,
  count: number,
): LogicalPosition | undefined {
  return repeat(lines, [row, column], count, nextWord);
}

/** The start of the word before. */
export function findPrevWordCol(
  lines: Lines,
  row: number,
  column: number,
  count: number,
): LogicalPosition | undefined {
  return repeat(lines, [row, column], count, previousWord);
}

/** The last character of a word. */
export function findWordEndCol(
  lines: Lines,
  row: number,
  column: number,
  count: number,
): LogicalPosition | undefined {
  return repeat(lines, [row, column], count, wordEnd);
}

/**
 * Takes one step after the other, each from where the last one ended. One step that leads nowhere
 * makes the whole result undefined: "3w" with only two words ahead doesn't stop at the second. A
 * count of 0 gives the start back.
 */
function repeat(
  lines: Lines,
  start: LogicalPosition,
  count: number,
  step: Step,
): LogicalPosition | undefined {
  let position: LogicalPosition | undefined = start;
  for (let done = 0; done < count && position; done++) position = step(lines, position);
  return position;
}

/**
 * Leaves the run under the cursor, then the white space behind it. In "foo.bar" column 0 leads to
 * 3, as the dot is a run of its own. At the end of the line the search goes on at column 0 of the
 * next row that isn't empty.
 */
const nextWord: Step = (lines, [row, start]) => {
  const line = toCodePoints(lines[row] ?? '');
  let column = findRunEnd(line, start);
  while (isSpace(line[column])) column++;
  return column < line.length ? [row, column] : findNextFilledRow(lines, row);
};

/** Behind the word at a column. What is neither a letter nor white space makes words too. */
export function findRunEnd(line: readonly string[], start: number): number {
  // On white space isOther is taken and fails at once, so the end equals the start. Behind the
  // line both tests are false too, which ends the loop.
  const isPassed = isWordChar(line[start]) ? isWordChar : isOther;
  let end = start;
  while (isPassed(line[end])) end++;
  return end;
}

const previousWord: Step = (lines, [row, start]) => {
  if (row === 0 && start === 0) return undefined;
  // At column 0 the search goes on in the row above, and an undefined "from" marks that.
  const [targetRow, from] = start > 0 ? [row, start - 1] : [row - 1, undefined];
  const line = toCodePoints(lines[targetRow] ?? '');
  let column = from ?? line.length;
  // Coming from the row below, the column is one behind the last character, so the blank to skip
  // is at column - 1. Otherwise the column is itself on a character.
  if (from === undefined) {
    while (column > 0 && isSpace(line[column - 1])) column--;
  } else {
    while (column > 0 && isSpace(line[column])) column--;
  }
  while (column > 0 && isWordChar(line[column - 1])) column--;
  return [targetRow, column];
};

const wordEnd: Step = (lines, [startRow, startColumn]) => {
  let row = startRow;
  // Starting one further lets a repeated "e" leave the end it already stands on: in "foo bar" 0
  // leads to 2, and 2 leads to 6.
  let column = startColumn + 1;
  if (column >= toCodePoints(lines[row] ?? '').length) {
    const next = findNextFilledRow(lines, row);
    if (!next) return undefined;
    [row, column] = next;
  }
  const line = toCodePoints(lines[row] ?? '');
  while (isSpace(line[column])) column++;
  while (column < line.length - 1 && isWordChar(line[column + 1])) column++;
  return [row, Math.min(column, line.length - 1)];
};

/**
 * Only empty rows are passed over. A row of blanks counts as filled.
 */
function findNextFilledRow(lines: Lines, row: number): LogicalPosition | undefined {
  const next = lines.findIndex((line, index) => index > row && line !== '');
  return next === -1 ? undefined : [next, 0];
}

/**
 * Without a character the answer is false, so loops that run off the line stop by themselves. \w
 * knows only ASCII letters, digits and the underscore.
 */
export function isWordChar(character: string | undefined): boolean {
  return character !== undefined && /^\w$/.test(character);
}

function isSpace(character: string | undefined): boolean {
  return character !== undefined && /^\s$/.test(character);
}

function isOther(character: string | undefined): boolean {
  return character !== undefined && !isWordChar(character) && !isSpace(character);
}
