/*
 * Checks the matching of keys at two levels: hand-made key objects for the rules of a single
 * binding, then raw terminal bytes that pass through `KeyDecoder` and every entry of
 * `keyMatchers`. The second test compares the complete set of commands, so a new binding that
 * overlaps a sequence in the table fails until its row names both.
 */
import { expect, test } from 'vitest';
import type { KeyCommand } from './keyBindings.ts';
import { KeyDecoder } from './keyDecoding.ts';
import { keyMatchers, matchKeyBinding } from './keyMatchers.ts';

test('a modifier that the binding leaves out may be pressed or not', () => {
  const key = { name: 'n', sequence: '', ctrl: true, shift: true };
  expect(matchKeyBinding({ key: 'n', ctrl: true }, key)).toBe(true);
  expect(matchKeyBinding({ key: 'n', ctrl: true, shift: false }, key)).toBe(false);
  // `command` is compared with `meta`, which is missing here and counts as false.
  expect(matchKeyBinding({ key: 'n', command: true }, key)).toBe(false);
  expect(matchKeyBinding({ key: 'n', command: true }, { ...key, meta: true })).toBe(true);
  expect(matchKeyBinding({ sequence: 'x' }, { name: 'y', sequence: 'x' })).toBe(true);
  // Modifiers alone name no key, so such a binding matches nothing.
  expect(matchKeyBinding({ ctrl: true }, key)).toBe(false);
});

// What terminals really send.
test.each<[sequence: string, commands: KeyCommand[]]>([
  ['\r', ['submit']],
  ['\n', ['newline']],
  ['\x1b\r', ['newline']],
  ['\x1b[13;2u', ['newline']],
  ['\x1b', ['escape']],
  ['\t', ['acceptCompletion']],
  ['\x1b[Z', ['nextApprovalMode']],
  ['\x1b[A', ['selectionUp']],
  ['\x0e', ['selectionDown']],
  ['\x1b[1;3D', ['wordLeft']],
  ['\x1bf', ['wordRight']],
  ['\x06', ['characterRight', 'toggleShellInputFocus']],
  ['\x02', ['characterLeft', 'moveShellToBackground']],
  ['\x7f', ['deleteLeft']],
  ['\x1b\x7f', ['deleteWordLeft']],
  ['\x1bd', ['deleteWordRight']],
  ['\x11', ['queueForNextTurn']],
  ['\x1bv', ['pasteImage']],
  ['v', []],
])('%j means %j', (sequence, commands) => {
  // A fresh decoder for each row, so that no half-read sequence carries over.
  const key = new KeyDecoder().decode(sequence)!;
  const meant = Object.entries(keyMatchers).filter(([, matches]) => matches(key));
  expect(meant.map(([command]) => command).sort()).toEqual([...commands].sort());
});
