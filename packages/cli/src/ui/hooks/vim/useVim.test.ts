/*
 * Types made-up key events into a real `TextBufferStore` through `VimController`, with no React
 * around them, and checks text, cursor and return values. Most cases are rows of one table, run by
 * a helper that marks the cursor in the resulting text. Two tests look at what `handleInput`
 * returns, since that decides whether the prompt still gets the key. The last two call the motion
 * functions and the reducer directly, for limits that are easier to reach without keys. Each case
 * builds its own buffer and controller, so none depends on another.
 */
import { expect, test } from 'vitest';
import type { KeypressEvent } from '../../input/keypressEvent.ts';
import { TextBufferStore } from '../../textBuffer/useTextBuffer.ts';
import { VimController } from './useVim.ts';
import { findNextWordCol, findPrevWordCol, findWordEndCol } from './vimMotions.ts';
import { INITIAL_VIM_STATE, vimReducer } from './vimReducer.ts';

/**
 * The controller recognises these keys by name, not by sequence. A key that is missing here uses
 * its character as its name.
 */
const NAMES: Readonly<Record<string, string>> = { '\x1b': 'escape', '\r': 'return' };

/**
 * `more` is spread last so that it can replace the derived name, as for ctrl-x, whose sequence is
 * a control character.
 */
function toKey(sequence: string, more: Partial<KeypressEvent> = {}): KeypressEvent {
  const name = NAMES[sequence] ?? sequence;
  return { name, ctrl: false, meta: false, shift: false, paste: false, sequence, ...more };
}

/** Types into normal mode with the cursor at the start. "|" in the result is the cursor. */
function type(text: string, keys: string): string {
  const buffer = new TextBufferStore({ initialText: text, viewportWidth: 80, viewportHeight: 9 });
  const vim = new VimController(buffer);
  // A new controller is in insert mode, so escape has to come first. The cursor is set afterwards,
  // because leaving insert mode may move it.
  vim.handleInput(toKey('\x1b'));
  buffer.moveToOffset(0);
  for (const key of keys) vim.handleInput(toKey(key));
  // The cursor offset counts code points. Splitting the same way keeps the mark from landing
  // inside an emoji.
  const characters = Array.from(buffer.text);
  characters.splice(buffer.cursorOffset, 0, '|');
  return characters.join('');
}

// Counts before and behind an operator multiply: `2d3w` deletes six of the seven words. A
// replacement that does not fit changes nothing, so `4rx` leaves `abc` alone while `3rx` fills it.
test.each([
  ['foo.bar', 'w', 'foo|.bar'],
  ['foo.bar', 'ww', 'foo.|bar'],
  ['你好 x', 'w', '你好 |x'],
  ['a1x2x', '2tx', 'a1x|2x'],
  ['a1x2x', 'tx;', 'a1x|2x'],
  ['a1x2x', '2fx,', 'a1|x2x'],
  ['one two three', 'dw', '|two three'],
  ['one two three', '2dw', '|three'],
  ['one two three', 'd2w', '|three'],
  ['1 2 3 4 5 6 7', '2d3w', '|7'],
  ['1 2 3', 'w2d0', '|2 3'],
  ['foo.bar', 'wcw-\x1b', 'foo|-bar'],
  ['你好 x', 'cwa\x1b', '|a x'],
  ['one\ntwo', 'dw', '|\ntwo'],
  ['one two', 'wdw', 'one| '],
  ['one two', 'cwnew\x1b', 'ne|w two'],
  ['one two three', 'cwx\x1bw.', 'x |x three'],
  ['one (two) x', 'dt)', '|) x'],
  ['one two', 'd$', '|'],
  ['one two', 'wD', 'one| '],
  ['a\nb\nc', 'jdd', 'a\n|c'],
  ['a\nb\nc', 'Gdd', 'a\n|b'],
  ['a\nb\nc', 'yyGp', 'a\nb\nc\n|a'],
  ['a\n\nb', 'jddp', 'a\nb\n|'],
  ['a\nb\nc', 'dj', '|c'],
  ['a\nb', 'ox\x1b', 'a\n|x\nb'],
  ['a\nb', 'Ggg', '|a\nb'],
  ['abc', 'xp', 'b|ac'],
  ['one two', 'dwu', '|one two'],
  ['one two', 'ione more \x1bu', '|one two'],
  ['abc', 'xxuu', '|abc'],
  ['abc', '2x', '|c'],
  ['abc', '$x', 'a|b'],
  ['abc', '3rx', 'xx|x'],
  ['abc', '4rx', '|abc'],
  ['abc', 'rx l.', 'x|xc'],
  ['  ab', '^', '  |ab'],
  ['abc', 'dk', '|abc'],
  ['abc', 'dqx', '|bc'],
  ['x😀y', 'lx', 'x|y'],
])('%j, %s', (text, keys, result) => {
  expect(type(text, keys)).toBe(result);
});

test('insert mode leaves to the prompt what is not text', () => {
  const buffer = new TextBufferStore({ viewportWidth: 80, viewportHeight: 9 });
  const vim = new VimController(buffer);
  // In an empty buffer "!" belongs to the prompt. Once "a" is there, it is plain text.
  expect(vim.handleInput(toKey('!'))).toBe(false);
  expect(vim.handleInput(toKey('a'))).toBe(true);
  expect(vim.handleInput(toKey('!'))).toBe(true);
  expect(vim.handleInput(toKey('\r'))).toBe(false);
  expect(vim.handleInput(toKey('\r', { ctrl: true }))).toBe(true);
  expect(vim.handleInput(toKey('\x18', { name: 'x', ctrl: true }))).toBe(false);
  expect(buffer.text).toBe('a!\n');
});

test('a find waits for a character, not for a cursor key', () => {
  const buffer = new TextBufferStore({ initialText: 'abc', viewportWidth: 80, viewportHeight: 9 });
  const vim = new VimController(buffer);
  for (const key of ['\x1b', '0', 'f']) vim.handleInput(toKey(key));
  // The sequence of the up key has three characters, so it cannot be the target. It is used up,
  // and the find still waits for the "c".
  expect(vim.handleInput(toKey('\x1b[A', { name: 'up' }))).toBe(true);
  vim.handleInput(toKey('c'));
  expect(buffer.cursor).toEqual([0, 2]);
  expect(vim.handleInput(toKey('\x1b'))).toBe(false);
});

test('motions that run off the text lead nowhere', () => {
  expect(findNextWordCol(['ab', ''], 0, 0, 1)).toBeUndefined();
  // The empty row above counts as a word to stop at.
  expect(findPrevWordCol(['', 'ab'], 1, 0, 1)).toEqual([0, 0]);
  expect(findPrevWordCol(['ab'], 0, 0, 1)).toBeUndefined();
  expect(findWordEndCol(['ab'], 0, 1, 1)).toBeUndefined();
});

test('a count has an upper limit', () => {
  const state = { ...INITIAL_VIM_STATE, count: 5_000 };
  // Appending the digit would give 50,003.
  expect(vimReducer(state, { type: 'INCREMENT_COUNT', digit: 3 }).count).toBe(9_999);
});
