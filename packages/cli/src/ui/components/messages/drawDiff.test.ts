/*
 * Checks the rows that drawDiff makes of real patches: numbering, gaps between hunks, wrapping,
 * cutting and control sequences.
 */
import { stripVTControlCharacters } from 'node:util';
import { createPatchSmart } from '@tarn-code/core/utils/text/smartPatch';
import { expect, test } from 'vitest';
import { drawDiff } from './drawDiff.ts';

/**
 * Colours and the padding that fills a row's background are taken off, so that only the text is
 * compared.
 */
const draw = (before: string, after: string, width = 30) =>
  drawDiff(createPatchSmart('a.txt', before, after), 'a.txt', width).map(({ text }) =>
    stripVTControlCharacters(text).trimEnd(),
  );

const numbers = (count: number) => Array.from({ length: count }, (_, at) => `line ${at + 1}\n`);

test('hunks stand apart, and each line has its number', () => {
  const before = numbers(20);
  const after = before.with(1, 'two\n').with(18, 'nineteen\n');
  expect(draw(before.join(''), after.join(''))).toEqual([
    ' 1   line 1',
    ' 2 - line 2',
    ' 2 + two',
    ' 3   line 3',
    ' 4   line 4',
    ' 5   line 5',
    ' ⋮',
    '16   line 16',
    '17   line 17',
    '18   line 18',
    '19 - line 19',
    '19 + nineteen',
    '20   line 20',
  ]);
});

test('a new file is shown as code, a long line whole', () => {
  // One digit and a space leave 8 of the 10 columns, too few for "one two three".
  expect(draw('', 'one two three\nx', 10)).toEqual([
    '1 one two',
    '  three',
    '2 x',
    '  No newline at end of file',
  ]);
});

test('a long line around a change does not hide it', () => {
  const long = 'x'.repeat(300);
  const rows = draw(`${long}\none\n`, `${long}\ntwo\n`, 12);
  // The gutter takes 4 of 12 columns; 7 letters and the ellipsis fill the other 8.
  expect(rows).toEqual(['1   xxxxxxx…', '2 - one', '2 + two']);
});

test('a sequence for the terminal is shown and not sent', () => {
  // Uses drawDiff itself, since draw would strip the very sequence looked for.
  const [row] = drawDiff(createPatchSmart('a', '', 'a\x1b]0;title\x07b\n'), 'a', 60);
  expect(row?.text).toContain('\\u001b]0;title\\u0007');
  expect(row?.text).not.toContain('\x1b]');
});
