/*
 * Checks where lines are cut into rows, which row a cursor at such a cut belongs to, and that a
 * very long line is cut quickly.
 */
import { getCpuTime } from '@tarn-code/testkit/conditions/cpuTime';
import { expect, test } from 'vitest';
import { stringWidth } from '../../text/textWidth.ts';
import { calculateLayout, calculateVisualCursorFromLayout } from './visualLayout.ts';

test.each([
  ['one two three', 7, ['one two ', 'three']],
  ['aaaaaaaaaa', 4, ['aaaa', 'aaaa', 'aa']],
  ['你好世界', 5, ['你好', '世界']],
  ['ab 👨‍👩‍👧👨‍👩‍👧', 5, ['ab 👨‍👩‍👧', '👨‍👩‍👧']],
  ['', 5, ['']],
  ['a    b', 2, ['a  ', '  ', 'b']],
])('%j in %i cells', (line, width, rows) => {
  const { visualLines } = calculateLayout([line], width);
  expect(visualLines).toEqual(rows);
  // The one cell more is for a blank that hangs over the edge: the row with one, two and its last
  // blank takes 8 cells at a width of 7.
  for (const row of visualLines) expect(stringWidth(row)).toBeLessThanOrEqual(width + 1);
});

test('the cursor at the end of a row belongs to the next one, and at the end of a line to its last', () => {
  const layout = calculateLayout(['aaaabb', 'c'], 4);
  expect(calculateVisualCursorFromLayout(layout, [0, 4])).toEqual([1, 0]);
  expect(calculateVisualCursorFromLayout(layout, [0, 6])).toEqual([1, 2]);
  expect(calculateVisualCursorFromLayout(layout, [1, 0])).toEqual([2, 0]);
});

test('a pasted line without end is cut in no time', () => {
  const start = getCpuTime();
  // A row takes 40 blanks and a hanging one, so 400,000 blanks make 9,757 rows.
  expect(calculateLayout([' '.repeat(400_000)], 40).visualLines.length).toBeGreaterThan(9_000);
  expect(getCpuTime() - start).toBeLessThan(2_000);
});
