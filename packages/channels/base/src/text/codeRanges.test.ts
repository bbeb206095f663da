/*
 * Checks which parts of a Markdown text findCode takes for code, and that long repetitive texts
 * don't make it slow. The first table pairs each text with the source and content of its code, in
 * order.
 */
import { getCpuTime } from '@tarn-code/testkit/conditions/cpuTime';
import { expect, test } from 'vitest';
import { findCode } from './codeRanges.ts';

test.each<[markdown: string, found: Array<[source: string, content: string]>]>([
  [
    'a `b` and `` c`d `` \\`e\\`',
    [
      ['`b`', 'b'],
      ['`` c`d ``', 'c`d'],
    ],
  ],
  ['1. Do:\n   ```sh\n   npm i\n   ```', [['```sh\n   npm i\n   ```', 'npm i']]],
  [
    '~~~\n```\n~~~\r\n> `x\n> y`',
    [
      ['~~~\n```\n~~~', '```'],
      ['`x\n> y`', 'x y'],
    ],
  ],
  ['```\nwithout an end', [['```\nwithout an end', 'without an end']]],
  [
    '| `a` | `b` |\n|-|-|\n| ` | ` |',
    [
      ['`a`', 'a'],
      ['`b`', 'b'],
    ],
  ],
  ['a\n    b\n\n    c', [['    c', 'c']]],
  // What others would not show as code.
  ['See ``` here\nb', []],
  ['<!--\n```\n-->\nb', []],
  ['<a title="`">b</a title="`">', []],
  ['[a](b`c) d `e', []],
])('the code in %j', (markdown, found) => {
  // Cutting the source out by its range tests the offsets, too: in the first text, [2, 5] gives
  // "`b`" with its backticks, while content is "b".
  const code = findCode(markdown).map(({ range, content }) => [markdown.slice(...range), content]);
  expect(code).toEqual(found);
});

test.each([
  '`',
  '`a',
  'a `b`\n',
  '> ',
  '- ',
  '```\n',
  `|${'a|'.repeat(900)}\n|${'-|'.repeat(900)}\n${'|\n'.repeat(2_000)}`,
])('100,000 signs of %j keep no chat waiting', piece => {
  // Time of the processor, not of the clock.
  const start = getCpuTime();
  findCode(piece.repeat(Math.ceil(100_000 / piece.length)));
  expect(getCpuTime() - start).toBeLessThan(3_000);
});
