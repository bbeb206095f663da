/*
 * Checks how a place on the screen is traced back to what was drawn there: a mouse event to the
 * index of a list item, and a cell to its link. The list is really laid out, and its elements
 * reach the tests through a callback, so a test has to wait for the text to appear before it reads
 * them.
 */
import { type ReactNode, useLayoutEffect, useRef } from 'react';
import { expect, test } from 'vitest';
import { showView } from '../testView.tsx';
import { Box, type DOMElement, Text } from './elements.ts';
import { findElementAtMouseEvent } from './measureElement.ts';
import { extractUrlFromOsc8Code, hyperlinkAtCell } from './screenBuffer.ts';
import { readScreenFrame } from './screenFrame.ts';

interface Layout {
  container: DOMElement | null;
  items: Array<DOMElement | null>;
}

function List({ onLayout }: { onLayout: (layout: Layout) => void }): ReactNode {
  const container = useRef<DOMElement>(null);
  const items = useRef<Array<DOMElement | null>>([]);
  // Without a dependency list this runs after every render, when the refs have been filled.
  useLayoutEffect(() => onLayout({ container: container.current, items: items.current }));
  return (
    <Box flexDirection="column" paddingTop={1}>
      <Text>above</Text>
      <Box ref={container} marginLeft={2} width={10} flexDirection="column">
        {['one', 'two\nlines', 'three'].map((text, index) => (
          <Box
            key={text}
            ref={element => {
              items.current[index] = element;
            }}
            width={5}
          >
            <Text>{text}</Text>
          </Box>
        ))}
      </Box>
    </Box>
  );
}

// The padding and the line above push the list to row 3, counted from 1. The items then take row
// 3, rows 4 and 5, and row 6; the container spans columns 3 to 12, each item only 3 to 7. The
// offset of 20 is added in mode "row" alone.
test.each([
  ['row', 3, 3, 20],
  ['row', 12, 5, 21],
  ['row', 13, 5, undefined],
  ['row', 2, 5, undefined],
  ['row', 3, 6, 22],
  ['row', 3, 7, undefined],
  ['rect', 7, 6, 2],
  ['rect', 8, 6, undefined],
] as const)('in mode %s a click at %i, %i hits %s', async (mode, col, row, hit) => {
  let layout: Layout = { container: null, items: [] };
  const view = showView(
    <List
      onLayout={laidOut => {
        layout = laidOut;
      }}
    />,
  );
  await view.see('three');
  const { container, items } = layout;
  expect(findElementAtMouseEvent(container, items, { col, row }, 40, mode, 20)).toBe(hit);
});

test('a layout that is taller than the terminal shows its end', async () => {
  let layout: Layout = { container: null, items: [] };
  const view = showView(
    <List
      onLayout={laidOut => {
        layout = laidOut;
      }}
    />,
  );
  await view.see('three');
  const { container, items } = layout;
  // Six rows of layout in a terminal of one hide five, so row 1 is the last item's.
  expect(findElementAtMouseEvent(container, items, { col: 3, row: 1 }, 1, 'row')).toBe(2);
});

test('the link of a cell, also of the second half of a wide one', () => {
  const line = '\x1b[1m\x1b]8;id=1;https://a.example/x\x07漢\x1b]8;;\x07\x1b[22m';
  const frame = readScreenFrame([line], 3, null);
  // The wide character fills columns 0 and 1; column 9 lies outside the frame.
  const at = (column: number) => hyperlinkAtCell(frame, { row: 0, column });
  expect([at(0), at(1), at(2), at(9)]).toEqual([
    'https://a.example/x',
    'https://a.example/x',
    undefined,
    undefined,
  ]);
  expect(extractUrlFromOsc8Code('\x1b]8;;\x07')).toBeUndefined();
});
