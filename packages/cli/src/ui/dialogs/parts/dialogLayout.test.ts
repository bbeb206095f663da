/*
 * Checks the arithmetic by which a dialog shares out its rows, keeps a block in sight and shortens
 * its hints. All three functions are pure, so plain numbers and strings are enough.
 */
import { expect, test } from 'vitest';
import { followBlock, joinHints, planDialog } from './dialogLayout.ts';

// For 10 rows, everything together would leave 4 for the body, less than the 8 that gaps ask for;
// without gaps there are 6, so the border stays.
test.each([
  [24, { hasGaps: true, hasBorder: true, hasHints: true, bodyRows: 18 }],
  [10, { hasGaps: false, hasBorder: true, hasHints: true, bodyRows: 6 }],
  [7, { hasGaps: false, hasBorder: false, hasHints: true, bodyRows: 5 }],
  [4, { hasGaps: false, hasBorder: false, hasHints: false, bodyRows: 3 }],
  [1, { hasGaps: false, hasBorder: false, hasHints: false, bodyRows: 1 }],
])('in %i rows what only looks good goes first', (height, plan) => {
  expect(planDialog(height)).toEqual(plan);
});

// With 20 rows and 5 visible, a block in rows 8 to 10 needs a start of at least 11 - 5 = 6.
test.each([
  ['stays while it is in sight', 2, { start: 3, length: 2 }, 2],
  ['moves down no further than it must', 0, { start: 8, length: 3 }, 6],
  ['moves up to its beginning', 6, { start: 1, length: 3 }, 1],
  ['shows the beginning of one that is too long', 0, { start: 4, length: 9 }, 4],
])('the window %s', (_name, offset, block, expected) => {
  expect(followBlock(offset, block, 20, 5)).toBe(expected);
});

test('where the hints do not fit, the usual ones go first and the way out stays', () => {
  const hints = ['Enter chooses', 'Tab turns', 'Esc closes'].map(text => {
    const [key = '', does = ''] = text.split(' ');
    return { key, does };
  });
  // All three take 38 cells and the last two take 22. A single hint is returned even where it is
  // too wide.
  expect(joinHints(hints, 80)).toBe('Enter chooses · Tab turns · Esc closes');
  expect(joinHints(hints, 30)).toBe('Tab turns · Esc closes');
  expect(joinHints(hints, 5)).toBe('Esc closes');
});
