/** Captures what has changed in a checkout since its last commit, new files included. */
import { existsSync, lstatSync, rmSync } from 'node:fs';
import { relative, resolve } from 'node:path';
import { DIFF_OPTIONS } from '@tarn-code/core/git/diffOptions';
import { findGitRoot } from '@tarn-code/core/git/gitFolders';
import { copyIndex } from '@tarn-code/core/git/indexCopy';
import { gitProbe, readGit } from '@tarn-code/core/git/strictGit';
import { readTextIfPresent } from '@tarn-code/core/utils/files/readTextIfPresent';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { isSubpath } from '@tarn-code/core/utils/paths/paths';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import { parseDiff } from '../diff/diffParser.ts';
import type { PlanReport, ReviewEffort } from '../diff/planTypes.ts';
import { readLocalLedger } from '../findings/localLedger.ts';
import { createDenialCheck } from '../lib/deniedFiles.ts';
import { isAsThorough } from '../lib/effortMemory.ts';
import { fileTarget, findReviewRoot, localTarget, tmpFile } from '../lib/reviewPaths.ts';
import { ArgumentError, readStepArguments } from '../lib/stepArguments.ts';
import { openRunFolder } from '../lib/stepFiles.ts';
import { readFilters } from '../trees/readFilters.ts';
import { treeNameOf } from '../trees/scratchTrees.ts';
import {
  invisibleCandidateRefusal,
  invisibleStopRefusal,
  invisibleTrackedPaths,
} from '../trees/trackedVisibility.ts';
import {
  changedSince,
  identifyWorktreeFiles,
  type TreeIdentities,
  vanishedStillOnDisk,
} from '../trees/treeIdentity.ts';
import {
  dropClosedSections,
  dropPlumbingSections,
  listUntracked,
  sortUntracked,
  tellNotSeen,
} from './localFiles.ts';
import {
  type CaptureResult,
  listEarlierFindings,
  resolveEffort,
  writeCapture,
} from './planReport.ts';
import { takeReview } from './takeReview.ts';
import { containedWorktreeReader } from './treeReader.ts';

/**
 * Works in one pass: collect new files, take one diff of everything, drop what a rule closes,
 * identify the files that remain, and compare them with the cache of the last round. The plan is
 * written even when nothing has changed; it then carries nothingToReview.
 */
export async function runCaptureLocal(stepArguments: string[]): Promise<CaptureResult> {
  const { values, positionals } = readStepArguments(
    stepArguments,
    { resume: { type: 'boolean' } },
    1,
  );
  const [path] = positionals;
  const checkout = findGitRoot(process.cwd());
  if (!checkout) throw new Error(`${process.cwd()} is in no git repository`);
  // Checked before the run folder is opened, so a mistyped path ends the run before anything is
  // set up.
  const pathspec = path === undefined ? undefined : toPathspec(checkout, path);
  const root = findReviewRoot();
  await openRunFolder(root);
  const target = path === undefined ? localTarget() : fileTarget('file', path);
  await takeReview(target, {
    repositoryRoot: root,
    worktreePath: treeNameOf({ target }),
    branch: '',
  });

  // Somebody who names a file means it, also when the project ignores it. A folder is full of such files.
  const isFile = path !== undefined && lstatSync(path, { throwIfNoEntry: false })?.isFile();
  // One check serves twice: for new files before they enter the diff, and for the sections of the
  // finished diff.
  const findDenial = await createDenialCheck(checkout);
  const { captured, notSeen } = sortUntracked(
    checkout,
    listUntracked(checkout, pathspec, !isFile),
    findDenial,
  );
  // Undefined in a repository without commits. The diff then starts from an empty tree, headSha is
  // left out, and no earlier round can count as having read this state.
  const head = gitProbe(checkout, ['rev-parse', '--verify', 'HEAD']).out;
  // The process id keeps two captures of the same target from writing to one index.
  const index = tmpFile(target, `index-${process.pid}`, root);
  const whole = dropPlumbingSections(
    await readLocalDiff(checkout, { index, untracked: captured, base: head, pathspec }),
    pathspec,
  );
  const { open: diff, notSeen: closed } = dropClosedSections(checkout, whole, findDenial);
  const invisible = invisibleTrackedPaths(checkout);
  const files = parseDiff(diff.toString('utf8'));
  // A rename counts under both names, so the old path is checked and identified as well.
  const paths = files.flatMap(({ path: name, renameFrom }) => [
    name,
    ...(renameFrom ? [renameFrom] : []),
  ]);
  // Must come before the files are identified, because a name such as ../x would lead that step
  // out of the checkout.
  const outside = paths.find(name => !isSubpath(checkout, resolve(checkout, name)));
  if (outside !== undefined) {
    throw new Error(`The index of this repository names a file outside of it: ${outside}`);
  }
  const identities = identifyWorktreeFiles(checkout, paths);
  const cachePath = tmpFile(target, 'cache.json', root);
  const effort = resolveEffort(undefined, tmpFile(target, 'args.json', root));
  const isKnown = head !== undefined && isReviewed(cachePath, checkout, head, identities, effort);
  // Undefined counts as not measured, just like a list with entries. Identities would then claim
  // more than git has looked at, so they are left out of the plan and the review is not called
  // off, even if the cache matches.
  const isMeasured = invisible?.length === 0;
  if (!isMeasured) {
    writeStderrLine(
      `NOTE: ${(isKnown ? invisibleStopRefusal : invisibleCandidateRefusal)(invisible)}`,
    );
  }
  // Files are missing for three reasons: new ones not captured, sections closed by a rule, and
  // tracked ones that git skips. They are told together.
  const unseen = [
    ...notSeen,
    ...closed,
    ...(invisible ?? []).map(it => ({ path: it, reason: 'git is told not to look at it' })),
  ];
  const result = writeCapture({
    root,
    diff,
    readFile: containedWorktreeReader(checkout),
    resume: values.resume,
    facts: {
      mode: 'local',
      target,
      cachePath,
      ...(head && { headSha: head }),
      ...(isMeasured && { identities }),
      ...tellNotSeen(unseen),
      ...(isKnown &&
        isMeasured && {
          nothingToReview: {
            reason: `Nothing has changed since the last review. What it has found stands in ${cachePath}.`,
          },
        }),
    } satisfies Partial<PlanReport>,
  });
  return { ...result, ...listEarlierFindings(readLocalLedger({ cachePath })) };
}

