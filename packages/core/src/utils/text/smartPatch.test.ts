/*
 * Holds the patches made here against those of the `diff` library, which is given the whole texts.
 * For each pair in the table the hunks must be equal, and the printed patch must turn the old text
 * into the new one. Two more tests limit the processor time, for one change in a very large text
 * and for thousands of changes in a smaller one.
 */
import { getCpuTime } from '@tarn-code/testkit/conditions/cpuTime';
import { applyPatch, structuredPatch } from 'diff';
import { expect, test } from 'vitest';
import { countChangedLines, createPatchSmart, structuredPatchSmart } from './smartPatch.ts';

const lines = Array.from({ length: 30 }, (_, index) => `line ${index}\n`);
const long = lines.join('');

test.each([
  ['a changed line', long, long.replace('line 15\n', 'new\n')],
  ['part of a line', long, long.replace('line 15', 'line 155')],
  ['two places', long, long.replace('line 3\n', '').replace('line 27', 'line 72')],
  ['a new start', long, `first\n${long}`],
  ['a new end', long, `${long}last`],
  ['no last line feed', long, long.trimEnd()],
  ['a repeated line', 'a\na\na\na\na\na\na\n', 'a\na\na\na\na\na\na\na\n'],
  ['a blank first line', '\na\nb\n', '\nA\nb\n'],
  ['one line feed', '', '\n'],
  ['a whole text', 'a\nb', 'c\nd\n'],
  ['nothing', long, long],
])('%s gives the patch that comparing all lines would give', (_name, before, after) => {
  const { hunks } = structuredPatchSmart('f', before, after);
  expect(hunks).toEqual(structuredPatch('f', 'f', before, after, '', '', { context: 3 }).hunks);
  expect(applyPatch(before, createPatchSmart('f', before, after))).toBe(after);
});

test('one changed line in a very large text is found at once', () => {
  const large = 'a line of a large file\n'.repeat(1_000_000);
  const start = getCpuTime();
  const { hunks } = structuredPatchSmart('f', large, `${large.slice(0, 1e7)}!${large.slice(1e7)}`);
  expect(getCpuTime() - start).toBeLessThan(5_000);
  expect(hunks).toMatchObject([{ oldStart: 434_780, oldLines: 7 }]);
});

test('a text of which every third line changed is compared at once, and only these are shown', () => {
  const before = Array.from({ length: 20_000 }, (_, index) => `line ${index}\n`);
  const after = before.map((line, index) => (index % 3 === 0 ? `new ${line}` : line));
  const start = getCpuTime();
  const patch = structuredPatchSmart('f', before.join(''), after.join(''));
  expect(getCpuTime() - start).toBeLessThan(3_000);
  // The indexes 0, 3 and so on up to 19,998 are 6,667 lines. A patch that replaced the whole text
  // would count 20,000.
  expect(countChangedLines(patch)).toEqual({ linesAdded: 6_667, linesRemoved: 6_667 });
});
