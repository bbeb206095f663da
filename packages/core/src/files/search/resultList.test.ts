/*
 * Checks the steps a file list goes through on its way to a search result, with small lists held
 * in memory. Rows are built from files, filtered by ignore rules and depth, and cut to a limit;
 * then come the cache, the glob search, the conversion of git's paths and the handle around a
 * matcher. No worker thread or git is started.
 */
import { expect, test } from 'vitest';
import { FzfWorkerHandle } from './fzfWorkerHandle.ts';
import { filter } from './globFilter.ts';
import { Ignore } from './ignoreRules.ts';
import { ResultCache } from './resultCache.ts';
import { applyFilters, applyMaxFilesLimit, buildResultsFromFileSet } from './resultList.ts';
import { posixPathUnderGitRoot } from './rowPaths.ts';

test('folders stand before files, each once', () => {
  expect(buildResultsFromFileSet(['a/b/c.ts', 'd.ts', 'a/e.ts'], ['empty/'])).toEqual([
    '.',
    'empty/',
    'a/',
    'a/b/',
    'a/b/c.ts',
    'd.ts',
    'a/e.ts',
  ]);
});

test('a file below an ignored folder is dropped, whatever is said about the file', () => {
  const ignore = new Ignore().add(['out/', '!out/kept.ts', 'x.ts']);
  const rows = ['.', 'out/', 'src/', 'out/kept.ts', 'src/x.ts', 'src/y.ts', 'x.ts', '../z.ts'];
  expect(applyFilters(rows, { ignore }, '.')).toEqual(['.', 'src/', 'src/y.ts']);
  // Depth is tested before the prevalidated set: "x.ts" stays although a rule names it, while
  // "src/x.ts" has depth 1 and goes.
  expect(applyFilters(rows, { ignore, maxDepth: 0 }, '.', new Set(['x.ts', 'src/x.ts']))).toEqual([
    '.',
    'src/',
    'x.ts',
  ]);
});

test('a limit never takes away all files', () => {
  const rows = ['.', 'a/', 'b/', 'c/', 'd/', 'e/', 'a/1', 'b/2'];
  // The first three rows are all folders, so the list is extended up to the first file, "a/1" at
  // index 6.
  expect(applyMaxFilesLimit(rows, 3)).toEqual(rows.slice(0, 7));
  expect(applyMaxFilesLimit(rows, 7)).toHaveLength(7);
});

test('a longer pattern is looked for in what the shorter one has found', () => {
  const cache = new ResultCache(['ab', 'abc', 'x']);
  cache.set('a', ['ab', 'abc']);
  cache.set('ab', ['abc']);
  cache.set('*a', ['x']);
  // Both "a" and "ab" are beginnings of "abc"; the longest one is used, as it leaves the fewest
  // rows.
  expect(cache.get('abc')).toEqual({ files: ['abc'], isExactMatch: false });
  expect(cache.get('ab')).toEqual({ files: ['abc'], isExactMatch: true });
  // A glob can't be narrowed by an earlier result and starts from the whole list.
  expect(cache.get('*ab').files).toHaveLength(3);
  expect(cache.get('x').files).toHaveLength(3);
});

test('globs match anywhere and put folders first', async () => {
  // Letter case is ignored for matching but not for sorting, so "B.ts" stands before "b.ts".
  expect(await filter(['b.ts', 'B.ts', 'z.ts/', '.x.ts', 'a'], '*.ts')).toEqual([
    'z.ts/',
    '.x.ts',
    'B.ts',
    'b.ts',
  ]);
  await expect(filter(['a'], 'a', AbortSignal.abort())).rejects.toThrow();
});

test.each([
  ['packages/app/src/a.ts', 'src/a.ts'],
  ['packages/app', 'packages/app/'],
])('git lists %s of a folder below the root', (file, row) => {
  expect(posixPathUnderGitRoot(file, 'packages/app', '.', '/r', '/r/packages/app')).toBe(row);
});

test('a matcher that does not get ready is given up', async () => {
  let isDisposed = false;
  const transport = {
    ready: Promise.reject(new Error('broken')),
    find: async () => [],
    dispose: () => {
      isDisposed = true;
    },
  };
  // The caller gets the transport's own error, and the transport has been disposed of by then.
  await expect(FzfWorkerHandle.create(['a'], {}, () => transport)).rejects.toThrow('broken');
  expect(isDisposed).toBe(true);
});