/**
 * Turns a path relative to the current folder into one relative to the checkout, with forward
 * slashes as git expects. From /work/app/src with the checkout /work/app, a.ts becomes src/a.ts;
 * the checkout itself gives an empty text and so becomes a dot.
 */
function toPathspec(checkout: string, path: string): string {
  const pathspec = relative(checkout, resolve(path)).replaceAll('\\', '/');
  // The first segment is compared as a whole, so a file named ..notes at the top still counts as
  // inside.
  const isOutside = pathspec.split('/')[0] === '..' || resolve(path) === pathspec;
  if (isOutside) throw new ArgumentError(`${path} lies outside of ${checkout}`);
  // A deleted file is gone from the disk but still known to HEAD, and its deletion can be
  // reviewed.
  if (existsSync(path) || listTracked(checkout, pathspec)) return pathspec || '.';
  throw new ArgumentError(`there is no file ${JSON.stringify(path)}, and git knows none`);
}

/**
 * Literal pathspecs make a star or bracket in a file name stand for itself. Without a match git
 * prints nothing, which gives false.
 */
function listTracked(checkout: string, pathspec: string): boolean {
  const query = ['--literal-pathspecs', 'ls-tree', '--name-only', 'HEAD', '--', pathspec];
  return Boolean(gitProbe(checkout, query).out);
}

interface LocalDiffRequest {
  /**
   * Path of the temporary copy; readLocalDiff creates it and removes it again.
   */
  index: string;
  untracked: readonly string[];
  /**
   * Undefined when there is no commit yet.
   */
  base: string | undefined;
  /**
   * Undefined for the whole checkout.
   */
  pathspec: string | undefined;
}

/** New files are announced in a copy of the index, so that one diff shows them all. */
async function readLocalDiff(
  checkout: string,
  { index, untracked, base, pathspec }: LocalDiffRequest,
): Promise<Buffer> {
  // With GIT_INDEX_FILE both add and diff work on the copy, so what the user has staged stays as
  // it was.
  const variables = { GIT_INDEX_FILE: index, ...readFilters(checkout) };
  // Git is asked for the place, since in a linked worktree the index does not lie in a .git folder
  // of the checkout.
  const query = ['rev-parse', '--path-format=absolute', '--git-path', 'index'];
  const ownIndex = readGit(checkout, query).toString().trim();
  try {
    // A capture that was killed may have left one, and numbers of processes come again.
    rmSync(index, { force: true });
    // A fresh repository may have no index yet; git then starts the copy from nothing.
    if (existsSync(ownIndex)) await copyIndex(ownIndex, index);
    if (untracked.length > 0) {
      // Intent to add records a path without its content, so the diff shows the file as wholly
      // new. Force is needed for a named file that the project ignores. The names go through
      // standard input, separated by NUL, so line breaks in them do no harm and a long list does
      // not exceed the limit of a command line.
      const options = [
        '--intent-to-add',
        '--force',
        '--pathspec-from-file=-',
        '--pathspec-file-nul',
      ];
      const input = untracked.join('\0');
      readGit(checkout, ['--literal-pathspecs', 'add', ...options], { input, variables });
    }
    // Hashing an empty tree object yields the id that git knows for it, in whichever hash format
    // the repository uses. Against it, every captured file appears as added.
    const from = base ?? readGit(checkout, ['hash-object', '-t', 'tree', '--stdin'], { input: '' });
    const command = [
      '--literal-pathspecs',
      '-c',
      'core.quotepath=true',
      'diff',
      ...DIFF_OPTIONS,
      from.toString().trim(),
      '--',
    ];
    return readGit(checkout, [...command, ...(pathspec ? [pathspec] : [])], { variables });
  } finally {
    // The lock stays behind when git is stopped while writing, so it is removed too, also after a
    // failure.
    for (const file of [index, `${index}.lock`]) rmSync(file, { force: true });
  }
}

/** Whether an earlier round has read all of it, as it is now. */
function isReviewed(
  cachePath: string,
  checkout: string,
  head: string,
  current: TreeIdentities,
  effort: ReviewEffort | undefined,
): boolean {
  // A missing cache is read as empty text and ends in false below, like one without a record of
  // identities.
  const cache = parseJson(readTextIfPresent(cachePath) ?? '');
  const cached = readMember(cache, 'identities');
  // A quicker round does not stand in for a more thorough one, even if no file has changed.
  if (!isRecord(cached) || !isAsThorough(readMember(cache, 'effort'), effort)) return false;
  // Values that are not text are dropped, so that the comparison works on strings alone.
  const known = Object.fromEntries(
    Object.entries(cached).flatMap(([path, it]) => (typeof it === 'string' ? [[path, it]] : [])),
  );
  // Two questions: whether a file differs from what was read, and whether one that is no longer in
  // the diff still lies on the disk.
  return (
    changedSince(known, current).length === 0 &&
    vanishedStillOnDisk(checkout, head, known, current).length === 0
  );
}
