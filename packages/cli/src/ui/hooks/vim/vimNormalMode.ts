/** The commands of vim's normal mode. */
import { cpLen, cpSlice, toCodePoints } from '../../../text/textWidth.ts';
import type { LogicalPosition } from '../../textBuffer/textPositions.ts';
import type { TextBuffer } from '../../textBuffer/useTextBuffer.ts';
import { findColumn, reverseFind } from './vimFind.ts';
import { findNextWordCol, findPrevWordCol, findRunEnd, findWordEndCol } from './vimMotions.ts';
import {
  type CharRead,
  CMD_TYPES,
  MAX_COUNT,
  type VimAction,
  type VimCommand,
  type VimFind,
  type VimOperator,
  type VimState,
} from './vimReducer.ts';

export interface VimContext {
  buffer: TextBuffer;
  getState: () => VimState;
  dispatch: (action: VimAction) => void;
}

interface Target {
  position: LogicalPosition;
  /** The character at the target belongs to what an operator takes. */
  isInclusive?: boolean;
  isLinewise?: boolean;
}

/** Runs one typed character as a command. */
export function handleNormalKey(key: string, context: VimContext): void {
  const { getState, dispatch } = context;
  const { count, pendingOperator, pendingPrefix } = getState();
  if (/^\d$/.test(key) && !(key === '0' && count === 0)) {
    dispatch({ type: 'INCREMENT_COUNT', digit: Number(key) });
    return;
  }
  if (pendingPrefix) {
    if (key === 'g') runMotion('gg', context);
    else dispatch({ type: 'CLEAR_PENDING_STATES' });
    return;
  }
  if (key === 'g') {
    dispatch({ type: 'SET_PENDING_PREFIX' });
    return;
  }
  if (isCharRead(key) && !(key === 'r' && pendingOperator)) {
    dispatch({ type: 'SET_PENDING_CHAR_READ', value: key });
    return;
  }
  if (pendingOperator || isMotion(key)) runMotion(key, context);
  else if (isOperator(key)) {
    dispatch({ type: 'SET_PENDING_OPERATOR', operator: key });
    dispatch({ type: 'SET_OPERATOR_COUNT', count });
    dispatch({ type: 'CLEAR_COUNT' });
  } else runCommand(key, context);
}

/** Takes the character that "r" or a find has waited for. False when nothing has. */
export function handleCharRead(char: string, context: VimContext): boolean {
  const { getState, dispatch } = context;
  const { pendingCharRead: pending, count, pendingOperator } = getState();
  dispatch({ type: 'SET_PENDING_CHAR_READ', value: null });
  if (pending === null) return false;
  if (pending === 'r') {
    replaceChars(char, count || 1, context);
    return true;
  }
  const find: VimFind = { type: pending, char };
  dispatch({ type: 'SET_LAST_FIND', find });
  if (pendingOperator) runMotion(pending + char, context);
  else executeFind(find, count || 1, context);
  return true;
}

export function executeFind(find: VimFind, count: number, { buffer, dispatch }: VimContext): void {
  const [row, column] = buffer.cursor;
  const target = findColumn(buffer.lines[row] ?? '', column, find, count);
  if (target !== undefined && target !== column) {
    buffer.vimMoveToLineStart();
    buffer.vimMoveRight(target);
  }
  dispatch({ type: 'CLEAR_COUNT' });
}

