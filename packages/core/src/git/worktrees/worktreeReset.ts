/** Makes a worktree look as when its session began. */
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { WorktreeSession } from '../../sessions/sidecars/worktreeSession.ts';
import { createGitClient } from '../gitClient.ts';
import { findIgnoredWork } from './ignoredFiles.ts';

/** All changes and commits are gone afterwards: the caller has asked. Can be repeated when it was cut off. */
export async function resetWorktree({
  worktreePath,
  worktreeBranch,
  originalHeadCommit,
}: Pick<WorktreeSession, 'worktreePath' | 'worktreeBranch' | 'originalHeadCommit'>): Promise<void> {
  const git = createGitClient(worktreePath);
  // Fails when none is under way.
  await git.raw(['rebase', '--quit']).catch(() => {});
  await git.raw(['checkout', '--quiet', '--force', '-B', worktreeBranch, originalHeadCommit, '--']);
  await git.raw(['clean', '--quiet', '-ffd']);
  for (const file of await findIgnoredWork(worktreePath)) {
    await rm(join(worktreePath, file), { recursive: true, force: true });
  }
}
