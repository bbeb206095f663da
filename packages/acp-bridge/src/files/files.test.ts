/*
 * Checks that line slices hold at the edges of a text, and that work under one key runs in turn
 * while another key isn't held up.
 */
import { createDeferred } from '@tarn-code/core/utils/async/deferred';
import { expect, test } from 'vitest';
import { sliceLineRange } from './lineRange.ts';
import { PathMutexRegistry } from './pathMutexRegistry.ts';

test.each<[number, number | undefined, string]>([
  [1, 2, 'b'],
  [1, 5, 'b\nc'],
  [3, undefined, ''],
  [0, undefined, 'a\nb\nc'],
  [2, 2, ''],
])('lines %s to %s: %j', (start, end, expected) => {
  expect(sliceLineRange('a\nb\nc', start, end)).toBe(expected);
});

test('writes to one path wait for each other, also behind one that fails', async () => {
  const paths = new PathMutexRegistry();
  const log: string[] = [];
  const first = createDeferred<void>();
  const run = (name: string, key: string, until?: Promise<void>) =>
    paths.runExclusive(key, async () => {
      log.push(name);
      await until;
      return name;
    });
  const results = Promise.allSettled([
    run('a1', 'a', first.promise),
    run('a2', 'a'),
    run('a3', 'a'),
  ]);
  await run('b', 'b');
  expect(log).toEqual(['a1', 'b']);
  // `a1` now fails, but its turn is released in a `finally`, so `a2` and `a3` still run.
  first.reject(new Error('disk full'));
  expect((await results).map(({ status }) => status)).toEqual([
    'rejected',
    'fulfilled',
    'fulfilled',
  ]);
  expect(log).toEqual(['a1', 'b', 'a2', 'a3']);
});
