/*
 * Checks that the collector turns the bytes of a transcript into records in order, whatever is
 * broken in a line and wherever the input is cut.
 */
import { expect, test } from 'vitest';
import { TranscriptCollector } from './sessionLoading.ts';

// In the third row a comma between the two halves would make the valid `{"n":2,"m":0}`, so lines
// parsed together must not merge.
test.each([
  ['a torn line', '{"n":1}\n{"n":2,"te\n{"n":3}\n{"n":4}\n', [1, 3, 4]],
  ['a line torn within a text', '{"n":1,"text":"a\nb"}\n{"n":3}\n', [3]],
  ['two halves that would be one record', '{"n":1}\n{"n":2\n"m":0}\n{"n":3}\n', [1, 3]],
  ['two records in one line', '{"n":1}{"n":2}\n{"n":3}\n', [1, 2, 3]],
  ['values that are none', '[{"n":1}]\nnull\n{"n":2}\n', [2]],
  ['other line ends', '{"n":1}\r\n\r\n{"n":2}\r\n', [1, 2]],
])('%s costs no other record', (_, text, numbers) => {
  const collector = new TranscriptCollector('/transcript.jsonl');
  collector.push(Buffer.from(text));
  expect(collector.finish().map(record => record['n'])).toEqual(numbers);
});

test('a transcript longer than one group of lines comes whole', () => {
  const records = Array.from({ length: 3000 }, (_, n) => ({ n, text: 'é'.repeat(n % 50) }));
  // One very long line amid short ones; each é takes two bytes, so byte and character counts
  // differ.
  records.splice(1500, 0, { n: -1, text: 'x'.repeat(100_000) });
  const collector = new TranscriptCollector('/transcript.jsonl');
  collector.push(Buffer.from(records.map(it => JSON.stringify(it)).join('\n')));
  expect(collector.finish()).toEqual(records);
});

test.each([1, 7, 1000])('lines come whole from pieces of %i bytes', size => {
  const records = [{ text: 'Grüße 🐟' }, { text: 'x'.repeat(50) }, { text: '\u2028' }];
  const bytes = Buffer.from(`${records.map(it => JSON.stringify(it)).join('\n\n')}`);
  const collector = new TranscriptCollector('/transcript.jsonl');
  // begin() must drop this unfinished line, or it would run into the first record.
  collector.push(Buffer.from('{"text":"of an attempt that was given up'));
  collector.begin();
  // As the reader does it, each piece takes the place of the one before.
  const piece = Buffer.alloc(size);
  for (let start = 0; start < bytes.length; start += size) {
    // copy() returns the bytes written, so the last piece may be shorter. The buffer is
    // overwritten each round: a collector that kept a view of it would see its unfinished line
    // change.
    collector.push(piece.subarray(0, bytes.copy(piece, 0, start)));
  }
  expect(collector.finish()).toEqual(records);
});
