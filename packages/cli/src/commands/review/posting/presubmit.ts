/** What already stands on a pull request, and how its checks have ended. */
import { dovaWhoamiAccount } from '@tarn-code/core/git/platforms/dova';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { isLedgerId } from '../findings/ledgerIds.ts';
import { extractStatusChecks } from '../platforms/dovaComments.ts';
import {
  dovaAccountName,
  listMrComments,
  type MrComment,
  readHead,
  viewMergeRequest,
} from '../platforms/dovaReader.ts';
import { setGhHost } from '../platforms/ghRunner.ts';
import { listAllPages, readGithubAccount, viewPullRequest } from '../platforms/githubReader.ts';
import { detectPlatformKind } from '../platforms/platform.ts';
import type { PlatformPlace } from '../platforms/pullRequestPlace.ts';
import { carriedClaimLine, readClaimHead, withoutUnverifiedMark } from './commentText.ts';

export type CheckClass = 'any_failure' | 'no_checks' | 'all_pending' | 'all_pass';

export interface PlatformFacts {
  /** As whom the review is posted. */
  account: string;
  author: string;
  head: string;
  checks: CheckClass;
  /** The platform lets this account approve nothing. */
  refusesApproval?: boolean;
}

/**
 * A missing host is left out of the argument instead of being passed as `undefined`.
 */
export function isDovaPlace({ host }: PlatformPlace): boolean {
  return detectPlatformKind(host === undefined ? {} : { host }) === 'dova';
}

export function readPlatformFacts(place: PlatformPlace): PlatformFacts {
  const { number, ownerRepo, host } = place;
  if (isDovaPlace(place)) {
    const view = viewMergeRequest(number, ownerRepo);
    return {
      account: dovaWhoamiAccount(),
      author: dovaAccountName(readMember(view, 'author')),
      head: readHead(view),
      checks: classifyDovaChecks(extractStatusChecks(view) ?? []).class,
    };
  }
  // Set before the reads of this branch, as none of the calls below is given the host.
  setGhHost(host);
  const view = viewWithChecks(number, ownerRepo);
  const rollup = readMember(view, 'statusCheckRollup');
  return {
    account: readGithubAccount(),
    author: readText(readMember(view, 'author'), 'login') ?? '',
    head: readText(view, 'headRefOid') ?? '',
    // They are told in the same words there.
    checks: classifyDovaChecks(
      Array.isArray(rollup) ? rollup.filter(isRecord).filter(check => !isOwnRun(check)) : [],
    ).class,
  };
}

/** Some keys may see the pull request and not its checks. */
function viewWithChecks(number: number, ownerRepo: string): unknown {
  const fields = ['headRefOid', 'author'];
  try {
    return viewPullRequest(number, ownerRepo, [...fields, 'statusCheckRollup']);
  } catch {
    // Without the rollup the caller finds no array and classifies an empty list, so the class is
    // `no_checks`. An error of this second request goes up to the caller.
    return viewPullRequest(number, ownerRepo, fields);
  }
}

/** On a build server the review is a check itself, and would wait for its own end. */
function isOwnRun(check: StatusCheck): boolean {
  const runId = process.env['GITHUB_RUN_ID'];
  // The slashes on both sides keep run 12 from matching `/runs/123/`, and the added one lets an
  // address match that ends with the id. Without a run id no check is its own.
  return Boolean(runId) && `${readText(check, 'detailsUrl')}/`.includes(`/runs/${runId}/`);
}

export interface CheckSummary {
  class: CheckClass;
  failedCheckNames: string[];
  skippedCheckNames: string[];
  totalChecks: number;
}

type StatusCheck = Readonly<Record<string, unknown>>;

/**
 * Sorts each check by its state into failed, not run, passed or pending. A state in none of the
 * known sets is pending, so an unknown word cannot turn into a pass. Names are collected in sets,
 * so two failed checks of one name are listed once, while `totalChecks` counts both.
 */
export function classifyDovaChecks(checks: readonly StatusCheck[]): CheckSummary {
  const [failed, skipped] = [new Set<string>(), new Set<string>()];
  let [executed, isPending] = [0, false];
  for (const [index, check] of checks.entries()) {
    const name = readText(check, 'name') ?? readText(check, 'context') ?? `check ${index + 1}`;
    const state = dovaCheckState(check);
    if (FAILING.has(state)) failed.add(name);
    else if (NOT_RUN.has(state)) skipped.add(name);
    else if (PASSING.has(state)) executed++;
    else isPending = true;
  }
  return {
    class: classOf(failed.size > 0, isPending, executed),
    failedCheckNames: [...failed],
    skippedCheckNames: [...skipped],
    totalChecks: checks.length,
  };
}

/**
 * The order matters: one failed and one queued check give `any_failure`, and one passed and one
 * queued give `all_pending`. Skipped checks do not count as executed, so a list of nothing else is
 * `no_checks`.
 */
