/*
 * Compares Markdown with the plain text that is to be left of it: emphasis, links, lists, and code
 * that must stay untouched. A second group feeds long runs of openers that are never closed, where
 * a careless pattern would take quadratic time or worse.
 */
import { parseOutboundMediaMarkers } from '@tarn-code/channel-base/media/outboundMarkers';
import { getCpuTime } from '@tarn-code/testkit/conditions/cpuTime';
import { expect, test } from 'vitest';
import { markdownToPlainText } from './plainText.ts';

test.each([
  [
    '**bold**, *it*, ***both***, _under_, __two__ and ~~gone~~',
    'bold, it, both, under, two and gone',
  ],
  ['# Title\n\n\n\nText', 'Title\n\nText'],
  [
    'See [the page](https://a.test/_x_/) and ![a chart](c.png)',
    'See the page (https://a.test/_x_/) and [a chart]',
  ],
  ['> quoted\n> more', 'quoted\nmore'],
  ['Do:\n\n* one\n  + two\n1. three', 'Do:\n\n- one\n  - two\n1. three'],
  ['***', '---'],
  ['- - -', '---'],
  ['```sh\nls *.ts\n```', 'ls *.ts'],
  [
    'Use `__init__.py`:\n```py\n# begin\na = b * c * d\n```\nDone',
    'Use __init__.py:\n# begin\na = b * c * d\nDone',
  ],
  ['````\necho ``` *a*\n````\nYes?', 'echo ``` *a*\nYes?'],
  // Whatever stands around a block of code, it is shown.
  ['In a`b?\n```\nrm -rf *\n```\nAlways `rm`', 'In a`b?\nrm -rf *\nAlways rm'],
  ['[a](`b` c)', 'a (b c)'],
  ['`` a`b ``', 'a`b'],
  // Names and sums have signs of their own.
  ['my_long_name and 2 * 3 * 4', 'my_long_name and 2 * 3 * 4'],
  ['**see `a_b_c`**', 'see a_b_c'],
])('%j', (markdown, text) => {
  expect(markdownToPlainText(markdown)).toBe(text);
});

// `repeat` cuts its count down to a whole number: "[IMAGE:" has 7 characters and comes 14,285
// times.
test.each(['`', '[a', '**a ', '](', '[IMAGE:'])(
  '100,000 signs of %j keep nobody waiting',
  piece => {
    // CPU time, so that a busy machine doesn't fail the test.
    const start = getCpuTime();
    // The marker parser runs first, so the limit covers both steps together.
    markdownToPlainText(
      parseOutboundMediaMarkers(piece.repeat(100_000 / piece.length)).cleanedText,
    );
    expect(getCpuTime() - start).toBeLessThan(3_000);
  },
);
