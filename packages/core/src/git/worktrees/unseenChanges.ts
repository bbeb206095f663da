/** Work that `git status` of a worktree does not tell, and that goes with it all the same. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { createGitClient } from '../gitClient.ts';
import { findIgnoredWork } from './ignoredFiles.ts';

/** Fails when git can't tell. */
export async function countUnseenChanges(worktreePath: string): Promise<number> {
  const git = createGitClient(worktreePath);
  const files = (await git.raw(['ls-files', '-v', '-z'])).split('\0');
  // In a new worktree none is marked: a file that is marked and there holds something that must not be seen.
  const marked = files.filter(
    line => /^[a-zS] /.test(line) && existsSync(join(worktreePath, line.slice(2))),
  );
  const entries = (await git.raw(['ls-files', '--stage', '-z'])).split('\0');
  const submodules = entries
    .filter(entry => entry.startsWith('160000 '))
    .map(entry => join(worktreePath, entry.slice(entry.indexOf('\t') + 1)))
    .filter(path => existsSync(join(path, '.git')));
  const counts = await Promise.all(submodules.map(countSubmoduleWork));
  return counts.reduce((sum, count) => sum + count, marked.length);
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
