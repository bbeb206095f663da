/** What a key does in vim's normal mode. */
import { replaceChars, runCommand } from './vimCommands.ts';
import { operate } from './vimOperators.ts';
import { moveOnto } from './vimPositions.ts';
import { type CharRead, MAX_COUNT, type VimContext, type VimOperator } from './vimReducer.ts';
import { findTarget } from './vimTargets.ts';

/** Runs one typed character as a command. */
export function handleNormalKey(key: string, context: VimContext): void {
  const { getState, dispatch } = context;
  const { count, pendingOperator, pendingPrefix } = getState();
  // A "0" is a digit only once a count has begun: "10" counts ten, a lone "0" is the motion to the
  // start of the line.
  if (/^\d$/.test(key) && !(key === '0' && count === 0)) {
    dispatch({ type: 'INCREMENT_COUNT', digit: Number(key) });
    return;
  }
  if (pendingPrefix) {
    // Behind a first "g" only a second one means something. Another key drops the count and the
    // operator along with the prefix.
    if (key === 'g') runMotion('gg', context);
    else dispatch({ type: 'CLEAR_PENDING_STATES' });
    return;
  }
  if (key === 'g') {
    dispatch({ type: 'SET_PENDING_PREFIX' });
    return;
  }
  // Behind an operator "r" waits for nothing. It goes on as a motion that leads nowhere, which
  // clears the operator.
  if (isCharRead(key) && !(key === 'r' && pendingOperator)) {
    dispatch({ type: 'SET_PENDING_CHAR_READ', value: key });
    return;
  }
  // A waiting operator must be asked for first: the second "d" of "dd" has to arrive as a motion,
  // not as a new operator.
  if (pendingOperator || isMotion(key)) runMotion(key, context);
  else if (isOperator(key)) {
    dispatch({ type: 'SET_PENDING_OPERATOR', operator: key });
    // The count moves to the operator and is cleared, so that the digits of the motion start from
    // 0.
    dispatch({ type: 'SET_OPERATOR_COUNT', count });
    dispatch({ type: 'CLEAR_COUNT' });
  } else runCommand(key, context);
}

/** Takes the character that "r" or a find has waited for. False when nothing has. */
export function handleCharRead(char: string, context: VimContext): boolean {
  const { getState, dispatch } = context;
  const { pendingCharRead: pending, count } = getState();
  // The state was read before this, so the waiting key is still known below, and the next
  // character is no longer caught.
  dispatch({ type: 'SET_PENDING_CHAR_READ', value: null });
  if (pending === null) return false;
  if (pending === 'r') {
    replaceChars(char, count || 1, context);
    return true;
  }
  // Kept before the search runs, so ";" and "," repeat even a find that met nothing.
  dispatch({ type: 'SET_LAST_FIND', find: { type: pending, char } });
  runMotion(pending + char, context);
  return true;
}

/** A motion alone moves the cursor, behind an operator it says what is meant. */
function runMotion(motion: string, context: VimContext): void {
  const { buffer, getState, dispatch } = context;
  const { count, pendingOperator: operator, operatorCount } = getState();
  if (operator) {
    const isCounted = count > 0 || operatorCount > 0;
    // "2d3w" gives 3 * 2 = 6. Without any typed count the total stays 0, because "dG" and "d1G"
    // differ: 0 leads to the last row, 1 to the first.
    const total = isCounted ? Math.min((count || 1) * (operatorCount || 1), MAX_COUNT) : 0;
    operate(operator, motion, total, context);
  } else {
    const target = findTarget(motion, count, context);
    if (target) moveOnto(buffer, target.position);
  }
  // Also after a motion that led nowhere, or its operator and count would act on the next key.
  dispatch({ type: 'CLEAR_PENDING_STATES' });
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
