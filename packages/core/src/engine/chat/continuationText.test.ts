/*
 * Feeds continuations to the filter in pieces of several sizes and compares what it lets through
 * with the text that the joining function stores for the same two halves.
 */
import { expect, test } from 'vitest';
import { ContinuationText } from './continuationText.ts';
import { appendRecoveryContinuationParts } from './outputRecovery.ts';

const TABLE = '| name | what it is for |\n|---|---|\n| first | an entry that is long enough |\n';
/**
 * About 6,200 characters, more than the filter looks back over, so a repetition of 2,500 also
 * exceeds the 2,000 that it holds.
 */
const LINES = Array.from({ length: 700 }, (_, index) => `line ${index}\n`).join('');

// Whatever the pieces, what is read on the screen is what the next request holds.
test.each([
  ['new text', 'The first half, ', 'the second half.'],
  [
    'the last words again',
    'It is a rather long sentence that',
    'a rather long sentence that ends.',
  ],
  ['a table begun anew', `Look:\n${TABLE}| sec`, `${TABLE}| second | b |\n`],
  ['a table after blank lines', `Look:\n${TABLE}`, `\n\n${TABLE}| second | b |\n`],
  ['nothing but a repetition', LINES, LINES.slice(-300)],
  ['more than can be held back', LINES, `${LINES.slice(-2_500)}and more`],
  ['repeated lines that go on alike', 'x = 1;\n'.repeat(50), 'x = 1;\n'.repeat(60)],
  ['only blanks', 'a', ' \n'],
])('%s', (_, earlier, continuation) => {
  const stored = appendRecoveryContinuationParts([{ text: earlier }], [{ text: continuation }]);
  for (const size of [1, 7, 1_000, continuation.length]) {
    const text = new ContinuationText(earlier);
    let shown = earlier;
    for (let at = 0; at < continuation.length; at += size) {
      shown += text.push(continuation.slice(at, at + size));
    }
    // Blanks alone trim to an empty beginning, which the tail always includes, so they are held
    // until end() decides on them.
    expect(shown + text.end()).toBe(stored[0]?.text);
  }
});
