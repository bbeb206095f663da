/*
 * Reduces one pure red to four depths: 196 is 16 + 36 * 5, and 91 is 90 plus the red bit.
 */
import { expect, test } from 'vitest';
import { reduceColors } from './colorDepth.ts';

test.each([
  [24, '\x1b[38;2;255;0;0mred\x1b[39m'],
  [8, '\x1b[38;5;196mred\x1b[39m'],
  [4, '\x1b[91mred\x1b[39m'],
  [1, 'red'],
])('with %i bits', (depth, text) => {
  expect(reduceColors('\x1b[38;2;255;0;0mred\x1b[39m', depth)).toBe(text);
});
