/*
 * Checks against a real repository which tracked files git overlooks, when a path counts as
 * missing, and how file identities of two rounds compare. Each test starts from a fresh project
 * with one commit, and changes it through git or the file system before asking again. Some tests
 * go through several states in a row, so the order of their steps matters.
 */
import { chmodSync, existsSync, mkdirSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import type { TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { usePreparedHome } from '@tarn-code/testkit/homes/usePreparedHome';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { beforeEach, expect, test } from 'vitest';
import {
  invisibleCandidateRefusal,
  invisibleStopRefusal,
  invisibleTrackedPaths,
  isPathProvablyAbsent,
} from './trackedVisibility.ts';
import { changedSince, identifyWorktreeFiles, vanishedStillOnDisk } from './treeIdentity.ts';

useTestHome();
let home: TestHome;
let root: string;

/**
 * Each file holds its own path, so no two share an object id. The two folders let a sparse
 * checkout keep one and drop the other.
 */
const createRepository = usePreparedHome(({ git, write }) => {
  for (const path of ['in/a.txt', 'in/b.txt', 'out/c.txt']) write(path, `${path}\n`);
  git('add', '.');
  git('commit', '--quiet', '-m', 'first');
});

beforeEach(() => {
  home = createRepository();
  root = home.project;
});

test('files at which git does not look are found, not those that a sparse checkout leaves out', () => {
  expect(invisibleTrackedPaths(root)).toEqual([]);
  // It leaves out only what git knows to be unchanged.
  home.git('update-index', '--refresh');
  home.git('sparse-checkout', 'set', 'in');
  // Before version 2.41 git does not tell what it leaves out on purpose.
  const [, major = 0, minor = 0] = /(\d+)\.(\d+)/.exec(home.git('--version')) ?? [];
  // The minor number counts only within major version 2: 2.39 gives false, 2.41 and 3.0 give true.
  const isTold = Number(major) > 2 || Number(minor) >= 41;
  expect(invisibleTrackedPaths(root)).toEqual(isTold ? [] : ['out/c.txt']);
  home.git('sparse-checkout', 'disable');
  home.git('update-index', '--skip-worktree', 'in/a.txt');
  home.git('update-index', '--assume-unchanged', 'in/b.txt');
  // Once the sparse checkout is off, a missing file with the bit has no excuse and must still be
  // reported.
  rmSync(join(root, 'in/a.txt'));
  const paths = invisibleTrackedPaths(root);
  expect(paths).toEqual(['in/a.txt', 'in/b.txt']);
  expect(invisibleStopRefusal(paths)).toMatch(/^2 tracked path\(s\) .* \(e\.g\. in\/a\.txt\)/);
  // The folder above the project is no repository, so git cannot list anything there.
  expect(invisibleTrackedPaths(join(root, '..'))).toBeNull();
  expect(invisibleCandidateRefusal(null)).toContain('candidate is withheld');
});

test.each([
  ['in/none.txt', true],
  ['none/at/all.txt', true],
  ['in/a.txt', false],
  // What lies below a file is out of reach, and not missing.
  ['in/a.txt/below', false],
])('%s is missing for sure: %s', (path, isAbsent) => {
  expect(isPathProvablyAbsent(root, path)).toBe(isAbsent);
});

test('files are told apart without the programs that a repository names', () => {
  const mark = join(home.home, 'started');
  home.write('.gitattributes', '*.txt filter=evil\n');
  // The filter passes the content on unchanged, so the id would be the same if it ran. Only the
  // mark file can show that it did.
  home.git('config', 'filter.evil.clean', `touch '${mark}'; cat`);
  expect(identifyWorktreeFiles(root, ['in/a.txt'])).toEqual({
    'in/a.txt': `100644:${home.git('rev-parse', 'HEAD:in/a.txt').trim()}`,
  });
  expect(existsSync(mark)).toBe(false);
});

test('a round knows what has changed since the one before', () => {
  const paths = ['in/a.txt', 'in/b.txt', 'link', 'sub'];
  symlinkSync('in', join(root, 'link'));
  mkdirSync(join(root, 'sub'));
  const before = identifyWorktreeFiles(root, paths);
  expect(before).toMatchObject({
    'in/a.txt': `100644:${home.git('rev-parse', 'HEAD:in/a.txt').trim()}`,
    link: expect.stringMatching(/^120000:[\da-f]{40}$/),
  });
  // A plain folder has no identity, so it always counts as changed.
  expect(changedSince(before, identifyWorktreeFiles(root, paths))).toEqual(['sub']);
  rmSync(join(root, 'in/a.txt'));
  // The content stays the same, so the mode alone, 100755 instead of 100644, makes this file
  // differ.
  chmodSync(join(root, 'in/b.txt'), 0o755);
  expect(changedSince(before, identifyWorktreeFiles(root, paths))).toEqual([
    'in/a.txt',
    'in/b.txt',
    'sub',
  ]);
  expect(changedSince(before, {})).toEqual(paths);

  // The current state names `sub` and `link`, which leaves the two text files as vanished. The
  // first is deleted and drops out; the second is on disk with a mode that differs from the
  // commit.
  const vanished = () => vanishedStillOnDisk(root, 'HEAD', before, { sub: 'x', link: 'x' });
  expect(vanished()).toEqual(['in/b.txt']);
  // With this setting the executable bit is disregarded, and the second file equals the commit
  // again.
  home.git('config', 'core.fileMode', 'false');
  expect(vanished()).toEqual([]);
});
