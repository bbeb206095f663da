import { expect, test } from 'vitest';
import { TranscriptCollector } from './sessionLoading.ts';

test.each([1, 7, 1000])('lines come whole from pieces of %i bytes', size => {
  const records = [{ text: 'Grüße 🐟' }, { text: 'x'.repeat(50) }, { text: '\u2028' }];
  const bytes = Buffer.from(`${records.map(it => JSON.stringify(it)).join('\n\n')}`);
  const collector = new TranscriptCollector('/transcript.jsonl');
  collector.push(Buffer.from('{"text":"of an attempt that was given up'));
  collector.begin();
  // As the reader does it, each piece takes the place of the one before.
  const piece = Buffer.alloc(size);
  for (let start = 0; start < bytes.length; start += size) {
    collector.push(piece.subarray(0, bytes.copy(piece, 0, start)));
  }
  expect(collector.finish()).toEqual(records);
});
