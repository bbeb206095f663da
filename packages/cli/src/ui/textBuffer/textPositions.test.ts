import { expect, test } from 'vitest';
import { logicalPosToOffset, offsetToLogicalPos } from './textPositions.ts';

test.each([
  [0, [0, 0]],
  [2, [0, 2]],
  [3, [1, 0]],
  [5, [1, 2]],
  [9, [1, 2]],
])('offset %i of two short lines', (offset, position) => {
  expect(offsetToLogicalPos('ab\ncd', offset)).toEqual(position);
});

test('an emoji is one column, and positions outside of the text are drawn in', () => {
  expect(offsetToLogicalPos('😀b\nc', 3)).toEqual([1, 0]);
  expect(logicalPosToOffset(['😀b', 'c'], 1, 0)).toBe(3);
  expect(logicalPosToOffset(['ab', 'cd'], 5, 9)).toBe(5);
  expect(logicalPosToOffset([], 0, 3)).toBe(0);
});
