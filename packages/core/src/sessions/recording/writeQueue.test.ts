/*
 * Checks the order that `WriteQueue` keeps, against a real file: two records, a barrier and two
 * more are queued without waiting, and each callback notes its line.
 */
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { WriteQueue } from './writeQueue.ts';

const files = useTestHome();

test('records that are written together still come before and behind what they should', async () => {
  const queue = new WriteQueue({
    getSessionId: () => 's',
    getTranscriptPath: () => `${files.project}/log`,
    isLeaseRequired: false,
    onFailure: failure => expect.fail(String(failure)),
  });
  queue.ensureFile();
  const written: string[] = [];
  const write = (line: string) => void queue.write(line, () => written.push(line));
  write('a');
  write('b');
  const seen = queue.runWithBarrier(async () => [files.read('log'), ...written]);
  // The barrier has ended the batch of a and b, so c opens a new one behind it.
  write('c');
  write('d');
  expect(await seen).toEqual(['a\nb\n', 'a', 'b']);
  await queue.flush();
  expect([files.read('log'), ...written]).toEqual(['a\nb\nc\nd\n', 'a', 'b', 'c', 'd']);
});
