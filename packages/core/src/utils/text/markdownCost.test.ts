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
  [
    'a list with bold words',
    '- **name**: what it is, and `where` it stands\n'.repeat(1_000),
    false,
  ],
  ['a long text', `${'Some *words* of a paragraph. '.repeat(20)}\n\n`.repeat(300), false],
  ['a large block of code', `\`\`\`\n${'  *a*_b\n'.repeat(20_000)}\`\`\``, false],
  ['signs without a partner', '*a*_b'.repeat(12_000), true],
  ['lines that go on with a list', `- a${'\nb'.repeat(30_000)}`, true],
  ['many small ones', `${table(90, 10, '|')}\n`.repeat(50), true],
])('%s', (_name, text, isCostly) => {
  expect(isMarkdownTooCostly(text)).toBe(isCostly);
});
