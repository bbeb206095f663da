/** Posts a review on GitHub with one call, once. */
import { sleepSync } from '@tarn-code/core/utils/async/sleepSync';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { describeChildFailure } from '@tarn-code/core/utils/process/childFailure';
import { execGhOnce } from '../platforms/ghRunner.ts';
import { githubReader, viewPullRequest } from '../platforms/githubReader.ts';
import type { PlatformPlace } from '../platforms/pullRequestPlace.ts';
import type { ComposedReview } from './composeReview.ts';
import { isOwn, listPostedReviews } from './postedReviews.ts';
import { listPresubmitComments, type PlatformFacts, standsAlready } from './presubmit.ts';

/**
 * Looks for a review by the same account and run before posting, so a repeated call returns the
 * one that stands. Otherwise the body and the remarks not yet on the pull request go out in a
 * single request. A failed request is either a clear refusal, thrown as RefusedReviewError with
 * the part that was not taken, or an open question, which is settled by looking for the review
 * again after short waits.
 */
export interface ReviewToPost {
  planPath: string;
  runId: string;
  place: PlatformPlace;
  facts: PlatformFacts;
  composed: ComposedReview;
}

export interface PostedResult {
  url: string;
  /**
   * For a review found standing before the call this is the number of composed remarks, otherwise
   * the number sent, without those that stood already.
   */
  comments: number;
  /** Where the pull request stands after it. */
  head: string;
}

export function postGithubReview({ runId, place, facts, composed }: ReviewToPost): PostedResult {
  const { number, ownerRepo } = place;
  // Used before the call and again after an unclear failure, so both look for the same account and
  // run.
  const find = () => findOwnReview(place, runId, facts.account);
  const page = githubReader.composeUrl(number, ownerRepo);
  const standing = find();
  if (standing) {
    return { url: standing.url ?? page, comments: composed.comments.length, head: facts.head };
  }
  const posted = listPresubmitComments(place, facts.head);
  const comments = composed.comments
    .filter(comment => !standsAlready(comment, posted, facts.account))
    .map(({ path, line, body }) => ({ path, line, side: 'RIGHT', body }));
  const { event, body } = composed;
  // commit_id ties the remarks to the head in the facts, even if the branch has moved on. The text
  // goes through standard input, so a long review does not meet the length limit of a command
  // line.
  const input = JSON.stringify({ commit_id: facts.head, event, body, comments });
  const command = [
    'api',
    '-X',
    'POST',
    `repos/${ownerRepo}/pulls/${number}/reviews`,
    '--input',
    '-',
  ];
  let url: string;
  try {
    url = readText(parseJson(execGhOnce(command, input)), 'html_url') ?? page;
  } catch (error) {
    const cause = describeChildFailure(error);
    // A refusal is told apart first, because waiting for a review that was turned down would be
    // useless.
    if (isRefusal(error)) throw new RefusedReviewError(cause, readSaid(error));
    url = findAfterFailure(find, cause, page);
  }
  return { url, comments: comments.length, head: readHeadAgain(place) ?? facts.head };
}

/** The review stands, whatever comes of this. */
function readHeadAgain({ number, ownerRepo }: PlatformPlace): string | undefined {
  try {
    return readText(viewPullRequest(number, ownerRepo, ['headRefOid']), 'headRefOid');
  } catch {
    return undefined;
  }
}

/**
 * If several reviews match, the last in the list is taken.
 */
function findOwnReview(place: PlatformPlace, runId: string, account: string) {
  return listPostedReviews(place).findLast(it => isOwn(it, account) && it.ledger.run === runId);
}

/** The server has understood the call and said no. After anything else the review may stand there. */
function isRefusal(error: unknown): boolean {
  // "(HTTP 422)" and "(HTTP 404)" match. 408 is left out because a timeout does not tell whether
  // the review was taken, and "(HTTP 502)" does not match for the same reason.
  return /\(HTTP 4(?!08)\d\d\)/.test(readSaid(error));
}

function readSaid(error: unknown): string {
  return `${readMember(error, 'stderr')}\n${readMember(error, 'stdout')}`;
}

/** Nothing of it stands on the pull request. */
export class RefusedReviewError extends Error {
  override readonly name = 'RefusedReviewError';
  /** What GitHub does not take. */
  readonly part: 'places' | 'approval' | 'all';

  constructor(cause: string, said: string) {
    super(`GitHub has refused the review: ${cause}`);
    // Approval is tested before places, so a 422 that speaks of both counts as approval. A refusal
    // with another status, such as 403, is "all", whatever words it contains.
    const isUnprocessable = said.includes('(HTTP 422)');
    if (isUnprocessable && /approve/i.test(said)) this.part = 'approval';
    else
      this.part = isUnprocessable && /\b(?:line|position|path|diff)/i.test(said) ? 'places' : 'all';
  }
}

/** A review that was taken may take a moment to be seen. */
function findAfterFailure(
  find: () => { url?: string } | undefined,
  cause: string,
  page: string,
): string {
  // Blocks the process between looks, which come about 0.5, 2.5 and 7.5 seconds after the failure,
  // plus the time the lookups take. The first hit ends the waiting.
  for (const delay of LOOK_DELAYS_MS) {
    sleepSync(delay);
    const found = find();
    if (found) return found.url ?? page;
  }
  // A plain Error, not a RefusedReviewError, as it remains open whether the review will appear.
  throw new Error(
    `GitHub has given no clear answer (${cause}), and no review stands there yet. Call submit again in a minute: it looks first`,
  );
}

const LOOK_DELAYS_MS = [500, 2_000, 5_000];
