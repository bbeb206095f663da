/*
 * Checks how styled text is cut into lines, straight on the returned data and without drawing
 * anything. One test compares segments and metadata in full; the table goes through `layOut`,
 * which reduces each line to its text and joiner.
 */
import { expect, test } from 'vitest';
import { Box, Text } from './elements.ts';
import { layoutElementAsStyledText } from './wrappedLines.ts';

const layOut = (element: React.ReactNode, width: number) => {
  const { lines, metadata } = layoutElementAsStyledText(element, width, 'flow');
  return lines.map((line, index) => ({
    text: line.map(({ text }) => text).join(''),
    joiner: metadata[index]?.joiner,
  }));
};

test('later lines are indented below the prefix, and the indent is not copied', () => {
  const item = (
    <Box>
      <Text wrap="truncate">• </Text>
      <Text>
        one <Text bold>two</Text> three
      </Text>
    </Box>
  );
  // The bullet takes 2 of the 9 cells and leaves 7, which "one two" fills exactly. The blank that
  // follows becomes the joiner instead of text.
  const { lines, metadata } = layoutElementAsStyledText(item, 9, 'item');
  expect(lines).toEqual([
    [
      { text: '• ', props: {} },
      { text: 'one ', props: {} },
      { text: 'two', props: { bold: true } },
    ],
    [
      { text: '  ', props: { selectable: false } },
      { text: 'three', props: {} },
    ],
  ]);
  expect(metadata).toEqual([
    { flowKey: 'item', breakAfter: false, joiner: ' ' },
    { flowKey: 'item', breakAfter: true, joiner: '\n' },
  ]);
});

// At width 4 the "c" still fits and moves down with its word; at width 2 the blank itself is what
// overflows.
test.each([
  ['ab cd', 5, ['ab cd|\n']],
  ['ab cd', 4, ['ab| ', 'cd|\n']],
  ['ab cd', 2, ['ab| ', 'cd|\n']],
  ['abcdef', 4, ['abcd|', 'ef|\n']],
  ['漢字漢', 5, ['漢字|', '漢|\n']],
  ['a\n\nb', 5, ['a|\n', '|\n', 'b|\n']],
  ['    abcdef', 6, ['    ab|', 'cdef|\n']],
])('%j in %i cells', (text, width, lines) => {
  expect(layOut(<Text>{text}</Text>, width).map(it => `${it.text}|${it.joiner}`)).toEqual(lines);
});
