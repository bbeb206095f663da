/*
 * Checks with a real child process and with in-memory streams that piped input survives a busy
 * start, is decoded as a whole and has a size limit.
 */
import { spawn } from 'node:child_process';
import { PassThrough } from 'node:stream';
import { expect, test } from 'vitest';
import { readPipedInput } from './pipedInput.ts';

test('what was there in time counts, however long the program was busy', async () => {
  const child = spawn(process.execPath, ['-e', "process.stdout.write('diff')"]);
  const text = readPipedInput(child.stdout, { firstByteMs: 500 });
  await new Promise(resolve => setImmediate(resolve));
  // Blocks the thread for 2000 ms, so the 500 ms timer is overdue before Node.js can read the pipe
  // again.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 2_000);
  expect(await text).toBe('diff');
});

test('a character may come in two pieces, and too much is refused', async () => {
  const input = new PassThrough();
  // In UTF-8 this character has two bytes; either alone would decode to a replacement character.
  const first = Buffer.from('é').subarray(0, 1);
  const second = Buffer.from('é').subarray(1);
  const text = readPipedInput(input);
  input.write(first);
  setImmediate(() => input.end(second));
  expect(await text).toBe('é');

  const large = new PassThrough();
  large.end('12345');
  await expect(readPipedInput(large, { maxBytes: 4 })).rejects.toThrow('larger than');
});
