/*
 * Checks how offsets and positions turn into each other, at line ends, across line breaks and
 * beyond the text.
 */
import { expect, test } from 'vitest';
import { calculateInitialCursorPosition, logicalPosToOffset } from './textPositions.ts';

test.each([
  [0, [0, 0]],
  [2, [0, 2]],
  [3, [1, 0]],
  [5, [1, 2]],
  [9, [1, 2]],
])('offset %i of two short lines', (offset, position) => {
  expect(calculateInitialCursorPosition(['ab', 'cd'], offset)).toEqual(position);
});

test('an emoji is one column, and positions outside of the text are drawn in', () => {
  expect(calculateInitialCursorPosition(['😀b', 'c'], 3)).toEqual([1, 0]);
  expect(logicalPosToOffset(['😀b', 'c'], 1, 0)).toBe(3);
  // The row is drawn in to 1 and the column to 2, which makes 3 + 2.
  expect(logicalPosToOffset(['ab', 'cd'], 5, 9)).toBe(5);
  expect(logicalPosToOffset([], 0, 3)).toBe(0);
});
