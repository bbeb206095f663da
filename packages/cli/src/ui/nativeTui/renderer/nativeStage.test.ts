import { expect, test } from 'vitest';
import { endRows } from './nativeStage.ts';

const START = '\x1b[3;2H\x1b[39m\x1b[49m';

test.each([
  ['漢 a     ', 5, '漢 a\x1b[K'],
  ['  ', 1, '\x1b[K'],
  // Something stands behind the blanks.
  ['a    ', 9, 'a    '],
  // Blanks that are underlined, or have a colour behind them, are seen.
  ['\x1b[4ma    ', 2, '\x1b[4ma    '],
  ['\x1b[48;5;2ma    ', 2, '\x1b[48;5;2ma    '],
])('%j where a row is empty from column %i on', (text, emptyFrom, drawn) => {
  const isEmpty = (row: number, column: number) => row === 2 && column >= emptyFrom;
  expect(endRows(`${START}${text}\x1b[0m`, isEmpty)).toBe(`${START}${drawn}\x1b[0m`);
});
