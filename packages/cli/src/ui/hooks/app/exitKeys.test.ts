/*
 * Checks which thing a press uses up, and how long a first press keeps the exit armed. The tests
 * press through fake actions whose log tells what was ended, and a fake clock passes the time
 * between presses.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type ExitKeyActions, handleExitKeyPress } from './exitKeys.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Which things there are to be ended; the log names what each press has done. */
function createKey(there: Partial<Record<'auth' | 'dialog' | 'side' | 'turn' | 'text', boolean>>) {
  const log: string[] = [];
  // True at the first call only, so the next press finds this thing gone and goes on to the one
  // after it.
  const end = (name: keyof typeof there) => () => {
    const isThere = there[name] === true;
    if (isThere) log.push(name);
    there[name] = false;
    return isThere;
  };
  const actions: ExitKeyActions = {
    isInWorktreeSession: () => false,
    showWorktreeExitDialog: () => log.push('worktree'),
    quit: () => log.push('quit'),
    isAuthDialogOpen: () => there.auth === true,
    closeAnyOpenDialog: end('dialog'),
    cancelSideQuestion: end('side'),
    cancelOngoingRequest: end('turn'),
    clearPrompt: end('text'),
  };
  let isPressed = false;
  const timer = { current: undefined };
  const setPressed = (value: boolean) => {
    isPressed = value;
  };
  return { log, press: () => handleExitKeyPress(isPressed, setPressed, timer, actions) };
}

test('each press ends one thing, and two more end the session', () => {
  const { log, press } = createKey({ dialog: true, side: true, turn: true, text: true });
  // Four presses end the four things, the fifth only arms the exit and logs nothing, and the sixth
  // quits.
  for (let count = 0; count < 6; count++) press();
  expect(log).toEqual(['dialog', 'side', 'turn', 'text', 'quit']);
});

// While the auth dialog is open the window is 500 ms instead of 3000, and the turn is left alone:
// 'turn' is never logged.
test.each([
  [{}, 2900, ['quit']],
  [{}, 3100, []],
  [{ auth: true, turn: true }, 400, ['quit']],
  [{ auth: true, turn: true }, 600, []],
])('with %j and %i ms between two presses: %j', (there, delay, expected) => {
  const { log, press } = createKey(there);
  press();
  vi.advanceTimersByTime(delay);
  press();
  expect(log).toEqual(expected);
});
