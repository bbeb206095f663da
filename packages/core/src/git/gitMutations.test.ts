import { execFileSync } from 'node:child_process';
import { chmodSync, existsSync } from 'node:fs';
import { join } from 'node:path';
import type { TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { usePreparedHome } from '@tarn-code/testkit/homes/usePreparedHome';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { beforeEach, expect, test } from 'vitest';
import { gitCheckout } from './gitBranches.ts';
import { AUTO_STASH_MESSAGE, gitCommit, gitPull, validatedUpstream } from './gitMutations.ts';

useTestHome();
let home: TestHome;
let other: string;

const inOther = (...gitArguments: string[]) =>
  execFileSync('git', gitArguments, { cwd: other, env: home.env, encoding: 'utf8', stdio: 'pipe' });

/** A clone, another one beside it, and what both have in common. */
const createClones = usePreparedHome(({ git, write }) => {
  write('a.txt', 'one\n');
  git('add', '.');
  git('commit', '--quiet', '-m', 'first');
  git('clone', '--quiet', '--bare', '.', '../home/origin.git');
  git('clone', '--quiet', '../home/origin.git', '../home/other');
  git('-C', '../home/other', 'remote', 'set-url', 'origin', '../origin.git');
  git('remote', 'add', 'origin', '../home/origin.git');
  git('fetch', '--quiet');
  git('branch', '--set-upstream-to=origin/main');
});

beforeEach(() => {
  home = createClones();
  other = join(home.home, 'other');
});

function pushFromOther(file: string, text: string): void {
  home.write(join(other, file), text);
  inOther('add', '.');
  inOther('commit', '--quiet', '-m', 'theirs');
  inOther('push', '--quiet');
}

test('local changes that fit come back on top of an update', async () => {
  pushFromOther('b.txt', 'theirs\n');
  home.write('a.txt', 'mine\n');
  home.git('add', '.');
  home.write('new.txt', 'new\n');
  await gitPull(home.project, { stash: true });
  expect(home.git('status', '--porcelain')).toBe('M  a.txt\n?? new.txt\n');
  expect(home.read('b.txt')).toBe('theirs\n');
  expect(home.git('stash', 'list')).toBe('');
});

test('local changes that conflict stay in the stash, and no half merge is left', async () => {
  home.write('a.txt', 'older\n');
  home.git('stash', 'push', '--quiet', '-m', 'of the user');
  pushFromOther('a.txt', 'theirs\n');
  home.write('a.txt', 'mine\n');
  home.write('new.txt', 'new\n');
  await expect(gitPull(home.project, { stash: true })).rejects.toMatchObject({
    code: 'pull_failed',
    message: expect.stringContaining(`"${AUTO_STASH_MESSAGE}" in git stash list`),
  });
  expect(home.git('status', '--porcelain')).toBe('');
  expect(home.read('a.txt')).toBe('theirs\n');
  expect(home.git('stash', 'list')).toMatch(/tarn-auto-stash\n.*of the user/);
  home.git('stash', 'show', '--include-untracked', 'stash@{0}');
});

test('what was written during an update stays', async () => {
  pushFromOther('a.txt', 'theirs\n');
  home.write('a.txt', 'mine\n');
  home.write('new.txt', 'before\n');
  home.git('config', 'status.showUntrackedFiles', 'no');
  home.write('.git/hooks/post-merge', '#!/bin/sh\necho meanwhile > new.txt\n');
  chmodSync(join(home.project, '.git/hooks/post-merge'), 0o755);
  await expect(gitPull(home.project, { stash: true })).rejects.toThrow(AUTO_STASH_MESSAGE);
  expect(home.read('new.txt')).toBe('meanwhile\n');
});

test.each([
  ['a new file', 'notes.txt', 'notes.txt'],
  ['an ignored file', '.env', '.env'],
  ['a folder in place of a file', 'data/mine.csv', 'data'],
  ['a file in place of a folder', 'data', 'data/theirs.csv'],
])('no update by force overwrites %s', async (_what, own, theirs) => {
  home.write('.git/info/exclude', '.env\n');
  pushFromOther(theirs, 'theirs\n');
  home.write('a.txt', 'given up\n');
  home.write(own, 'of a week\n');
  await expect(gitPull(home.project, { force: true })).rejects.toThrow(`overwrite them: ${own};`);
  expect(home.read(own) + home.read('a.txt')).toBe('of a week\ngiven up\n');
  home.git('clean', '--quiet', '-fdx');
  await gitPull(home.project, { force: true });
  expect(home.read(theirs) + home.read('a.txt')).toBe('theirs\none\n');
});

test.each([{}, { stash: true }, { rebase: false }, { rebase: true }])(
  'no update overwrites an ignored file: %j',
  async options => {
    home.write('.git/info/exclude', '.env\n');
    pushFromOther('.env', 'theirs\n');
    home.write('.env', 'mine\n');
    await expect(gitPull(home.project, options)).rejects.toThrow('overwrite them: .env;');
    expect(home.read('.env')).toBe('mine\n');
  },
);

test('a file that only this branch has given up, and ignores now, is in the way of a rebase, but of no merge', async () => {
  pushFromOther('.env', 'by mistake\n');
  await gitPull(home.project);
  home.git('rm', '--quiet', '--cached', '.env');
  home.git('commit', '--quiet', '-m', 'given up');
  home.write('.git/info/exclude', '.env\n');
  home.write('.env', 'mine\n');
  pushFromOther('b.txt', 'theirs\n');
  home.git('config', 'pull.rebase', 'true');
  await expect(gitPull(home.project)).rejects.toThrow('overwrite them: .env;');
  home.git('config', 'pull.rebase', 'false');
  await gitPull(home.project);
  expect(home.read('.env') + home.read('b.txt')).toBe('mine\ntheirs\n');
});

test('no other branch overwrites an ignored file', async () => {
  home.git('checkout', '--quiet', '-b', 'other');
  home.write('.env', 'theirs\n');
  home.git('add', '.');
  home.git('commit', '--quiet', '-m', 'theirs');
  home.git('checkout', '--quiet', 'main');
  home.write('.git/info/exclude', '.env\n');
  home.write('.env', 'mine\n');
  await expect(gitCheckout(home.project, 'other')).rejects.toThrow('would be overwritten');
  expect(home.read('.env')).toBe('mine\n');
});

test('an update is no success when changes that git has put away by itself conflict', async () => {
  pushFromOther('a.txt', 'theirs\n');
  home.write('a.txt', 'mine\n');
  home.git('config', 'merge.autoStash', 'true');
  await expect(gitPull(home.project, { rebase: false })).rejects.toThrow('"autostash"');
});

test('a merge that the update itself has left is undone', async () => {
  pushFromOther('a.txt', 'theirs\n');
  home.write('a.txt', 'committed\n');
  home.git('commit', '--quiet', '-a', '-m', 'mine');
  home.write('new.txt', 'new\n');
  home.git('config', 'pull.rebase', 'false');
  await expect(gitPull(home.project, { stash: true })).rejects.toThrow('are back in place');
  expect(existsSync(join(home.project, '.git/MERGE_HEAD'))).toBe(false);
  expect(home.git('status', '--porcelain')).toBe('?? new.txt\n');
});

test('an update says what is missing before it changes anything', async () => {
  await expect(gitPull(home.project, { stash: true, force: true })).rejects.toThrow('exclusive');
  await expect(gitPull(home.project, { fetchOnly: true, stash: true })).rejects.toThrow('combined');
  home.git('update-ref', '-d', 'refs/remotes/origin/main');
  await expect(validatedUpstream(home.project)).rejects.toThrow('no longer exists on the remote');
  home.git('branch', '--unset-upstream');
  await expect(validatedUpstream(home.project)).rejects.toMatchObject({
    stderr: expect.stringContaining('no upstream configured'),
  });
  home.git('checkout', '--quiet', '--detach');
  await expect(validatedUpstream(home.project)).rejects.toThrow('HEAD is detached');
});

test('what git was told not to look at is not lost in an update', async () => {
  home.write('sub/own ä.txt', 'default\n');
  home.write('same.txt', 'default\n');
  home.git('add', '.');
  home.git('commit', '--quiet', '-m', 'second');
  home.git('update-index', '--assume-unchanged', 'sub/own ä.txt', 'same.txt');
  home.write('a.txt', 'mine\n');
  await gitPull(home.project, { stash: true });
  home.write('sub/own ä.txt', 'of the user\n');
  for (const options of [{ stash: true }, { force: true }]) {
    const pull = gitPull(join(home.project, 'sub'), options);
    await expect(pull).rejects.toThrow('would be lost: sub/own ä.txt; nothing');
  }
  expect([home.read('sub/own ä.txt'), home.read('a.txt')]).toEqual(['of the user\n', 'mine\n']);
});

test('a commit that fails leaves the index as it was', async () => {
  home.write('a.txt', 'two\n');
  home.write('new.txt', 'new\n');
  home.write('secret.txt', 'none\n');
  home.git('add', 'secret.txt');
  home.git('commit', '--quiet', '-m', 'second');
  home.git('update-index', '--skip-worktree', 'secret.txt');
  home.write('secret.txt', 'of the user\n');
  const hook = join(home.project, '.git/hooks/pre-commit');
  home.write(hook, '#!/bin/sh\nexit 1\n');
  chmodSync(hook, 0o755);
  await expect(gitCommit(home.project, 'no', { all: true })).rejects.toThrow();
  expect(home.git('status', '--porcelain')).toBe(' M a.txt\n?? new.txt\n');
  home.write(hook, '#!/bin/sh\nexit 0\n');
  // Git would keep nothing of it but the name of a commit.
  home.write('inner/a.txt', 'one\n');
  home.git('-C', 'inner', 'init', '--quiet');
  home.git('-C', 'inner', 'add', '.');
  home.git('-C', 'inner', 'commit', '--quiet', '-m', 'inner');
  const { sha, subject } = await gitCommit(home.project, '-m is text\n\nmore', { all: true });
  expect([home.git('rev-parse', '--short', 'HEAD').trim(), '-m is text']).toEqual([sha, subject]);
  expect(home.git('show', 'HEAD:secret.txt')).toBe('none\n');
  expect(home.git('status', '--porcelain')).toBe('?? inner/\n');
});
