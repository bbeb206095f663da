/** Brings a pull request here: its files in a worktree, its diff and plan beside it. Can be repeated. */
import { Storage } from '@tarn-code/core/config/storage/storage';
import { createReviewWorktreeLease } from '@tarn-code/core/git/worktrees/reviewLeases';
import { isSessionAlive } from '@tarn-code/core/git/worktrees/worktreeClaims';
import {
  findReviewRoot,
  pullRequestTarget,
  reviewBranch,
  worktreePath,
} from '../lib/reviewPaths.ts';
import { readStepArguments } from '../lib/stepArguments.ts';
import { openRunFolder } from '../lib/stepFiles.ts';
import { openPlatform } from '../platforms/platform.ts';
import { computeDiffStats } from './diffStats.ts';
import { narrowToNews } from './laterRound.ts';
import { type CaptureResult, writeCapture } from './planReport.ts';
import { findPullRequest } from './pullRequest.ts';
import { addReviewWorktree, cleanStale, fetchChange, readDiff } from './pullRequestTree.ts';
import { containedWorktreeReader } from './treeReader.ts';

const OPTIONS = {
  repo: { type: 'string' },
  host: { type: 'string' },
  since: { type: 'string' },
  resume: { type: 'boolean' },
} as const;

export async function runFetchPr(stepArguments: string[]): Promise<CaptureResult> {
  const { values, positionals } = readStepArguments(stepArguments, OPTIONS, 1);
  const root = findReviewRoot();
  const place = await findPullRequest(root, positionals[0], values);
  const { number, ownerRepo, host } = place;
  const platform = await openPlatform(host);
  platform.ensureAuthenticated();
  const meta = platform.getFetchMeta(number, ownerRepo);

  const target = pullRequestTarget(number);
  const tree = {
    repositoryRoot: root,
    worktreePath: worktreePath(number, root),
    branch: reviewBranch(number),
  };
  await openRunFolder(root);
  await createReviewWorktreeLease({ ...readPrompt(), target, ...tree }, sessionId =>
    isSessionAlive(Storage.getRuntimeBaseDir(), sessionId),
  );
  await cleanStale(tree);
  const { head, mergeBase, baseSha } = await fetchChange(tree, place, {
    source: platform.kind === 'dova' ? meta.headRefOid : `refs/pull/${number}/head`,
    baseBranch: meta.baseRefName,
  });
  await addReviewWorktree(tree);

  const full = mergeBase.sha
    ? readDiff(root, mergeBase.sha, head)
    : Buffer.from(platform.fetchDiff(number, ownerRepo), 'latin1');
  const readFile = containedWorktreeReader(tree.worktreePath);
  const { since } = values;
  const round = since ? narrowToNews(root, { since, head, mergeBase, full, readFile }) : undefined;
  return writeCapture({
    root,
    diff: round?.diff ?? full,
    readFile,
    resume: values.resume,
    facts: {
      mode: 'pr-worktree',
      target,
      prNumber: number,
      ownerRepo,
      host,
      worktreePath: tree.worktreePath,
      headSha: head,
      baseRef: meta.baseRefName,
      mergeBaseSha: mergeBase.sha,
      ...(baseSha && { baseSha }),
      baseFetchFailed: mergeBase.fetchFailed,
      prDescriptionHasHan: /\p{Script=Han}/u.test(meta.body),
      ...(meta.author && { author: meta.author }),
      ...(meta.stats ?? computeDiffStats(full.toString('latin1'))),
      ...(round && { incremental: round.incremental }),
      ...(round?.incremental.upToDate && {
        nothingToReview: { reason: `Nothing has changed since ${head}, which was reviewed.` },
      }),
    },
  });
}

/** The session and prompt on whose behalf the step runs. Both are empty in a plain shell. */
function readPrompt(): { sessionId: string; promptId: string } {
  const { TARN_CODE_SESSION_ID: sessionId = '', TARN_CODE_PROMPT_ID: promptId = '' } = process.env;
  return { sessionId, promptId };
}
