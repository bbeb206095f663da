/*
 * Checks that readUpTo accepts a body exactly as long as its limit, fails one byte beyond it, and
 * leaves the source stream destroyed either way.
 */
import { Readable } from 'node:stream';
import { expect, test } from 'vitest';
import { readUpTo } from './httpRequest.ts';

test.each([
  [5, 'whole'],
  [4, 'Error: The answer is larger'],
])('an answer of five bytes, with a limit of %i: %s', async (limit, expected) => {
  const answer = Readable.from([Buffer.from('wh'), Buffer.from('ole')]);
  const pieces: Buffer[] = [];
  const read = async () => {
    for await (const piece of readUpTo(limit, answer)) pieces.push(piece);
    return Buffer.concat(pieces);
  };
  // String serves both outcomes: the joined Buffer becomes its text, an error becomes "Error: "
  // and its message.
  expect(await read().then(String, String)).toContain(expected);
  // A server that never ends is not listened to any longer.
  expect(answer.destroyed).toBe(true);
});
