/** The git side of a pull request: its commits, its worktree, its diff. */
import { DIFF_OPTIONS } from '@tarn-code/core/git/diffOptions';
import {
  fetchOpts,
  filterBlankEnv,
  gitProbe,
  listFilterKeys,
  readGit,
  runStrictGit,
} from '@tarn-code/core/git/strictGit';
import { type ReviewTree, releaseReviewTrees } from '@tarn-code/core/git/worktrees/reviewTrees';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import type { MergeBase } from './incrementalScope.ts';
import type { PullRequestPlace } from './pullRequest.ts';

/** What an earlier run has left, also one that was killed. */
export async function cleanStale(tree: ReviewTree): Promise<void> {
  const { existed, freed, reason } = await releaseReviewTrees(tree);
  if (existed && !freed) {
    writeStderrLine(`Could not free the stale worktree at ${tree.worktreePath}: ${reason}`);
  }
}

export interface WantedChange {
  /** A ref or commit of the remote. */
  source: string;
  baseBranch: string;
}

export async function fetchChange(
  { repositoryRoot: root, branch }: ReviewTree,
  place: PullRequestPlace,
  { source, baseBranch }: WantedChange,
): Promise<{ head: string; mergeBase: MergeBase; baseSha?: string }> {
  const tracking = `refs/remotes/${place.remote}/${baseBranch}`;
  const headRefspec = `+${source}:refs/heads/${branch}`;
  const baseRefspec = `+refs/heads/${baseBranch}:${tracking}`;
  const fetchFailed = await fetchBoth(root, place, headRefspec, baseRefspec);
  const head = readGit(root, ['rev-parse', `refs/heads/${branch}`]);
  const commit = head.toString().trim();
  const sha = findMergeBase(root, [tracking, `refs/heads/${baseBranch}`], commit);
  const baseSha = gitProbe(root, ['rev-parse', '--verify', '--quiet', tracking]).out;
  return { head: commit, mergeBase: { sha, fetchFailed }, ...(baseSha && { baseSha }) };
}

/** Whether the base branch could not be fetched: then only an old state of it is known. */
async function fetchBoth(
  root: string,
  { remote, number, ownerRepo }: PullRequestPlace,
  headRefspec: string,
  baseRefspec: string,
): Promise<boolean> {
  try {
    // At once, since each connection takes a moment.
    await fetchFrom(root, remote, [headRefspec, baseRefspec]);
    return false;
  } catch {
    // One of the two may still be there.
  }
  try {
    await fetchFrom(root, remote, [headRefspec]);
  } catch (cause) {
    const what = `the pull request ${number} of ${ownerRepo}`;
    throw new Error(`${what} can't be fetched from ${remote}`, { cause });
  }
  try {
    await fetchFrom(root, remote, [baseRefspec]);
    return false;
  } catch (error) {
    writeStderrLine(`NOTE: the base branch could not be fetched (${getErrorMessage(error)}).`);
    return true;
  }
}

function fetchFrom(root: string, remote: string, refspecs: readonly string[]): Promise<string> {
  const options = ['--quiet', '--no-tags', '--no-recurse-submodules', '--no-write-fetch-head'];
  const command = ['fetch', ...options, '--', remote, ...refspecs];
  return runStrictGit(root, command, fetchOpts());
}

function findMergeBase(root: string, bases: readonly string[], head: string): string | null {
  for (const base of bases) {
    const { out } = gitProbe(root, ['merge-base', base, head]);
    if (out) return out;
  }
  return null;
}

/** Neither a hook nor a filter runs, whoever has named it. */
export async function addReviewWorktree(tree: ReviewTree): Promise<void> {
  const { repositoryRoot: root, worktreePath, branch } = tree;
  await runStrictGit(root, ['worktree', 'add', '--quiet', worktreePath, branch], {
    ...fetchOpts(),
    variables: filterBlankEnv(listFilterKeys(root)),
  });
}

/** The bytes of `git diff`, whatever the user has set for his own eyes. */
export function readDiff(root: string, from: string, to: string): Buffer {
  const command = ['-c', 'core.quotepath=true', 'diff', ...DIFF_OPTIONS, from, to, '--'];
  return readGit(root, command, { ...fetchOpts(), variables: { GIT_DIFF_OPTS: '' } });
}