function replaceChars(char: string, count: number, { buffer, dispatch }: VimContext): void {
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

/** A motion alone moves the cursor, behind an operator it says what is meant. */
function runMotion(motion: string, context: VimContext): void {
  const { buffer, getState, dispatch } = context;
  const { count, pendingOperator: operator, operatorCount } = getState();
  if (operator) {
    const isCounted = count > 0 || operatorCount > 0;
    const total = isCounted ? Math.min((count || 1) * (operatorCount || 1), MAX_COUNT) : 0;
    operate(operator, motion, total, context);
  } else {
    const target = findTarget(motion, count, context);
    if (target) moveOnto(buffer, target.position);
  }
  dispatch({ type: 'CLEAR_PENDING_STATES' });
}

function findTarget(
  motion: string,
  givenCount: number,
  { buffer, getState }: Pick<VimContext, 'buffer' | 'getState'>,
): Target | undefined {
  const { lines } = buffer;
  const [row, column] = buffer.cursor;
  const line = lines[row] ?? '';
  const length = cpLen(line);
  const count = givenCount || 1;
  const to = (position: LogicalPosition | undefined, more?: Partial<Target>) =>
    position && { position, ...more };
  const toRow = (target: number) => to([clampRow(target, lines), column], { isLinewise: true });

  switch (motion) {
    case 'h':
      return column > 0 ? to([row, Math.max(0, column - count)]) : undefined;
    case 'l':
      return column < length ? to([row, Math.min(length, column + count)]) : undefined;
    case 'j':
      return row < lines.length - 1 ? toRow(row + count) : undefined;
    case 'k':
      return row > 0 ? toRow(row - count) : undefined;
    case 'w':
      return to(findNextWordCol(lines, row, column, count));
    case 'b':
      return to(findPrevWordCol(lines, row, column, count));
    case 'e':
      return to(findWordEndCol(lines, row, column, count), { isInclusive: true });
    case '0':
      return to([row, 0]);
    case '^':
      return to([
        row,
        Math.max(
          0,
          toCodePoints(line).findIndex(each => /\S/.test(each)),
        ),
      ]);
    case '$': {
      const last = clampRow(row + count - 1, lines);
      return to([last, Math.max(0, cpLen(lines[last] ?? '') - 1)], { isInclusive: true });
    }
    case 'gg':
      return toRow((givenCount || 1) - 1);
    case 'G':
      return toRow((givenCount || lines.length) - 1);
    default:
      break;
  }
  const find = readFind(motion, getState());
  if (!find) return undefined;
  const found = findColumn(line, column, find, count, motion === ';' || motion === ',');
  if (found === undefined) return undefined;
  const isForward = find.type === 'f' || find.type === 't';
  return to([row, found], { isInclusive: isForward });
}

function readFind(motion: string, { lastFind }: VimState): VimFind | undefined {
  if (motion === ';') return lastFind ?? undefined;
  if (motion === ',') return lastFind ? reverseFind(lastFind) : undefined;
  const [type, ...char] = toCodePoints(motion);
  const isFind = type === 'f' || type === 'F' || type === 't' || type === 'T';
  return isFind && char.length > 0 ? { type, char: char.join('') } : undefined;
}

// Operators

/** False when the motion leads nowhere: then nothing changes. */
function operate(
  operator: VimOperator,
  motion: string,
  count: number,
  context: VimContext,
): boolean {
  const { buffer, dispatch } = context;
  const range = findRange(operator, motion, count, context);
  if (!range) return false;
  const { start, end, isLinewise } = range;
  const text = isLinewise
    ? buffer.lines.slice(start[0], end[0] + 1).join('\n')
    : takeText(buffer.lines, start, end);
  dispatch({ type: 'SET_YANK_REGISTER', text, linewise: isLinewise });
  if (operator === 'y') {
    if (!isLinewise) buffer.moveTo(...start);
    return true;
  }
  const command: VimCommand = { type: CMD_TYPES.OPERATE, operator, motion, count };
  dispatch({ type: 'SET_LAST_COMMAND', command });
  if (!isLinewise) buffer.replaceRange(...start, ...end, '');
  else if (operator === 'c') {
    buffer.replaceRange(start[0], 0, end[0], cpLen(buffer.lines[end[0]] ?? ''), '');
  } else deleteRows(buffer, start[0], end[0]);
  if (operator === 'c') dispatch({ type: 'SET_MODE', mode: 'INSERT' });
  else moveOnto(buffer, buffer.cursor);
  return true;
}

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
  const isForward = compare(cursor, position) <= 0;
  const [start, last] = isForward ? [cursor, position] : [position, cursor];
  if (target?.isLinewise) return { start, end: last, isLinewise: true };
  let end = last;
  if (isForward && target?.isInclusive) end = [last[0], last[1] + 1];
  // The next word may begin on another line, which is not meant.
  else if (motion === 'w' && last[0] > start[0]) end = endOfRow(lines, last[0] - 1);
  return compare(start, end) === 0 ? undefined : { start, end, isLinewise: false };
}

function findChangedWordEnd(count: number, { lines, cursor }: TextBuffer): Target | undefined {
  const [row, column] = cursor;
  const end = findRunEnd(toCodePoints(lines[row] ?? ''), column) - 1;
  const position = count === 1 ? ([row, end] as const) : findWordEndCol(lines, row, end, count - 1);
  return position && { position, isInclusive: true };
}

