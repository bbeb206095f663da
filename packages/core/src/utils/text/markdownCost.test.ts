import { expect, test } from 'vitest';
import { isMarkdownTooCostly } from './markdownCost.ts';

const table = (columns: number, rows: number, row: string) =>
  `|${'a|'.repeat(columns)}\n|${'-|'.repeat(columns)}\n${`${row}\n`.repeat(rows)}`;

test.each([
  ['a long table', table(10, 3_000, `|${'b|'.repeat(10)}`), false],
  ['one with empty cells', table(10, 3_000, '|'.repeat(11)), false],
  ['one whose short rows are few', table(12, 20, '|'), false],
  ['rows of one bar', table(500, 500, '|'), true],
  ['in a quote', table(500, 500, '|').replace(/^/gm, '> '), true],
  ['with other line ends', table(500, 500, '|').replaceAll('\n', '\r'), true],
  ['rows that only look empty', table(500, 500, '\u00a0'), true],
  ['many small ones', `${table(90, 10, '|')}\n`.repeat(50), true],
])('%s', (_name, text, isCostly) => {
  expect(isMarkdownTooCostly(text)).toBe(isCostly);
});
