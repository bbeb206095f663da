/** Which remarks on the change still stand. The platform may fail: then the report says so. */
import { listGit } from '@tarn-code/core/git/strictGit';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { describeChildFailure } from '@tarn-code/core/utils/process/childFailure';
import { cutText } from '@tarn-code/core/utils/text/formatters';
import { besidePlan, findReviewRoot } from '../lib/reviewPaths.ts';
import { ArgumentError, PLACE_OPTIONS, readStepArguments } from '../lib/stepArguments.ts';
import { assertWritableOutPath, writeStepFile } from '../lib/stepFiles.ts';
import { isOwnerRepo, readPositiveInteger } from '../lib/validators.ts';
import { ensureAuthenticated, setGhHost } from '../platforms/ghRunner.ts';
import { listAllPages, readGithubAccount, viewPullRequest } from '../platforms/githubReader.ts';
import { detectPlatformKind } from '../platforms/platform.ts';
import { type PlatformPlace, readPlace } from '../platforms/pullRequestPlace.ts';
import { commentBodyCommand } from './commentBodyCommand.ts';
import {
  classifyInlineThreads,
  extractCodeRefs,
  type StatusComment,
  summarizeThreads,
  type ThreadRecord,
} from './commentThreads.ts';

/**
 * Wrong arguments throw, while a failure to read the platform becomes the content of the file and
 * of the result, so the step itself still completes.
 */
export async function runCommentStatusStep(stepArguments: string[]) {
  const { values, positionals } = readStepArguments(stepArguments, PLACE_OPTIONS, 2);
  // A repository given as the second positional argument wins over --repo.
  const [number, ownerRepo = values.repo] = positionals;
  const kind = detectPlatformKind(values.host === undefined ? {} : { host: values.host });
  if (ownerRepo !== undefined && !isOwnerRepo(ownerRepo, kind)) {
    throw new ArgumentError('owner_repo must look like "owner/repo"');
  }
  if (kind === 'dova' && number !== undefined && readPositiveInteger(number) === undefined) {
    throw new ArgumentError('pr_number must be a positive integer (the Dova global MR id)');
  }
  const place = readPlace({ ...values, repo: ownerRepo }, number);
  const out = values.out ?? (values.plan && besidePlan(values.plan, 'comments.json'));
  if (!out) throw new ArgumentError('--out must name a file path');
  // Comes before the remarks are fetched, so that a refused output path shows early.
  assertWritableOutPath(out);

  // Asked again with the host of the resolved place; this answer, and not the first, chooses the
  // reader.
  const isDova = detectPlatformKind({ ...(place.host && { host: place.host }) }) === 'dova';
  const status = await readStatus(place, isDova);
  const path = writeStepFile(out, `${JSON.stringify(status, null, 2)}\n`);
  // The threads go into the file alone; the caller gets the path and the counts, or the error.
  return { commentsPath: path, ...('error' in status ? status : status.summary) };
}

/**
 * The common form of what the two readers deliver, so that describeRemarks can treat both
 * platforms alike.
 */
interface Remarks {
  author: string;
  headBefore: string;
  headAfter: string;
  comments: StatusComment[];
  /** Whose account the review uses. Asked only when there are remarks. */
  getReviewer: () => string;
}

async function readStatus(place: PlatformPlace, isDova: boolean) {
  try {
    const remarks = isDova ? await readDovaRemarks(place) : readGithubRemarks(place);
    return describeRemarks(remarks, place, isDova);
  } catch (error) {
    return { error: describeChildFailure(error) };
  }
}

function readGithubRemarks({ number, ownerRepo, host }: PlatformPlace): Remarks {
  // The host has to be set before the login check and the requests that follow.
  setGhHost(host);
  ensureAuthenticated();
  const view = viewPullRequest(number, ownerRepo, ['author', 'headRefOid']);
  const headBefore = readText(view, 'headRefOid') ?? '';
  // Listed between the two readings of the head, so that a push in the meantime shows as a
  // difference between headBefore and headAfter.
  const listed = listAllPages(`repos/${ownerRepo}/pulls/${number}/comments`);
  return {
    author: readText(readMember(view, 'author'), 'login') ?? '',
    headBefore,
    headAfter: readAgain(headBefore, () =>
      readText(viewPullRequest(number, ownerRepo, ['headRefOid']), 'headRefOid'),
    ),
    comments: listed.flatMap(comment => (isRecord(comment) ? toStatusComment(comment) : [])),
    getReviewer: readGithubAccount,
  };
}

async function readDovaRemarks({ number, ownerRepo }: PlatformPlace): Promise<Remarks> {
  const { dovaWhoamiAccount } = await import('@tarn-code/core/git/platforms/dova');
  const dova = await import('../platforms/dovaReader.ts');
  const account = dovaWhoamiAccount();
  const view = dova.viewMergeRequest(number, ownerRepo);
  const headBefore = dova.readHead(view);
  const comments = dova.listMrComments(number, ownerRepo).map(dova.dovaCommentToStatusComment);
  return {
    author: dova.dovaAccountName(readMember(view, 'author')),
    headBefore,
    headAfter: readAgain(headBefore, () => dova.readHead(dova.viewMergeRequest(number, ownerRepo))),
    comments,
    // The account was already read above, where a failure ends in an error report. On GitHub it is
    // asked for later, and a failure there is tolerated.
    getReviewer: () => account,
  };
}

