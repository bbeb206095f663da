/** The commands that stand alone, without a motion behind them. */
import { cpLen } from '../../../text/textWidth.ts';
import type { TextBuffer } from '../../textBuffer/useTextBuffer.ts';
import { operate } from './vimOperators.ts';
import { endOfRow } from './vimPositions.ts';
import { CMD_TYPES, type VimContext, type VimOperator } from './vimReducer.ts';

/**
 * Reads the count before anything is dispatched, since clearing the pending states ends it. A
 * count of 0 means that none was typed.
 */
export function runCommand(key: string, context: VimContext): void {
  const { buffer, getState, dispatch } = context;
  const count = getState().count;
  if (key === 'u') {
    // Stops at the first undo that returns false, so a large count ends with the history. Undo is
    // not recorded, which leaves "." with the change before it.
    for (let step = 0; step < (count || 1) && buffer.undo(); step++);
    dispatch({ type: 'CLEAR_PENDING_STATES' });
    return;
  }
  const shorthand = SHORTHANDS[key];
  if (shorthand) operate(...shorthand, count, context);
  else if (key === 'p' || key === 'P') paste(key, count || 1, context);
  else if (key === '.') repeatLast(count, context);
  else if (openInsertMode(key, buffer)) {
    // On escape the controller adds the typed text to this record, and "." types it from there.
    dispatch({ type: 'SET_LAST_COMMAND', command: { type: CMD_TYPES.INSERT, key } });
    dispatch({ type: 'SET_MODE', mode: 'INSERT' });
  }
  // Also reached by keys that match nothing, so that their count does not leak into the next
  // command.
  dispatch({ type: 'CLEAR_PENDING_STATES' });
}

const SHORTHANDS: Readonly<Record<string, readonly [VimOperator, string]>> = {
  x: ['d', 'l'],
  X: ['d', 'h'],
  D: ['d', '$'],
  C: ['c', '$'],
};

/**
 * Only places the cursor or opens a row. The mode is left to the caller, because `repeatLast` uses
 * this too and ends in normal mode.
 */
function openInsertMode(key: string, buffer: TextBuffer): boolean {
  const [row, column] = buffer.cursor;
  const [, end] = endOfRow(buffer.lines, row);
  switch (key) {
    case 'i':
      return true;
    case 'a':
      // From the last character of `abc` this goes to column 3, behind the text. On an empty row
      // the limit keeps it at column 0.
      buffer.moveTo(row, Math.min(column + 1, end));
      return true;
    case 'I':
      // A row without visible characters gives -1, which becomes column 0.
      buffer.moveTo(row, Math.max(0, (buffer.lines[row] ?? '').search(/\S/)));
      return true;
    case 'A':
      buffer.moveTo(row, end);
      return true;
    case 'o':
      buffer.replaceRange(row, end, row, end, '\n');
      return true;
    case 'O':
      buffer.replaceRange(row, 0, row, 0, '\n');
      // The old row has moved down by one, so `row` is now the new empty one.
      buffer.moveTo(row, 0);
      return true;
    default:
      return false;
  }
}

/**
 * All or nothing: with the cursor at the start of `abc`, a count of 3 ends on column 2, while 4
 * changes nothing and is not recorded. The count must be at least 1.
 */
export function replaceChars(char: string, count: number, { buffer, dispatch }: VimContext): void {
  const [row, column] = buffer.cursor;
  const length = cpLen(buffer.lines[row] ?? '');
  if (column + count <= length) {
    buffer.replaceRange(row, column, row, column + count, char.repeat(count));
    buffer.moveTo(row, column + count - 1);
    dispatch({ type: 'SET_LAST_COMMAND', command: { type: CMD_TYPES.REPLACE_CHAR, count, char } });
  }
  dispatch({ type: 'CLEAR_COUNT' });
  dispatch({ type: 'SET_PENDING_OPERATOR', operator: null });
}

function paste(key: 'p' | 'P', count: number, { buffer, getState, dispatch }: VimContext): void {
  const { yankRegister, yankLinewise } = getState();
  // An empty register may still hold a row: `dd` on an empty row yanks one, and `p` has to bring
  // it back.
  if (yankRegister === '' && !yankLinewise) return;
  const [row, column] = buffer.cursor;
  const [, end] = endOfRow(buffer.lines, row);
  if (yankLinewise) {
    // The copies have breaks only between them. The one that parts them from the current row goes
    // in front for `p` and behind for `P`.
    const text = Array(count).fill(yankRegister).join('\n');
    if (key === 'p') buffer.replaceRange(row, end, row, end, `\n${text}`);
    else buffer.replaceRange(row, 0, row, 0, `${text}\n`);
    buffer.moveTo(key === 'p' ? row + 1 : row, 0);
  } else {
    const at = key === 'p' ? Math.min(column + 1, end) : column;
    buffer.replaceRange(row, at, row, at, yankRegister.repeat(count));
    // Steps back onto the last pasted character: `xp` on `abc` gives `bac` with the cursor on the
    // "a".
    buffer.move('left');
  }
  dispatch({ type: 'SET_LAST_COMMAND', command: { type: CMD_TYPES.PASTE, key, count } });
}

/** A count given to the repetition takes the place of the old one. */
function repeatLast(count: number, context: VimContext): void {
  const { buffer, getState, dispatch } = context;
  const command = getState().lastCommand;
  switch (command?.type) {
    case undefined:
      return;
    case CMD_TYPES.REPLACE_CHAR:
      // This records the command anew, so a new count also holds for the next repetition.
      replaceChars(command.char, count || command.count, context);
      return;
    case CMD_TYPES.PASTE:
      paste(command.key === 'P' ? 'P' : 'p', count || command.count, context);
      return;
    case CMD_TYPES.OPERATE:
      if (!operate(command.operator, command.motion, count || command.count, context)) return;
      break;
    case CMD_TYPES.INSERT:
      openInsertMode(command.key, buffer);
  }
  // A repeated `c` has entered insert mode by itself, whereas `openInsertMode` has not, hence the
  // second condition.
  if (getState().mode === 'INSERT' || command.type === CMD_TYPES.INSERT) {
    if (command.insertedText) {
      buffer.insert(command.insertedText);
      // Ends on the last typed character, as escape does: after `cwx`, escape and `w`, "." turns
      // `x two three` into `x x three` with the cursor on the second "x".
      buffer.move('left');
    }
    dispatch({ type: 'SET_MODE', mode: 'NORMAL' });
  }
  // Puts back the record with its typed text, whatever `operate` has stored meanwhile, so that "."
  // works again. It keeps its old count.
  dispatch({ type: 'SET_LAST_COMMAND', command });
}
