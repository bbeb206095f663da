/** Brings a pull request here: its files in a worktree, its diff and plan beside it. Can be repeated. */
import { rmSync } from 'node:fs';
import { describeChildFailure } from '@tarn-code/core/utils/process/childFailure';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import { parseDiff } from '../diff/diffParser.ts';
import { PREVIOUS_LEDGER_FILE, type ReviewLedger } from '../findings/ledgerMarker.ts';
import { createDenialCheck } from '../lib/deniedFiles.ts';
import { isAsThorough } from '../lib/effortMemory.ts';
import {
  findReviewRoot,
  pullRequestTarget,
  reviewBranch,
  tmpFile,
  worktreePath,
} from '../lib/reviewPaths.ts';
import { readStepArguments } from '../lib/stepArguments.ts';
import { openRunFolder, writeStepFile } from '../lib/stepFiles.ts';
import { openPlatform } from '../platforms/platform.ts';
import type { PlatformPlace } from '../platforms/pullRequestPlace.ts';
import { readPreviousLedger } from '../posting/postedReviews.ts';
import { computeDiffStats } from './diffStats.ts';
import { narrowToNews } from './laterRound.ts';
import { dropClosedSections, tellNotSeen } from './localFiles.ts';
import {
  type CaptureResult,
  listEarlierFindings,
  resolveEffort,
  writeCapture,
} from './planReport.ts';
import { findPullRequest } from './pullRequest.ts';
import { addReviewWorktree, cleanStale, fetchChange, readDiff } from './pullRequestTree.ts';
import { takeReview } from './takeReview.ts';
import { containedWorktreeReader } from './treeReader.ts';

const OPTIONS = {
  repo: { type: 'string' },
  host: { type: 'string' },
  since: { type: 'string' },
  resume: { type: 'boolean' },
} as const;

/**
 * Control runs from the platform's data to a fresh worktree, then to the full diff, which is
 * narrowed if an earlier round allows it, and at last to the plan. The order is fixed: the
 * worktree needs the fetched commits, and the reader needs the worktree.
 */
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
  await takeReview(target, tree);
  // Worktree and branch are named after the number alone, so remains of an earlier run would be in
  // the way of the new ones.
  await cleanStale(tree);
  // One kind of platform is fetched by the commit id of the head, the others by the ref that they
  // keep for a pull request.
  const { head, mergeBase, baseSha } = await fetchChange(tree, place, {
    source: platform.kind === 'dova' ? meta.headRefOid : `refs/pull/${number}/head`,
    baseBranch: meta.baseRefName,
  });
  await addReviewWorktree(tree);

  // Without a merge base there is nothing to compare with locally, so the platform's own diff is
  // used; latin1 keeps its bytes.
  const full = mergeBase.sha
    ? readDiff(root, mergeBase.sha, head)
    : Buffer.from(platform.fetchDiff(number, ownerRepo), 'latin1');
  const readFile = containedWorktreeReader(tree.worktreePath);
  const previous = recallPreviousRound(place, tmpFile(target, PREVIOUS_LEDGER_FILE, root));
  const effort = resolveEffort(undefined, tmpFile(target, 'args.json', root));
  // The earlier head is a starting point only if that round has a value in whole that is thorough
  // enough for this one. Otherwise a deeper review would skip what was read in less depth.
  const isRead = previous?.whole && isAsThorough(previous.whole, effort);
  const usual = isRead ? previous?.head : undefined;
  // An explicit commit wins over the remembered one, and "all" switches both off, which leaves the
  // full diff.
  const since = values.since === EVERYTHING ? undefined : (values.since ?? usual);
  const round = since ? narrowToNews(root, { since, head, mergeBase, full, readFile }) : undefined;
  if (round?.incremental.scope && previous) {
    // Compared with the full diff, not the narrowed one: a file with old findings that merely has
    // no news is still part of the change. Those that have left the change altogether are listed
    // as superseded.
    const paths = new Set(parseDiff(full.toString('utf8')).map(({ path }) => path));
    const known = new Set(previous.findings.map(({ file }) => file));
    round.incremental.scope.supersededPaths = [...known].filter(file => !paths.has(file));
  }
  // Closed files are dropped after narrowing, which compares the new part with the unfiltered
  // whole.
  const { open, notSeen } = dropClosedSections(
    root,
    round?.diff ?? full,
    await createDenialCheck(root),
  );
  // The counts come from the platform or from the full diff, so they describe the whole pull
  // request even when a narrowed diff is reviewed. Spreading false or undefined adds no field, so
  // absent facts are missing from the plan.
  const result = writeCapture({
    root,
    diff: open,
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
      ...tellNotSeen(notSeen),
      ...(meta.author && { author: meta.author }),
      ...(meta.stats ?? computeDiffStats(full.toString('latin1'))),
      ...(round && { incremental: round.incremental }),
      ...(round?.incremental.upToDate && {
        nothingToReview: { reason: `Nothing has changed since ${head}, which was reviewed.` },
      }),
    },
  });
  return { ...result, ...listEarlierFindings(previous) };
}

/** For `--since`: also what an earlier round has read. */
const EVERYTHING = 'all';

/** What earlier rounds have posted, written down for the steps after this one. */
function recallPreviousRound(place: PlatformPlace, path: string): ReviewLedger | undefined {
  // Stays undefined when reading fails. The failure is told but does not end the run, which then
  // goes on without earlier findings.
  let ledger: ReviewLedger | undefined;
  try {
    ledger = readPreviousLedger(place);
  } catch (error) {
    writeStderrLine(
      `NOTE: earlier reviews could not be read (${describeChildFailure(error)}), so this one begins anew.`,
    );
  }
  // A file left by an earlier run is removed when there is no ledger, or later steps would take
  // its findings for current ones.
  if (ledger) writeStepFile(path, JSON.stringify(ledger, null, 2));
  else rmSync(path, { force: true });
  return ledger;
}
