/*
 * Checks the list helpers first as plain functions, with tables and worked windows, and then the
 * drawn RadioButtonSelect, which gets raw terminal sequences through showView and is judged by its
 * frames and callbacks. Input is handled asynchronously there, so the tests wait for a frame or a
 * call before they go on. The last tests cover shortening in the middle, the cursor colour and the
 * cut that keeps the end of a text.
 */
import { expect, test, vi } from 'vitest';
import { ellipsizeMiddle } from '../../../text/ellipsis.ts';
import { showView } from '../../testView.tsx';
import {
  applyNumberSelectKey,
  findEnabledIndexNear,
  findNextEnabledIndex,
  fitItems,
} from './listSelection.ts';
import { MouseAvailability } from './mouseAvailability.ts';
import { RadioButtonSelect } from './RadioButtonSelect.tsx';
import { sliceTextForMaxHeight } from './sliceText.ts';
import { getSoftwareCursorBackground } from './softwareCursor.ts';

// A number is chosen at once when ten times it exceeds the count: of 12 rows, 1 waits because 10
// could follow, while of 9 rows 3 is final. Out of range, the buffer is emptied and `toEqual` lets
// the missing activeIndex pass.
test.each([
  [9, '3', { activeIndex: 2, selectNow: true, pendingSelect: false, buffer: '3' }],
  [12, '1', { activeIndex: 0, selectNow: false, pendingSelect: true, buffer: '1' }],
  [12, '12', { activeIndex: 11, selectNow: true, pendingSelect: false, buffer: '12' }],
  [12, '15', { selectNow: false, pendingSelect: false, buffer: '' }],
  [12, '0', { selectNow: false, pendingSelect: false, buffer: '' }],
  [0, '1', { selectNow: false, pendingSelect: false, buffer: '' }],
])('of %i rows, "%s" chooses', (count, digits, expected) => {
  // Only the last digit is the new key; those before it are what the buffer already holds, so "12"
  // arrives as "1" and then "2".
  const before = { buffer: digits.slice(0, -1) };
  expect(applyNumberSelectKey(before, digits.slice(-1), count)).toEqual(expected);
});

test('moving goes round and leaves out what can not be chosen', () => {
  const rows = [{ disabled: true }, {}, {}];
  // Down from 2 wraps to 0, which is disabled, and so goes on to 1.
  expect(findNextEnabledIndex(rows, 2, 'down')).toBe(1);
  expect(findNextEnabledIndex(rows, 1, 'up')).toBe(2);
  expect(findNextEnabledIndex([{ disabled: true }], 0, 'down')).toBe(0);
  // With no rows the search loop never runs, so the start comes back even though it lies outside
  // the list.
  expect(findNextEnabledIndex([], 3, 'up')).toBe(3);
});

test('a page leads to the nearest row that can be chosen, and not round', () => {
  const rows = [{}, { disabled: true }, {}, {}, { disabled: true }];
  // 9 is clamped to the last row, 4, which is disabled, and the search then walks back towards the
  // start and finds 3.
  expect(findEnabledIndexNear(rows, 0, 9)).toBe(3);
  expect(findEnabledIndexNear(rows, 3, 1)).toBe(2);
  expect(findEnabledIndexNear(rows, 3, -5)).toBe(0);
  // The only row beyond 3 is disabled, so the walk arrives back at the start and nothing moves.
  expect(findEnabledIndexNear(rows, 3, 4)).toBe(3);
});