/**
 * Keeps the value at hand if the reading throws or yields nothing, so that a failed second look
 * does not cost the whole report.
 */
function readAgain(before: string, read: () => string | undefined): string {
  try {
    return read() || before;
  } catch {
    return before;
  }
}

function toStatusComment(comment: Readonly<Record<string, unknown>>): StatusComment[] {
  const { id, line, original_line: originalLine, in_reply_to_id: repliesTo } = comment;
  // The id ties answers to their remark, so an entry without a number for it is left out. The
  // array of none or one fits the flatMap of the caller.
  if (typeof id !== 'number') return [];
  const [commit, originalCommit] = ['commit_id', 'original_commit_id'].map(it =>
    readText(comment, it),
  );
  return [
    {
      id,
      user: { login: readText(comment['user'], 'login') ?? '' },
      body: readText(comment, 'body') ?? '',
      path: readText(comment, 'path') ?? '',
      line: typeof line === 'number' ? line : null,
      original_line: typeof originalLine === 'number' ? originalLine : null,
      ...(commit && { commit_id: commit }),
      ...(originalCommit && { original_commit_id: originalCommit }),
      ...(typeof repliesTo === 'number' && { in_reply_to_id: repliesTo }),
      created_at: readText(comment, 'created_at') ?? '',
      subject_type: comment['subject_type'] === 'file' ? 'file' : 'line',
    },
  ];
}

function describeRemarks(
  { author, headBefore, headAfter, comments, getReviewer }: Remarks,
  place: PlatformPlace,
  isDova: boolean,
) {
  const reviewer = comments.length > 0 ? readAgain('', getReviewer) : '';
  const threads = classifyInlineThreads(comments, reviewer);
  const { repliesByRoot, openBlockerRoots, repliedBlockerRoots } = threads;
  // Holds the comment objects themselves; the lookup below works because the roots come from the
  // same lists.
  const blockers = new Set([...openBlockerRoots, ...repliedBlockerRoots]);
  // Made once for the whole report, so that the threads share its memory of commits.
  const hasChanged = compareWithHead(headAfter);
  const showText = (comment: StatusComment) => {
    if (comment.body.length <= MAX_BODY) return { body: comment.body };
    const readBody = commentBodyCommand(comment.id, 'inline', { ...place, isDova });
    return { body: cutText(comment.body, MAX_BODY), readBody };
  };
  // What stands in the way comes first, and what nobody has answered before the rest.
  const roots = [
    ...openBlockerRoots,
    ...repliedBlockerRoots,
    ...threads.openRoots,
    ...threads.repliedRoots,
  ];
  const records = roots.map((root): ThreadRecord => {
    const replies = repliesByRoot.get(root.id) ?? [];
    // A remark on a whole file needs no line, so a null line means outdated just for remarks on a
    // line. For an outdated one git is not asked: its code counts as changed.
    const outdated = root.subject_type === 'line' && root.line === null;
    return {
      id: root.id,
      author: root.user.login,
      ...showText(root),
      createdAt: root.created_at,
      anchor: {
        path: root.path,
        line: root.line,
        originalLine: root.original_line,
        outdated,
      },
      isBlocker: blockers.has(root),
      code: {
        changedSinceComment: outdated || hasChanged(root),
        refs: extractCodeRefs(root.body),
      },
      replies: replies.map(reply => ({
        id: reply.id,
        author: reply.user.login,
        ...showText(reply),
      })),
      authorReplied: author !== '' && replies.some(reply => reply.user.login === author),
    };
  });
  return {
    author,
    head: headAfter,
    // Remarks that came meanwhile may be about other code.
    headMovedDuringRead: headBefore !== headAfter,
    summary: summarizeThreads(records),
    threads: records,
  };
}

/**
 * A text of 1000 characters is shown whole; one of 1001 is cut and gets a command that prints all
 * of it.
 */
const MAX_BODY = 1_000;

/** Asks once for each commit on which somebody has remarked something. */
function compareWithHead(head: string) {
  const root = findReviewRoot();
  const changedSince = new Map<string, ReadonlySet<string> | undefined>();
  return ({ path, original_commit_id: commit }: StatusComment): boolean | 'unknown' => {
    // Only a full lowercase hash goes on to git, so a short name, or a text that git would take
    // for an option, yields `unknown`.
    if (!commit || !/^[\da-f]{40,64}$/.test(commit)) return 'unknown';
    if (!changedSince.has(commit)) {
      // Without rename detection a moved file is listed under its old path too, which is the one
      // the remark may know. With `-z` git leaves unusual characters in paths unquoted.
      const query = ['diff', '--name-only', '-z', '--no-renames', commit, head, '--'];
      const paths = listGit(root, query);
      // A failed query is stored as undefined as well, so has() above finds it and git is not
      // asked twice.
      changedSince.set(commit, paths && new Set(paths));
    }
    // False means that the file is not among the changed ones; a failed query falls through to
    // `unknown`.
    return changedSince.get(commit)?.has(path) ?? 'unknown';
  };
}
