/*
 * Removes the worktrees that a review left behind, picked by the plan given on the command line. A
 * plan without a pull request number has scratch trees at most, which are found by name and
 * discarded one after the other. With a number, the lease check has to pass before the worktree
 * and its branch are released.
 */
import { existsSync } from 'node:fs';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { assertNotLeased } from '@tarn-code/core/git/worktrees/reviewLeases';
import { releaseReviewTrees } from '@tarn-code/core/git/worktrees/reviewTrees';
import { isSessionAlive } from '@tarn-code/core/git/worktrees/worktreeClaims';
import { discardWorktree } from '@tarn-code/core/git/worktrees/worktreeRemoval';
import { readPlan } from '../lib/planFile.ts';
import {
  findReviewRoot,
  pullRequestTarget,
  reviewBranch,
  worktreePath,
} from '../lib/reviewPaths.ts';
import { ArgumentError, readStepArguments } from '../lib/stepArguments.ts';

import { scratchWorktreesOf, treeNameOf } from './scratchTrees.ts';

/** Ends the work of a review in the repository. Its files stay, for the next round. */
export async function runCleanup(stepArguments: string[]) {
  const { values } = readStepArguments(stepArguments, { plan: { type: 'string' } });
  if (!values.plan) throw new ArgumentError('--plan must name the plan of the review');
  const plan = readPlan(values.plan);
  const { prNumber } = plan;
  const repositoryRoot = findReviewRoot();
  if (prNumber === undefined) {
    const { paths, failed } = scratchWorktreesOf(treeNameOf(plan));
    for (const path of paths) await discardWorktree(repositoryRoot, path);
    // A failed listing comes with an empty list of paths, so nothing has been discarded when this
    // is thrown.
    if (failed) throw new Error('the trees beside the review could not be listed');
    return { removed: paths };
  }
  const sessionId = process.env['TARN_CODE_SESSION_ID'] ?? '';
  const target = pullRequestTarget(prNumber);
  // This is awaited before the release, so a rejection leaves the worktree and branch untouched.
  await assertNotLeased({ sessionId, target, repositoryRoot }, holder =>
    isSessionAlive(Storage.getRuntimeBaseDir(), holder),
  );
  const path = worktreePath(prNumber, repositoryRoot);
  const branch = reviewBranch(prNumber);
  const { existed, reason } = await releaseReviewTrees({
    repositoryRoot,
    worktreePath: path,
    branch,
  });
  // What is still on disk decides about success; the reason only explains it.
  if (existsSync(path)) throw new Error(`${path} could not be removed: ${reason}`);
  return { removed: existed ? [path] : [] };
}