test('the active item of a list is always in sight, and the window fills its room', () => {
  // Sizes repeat as 1, 2, 3, so some items are taller than the smallest rooms.
  const sizeOf = (index: number) => 1 + (index % 3);
  for (const room of [1, 2, 3, 5, 9]) {
    let first = 0;
    for (const active of [0, 1, 2, 3, 9, 8, 7, 19, 18, 0]) {
      const window = fitItems(first, active, 20, { items: 99, rows: room }, sizeOf);
      const sizes = Array.from({ length: window.end - window.first }, (_, at) =>
        sizeOf(window.first + at),
      );
      const used = sizes.reduce((sum, size) => sum + size, 0);
      expect(active).toBeGreaterThanOrEqual(window.first);
      expect(active).toBeLessThan(window.end);
      // The active item is shown even when it alone is too tall: item 2 takes 3 rows in a room of
      // 1.
      expect(used).toBeLessThanOrEqual(Math.max(room, sizeOf(active)));
      // Neither neighbour may still fit, or the window would have left rows empty.
      const fitsMore = (index: number) => index >= 0 && index < 20 && used + sizeOf(index) <= room;
      expect(fitsMore(window.first - 1) || fitsMore(window.end)).toBe(false);
      // The next window starts from this one, so the steps and jumps above also test how a window
      // follows its predecessor.
      first = window.first;
    }
  }
});

test('a list moves only when it must', () => {
  const room = { items: 5, rows: 99 };
  // Around 5 come the neighbours 6 and 4, then 3, where the window stood, and then 7 as the fifth
  // item.
  expect(fitItems(3, 5, 20, room)).toEqual({ first: 3, end: 8 });
  // Item 8 is taken first as the lower neighbour, so there is room upwards only as far as 4 and
  // the window moves by one.
  expect(fitItems(3, 7, 20, room)).toEqual({ first: 4, end: 9 });
  expect(fitItems(3, 19, 20, room)).toEqual({ first: 15, end: 20 });
  expect(fitItems(0, 0, 0, room)).toEqual({ first: 0, end: 0 });
});

test('a list follows the keys, however fast they come', async () => {
  const onSelect = vi.fn();
  const onHighlight = vi.fn();
  const items = Array.from({ length: 12 }, (_, index) => {
    return { key: `${index}`, label: `Item ${index + 1}`, value: index + 1, disabled: index === 1 };
  });
  const view = showView(
    <RadioButtonSelect
      items={items}
      onSelect={onSelect}
      onHighlight={onHighlight}
      maxItemsToShow={5}
    />,
  );
  await view.see('❯  1. Item 1');
  // Five arrows and Enter come in one write, so each key must build on the one before and not on
  // the last drawn frame. Item 2 is disabled, hence 3 to 7.
  view.type('\x1b[B\x1b[B\x1b[B\x1b[B\x1b[B\r');
  await view.see('❯  7. Item 7');
  expect(view.getFrame().split('\n')).toHaveLength(5);
  expect(onSelect).toHaveBeenLastCalledWith(7);
  expect(onHighlight.mock.calls.flat()).toEqual([3, 4, 5, 6, 7]);
  view.type('12');
  await vi.waitFor(() => expect(onSelect).toHaveBeenLastCalledWith(12));
  // Row 2 is disabled and must choose nothing. The 1 after it could still become 10, 11 or 12, so
  // its choice may come late and gets a longer wait.
  view.type('2');
  view.type('1');
  await vi.waitFor(() => expect(onSelect).toHaveBeenLastCalledWith(1), 2000);
  expect(onSelect).toHaveBeenCalledTimes(3);
});

