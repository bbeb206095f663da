/** What the operators "d", "c" and "y" take, and what becomes of it. */
import { cpLen, cpSlice, toCodePoints } from '../../../text/textWidth.ts';
import type { LogicalPosition } from '../../textBuffer/textPositions.ts';
import type { TextBuffer } from '../../textBuffer/useTextBuffer.ts';
import { findRunEnd, findWordEndCol } from './vimMotions.ts';
import { clampRow, comparePositions, endOfRow, moveOnto } from './vimPositions.ts';
import { CMD_TYPES, type VimCommand, type VimContext, type VimOperator } from './vimReducer.ts';
import { findTarget, type Target } from './vimTargets.ts';

/** False when the motion leads nowhere: then nothing changes. */
export function operate(
  operator: VimOperator,
  motion: string,
  count: number,
  context: VimContext,
): boolean {
  // Finds the range, keeps its text in the register and only then changes the buffer, since the
  // text is read from the rows that are about to go.
  const { buffer, dispatch } = context;
  const range = findRange(operator, motion, count, context);
  if (!range) return false;
  const { start, end, isLinewise } = range;
  const text = isLinewise
    ? buffer.lines.slice(start[0], end[0] + 1).join('\n')
    : takeText(buffer.lines, start, end);
  dispatch({ type: 'SET_YANK_REGISTER', text, linewise: isLinewise });
  if (operator === 'y') {
    // Yanking characters puts the cursor at their start, yanking rows leaves it where it is.
    if (!isLinewise) buffer.moveTo(...start);
    return true;
  }
  // A yank has returned by now, so "." repeats only "d" and "c". The count is stored as given,
  // with 0 for none typed.
  const command: VimCommand = { type: CMD_TYPES.OPERATE, operator, motion, count };
  dispatch({ type: 'SET_LAST_COMMAND', command });
  if (!isLinewise) buffer.replaceRange(...start, ...end, '');
  else if (operator === 'c') {
    // Empties the rows but leaves one to type in, where "d" takes the line breaks as well.
    buffer.replaceRange(start[0], 0, end[0], cpLen(buffer.lines[end[0]] ?? ''), '');
  } else deleteRows(buffer, start[0], end[0]);
  // Insert mode may stand behind the last character. After "d" the cursor is drawn back onto one.
  if (operator === 'c') dispatch({ type: 'SET_MODE', mode: 'INSERT' });
  else moveOnto(buffer, buffer.cursor);
  return true;
}

/**
 * Of characters, the end is the first one not taken. Of rows, only the row numbers count, and the
 * end row is taken too.
 */
interface Range {
  start: LogicalPosition;
  end: LogicalPosition;
  isLinewise: boolean;
}

function findRange(
  operator: VimOperator,
  motion: string,
  count: number,
  context: VimContext,
): Range | undefined {
  const { buffer } = context;
  const { cursor, lines } = buffer;
  // A doubled operator takes whole rows: "3dd" on row 4 takes rows 4 to 6, or fewer where the text
  // ends.
  if (motion === operator) {
    const end = clampRow(cursor[0] + (count || 1) - 1, lines);
    return { start: [cursor[0], 0], end: [end, 0], isLinewise: true };
  }
  // Changing a word leaves the blank behind it.
  const isOnWord = /\S/.test(cpSlice(lines[cursor[0]] ?? '', cursor[1], cursor[1] + 1));
  const target =
    operator === 'c' && motion === 'w' && isOnWord
      ? findChangedWordEnd(count || 1, buffer)
      : findTarget(motion, count, context);
  const position = target?.position ?? findLastWordEnd(motion, buffer);
  if (!position) return undefined;
  // The range runs forward whichever way the motion went. Going back, the character under the
  // cursor stays.
  const isForward = comparePositions(cursor, position) <= 0;
  const [start, last] = isForward ? [cursor, position] : [position, cursor];
  if (target?.isLinewise) return { start, end: last, isLinewise: true };
  let end = last;
  // The end lies behind the last character: "de" at the start of "foo bar" finds column 2, so the
  // end is 3 and "foo" is taken.
  if (isForward && target?.isInclusive) end = [last[0], last[1] + 1];
  // The next word may begin on another line, which is not meant.
  else if (motion === 'w' && last[0] > start[0]) end = endOfRow(lines, last[0] - 1);
  // An empty range, as of "d0" at column 0, counts as no range, so the register and the last
  // command stay as they were.
  return comparePositions(start, end) === 0 ? undefined : { start, end, isLinewise: false };
}

function findChangedWordEnd(count: number, { lines, cursor }: TextBuffer): Target | undefined {
  const [row, column] = cursor;
  // The first word ends within its own run, even when the cursor is already on its last character,
  // where "e" would jump to the next word. So "3cw" looks for two more word ends from there.
  const end = findRunEnd(toCodePoints(lines[row] ?? ''), column) - 1;
  const position = count === 1 ? ([row, end] as const) : findWordEndCol(lines, row, end, count - 1);
  return position && { position, isInclusive: true };
}

/** There is no next word behind the last one, but it can be deleted all the same. */
function findLastWordEnd(motion: string, { lines, cursor }: TextBuffer) {
  const end = endOfRow(lines, cursor[0]);
  return motion === 'w' && end[1] > cursor[1] ? end : undefined;
}

/**
 * Row breaks inside the range become "\n". The character at the end column is left out.
 */
function takeText(lines: readonly string[], start: LogicalPosition, end: LogicalPosition): string {
  if (start[0] === end[0]) return cpSlice(lines[start[0]] ?? '', start[1], end[1]);
  return [
    cpSlice(lines[start[0]] ?? '', start[1]),
    ...lines.slice(start[0] + 1, end[0]),
    cpSlice(lines[end[0]] ?? '', 0, end[1]),
  ].join('\n');
}

function deleteRows(buffer: TextBuffer, first: number, last: number): void {
  const { lines } = buffer;
  // With a row below, the break behind the last deleted row goes too. At the end of the text there
  // is none, so the break before the first row is taken instead: of three rows, deleting 1 and 2
  // cuts from the end of row 0 to the end of row 2.
  if (last < lines.length - 1) buffer.replaceRange(first, 0, last + 1, 0, '');
  else if (first > 0) {
    buffer.replaceRange(...endOfRow(lines, first - 1), ...endOfRow(lines, last), '');
    buffer.vimMoveToLineStart();
  } else buffer.setText('');
}
