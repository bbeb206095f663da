/*
 * Checks a list that draws only what is near its viewport, and the arithmetic for its first
 * position and its entry heights. The tests of the drawn list mount it at its end in a box of ten
 * rows, scroll it through the ref, hand it new data and read the frame back as rows of text. A
 * change may reach the frame later, so they wait before they compare. The other tests call the
 * helpers directly and draw nothing.
 */
import { type ComponentProps, createRef } from 'react';
import { expect, test, vi } from 'vitest';
import { Box, Text } from '../../renderer/elements.ts';
import { showView } from '../../testView.tsx';
import { HeightTable } from './heightTable.ts';
import { AT_END, chooseFirstPosition, SCROLL_TO_ITEM_END } from './listPosition.ts';
import { VirtualizedList, type VirtualizedListHandle } from './VirtualizedList.tsx';

type ListProps = ComponentProps<typeof VirtualizedList<string>>;

const ROWS = 10;

function showList(items: readonly string[], props: Partial<ListProps> = {}) {
  const list = createRef<VirtualizedListHandle>();
  const draw = (data: readonly string[]) => (
    <Box height={ROWS} width={20}>
      <VirtualizedList<string>
        ref={list}
        data={data}
        renderItem={({ item }) => <Text>{item}</Text>}
        keyExtractor={(_, index) => String(index)}
        estimateHeight={() => 1}
        initialScrollIndex={SCROLL_TO_ITEM_END}
        width={20}
        hidesScrollbar
        {...props}
      />
    </Box>
  );
  const view = showView(draw(items), 20);
  const getRows = () =>
    view
      .getFrame()
      .split('\n')
      .map(row => row.trimEnd());
  const waitForTop = (row: string) => vi.waitFor(() => expect(getRows()[0]).toBe(row));
  return {
    list,
    getRows,
    waitForTop,
    update: (data: readonly string[]) => view.update(draw(data)),
  };
}

/**
 * Two rows each, so ten rows hold five entries: of 100, the end begins with `item 95`.
 */
const entries = (count: number) =>
  Array.from({ length: count }, (_, index) => `item ${index}\nits end`);

test('the rows being read stay while the list changes above and below them', async () => {
  const items = entries(100);
  const { list, getRows, waitForTop, update } = showList(items);
  await waitForTop('item 95');
  // From row 190 up to row 187, the second row of `item 93`.
  for (const _ of Array(3)) list.current?.scrollBy(-1);
  await waitForTop('its end');
  const seen = getRows();
  expect(seen[1]).toBe('item 94');

  // Above the viewport entry 92 grows from two rows to five, and below it two entries are added.
  update([...items.with(92, 'now\nmuch\nlonger\nthan\nbefore'), 'one more', 'and another']);
  // The frame should not change, so waiting for a match would succeed before the update had any
  // effect.
  await new Promise(setImmediate);
  expect(getRows()).toEqual(seen);
  // One row up is the start of `item 93`, two are the last row of the longer entry 92.
  list.current?.scrollBy(-2);
  await waitForTop('before');

  list.current?.scrollToEnd();
  await waitForTop('item 96');
  update([...items, 'one more', 'and another', 'the last']);
  await vi.waitFor(() => expect(getRows().at(-1)).toBe('the last'));
});

test('only what is near the viewport is drawn, and an entry that can not be drawn is a row', async () => {
  const renderItem = vi.fn(({ index }: { index: number }) => {
    if (index === 9_998) throw new Error('no');
    return <Text>{`item ${index}`}</Text>;
  });
  const { getRows } = showList(Array(10_000).fill(''), { renderItem });
  await vi.waitFor(() => expect(getRows().at(-1)).toBe('item 9999'));
  expect(getRows().at(-2)).toBe('[render error]');
  // Counts distinct entries, since one may be drawn several times.
  expect(new Set(renderItem.mock.calls.map(([{ index }]) => index)).size).toBeLessThan(100);
});

test.each([
  [{ initialScrollIndex: SCROLL_TO_ITEM_END }, AT_END],
  [{ initialScrollIndex: 9, initialScrollOffsetInIndex: SCROLL_TO_ITEM_END }, AT_END],
  [
    { initialScrollIndex: 2, initialScrollOffsetInIndex: 1 },
    { index: 2, offset: 1 },
  ],
  // Beyond the last full screen.
  [{ initialScrollIndex: 50 }, AT_END],
  [{}, undefined],
])('a list of 10 entries with 3 rows each begins with %o', (wanted, expected) => {
  const heights = new HeightTable();
  // Thirty rows in all, so the last full screen begins at row 20.
  heights.update(10, String, () => 3);
  const position = chooseFirstPosition(wanted, heights, ROWS);
  expect(position).toEqual(
    expected && 'index' in expected ? { anchor: expected, isSticking: false } : expected,
  );
  // Without any heights there is nothing to place a position in, whatever was wanted.
  expect(chooseFirstPosition(wanted, new HeightTable(), ROWS)).toBeUndefined();
});

test('the table of heights agrees with plain sums', () => {
  const table = new HeightTable();
  // Every fifth height is 0, so entries without rows are covered too.
  const heights = Array.from({ length: 333 }, (_, index) => (index * 7) % 5);
  table.update(heights.length, String, index => heights[index] ?? 0);
  for (const index of [0, 17, 255, 256, 332]) {
    heights[index] = 40 + index;
    table.setHeight(String(index), 40 + index);
  }
  const sum = (end: number) => heights.slice(0, end).reduce((all, height) => all + height, 0);
  for (let index = 0; index <= heights.length; index++)
    expect(table.getOffset(index)).toBe(sum(index));
  for (let row = 0; row < table.totalHeight; row += 13) {
    const { index, offset } = table.findRow(row);
    expect(sum(index) + offset).toBe(row);
    // An entry without rows can never be the one found.
    expect(offset).toBeLessThan(heights[index] ?? 0);
  }
  // Known heights outlive the new estimate of 0; only entries 300 to 332 leave the sum.
  table.update(300, String, () => 0);
  expect(table.totalHeight).toBe(sum(300));
});
