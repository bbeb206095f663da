import { expect, test } from 'vitest';
import { cpLen, cpSlice, expandTabs, getCachedStringWidth, truncateToWidth } from './textWidth.ts';

test.each([
  ['abcdefghij', 10, 'abcdefghij'],
  ['abcdefghij', 9, 'abcdefgh…'],
  ['abcdefghij', 1, '…'],
  ['abcdefghij', 0, ''],
  ['漢字漢字', 4, '漢…'],
  ['👨‍👩‍👧👨‍👩‍👧x', 4, '👨‍👩‍👧…'],
])('%s in %i cells', (text, width, cut) => {
  expect(truncateToWidth(text, width)).toBe(cut);
});

test.each([
  ['ü漢😀', 5],
  ['e\u0301', 1],
  ['👨‍👩‍👧', 2],
  ['漢'.repeat(2000), 4000],
  ['\x1b]8;;https://a.example/漢字_(b),c\x07docs\x1b]8;;\x07', 4],
])('%s takes %i cells', (text, width) => {
  expect(getCachedStringWidth(text)).toBe(width);
});

test('code points are counted and never cut', () => {
  expect(cpLen('a😀b')).toBe(3);
  expect(cpSlice('a😀b', 1, 2)).toBe('😀');
});

test('tabs reach to the next stop of their line', () => {
  expect(expandTabs('a\tb\n漢\t\tc')).toBe('a   b\n漢      c');
});
