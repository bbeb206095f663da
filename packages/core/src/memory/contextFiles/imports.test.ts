/*
 * Checks which @ words count as references and which ranges of a text count as code, by cutting
 * the ranges out of the text again.
 */
import { expect, test } from 'vitest';
import { findCodeRegions, findImports } from './imports.ts';

test.each([
  ['see @./docs/setup.md now', ['./docs/setup.md']],
  ['@a.md\n@/b.md', ['a.md', '/b.md']],
  ['me@host.org', []],
  ['@ x @1 @-y', []],
  ['@a@b.md', ['a@b.md']],
])('%j', (text, paths) => {
  const found = findImports(text);
  expect(found.map(it => it.path)).toEqual(paths);
  expect(found.map(it => text.slice(it.start, it._end))).toEqual(paths.map(it => `@${it}`));
});

test('code is found in blocks, spans, lists and tables', () => {
  const codes = ['```\n1\n```', '`2`', '`3`', '`4`', '`5`'];
  const text = `${codes[0]}\n\nx **${codes[1]}** x\n\n- a\n- b ${codes[2]}\n\n| h |\n|---|\n| ${codes[3]} |\n\n> ${codes[4]}\n`;
  expect(findCodeRegions(text).map(([from, to]) => text.slice(from, to).trim())).toEqual(codes);
});

test.each([
  '- a\n\n  ```\n  x @b.md\n    y\n  ```\n- c',
  '> a\n>\n> ```\n> x @b.md\n> ```\n',
  '1. a\n   - b\n     ```sh\n     x @b.md (*)\n     ```\n',
])('code blocks are found behind indentation and marks: %j', text => {
  const at = text.indexOf('@');
  // The raw text of a nested block lacks the indentation or quote marks it has in the file, so an
  // exact search is not enough to find it.
  const regions = findCodeRegions(text);
  expect(regions.filter(([from, to]) => from <= at && at < to)).toHaveLength(1);
  expect(regions).toHaveLength(1);
});

test('a text that is too deep for the parser counts as code', () => {
  const text = `${'> '.repeat(30_000)}@a.md`;
  // Whether the cost check or an overflowing parser ends the attempt, one range covers the whole
  // text and the reference stays inactive.
  expect(findCodeRegions(text)).toEqual([[0, text.length]]);
});
