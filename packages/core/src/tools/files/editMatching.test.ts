/*
 * Checks how quotes are found in a text and replaced there. The first table sends each edit
 * through normalizeEditStrings and then applyReplacement, the second holds quotes that must not be
 * found, and a further test calls the line helpers directly. The last two tests limit the CPU time
 * on large inputs, where a search that starts anew at each line or blank would take far too long.
 */
import { getCpuTime } from '@tarn-code/testkit/conditions/cpuTime';
import { expect, test } from 'vitest';
import {
  applyReplacement,
  buildLineIndex,
  findMatchedSlice,
  normalizeEditStrings,
  seekSequenceWithTransform,
  sliceFromLines,
} from './editMatching.ts';

// Lines that the quote and the new text share must keep the file's own characters. In the
// typographic row the first line keeps its curly quotes, while the second differs and goes in as
// given.
test.each([
  {
    name: 'as quoted',
    text: 'a\nb\nc\n',
    old: 'b\n',
    new: 'B\n',
    result: 'a\nB\nc\n',
  },
  {
    name: 'dollar signs are text',
    text: 'price\n',
    old: 'price',
    new: "$& $1 $$ $'",
    result: "$& $1 $$ $'\n",
  },
  {
    name: 'typographic characters that the model got wrong, kept where nothing changed',
    text: 'say “hi”\nthen – go\u00a0on\nend',
    old: 'say "hi"\nthen - go on',
    new: 'say "hi"\nthen stop',
    result: 'say “hi”\nthen stop\nend',
  },
  {
    name: 'two changes in one quote, with a line between them that stays',
    text: 'a “b”\nsay “hi” \n\t\nend\n',
    old: 'a "b"\nsay "hi"\n\nend\n',
    new: 'one\nmore\nsay "hi"\n\nlast\n',
    result: 'one\nmore\nsay “hi” \n\t\nlast\n',
  },
  {
    name: 'trailing blanks',
    text: 'one  \ntwo\t\nthree\n',
    old: 'one\ntwo\nthree\n',
    new: 'one\n2\nthree\n',
    result: 'one  \n2\nthree\n',
  },
  {
    name: 'deleting whole lines leaves no empty one',
    text: 'one \ntwo\nthree\n',
    old: 'one\ntwo\n',
    new: '',
    result: 'three\n',
  },
  {
    name: 'a line break that the end of the file does not have',
    text: 'one\ntwo',
    old: 'two\n',
    new: 'three\n',
    result: 'one\nthree',
  },
  {
    name: 'both kinds of line ends: every untouched line keeps its own, new ones get CR LF',
    text: 'a\r\nb\nc\r\nd\n',
    old: 'a\nb\nc',
    new: 'a\nb\nnew\nc',
    result: 'a\r\nb\nnew\r\nc\r\nd\n',
  },
  {
    name: 'a shorter text among CR LF lines',
    text: 'a\r\nb\r\nc\n',
    old: 'a\nb\n',
    new: 'a\n',
    result: 'a\r\nc\n',
  },
  {
    name: 'a deleted blank line leaves none of its blanks',
    text: 'one \n  \nnext\n',
    old: 'one\n\n',
    new: 'one\n',
    result: 'one \nnext\n',
  },
  {
    name: 'the last quoted line becomes one in the middle',
    text: 'x\r\na\r\nz\n',
    old: 'x\na',
    new: 'x\na\nb',
    result: 'x\r\na\r\nb\r\nz\n',
  },
  {
    name: 'the one of several places around the longest line where the others are as quoted too',
    text: 'a \nlong line\nb\n\nx\nlong line\t\nc \n\nx\nlong line\nb',
    old: 'x\nlong line\nc\n',
    new: 'new\n',
    result: 'a \nlong line\nb\n\nnew\n\nx\nlong line\nb',
  },
])('finds the text: $name', ({ text, old, new: replacement, result }) => {
  const edit = normalizeEditStrings(text, old, replacement);
  // The returned quote has to be literal text of the file, since the replacement looks for exactly
  // that. For the missing final line break, "two\n" becomes "two" and the new text loses its break
  // too.
  expect(text).toContain(edit.oldString);
  expect(applyReplacement(text, edit.oldString, edit.newString, false)).toBe(result);
});

// Only trailing blanks and typographic variants are forgiven, so wrong indentation must fail. A
// quote of nothing but blanks could fit too many places.
test.each([
  ['other indentation', '  if (a) {\n    b();\n', 'if (a) {\n  b();\n'],
  ['only blanks', 'a\n\nb', ' \t \n'],
  ['a line too many', 'a\nb', 'a\nb\nc'],
])('does not find %s', (_name, text, old) => {
  expect(normalizeEditStrings(text, old, 'new')).toEqual({ oldString: old, newString: 'new' });
});

test('cuts runs of lines out of a text', () => {
  const text = 'a\nb\n';
  const { lines, offsets } = buildLineIndex(text);
  // The text ends in a line break, so an empty third line begins at 4, and the last offset, the
  // length of the text, is 4 as well.
  expect({ lines, offsets }).toEqual({ lines: ['a', 'b', ''], offsets: [0, 2, 4, 4] });
  expect(sliceFromLines(text, offsets, lines, 0, 2, true)).toBe('a\nb\n');
  expect(sliceFromLines(text, offsets, lines, 0, 2, false)).toBe('a\nb');
  expect(sliceFromLines(text, offsets, lines, 1, 0, true)).toBe('\n');
  const lower = (line: string) => line.toLowerCase();
  expect(seekSequenceWithTransform(['x', 'A', 'b'], ['a', 'B'], lower)).toBe(1);
  // An empty pattern fits at the first line, whereas one longer than the text fits nowhere.
  expect(seekSequenceWithTransform(['x'], [], lower)).toBe(0);
  expect(seekSequenceWithTransform(['x'], ['x', 'y'], lower)).toBeUndefined();
});

test('many equal lines take no time', () => {
  const start = getCpuTime();
  const text = `${'a \n'.repeat(200_000)}b\n`;
  // Comparing up to 1,000 lines afresh at each of 200,000 starts would take some 200 million
  // steps. After a mismatch the search keeps the 999 lines that still fit and goes on from there.
  expect(findMatchedSlice(text, `${'a\n'.repeat(1_000)}c`)).toBeUndefined();
  expect(findMatchedSlice(text, `${'a\n'.repeat(1_000)}b`)?.slice).toBe(`${'a \n'.repeat(1_000)}b`);
  expect(getCpuTime() - start).toBeLessThan(5_000);
});

test('a line with a very long row of blanks takes no time', () => {
  // The blanks stand inside the line, not at its end, so trimming from the end stops at once at
  // "two". The line therefore never equals "one", and the strings come back unchanged.
  const text = `one${' '.repeat(500_000)}two\nthree\n`;
  const start = getCpuTime();
  const edit = normalizeEditStrings(text, 'one\nthree', 'x');
  expect(edit).toEqual({ oldString: 'one\nthree', newString: 'x' });
  expect(getCpuTime() - start).toBeLessThan(5_000);
});
