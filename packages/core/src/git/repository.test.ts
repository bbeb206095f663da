/*
 * Checks the branch lookup and the watcher against real repositories in a temporary home. The
 * steps within a test build on each other: each expectation relies on the state that the git
 * commands before it have left, so their order matters.
 */
import { mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { getCpuTime } from '@tarn-code/testkit/conditions/cpuTime';
import { createTestHome } from '@tarn-code/testkit/homes/createTestHome';
import { expect, onTestFinished, test, vi } from 'vitest';
import { findGitRoot } from './gitFolders.ts';
import { getCachedGitBranch, watchRepoBranch } from './repository.ts';

test('follows what is checked out, also in a worktree', () => {
  const home = createTestHome({ git: false });
  onTestFinished(home.remove);
  const folder = join(home.project, 'a', 'b');
  mkdirSync(folder, { recursive: true });
  // Asked before there is a repository, so that a remembered miss would show after `init`.
  expect(getCachedGitBranch(folder)).toBeUndefined();

  home.git('init', '--quiet');
  expect(getCachedGitBranch(folder)).toBe('main');
  home.git('commit', '--allow-empty', '--quiet', '-m', 'first');
  home.git('checkout', '--quiet', '-b', 'topic/one');
  expect(getCachedGitBranch(folder)).toBe('topic/one');
  const worktree = join(home.project, '..', 'worktree');
  home.git('worktree', 'add', '--quiet', worktree, '-b', 'other');
  expect(getCachedGitBranch(worktree)).toBe('other');

  // HEAD now holds a commit in place of a branch name.
  home.git('checkout', '--quiet', '--detach');
  expect(getCachedGitBranch(folder)).toBeUndefined();
  rmSync(join(home.project, '.git'), { recursive: true });
  expect(getCachedGitBranch(folder)).toBeUndefined();
});

test('tells of each checkout until it is stopped', async () => {
  const home = createTestHome({ git: false });
  onTestFinished(home.remove);
  const changed = vi.fn();
  expect(watchRepoBranch(home.project, changed)).toBeUndefined();

  home.git('init', '--quiet');
  home.git('commit', '--allow-empty', '--quiet', '-m', 'first');
  const stop = watchRepoBranch(home.project, changed);
  for (const branch of ['one', 'two']) {
    // Without this, the calls for `one` would satisfy the wait for `two` at once.
    changed.mockClear();
    home.git('checkout', '--quiet', '-b', branch);
    await vi.waitFor(() => expect(changed).toHaveBeenCalled());
  }
  stop?.();
});

test('a path too long for any system is no repository', () => {
  // The path has 50,000 nested folders. CPU time is measured, so waiting for other processes does
  // not count.
  const start = getCpuTime();
  expect(findGitRoot(`/none/${'a/'.repeat(50_000)}`)).toBeUndefined();
  expect(getCpuTime() - start).toBeLessThan(1_000);
});
