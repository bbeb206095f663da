/*
 * Edits a text as immutable state: an action goes in, and a state with the new lines, cursor and
 * screen layout comes out. Insertions and deletions meet in one splice, for which a deletion first
 * works out where a cursor move would land. Columns count code points, while steps to the left and
 * right go by whole graphemes. The layout is made again when the array of lines or the width is
 * another one, so an edit must build a new array and never change the old one in place.
 */
import { splitGraphemes } from '@tarn-code/core/utils/text/formatters';
import { cpLen, cpSlice } from '../../text/textWidth.ts';
import type { LogicalPosition } from './textPositions.ts';
import {
  calculateLayout,
  calculateVisualCursorFromLayout,
  findColumnAtCell,
  getRowWidth,
  type VisualLayout,
} from './visualLayout.ts';
import { findWordEnd, findWordStart } from './wordSegmenter.ts';

export interface TextBufferState {
  /** At least one; none holds a line break. */
  lines: readonly string[];
  viewportWidth: number;
  visualLayout: VisualLayout;
  cursor: LogicalPosition;
  /** The cell that the cursor keeps to while it goes up and down over shorter rows. */
  preferredCell: number | undefined;
}

export type CursorMove =
  | 'left'
  | 'right'
  | 'up'
  | 'down'
  | 'word_left'
  | 'word_right'
  | 'line_start'
  | 'line_end'
  | 'text_start'
  | 'text_end';

export type TextBufferAction =
  | { type: 'insert'; text: string }
  | { type: 'backspace' }
  /** Removes what the cursor would pass on its way. */
  | { type: 'delete'; move: CursorMove }
  | { type: 'move'; move: CursorMove }
  | { type: 'set_cursor'; position: LogicalPosition }
  | { type: 'set_text'; text: string; cursor?: LogicalPosition }
  | { type: 'replace_range'; start: LogicalPosition; end: LogicalPosition; text: string }
  | { type: 'set_viewport_width'; width: number };

export function createTextBufferState(text: string, viewportWidth: number): TextBufferState {
  const lines = toLines(text);
  return {
    lines,
    viewportWidth,
    visualLayout: calculateLayout(lines, viewportWidth),
    cursor: endOf(lines),
    preferredCell: undefined,
  };
}

export function textBufferReducer(
  state: TextBufferState,
  action: TextBufferAction,
): TextBufferState {
  const next = apply(state, action);
  // The arrays are compared by identity, which spares mere cursor moves a new layout. A set_text
  // with the same words still builds a new array and is laid out again.
  if (next.lines === state.lines && next.viewportWidth === state.viewportWidth) return next;
  return { ...next, visualLayout: calculateLayout(next.lines, next.viewportWidth) };
}

function apply(state: TextBufferState, action: TextBufferAction): TextBufferState {
  const { lines, cursor } = state;
  switch (action.type) {
    case 'insert':
      return replace(state, cursor, cursor, action.text);
    case 'backspace':
      // At the very start of the text the move stays at [0, 0], so the range is empty and the same
      // state comes back.
      return replace(state, moveFrom(state, 'left'), cursor, '');
    case 'delete': {
      const target = moveFrom(state, action.move);
      // The target may lie on either side of the cursor, and replace needs the earlier position
      // first. At the end of a line, right leads to column 0 of the next one, so the deletion
      // joins the two lines.
      return isBefore(target, cursor)
        ? replace(state, target, cursor, '')
        : replace(state, cursor, target, '');
    }
    case 'move': {
      // Up and down keep the preferred cell. The other moves forget it, so the next vertical move
      // measures anew.
      if (action.move === 'up' || action.move === 'down') return moveVertically(state, action.move);
      return { ...state, cursor: moveFrom(state, action.move), preferredCell: undefined };
    }
    case 'set_cursor':
      return { ...state, cursor: clamp(lines, action.position), preferredCell: undefined };
    case 'set_text': {
      const changed = toLines(action.text);
      const position = action.cursor ? clamp(changed, action.cursor) : endOf(changed);
      return { ...state, lines: changed, cursor: position, preferredCell: undefined };
    }
    case 'replace_range':
      return replace(state, clamp(lines, action.start), clamp(lines, action.end), action.text);
    case 'set_viewport_width':
      return { ...state, viewportWidth: action.width };
  }
}

/** The cursor ends up behind the new text. */
function replace(
  state: TextBufferState,
  [startRow, startColumn]: LogicalPosition,
  [endRow, endColumn]: LogicalPosition,
  given: string,
): TextBufferState {
  const { lines } = state;
  const text = cleanText(given);
  if (text === '' && startRow === endRow && startColumn === endColumn) return state;
  const head = cpSlice(lines[startRow] ?? '', 0, startColumn);
  const tail = cpSlice(lines[endRow] ?? '', endColumn);
  const inserted = text.split('\n');
  const last = inserted.at(-1) ?? '';
  const isOneLine = inserted.length === 1;
  // With columns 1 to 3 of abcd replaced, xy gives axyd and the cursor column 2 + 1 = 3. With x, a
  // line break and yz, the head goes to the first new line and the tail to the last: ax and yzd,
  // cursor [1, 2].
  const changed = isOneLine
    ? [head + last + tail]
    : [head + (inserted[0] ?? ''), ...inserted.slice(1, -1), last + tail];
  return {
    ...state,
    lines: [...lines.slice(0, startRow), ...changed, ...lines.slice(endRow + 1)],
    cursor: [startRow + inserted.length - 1, cpLen(last) + (isOneLine ? cpLen(head) : 0)],
    preferredCell: undefined,
  };
}