/** There is no next word behind the last one, but it can be deleted all the same. */
function findLastWordEnd(motion: string, { lines, cursor }: TextBuffer) {
  const end = endOfRow(lines, cursor[0]);
  return motion === 'w' && end[1] > cursor[1] ? end : undefined;
}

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
  if (last < lines.length - 1) buffer.replaceRange(first, 0, last + 1, 0, '');
  else if (first > 0) {
    buffer.replaceRange(...endOfRow(lines, first - 1), ...endOfRow(lines, last), '');
    buffer.vimMoveToLineStart();
  } else buffer.setText('');
}

// Commands without a motion

function runCommand(key: string, context: VimContext): void {
  const { buffer, getState, dispatch } = context;
  const count = getState().count;
  if (key === 'u') {
    for (let step = 0; step < (count || 1) && buffer.undo(); step++);
    dispatch({ type: 'CLEAR_PENDING_STATES' });
    return;
  }
  const shorthand = SHORTHANDS[key];
  if (shorthand) operate(...shorthand, count, context);
  else if (key === 'p' || key === 'P') paste(key, count || 1, context);
  else if (key === '.') repeatLast(count, context);
  else if (openInsertMode(key, buffer)) {
    dispatch({ type: 'SET_LAST_COMMAND', command: { type: CMD_TYPES.INSERT, key } });
    dispatch({ type: 'SET_MODE', mode: 'INSERT' });
  }
  dispatch({ type: 'CLEAR_PENDING_STATES' });
}

const SHORTHANDS: Readonly<Record<string, readonly [VimOperator, string]>> = {
  x: ['d', 'l'],
  X: ['d', 'h'],
  D: ['d', '$'],
  C: ['c', '$'],
};

function openInsertMode(key: string, buffer: TextBuffer): boolean {
  const [row, column] = buffer.cursor;
  const [, end] = endOfRow(buffer.lines, row);
  switch (key) {
    case 'i':
      return true;
    case 'a':
      buffer.moveTo(row, Math.min(column + 1, end));
      return true;
    case 'I':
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
      buffer.moveTo(row, 0);
      return true;
    default:
      return false;
  }
}

function paste(key: 'p' | 'P', count: number, { buffer, getState, dispatch }: VimContext): void {
  const { yankRegister, yankLinewise } = getState();
  if (yankRegister === '' && !yankLinewise) return;
  const [row, column] = buffer.cursor;
  const [, end] = endOfRow(buffer.lines, row);
  if (yankLinewise) {
    const text = Array(count).fill(yankRegister).join('\n');
    if (key === 'p') buffer.replaceRange(row, end, row, end, `\n${text}`);
    else buffer.replaceRange(row, 0, row, 0, `${text}\n`);
    buffer.moveTo(key === 'p' ? row + 1 : row, 0);
  } else {
    const at = key === 'p' ? Math.min(column + 1, end) : column;
    buffer.replaceRange(row, at, row, at, yankRegister.repeat(count));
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
  if (getState().mode === 'INSERT' || command.type === CMD_TYPES.INSERT) {
    if (command.insertedText) {
      buffer.insert(command.insertedText);
      buffer.move('left');
    }
    dispatch({ type: 'SET_MODE', mode: 'NORMAL' });
  }
  dispatch({ type: 'SET_LAST_COMMAND', command });
}

// Positions

/** In normal mode the cursor stands on a character. */
export function moveOnto(buffer: TextBuffer, [row, column]: LogicalPosition): void {
  const [, end] = endOfRow(buffer.lines, row);
  buffer.moveTo(row, Math.max(0, Math.min(column, end - 1)));
}

function endOfRow(lines: readonly string[], row: number): LogicalPosition {
  return [row, cpLen(lines[row] ?? '')];
}

function clampRow(row: number, lines: readonly string[]): number {
  return Math.max(0, Math.min(row, lines.length - 1));
}

function compare(one: LogicalPosition, other: LogicalPosition): number {
  return one[0] - other[0] || one[1] - other[1];
}

function isCharRead(key: string): key is CharRead {
  return /^[rfFtT]$/.test(key);
}

function isOperator(key: string): key is VimOperator {
  return key === 'd' || key === 'c' || key === 'y';
}

function isMotion(key: string): boolean {
  return /^[hjklwbe0^$G;,]$/.test(key);
}