// Enter straight after a key that means nothing here is swallowed, while a second Enter, or one
// after an arrow, counts. A "y" does not hold Enter back.
test.each([
  ['n\r', []],
  ['9\r', []],
  ['n\r\r', ['one']],
  ['n\x1b[B\r', ['two']],
  ['y\r', ['one']],
])('%j chooses %j', async (keys, chosen) => {
  const onSelect = vi.fn();
  const items = ['one', 'two'].map(value => ({ key: value, value, label: value }));
  const view = showView(<RadioButtonSelect items={items} onSelect={onSelect} />);
  await view.see('two');
  // An arrow stays whole as one sequence; the `s` flag is needed for the dot to match `\r` too.
  for (const key of keys.match(/\x1b\[B|./gs) ?? []) view.type(key);
  // An empty result gives nothing to wait for, so a fixed time has to pass.
  await new Promise(resolve => setTimeout(resolve, 100));
  expect(onSelect.mock.calls.flat()).toEqual(chosen);
});

test('the pointer highlights and chooses', async () => {
  const onSelect = vi.fn();
  const items = ['a', 'b', 'c'].map(it => ({
    key: it,
    label: it,
    value: it,
    disabled: it === 'b',
  }));
  const view = showView(
    <MouseAvailability value={true}>
      <RadioButtonSelect items={items} onSelect={onSelect} />
    </MouseAvailability>,
  );
  await view.see('❯ 1. a');
  // In SGR mouse reports, 35 is movement without a button and 0 the left button, followed by
  // column and row, both counted from 1.
  const point = (row: number) => view.type(`\x1b[<35;5;${row}M`);
  point(3);
  await view.see('❯ 3. c');
  // Row 2 is disabled: neither pointing at it nor pressing on it has an effect. The press on row 1
  // chooses "a" while the highlight stays on "c".
  point(2);
  view.type('\x1b[<0;5;2M\x1b[<0;5;1M');
  await vi.waitFor(() => expect(onSelect.mock.calls).toEqual([['a']]));
  expect(view.getFrame()).toContain('❯ 3. c');
});

test('a double click chooses once, however soon another list stands there', async () => {
  const chosen: string[] = [];
  // A new `key` makes React mount a fresh list in the same place, so nothing remembered inside the
  // old one carries over.
  const draw = (question: string) => (
    <MouseAvailability value={true}>
      <RadioButtonSelect
        key={question}
        items={[{ key: 'yes', value: question, label: `Yes, ${question}` }]}
        onSelect={value => chosen.push(value)}
      />
    </MouseAvailability>
  );
  const click = () => view.type('\x1b[<0;5;1M\x1b[<0;5;1m');
  const view = showView(draw('one'));
  await view.see('Yes, one');
  click();
  await vi.waitFor(() => expect(chosen).toEqual(['one']));
  view.update(draw('two'));
  await view.see('Yes, two');
  click();
  // The other corner is too far away for the same click.
  view.type('\x1b[<0;9;1M');
  await vi.waitFor(() => expect(chosen).toEqual(['one', 'two']));
});

// The dots take 3 of the cells: 7 leave two characters on each side, and 3 leave no room for dots
// at all. Wide characters take two cells, so of 8 one cell stays empty.
test.each([
  ['0123456789', 7, '01...89'],
  ['0123456789', 3, '012'],
  ['0123456789', 10, '0123456789'],
  ['日本語日本語', 8, '日...語'],
  ['abc', 0, ''],
])('%s in %i cells', (text, width, shown) => {
  expect(ellipsizeMiddle(text, width)).toBe(shown);
});

test('the cursor can be seen on any background', () => {
  // White calls for the dark cursor and black for the light one; a colour that can not be read
  // counts as dark.
  expect(getSoftwareCursorBackground('#ffffff')).not.toBe(getSoftwareCursorBackground('#000000'));
  expect(getSoftwareCursorBackground('unknown')).toBe(getSoftwareCursorBackground('#000000'));
});

// At a width of 10, the 15 letters take two rows. The three lines then need four rows, and with
// one kept for the notice only "b" fits.
test.each([
  ['a\nb\nc', 3, { text: 'a\nb\nc', hiddenLinesCount: 0 }],
  ['a\nb\nc\nd', 3, { text: 'c\nd', hiddenLinesCount: 2 }],
  [`a\n${'x'.repeat(15)}\nb`, 3, { text: 'b', hiddenLinesCount: 2 }],
])('the end of a text fits', (text, height, expected) => {
  expect(sliceTextForMaxHeight(text, height, 10)).toEqual(expected);
});