/** The terminal would obey control characters when they are drawn. */
export function cleanText(text: string): string {
  // Carriage returns have to become line breaks first, since the second pattern would drop them.
  return text.replace(/\r\n?/g, '\n').replace(CONTROL_CHARACTERS, '');
}

/**
 * Tab and line feed are left out of the ranges and stay. Of an escape sequence only the escape
 * character goes; its printable rest stays as text.
 */
const CONTROL_CHARACTERS = /[\x00-\x08\x0b-\x1f\x7f-\x9f]/g;

function moveFrom(state: TextBufferState, move: CursorMove): LogicalPosition {
  const { lines, cursor } = state;
  const [row, column] = cursor;
  const line = lines[row] ?? '';
  const length = cpLen(line);
  switch (move) {
    case 'left': {
      if (column === 0) return endOfRowAbove(lines, row);
      // An emoji made of several code points is passed as a whole: the column drops by as many
      // code points as the last grapheme has.
      const previous = splitGraphemes(cpSlice(line, 0, column)).at(-1) ?? '';
      return [row, column - cpLen(previous)];
    }
    case 'right': {
      if (column >= length) return startOfRowBelow(lines, row);
      return [row, column + cpLen(splitGraphemes(cpSlice(line, column))[0] ?? '')];
    }
    case 'word_left':
      return column === 0 ? endOfRowAbove(lines, row) : [row, findWordStart(line, column)];
    case 'word_right':
      return column >= length ? startOfRowBelow(lines, row) : [row, findWordEnd(line, column)];
    case 'line_start':
      return [row, 0];
    case 'line_end':
      return [row, length];
    case 'text_start':
      return [0, 0];
    case 'text_end':
      return endOf(lines);
    case 'up':
    case 'down':
      return moveVertically(state, move).cursor;
  }
}

/** Goes by what the screen shows. On the first and the last row nothing moves. */
function moveVertically(state: TextBufferState, move: 'up' | 'down'): TextBufferState {
  const { visualLayout, cursor } = state;
  const { visualLines, visualToLogicalMap } = visualLayout;
  const [visualRow, visualColumn] = calculateVisualCursorFromLayout(visualLayout, cursor);
  const targetRow = visualRow + (move === 'up' ? -1 : 1);
  const target = visualToLogicalMap[targetRow];
  const text = visualLines[targetRow];
  if (!target || text === undefined) return state;
  // Only the first of several vertical moves measures the cell. From cell 8 over a row of 3
  // letters to one of 10, the cursor goes to 3 and then back to 8.
  const cell =
    state.preferredCell ?? getRowWidth(cpSlice(visualLines[visualRow] ?? '', 0, visualColumn));
  const [line, startColumn] = target;
  const column = findColumnAtCell(text, cell);
  // Behind the last character of a wrapped row the next row begins.
  const isWrapped = visualToLogicalMap[targetRow + 1]?.[0] === line;
  // At a width of 4, aaaabb fills the rows aaaa and bb. Going up to the first with cell 4 gives
  // column 4, held back to 3. Column 4 would be shown at the start of bb, and the cursor could not
  // get past it upwards.
  const last = isWrapped ? cpLen(text) - cpLen(splitGraphemes(text).at(-1) ?? '') : cpLen(text);
  return { ...state, cursor: [line, startColumn + Math.min(column, last)], preferredCell: cell };
}

function endOfRowAbove(lines: readonly string[], row: number): LogicalPosition {
  return row === 0 ? [0, 0] : [row - 1, cpLen(lines[row - 1] ?? '')];
}

function startOfRowBelow(lines: readonly string[], row: number): LogicalPosition {
  return row + 1 < lines.length ? [row + 1, 0] : [row, cpLen(lines[row] ?? '')];
}

function toLines(text: string): readonly string[] {
  // Splitting gives at least one entry, so an empty text is one empty line and endOf finds a last
  // line.
  return cleanText(text).split('\n');
}

function endOf(lines: readonly string[]): LogicalPosition {
  return [lines.length - 1, cpLen(lines.at(-1) ?? '')];
}

function clamp(lines: readonly string[], [row, column]: LogicalPosition): LogicalPosition {
  if (row < 0) return [0, 0];
  // A row outside of the text overrules the column: in ab and cd, [5, 0] becomes [1, 2], while [0,
  // 9] becomes [0, 2].
  if (row >= lines.length) return endOf(lines);
  return [row, Math.max(0, Math.min(column, cpLen(lines[row] ?? '')))];
}

function isBefore([row, column]: LogicalPosition, [otherRow, otherColumn]: LogicalPosition) {
  return row < otherRow || (row === otherRow && column < otherColumn);
}
