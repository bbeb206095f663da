/** The worktree of a review, its branch, and the trees beside it in which reviewers try things. */
import { readdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { runStrictGit } from '../strictGit.ts';
import type { ReviewWorktreeLease } from './reviewLeases.ts';
import { discardWorktree, releaseWorktree, type WorktreeRelease } from './worktreeRemoval.ts';

export type ReviewTree = Pick<ReviewWorktreeLease, 'repositoryRoot' | 'worktreePath' | 'branch'>;

/** Stands between the path of a review's worktree and the label of a tree beside it. */
export const SCRATCH_INFIX = '.scratch-';

/** Whether the worktree is gone. */
export async function removeReviewTrees(tree: ReviewTree, timeoutMs?: number): Promise<boolean> {
  const { existed, freed } = await releaseReviewTrees(tree, timeoutMs);
  return !existed || freed;
}

export async function releaseReviewTrees(
  { repositoryRoot, worktreePath, branch }: ReviewTree,
  timeoutMs?: number,
): Promise<WorktreeRelease> {
  const release =
    branch === ''
      ? { existed: false, freed: false }
      : await releaseWorktree(worktreePath, repositoryRoot, timeoutMs);
  if (release.existed && !release.freed) return release;
  for (const scratch of await listScratchTrees(worktreePath)) {
    await discardWorktree(repositoryRoot, scratch).catch(() => {});
  }
  // It may be gone already.
  if (branch !== '') await runStrictGit(repositoryRoot, ['branch', '-D', branch]).catch(() => {});
  return release;
}

async function listScratchTrees(worktreePath: string): Promise<string[]> {
  const folder = dirname(worktreePath);
  const prefix = `${basename(worktreePath)}${SCRATCH_INFIX}`;
  const names = await readdir(folder).catch(error => {
    if (hasErrorCode(error, 'ENOENT')) return [];
    throw error;
  });
  return names.filter(name => name.startsWith(prefix)).map(name => join(folder, name));
}
