/*
 * Checks how the read cache tells files apart, notices changes and drops old entries, with made-up
 * statuses instead of real files. What recordRead or upsert stored under a status is looked up
 * again with check, which compares time and size.
 */
import { expect, test, vi } from 'vitest';
import { FileReadCache, MAX_ENTRIES } from './fileReadCache.ts';

const status = (ino: number | bigint, mtimeMs = 1, size = 1) => ({ dev: 1, ino, mtimeMs, size });
const whole = { full: true, cacheable: true };

test('a file is known by what it is, not by its name, and only as long as it looks the same', () => {
  const cache = new FileReadCache();
  cache.recordRead('/a', status(1), whole);
  cache.recordRead('/zero', status(0), whole);
  expect(cache.check(status(1)).state).toBe('fresh');
  expect(cache.check(status(1, 2)).state).toBe('stale');
  expect(cache.check(status(2)).state).toBe('unknown');
  expect(cache.check(status(0)).state).toBe('unverifiable');
  // The same inode under a new name: the entry moves to /b, so removing by that path finds it.
  expect(cache.upsert('/b', status(1)).realPath).toBe('/b');
  expect(cache.invalidateByPath('/x/../b')).toBe(true);
  expect(cache.check(status(1)).state).toBe('unknown');
});

test('inode numbers beyond 2^53 stay apart', () => {
  const cache = new FileReadCache();
  cache.recordRead('/a', status(2n ** 60n), whole);
  // As plain numbers both would round to 2^60 and share one entry.
  expect(cache.check(status(2n ** 60n + 1n)).state).toBe('unknown');
});

test('a window read afterwards takes nothing away; a change in between does', () => {
  const cache = new FileReadCache();
  const window = { full: false, cacheable: false };
  cache.recordRead('/a', status(1), whole);
  cache.recordRead('/a', status(1), window);
  expect(cache.check(status(1))).toMatchObject({
    entry: { wasReadWhole: true, isCacheable: true },
  });
  cache.recordRead('/a', status(1, 2), window);
  expect(cache.check(status(1, 2))).toMatchObject({
    entry: { wasReadWhole: false, isCacheable: false },
  });
});

test('the one recorded longest ago goes first, by number and by age', () => {
  vi.useFakeTimers({ now: 0 });
  const cache = new FileReadCache();
  for (let ino = 1; ino <= MAX_ENTRIES; ino++) cache.recordRead(`/${ino}`, status(ino), whole);
  // Recording /1 again puts it last, so the full cache gives up /2 for the new file.
  cache.recordRead('/1', status(1), whole);
  cache.recordRead('/new', status(MAX_ENTRIES + 1), whole);
  expect([1, 2, 3].map(ino => cache.check(status(ino)).state)).toEqual([
    'fresh',
    'unknown',
    'fresh',
  ]);
  vi.setSystemTime(60_001);
  expect([0, 0.5, -1, Number.NaN].map(minutes => cache.evictNotAccessedSince(minutes))).toEqual([
    0, 0, 0, 0,
  ]);
  // The threshold is now 60,001 - 60,000 = 1, and the entries recorded at 0 lie before it. At a
  // time of 60,000 they would have stayed.
  expect(cache.evictNotAccessedSince(1)).toBe(MAX_ENTRIES);
  vi.useRealTimers();
});
