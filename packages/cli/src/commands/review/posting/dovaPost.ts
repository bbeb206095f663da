/** Posts a review on Dova, remark by remark. One that was broken off goes on where it ended. */
import { createMrComment, DovaPartialPostError } from '../platforms/dovaComments.ts';
import { dovaReader, dovxCause, readHead, viewMergeRequest } from '../platforms/dovaReader.ts';
import { carriedClaimLine, severityOf } from './commentText.ts';
import type { DraftedComment } from './composeInputs.ts';
import type { PostedResult, ReviewToPost } from './githubPost.ts';
import { isOwn, listPostedReviews } from './postedReviews.ts';
import { listPresubmitComments, standsAlready } from './presubmit.ts';
import { recordReceipt } from './submitReceipt.ts';

/**
 * Posts each remark as a comment of its own, Criticals first, and then a summary with the body and
 * the remarks whose place was refused. Remarks and a summary that already stand are skipped, which
 * lets a second call continue after a failure. The nested functions share the list of standing
 * comments and the progress so far, and a failure is thrown with that progress in it. The summary
 * has to come last, since only then is it known which remarks need to move into it.
 */
export function postDovaReview(review: ReviewToPost): PostedResult {
  const { planPath, runId, place, facts, composed } = review;
  const { number, ownerRepo } = place;
  const { comments, event } = composed;
  let standing = listPresubmitComments(place, facts.head);
  const [postedInline, ids]: [DraftedComment[], number[]] = [[], []];
  const relocated: string[] = [];

  /** Whether it stands there now. */
  const create = (comment: DraftedComment): boolean => {
    try {
      const id = createMrComment(number, ownerRepo, comment.body, comment);
      // A call that gives no id still counts as posted, but there is nothing to write a receipt
      // for. With an id, the receipt is written at once, so a later failure does not lose it.
      if (id !== undefined) {
        ids.push(id);
        recordReceipt(planPath, [id], event);
      }
      return true;
    } catch (error) {
      // The call may have failed after the comment was taken. Reading the list again first avoids
      // posting it twice, and only a comment that is really absent is judged by its error: a
      // refused place returns false, anything else ends the run.
      standing = listPresubmitComments(place, facts.head);
      if (standsAlready(comment, standing, facts.account)) return true;
      if (PLACE_REFUSED.test(dovxCause(error))) return false;
      throw partialError(error, false);
    }
  };
  // postedInline also counts remarks found standing from before, while ids holds only those
  // created by this call, so the two may differ in length.
  const partialError = (error: unknown, isAmbiguous: boolean) =>
    new DovaPartialPostError(
      `${postedInline.length} of ${comments.length} remarks stand on the merge request, the next one failed: ${dovxCause(error)}. Call submit again: it goes on from there`,
      { postedInline, inlineCommentIds: ids, summaryPosted: false, ambiguous: isAmbiguous },
    );

  const isCritical = ({ body }: DraftedComment) => severityOf(body) === 'critical';
  // Both filters keep the given order within their group. If posting breaks off, the Criticals
  // have had their turn first.
  const gravestFirst = [...comments.filter(isCritical), ...comments.filter(it => !isCritical(it))];
  for (const comment of gravestFirst) {
    if (standsAlready(comment, standing, facts.account) || create(comment))
      postedInline.push(comment);
    else relocated.push(relocatedDovaCriticalEntry(comment));
  }
  // The summary is recognised by the run id in its ledger, so one from another run does not stop
  // this one from being posted.
  const isDone = listPostedReviews(place).some(
    it => isOwn(it, facts.account) && it.ledger.run === runId,
  );
  if (!isDone) {
    const list = relocated.map(entry => `- ${entry}\n`).join('');
    try {
      const id = createMrComment(number, ownerRepo, (list && `${list}\n`) + composed.body);
      if (id !== undefined) recordReceipt(planPath, [id], event);
    } catch (error) {
      // Ambiguous, unlike a failed remark, because nothing has been read again to see whether the
      // summary arrived.
      throw partialError(error, true);
    }
  }
  return {
    url: dovaReader.composeUrl(number, ownerRepo),
    comments: postedInline.length,
    head: readHeadAgain(number, ownerRepo) ?? facts.head,
  };
}

const PLACE_REFUSED = /\b(?:400|422)\b|invalid (?:line|position)|not (?:in|part of) the diff/i;

/** A finding that can't stand on its line goes into the summary. */
function relocatedDovaCriticalEntry({ path, line, body }: DraftedComment): string {
  // A claim that opens a code fence would swallow the entries after it, so the word "finding"
  // stands in its place. An empty path or one with a line break would break the list entry and
  // becomes "(no path)".
  const claim = carriedClaimLine(body)?.trim();
  const isShown = claim && !/^(?:`{3,}|~{3,})/.test(claim);
  const place = /^[^\r\n]+$/.test(path) ? path : '(no path)';
  return `${isShown ? claim : 'finding'} — ${place}:${line}`;
}

/**
 * By now the review is posted, so a failure here must not look like a failed post. The caller
 * falls back to the head it knew before.
 */
function readHeadAgain(number: number, ownerRepo: string): string | undefined {
  try {
    return readHead(viewMergeRequest(number, ownerRepo));
  } catch {
    return undefined;
  }
}
