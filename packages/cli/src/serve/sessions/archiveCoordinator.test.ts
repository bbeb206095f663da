/*
 * Gives the coordinator work that ends only when the test says so, and reads from a log which work
 * has begun. Shared and exclusive calls on overlapping sessions show who waits for whom.
 */
import { createDeferred } from '@tarn-code/core/utils/async/deferred';
import { expect, test } from 'vitest';
import { ArchiveCoordinator } from './archiveCoordinator.ts';

test('exclusive work waits for all before it, shared work only for exclusive work', async () => {
  const coordinator = new ArchiveCoordinator();
  const log: string[] = [];
  const begin = (name: string, kind: 'runSharedMany' | 'runExclusiveMany', ids: string[]) => {
    const { promise, resolve, reject } = createDeferred<void>();
    const done = coordinator[kind](ids, () => {
      log.push(name);
      return promise;
    }).catch(() => void log.push(`${name} failed`));
    return {
      end: () => Promise.all([resolve(), done]),
      fail: () => Promise.all([reject(new Error('no')), done]),
    };
  };
  const [one, two] = [
    begin('load a', 'runSharedMany', ['a']),
    begin('load a again', 'runSharedMany', ['a']),
  ];
  // The repeated `a` must not make the call wait for its own hold.
  const close = begin('archive a and b', 'runExclusiveMany', ['a', 'b', 'a']);
  const late = begin('load b', 'runSharedMany', ['b']);
  begin('load c', 'runSharedMany', ['c']);
  await one.end();
  // The archive still waits for the second load of `a`, and `load b` waits behind the archive.
  // `load c` shares no session with them.
  expect(log).toEqual(['load a', 'load a again', 'load c']);
  // An exclusive call counts from the time it queues, before its work begins.
  expect(() => coordinator.assertNotTransitioning('b')).toThrow(/archiv/i);
  await two.end();
  await close.fail();
  await late.end();
  expect(log.slice(3)).toEqual(['archive a and b', 'archive a and b failed', 'load b']);
  coordinator.assertNotTransitioning('b');
});
