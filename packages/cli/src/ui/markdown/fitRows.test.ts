/*
 * Checks that rows refitted for the least capable terminal stay within their width and lose no
 * text. Each sample is coloured, wrapped and refitted, then measured with a count of its own that
 * joins no characters.
 */
import { stripVTControlCharacters } from 'node:util';
import { expect, test } from 'vitest';
import { fitRows } from './fitRows.ts';
import { wrapRows } from './wrapText.ts';

const WIDTH = 30;

/** As a terminal counts that knows none of the marks and joins nothing. */
const countCells = (text: string) =>
  Array.from(text).reduce(
    (sum, sign) => sum + (/[\p{Emoji_Presentation}漢]/u.test(sign) ? 2 : 1),
    0,
  );

test.each([
  ['plain', 'echo one two three; touch hidden # four five six seven'],
  ['skin tones', `echo ${'👍🏽'.repeat(12)}; touch hidden # xxxxxxxxxx`],
  ['joined letters', `echo ${'क्षि'.repeat(12)}; touch hidden # xxxxxxxxxx`],
  ['one character of many letters', `echo ${'क्'.repeat(99)}; touch hidden`],
  ['vowels that count for nothing', `echo ${'กำ'.repeat(20)}; touch hidden # x`],
  ['marks that are younger than the terminal', `echo ${'a\u0897\u0898'.repeat(20)}; touch hidden`],
  ['wide ones', `echo ${'漢'.repeat(20)}; touch hidden`],
])('no terminal loses the end of a row: %s', (_name, text) => {
  // The usual wrapping comes first, as in the program; the refitting only splits rows that could
  // still turn out too wide.
  const rows = fitRows(wrapRows(`\x1b[31m${text}\x1b[39m`, WIDTH, { hard: true }), WIDTH);
  const shown = rows.map(row => stripVTControlCharacters(row.text));
  expect(Math.max(...shown.map(countCells))).toBeLessThanOrEqual(WIDTH);
  // Rows put together again with their joiners must give the very text that went in.
  expect(rows.map((row, index) => shown[index] + (row.joiner ?? '')).join('')).toBe(text);
  for (const row of rows) expect(row.text).toMatch(/^\x1b\[31m.*\x1b\[39m$/u);
});
