/*
 * Checks text and cursor after inserting without a selection. A `|` marks the cursor on both
 * sides, so 'please| today' means a start of 6.
 */
import { expect, test } from 'vitest';
import { insertWords } from './insertWords.ts';

test.each([
  ['|', 'mend it', 'mend it|'],
  ['please| today', ' mend it ', 'please mend it| today'],
  ['please |today', 'mend it', 'please mend it |today'],
  ['look here|.', 'and there', 'look here and there|.'],
])('%s with "%s"', (before, words, expected) => {
  const start = before.indexOf('|');
  const { text, cursor } = insertWords(before.replace('|', ''), words, start);
  expect(`${text.slice(0, cursor)}|${text.slice(cursor)}`).toBe(expected);
});
