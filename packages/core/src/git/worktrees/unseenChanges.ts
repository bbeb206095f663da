/** Work that `git status` of a worktree does not tell, and that goes with it all the same. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { createGitClient, type GitClient } from '../gitClient.ts';
import { findIgnoredWork } from './ignoredFiles.ts';

export interface UnseenChanges {
  path: string;
  count: number;
}

/** Fails when git can't tell. */
export async function findUnseenChanges(worktreePath: string): Promise<UnseenChanges[]> {
  const git = createGitClient(worktreePath);
  const files = (await git.raw(['ls-files', '-v', '-z'])).split('\0');
  // In a new worktree none is marked: a file that is marked and there holds something that must not be seen.
  const marked = files
    .filter(line => /^[a-zS] /.test(line))
    .map(line => ({ path: line.slice(2), count: 1 }))
    .filter(({ path }) => existsSync(join(worktreePath, path)));
  const entries = (await git.raw(['ls-files', '--stage', '-z'])).split('\0');
  const submodules = entries
    .filter(entry => entry.startsWith('160000 '))
    .map(entry => entry.slice(entry.indexOf('\t') + 1))
    .filter(path => existsSync(join(worktreePath, path, '.git')));
  const changed = await Promise.all(
    submodules.map(async path => {
      return { path, count: await countSubmoduleWork(join(worktreePath, path)) };
    }),
  );
  return [...marked, ...changed.filter(({ count }) => count > 0)];
}

export async function countUnseenChanges(worktreePath: string): Promise<number> {
  const changes = await findUnseenChanges(worktreePath);
  return changes.reduce((sum, { count }) => sum + count, 0);
}

/** Those that are no submodules, such as one that a program has made for a new project: `app/`. */
export async function listInnerRepositories(git: Pick<GitClient, 'raw'>): Promise<string[]> {
  const others = await git.raw(['ls-files', '--others', '--exclude-standard', '-z']);
  // Git does not look into them. All other folders come file by file.
  return others.split('\0').filter(path => path.endsWith('/'));
}

/** Its repository lies in that of the worktree, so its branches and what was stashed go, too. */
async function countSubmoduleWork(path: string): Promise<number> {
  const git = createGitClient(path);
  const { staged, unstaged, conflicted, untracked } = await git.status();
  // Without a bracket, git would look for what lies below "refs/stash".
  const own = ['HEAD', '--branches', '--glob=refs/stas[h]'];
  const unpushed = ['rev-list', '--count', ...own, '--not', '--remotes', '--tags'];
  const [commits, ignored, unseen] = await Promise.all([
    git.raw(unpushed),
    findIgnoredWork(path),
    countUnseenChanges(path),
  ]);
  return staged + unstaged + conflicted + untracked + Number(commits) + ignored.length + unseen;
}
