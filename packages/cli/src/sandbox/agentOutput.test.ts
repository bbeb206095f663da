/*
 * Sends disguised requests through the filter in small pieces and expects only the two harmless
 * frames back, in order.
 */
import { expect, test } from 'vitest';
import { dropOutsideRequests } from './agentOutput.ts';

test('an editor gets no request for its files or commands, in whatever spelling', async () => {
  // JSON.parse keeps the last of two equal keys, so frame 4 counts as `fs/read_text_file`.
  const lines = [
    '{"id":1,"method":"session/update","params":{"text":"fs/ \\u2028 é"}}',
    '{"id":2,"method":"terminal/create"}',
    '{"id":3,"method":"fs\\u002fwrite_text_file"}',
    '{"id":4,"method":"x","method":"fs/read_text_file"}',
    '[{"id":5,"method":"terminal/create"}]',
    'no frame',
    '{"id":6,"result":{}}',
  ];
  const bytes = Buffer.from(`${lines.join('\n')}\n`);
  async function* inPieces() {
    // Every line is longer than seven bytes, so each must be joined from several pieces.
    for (let start = 0; start < bytes.length; start += 7) yield bytes.subarray(start, start + 7);
  }
  const seen = [];
  for await (const line of dropOutsideRequests(inPieces())) seen.push(JSON.parse(line));
  expect(seen).toEqual([lines[0], lines[6]].map(line => JSON.parse(line ?? '')));
});