function classOf(hasFailed: boolean, isPending: boolean, executed: number): CheckClass {
  if (hasFailed) return 'any_failure';
  if (isPending) return 'all_pending';
  return executed === 0 ? 'no_checks' : 'all_pass';
}

function dovaCheckState(check: StatusCheck): string {
  const words = ['conclusion', 'result', 'state', 'status']
    .map(key => readText(check, key)?.trim().toLowerCase())
    .filter(Boolean);
  // The first known word wins, in the order of the keys above. A conclusion `strange` with the
  // status `passed` gives `passed`. With no known word the first one found is returned, so an
  // empty conclusion with `IN_PROGRESS` gives `in_progress`, which counts as pending.
  return words.find(word => word && KNOWN_STATES.some(set => set.has(word))) ?? words[0] ?? '';
}

const PASSING: ReadonlySet<string> = new Set([
  'success',
  'successful',
  'succeeded',
  'passed',
  'pass',
  'ok',
]);
/**
 * Runs that were cancelled or went stale count as failures, not as skipped.
 */
const FAILING: ReadonlySet<string> = new Set([
  'failure',
  'failed',
  'fail',
  'error',
  'timed_out',
  'cancelled',
  'canceled',
  'action_required',
  'startup_failure',
  'stale',
]);
const NOT_RUN: ReadonlySet<string> = new Set([
  'skipped',
  'neutral',
  'not_run',
  'disabled',
  'manual',
]);
/**
 * `completed` is in none of the sets, because it tells that a run has ended and not how. A check
 * with no other word is therefore pending.
 */
const KNOWN_STATES = [PASSING, FAILING, NOT_RUN];

export interface PresubmitComment {
  id: unknown;
  body: string;
  path: string;
  line?: number;
  /** Empty when the line has changed since. */
  commit_id: string;
  in_reply_to_id?: unknown;
  user: { login: string };
}

/**
 * `head` is used only for Dova, so a caller that needs just the author and the text can pass an
 * empty one.
 */
export function listPresubmitComments(place: PlatformPlace, head: string): PresubmitComment[] {
  const { number, ownerRepo } = place;
  if (isDovaPlace(place)) {
    return listMrComments(number, ownerRepo).map(it => dovaCommentToPresubmitComment(it, head));
  }
  return listAllPages(`repos/${ownerRepo}/pulls/${number}/comments`).map(comment => {
    // Only a number is taken over. Otherwise the property is absent, not null.
    const line = readMember(comment, 'line');
    return {
      id: readMember(comment, 'id'),
      body: readText(comment, 'body') ?? '',
      path: readText(comment, 'path') ?? '',
      ...(typeof line === 'number' && { line }),
      commit_id: readText(comment, 'commit_id') ?? '',
      in_reply_to_id: readMember(comment, 'in_reply_to_id'),
      user: { login: readText(readMember(comment, 'user'), 'login') ?? '' },
    };
  });
}

/**
 * The commit is not read from the comment: one that is not outdated is taken to stand on `head`.
 * The text is looked for in `note` first and then in `body`.
 */
export function dovaCommentToPresubmitComment(comment: MrComment, head: string): PresubmitComment {
  const { id, line, outdated, parentNoteId, author } = comment;
  return {
    id,
    body: readText(comment, 'note') ?? readText(comment, 'body') ?? '',
    path: readText(comment, 'path') ?? '',
    ...(typeof line === 'number' && { line }),
    commit_id: outdated === true ? '' : head,
    in_reply_to_id: parentNoteId,
    user: { login: dovaAccountName(author) },
  };
}

/** The ids under which a remark is known in the memory of the review: one, or none. */
export function extractCarriedIds(body: string): string[] {
  const line = carriedClaimLine(body);
  const id = line === null ? undefined : readClaimHead(line).id;
  // An id that is read but has not the form of a ledger id is treated like none.
  return isLedgerId(id) ? [id] : [];
}

type PostedText = Pick<PresubmitComment, 'path' | 'body'>;

/** An id alone does not say that much: after a lost memory the numbers begin anew. */
export function standsAlready(
  comment: PostedText,
  standing: readonly PresubmitComment[],
  account: string,
): boolean {
  const [id] = extractCarriedIds(comment.body);
  // Account, file, id and title must all agree. `R1-1` in the same file with another title is a
  // different finding and does not stop the new remark.
  return standing.some(
    ({ user, path, body }) =>
      user.login.toLowerCase() === account.toLowerCase() &&
      path === comment.path &&
      extractCarriedIds(body)[0] === id &&
      titleOf(body) === titleOf(comment.body),
  );
}

/**
 * The mark is dropped, so a remark once posted as unverified still matches the same claim without
 * it. Escapes stay in the title, which does no harm as both sides are read the same way.
 */
function titleOf(body: string): string {
  return readClaimHead(withoutUnverifiedMark(carriedClaimLine(body) ?? '')).title;
}
