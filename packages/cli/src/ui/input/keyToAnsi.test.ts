/*
 * Pins which keys become bytes: Ctrl+A to Ctrl+Z give 1 to 26, named keys ignore modifiers, and an
 * inherited property such as `constructor` is not taken for a named key.
 */
import { expect, test } from 'vitest';
import { keyToAnsi } from './keyToAnsi.ts';

const key = { ctrl: false, meta: false, shift: false, sequence: '' };

test.each([
  [{ name: 'a', ctrl: true }, '\x01'],
  [{ name: 'z', ctrl: true }, '\x1a'],
  [{ name: 'up', ctrl: true }, '\x1b[A'],
  [{ name: 'tab', shift: true }, '\t'],
  [{ name: 'x', meta: true, sequence: 'x' }, undefined],
  [{ name: 'f5', ctrl: true, sequence: '\x1b[15;5~' }, undefined],
  [{ name: '', sequence: 'pasted text' }, 'pasted text'],
  [{ name: 'constructor' }, undefined],
])('%j', (pressed, bytes) => {
  expect(keyToAnsi({ ...key, ...pressed })).toBe(bytes);
});
