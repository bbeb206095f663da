import { expect, test } from 'vitest';
import { clearEmojiCells, endRows } from './nativeStage.ts';

const STYLE = '\x1b[39m\x1b[49m';

test.each([
  ['漢 a     ', 5, 2, '漢 a\x1b[K'],
  ['  ', 1, 2, '\x1b[K'],
  // The blanks in front of it have to go, too.
  ['  ', 0, 1, '\x1b[K'],
  // Something stands behind the blanks.
  ['a    ', 9, 2, 'a    '],
  // Blanks that are underlined, or have a colour behind them, are seen.
  ['\x1b[4ma    ', 2, 2, '\x1b[4ma    '],
  ['\x1b[48;5;2ma    ', 2, 2, '\x1b[48;5;2ma    '],
])('%j where a row is empty from column %i on', (text, end, column, drawn) => {
  expect(endRows(`\x1b[3;2H${STYLE}${text}\x1b[0m`, row => (row === 2 ? end : 100))).toBe(
    `\x1b[3;${column}H${STYLE}${drawn}\x1b[0m`,
  );
});

test('what stood in the second cell of an emoji is erased, whichever width the terminal gives it', () => {
  expect(clearEmojiCells('1 ⚠️ 🇩🇪 漢')).toBe('1 \x1b[2X⚠️ \x1b[2X🇩🇪 漢');
});
