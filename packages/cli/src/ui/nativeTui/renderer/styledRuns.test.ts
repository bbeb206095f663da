/*
 * Checks how text with terminal sequences is split into styled runs, by comparing the whole list
 * of runs for each input. The cases go from plain text through colours and links to sequences that
 * must vanish.
 */
import { expect, test } from 'vitest';
import { ATTRIBUTES, readStyledRuns } from './styledRuns.ts';

const { bold, italic, inverse } = ATTRIBUTES;

// A removed sequence still ends a run, so the last a and b stay apart though their style is equal.
// A lone control character doesn't: a, \x07, \x9b, b gives one "ab".
test.each([
  ['plain\n text', [{ text: 'plain\n text', attributes: 0 }]],
  [
    'a\x1b[1;31mb\x1b[22mc\x1b[39md',
    [
      { text: 'a', attributes: 0 },
      { text: 'b', attributes: bold, fg: 1 },
      { text: 'c', attributes: 0, fg: 1 },
      { text: 'd', attributes: 0 },
    ],
  ],
  [
    '\x1b[3;38;2;1;171;255m\x1b[48;5;8mx\x1b[7;97my\x1b[mz',
    [
      { text: 'x', attributes: italic, fg: '#01abff', bg: 8 },
      { text: 'y', attributes: italic | inverse, fg: 15, bg: 8 },
      { text: 'z', attributes: 0 },
    ],
  ],
  [
    '\x1b]8;;https://a.example\x07link\x1b]8;;\x07.',
    [
      { text: 'link', attributes: 0, url: 'https://a.example' },
      { text: '.', attributes: 0 },
    ],
  ],
  // Whatever would act on the terminal is gone, also when it has no end.
  ['\x1b[2J\x1b]0;taken\x07a\x07\x9bb', [{ text: 'ab', attributes: 0 }]],
  [
    'a\x1bPdata\x1b\\\x1b(0b\x1b',
    [
      { text: 'a', attributes: 0 },
      { text: 'b', attributes: 0 },
    ],
  ],
  ['\x1b]52;c;dGFrZW4=', []],
])('%j', (text, runs) => {
  expect(readStyledRuns(text)).toEqual(runs);
});
