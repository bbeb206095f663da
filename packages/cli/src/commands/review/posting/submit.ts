/** The only step that writes to a pull request. It can be repeated: what stands there is not posted again. */

import { upsertSessionPr } from '@tarn-code/core/git/platforms/sessionPullRequests';
import { getSidecarPath } from '@tarn-code/core/sessions/store/sessionPaths';
import { FINDING_SOURCES } from '@tarn-code/core/tools/findings';
import { withFileLock } from '@tarn-code/core/utils/files/fileLock';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import { findSections, splitDiffLines } from '../diff/diffParser.ts';
import type { PlanReport } from '../diff/planTypes.ts';
import { collectNewSideLines } from '../findings/anchors.ts';
import { readPlan } from '../lib/planFile.ts';
import { besidePlan, projectDirFromEnv } from '../lib/reviewPaths.ts';
import { operatorReviewSettings } from '../lib/reviewSettings.ts';
import { ArgumentError, readStepArguments } from '../lib/stepArguments.ts';
import type { PlatformPlace } from '../platforms/pullRequestPlace.ts';
import {
  axesOfClaim,
  carriedClaimLine,
  isUnverifiedClaim,
  readClaimHead,
  severityOf,
  withoutUnverifiedMark,
} from './commentText.ts';
import {
  type DraftedComment,
  planPrIdentity,
  type ReviewPayload,
  readPayload,
  readReviewState,
} from './composeInputs.ts';
import { type ComposedReview, composeReview } from './composeReview.ts';
import { readSignature } from './composeStep.ts';
import { postDovaReview } from './dovaPost.ts';
import { type PostedResult, postGithubReview, RefusedReviewError } from './githubPost.ts';
import { readField } from './inertMarkdown.ts';
import { writeBodyCritical } from './postedFindings.ts';
import { isDovaPlace, type PlatformFacts, readPlatformFacts } from './presubmit.ts';
import { BODY_MAX_CHARS } from './reviewBody.ts';
import { recordReceipt } from './submitReceipt.ts';
import { REVIEW_EVENTS } from './verdict.ts';
import { readTypedArguments, refuseWrite } from './writeAuthorization.ts';

/** Nothing was posted, for a reason that a program can read, too. */
class SubmitRefusal extends Error {
  override readonly name = 'SubmitRefusal';
  /**
   * A short fixed word such as `head-moved`, which `runSubmit` prints as JSON. The message goes to
   * stderr for people.
   */
  readonly reason: string;

  constructor(reason: string, message: string) {
    super(message);
    this.reason = reason;
  }
}

/**
 * Reads the arguments, then runs `submit` under a lock that belongs to the plan. A `SubmitRefusal`
 * becomes a JSON answer with exit code 3, so a caller can tell a deliberate refusal from a crash;
 * any other error passes through.
 */
export async function runSubmit(stepArguments: string[]): Promise<unknown> {
  // The skill may call `submit --plan …` unasked. In front of it the flag makes another command of it.
  const isAuthorized = stepArguments[0] === '--authorized';
  const rest = isAuthorized ? stepArguments.slice(1) : stepArguments;
  // Anywhere else the flag is an error and isn't ignored, and so is a form such as
  // `--authorized=yes`, even in front.
  if (rest.some(argument => argument.startsWith('--authorized'))) {
    throw new ArgumentError('--authorized must stand in front of --plan');
  }
  const { values } = readStepArguments(rest, { plan: { type: 'string' } });
  const { plan: planPath } = values;
  if (!planPath) throw new ArgumentError('--plan must name the plan of the review');
  try {
    // The `await` is needed: without it a rejection would leave this function without passing the
    // `catch`. The lock spans everything from reading the plan to writing the receipt.
    return await withFileLock(besidePlan(planPath, 'submit'), () => submit(planPath, isAuthorized));
  } catch (error) {
    if (!(error instanceof SubmitRefusal)) throw error;
    writeStderrLine(`submit: ${error.message}.`);
    // Setting the code, unlike calling `process.exit`, lets the returned JSON still be written.
    process.exitCode = 3;
    return JSON.stringify({ posted: false, reason: error.reason }, null, 2);
  }
}

/**
 * Goes from local checks to the permission to write, then to the state of the platform, and only
 * then posts. Each check throws a `SubmitRefusal`, so nothing has been sent when one of them
 * fails.
 */
async function submit(planPath: string, isAuthorized: boolean) {
  const plan = readPlan(planPath);
  const place = planPrIdentity(plan);
  if (!place) throw new SubmitRefusal('no-pull-request', 'this review is of no pull request');
  if (plan.nothingToReview) {
    throw new SubmitRefusal('nothing-to-review', 'there is nothing new to post');
  }
  const payload = readPayload(besidePlan(planPath, 'payload.json'), plan.runId);
  const refusal = refuseWrite({
    isAuthorized,
    commentsByDefault: operatorReviewSettings().comment,
    typed: readTypedArguments(),
    place,
  });
  const problems = listMisplaced(payload.comments, plan);
  if (problems.length > 0) throw new SubmitRefusal('inconsistent', problems.join('; '));
  // Thrown only after the places were checked, so a misplaced remark is reported even to a run
  // that may not post.
  if (refusal) throw new SubmitRefusal('not-authorized', refusal);

  const facts = readPlatformFacts(place);
  // The lines of the remarks were checked against the diff of the planned commit, and they may
  // mean something else in a newer one.
  if (facts.head !== plan.headSha) {
    throw new SubmitRefusal(
      'head-moved',
      `the author has pushed since: the review is about ${plan.headSha}, and the pull request stands at ${facts.head}. Review it again`,
    );
  }
  // Composes afresh at each attempt, because a changed payload or changed facts give another body
  // or event. The result is checked before it is sent, and a refusal from here isn't retried by
  // `postWhatIsTaken`.
  const post = (given: ReviewPayload, known: PlatformFacts) => {
    const composed = composeReview(planPath, plan, given, known, readSignature());
    const faults = inconsistencies(composed);
    if (faults.length > 0) throw new SubmitRefusal('inconsistent', faults.join('; '));
    const review = { planPath, runId: plan.runId, place, facts: known, composed };
    return { composed, posted: (isDovaPlace(place) ? postDovaReview : postGithubReview)(review) };
  };
  const { composed, posted } = postWhatIsTaken(post, payload, facts);
  // No new ids are given here; those already in the receipt stay, and the event, the run and the
  // address are added.
  recordReceipt(planPath, [], composed.event, { runId: plan.runId, url: posted.url });
  await keepWithSession(place, posted.url);
  // The head was compared before posting, but a push can still come in between. The review stands
  // by then, so this is a note and not a refusal.
  if (posted.head !== facts.head) {
    writeStderrLine('NOTE: the author has pushed while the review was posted.');
  }
  return { posted: true, event: composed.event, comments: posted.comments, url: posted.url };
}

/**
 * One attempt. A refusal by the platform comes out as an exception, a `RefusedReviewError`, whose
 * `part` tells what to change.
 */
type Post = (
  payload: ReviewPayload,
  facts: PlatformFacts,
) => { composed: ComposedReview; posted: PostedResult };

/** A review that GitHub takes in another form is better than none. */
function postWhatIsTaken(post: Post, payload: ReviewPayload, facts: PlatformFacts) {
  // Both changes last across attempts. If the approval is refused first and the remarks next, the
  // third attempt goes without either.
  let [given, known] = [payload, facts];
  for (let forms = 1; ; forms++) {
    try {
      return post(given, known);
    } catch (error) {
      const isLast = forms === MAX_FORMS;
      // When the whole review is refused, another form wouldn't help. Errors of other kinds aren't
      // retried here either.
      if (!(error instanceof RefusedReviewError) || error.part === 'all' || isLast) throw error;
      writeStderrLine(`NOTE: ${error.message}. It is posted in another form.`);
      if (error.part === 'approval') known = { ...facts, refusesApproval: true };
      else given = moveIntoBody(payload);
    }
  }
}

/** As it was meant, without remarks on lines, and without an approval. */
const MAX_FORMS = 3;

/**
 * Turns each remark on a line into an entry of the review state, so that it can appear in the
 * body. Critical ones join `bodyCriticals` and all others become deferred suggestions; the
 * returned payload has no comments left. Only the claim line is carried over, not the rest of the
 * remark.
 */
function moveIntoBody(payload: ReviewPayload): ReviewPayload {
  const { bodyCriticals, deferred, ...state } = readReviewState(payload.state);
  for (const { path, line, body } of payload.comments) {
    const claim = carriedClaimLine(body) ?? '';
    const {
      id = '',
      fixInduced,
      source: tag,
      title: field,
    } = readClaimHead(withoutUnverifiedMark(claim));
    // An unknown or absent tag counts as `review`. Searching the list also narrows the text to a
    // valid source.
    const source = FINDING_SOURCES.find(it => it === tag) ?? 'review';
    const title = readField(field);
    if (severityOf(body) === 'critical') {
      // Read from the claim as it stands, because the mark was taken off before its head was read.
      const isUnverified = isUnverifiedClaim(claim);
      const facts = { id, fixInduced, source, isUnverified, ...axesOfClaim(claim) };
      // The remark no longer hangs on its line, so the place is written out, as in `src/a.ts:12`.
      bodyCriticals.push(writeBodyCritical(facts, title, `${path}:${line}`));
    } else deferred.push({ id, file: path, line, severity: 'Suggestion', source, title });
  }
  return { ...payload, comments: [], state: { ...state, bodyCriticals, deferred } };
}

/**
 * Gathers all faults before returning, so one refusal names them together.
 */
function inconsistencies({ event, comments, body }: ComposedReview): string[] {
  const found: string[] = [];
  if (!REVIEW_EVENTS.includes(event)) {
    found.push(
      `computed \`event\` is ${JSON.stringify(event)}; GitHub accepts only ${REVIEW_EVENTS.join(', ')}`,
    );
  }
  // Trimming in `layOutBody` doesn't rule this out, since it leaves prose marked `keep` and one
  // entry of each other kept section, however long.
  if (body.length > BODY_MAX_CHARS) found.push('the body is too long');
  for (const [index, comment] of comments.entries()) {
    const fault = findShapeProblem(comment);
    if (fault) found.push(`comments[${index}] ${fault}`);
  }
  return found;
}

/**
 * The type is tested at run time because the other two checks need a string. The first fault found
 * is the one reported.
 */
function findShapeProblem({ body }: DraftedComment): string | undefined {
  if (typeof body !== 'string' || body.trim() === '') return 'has an empty body';
  if (severityOf(body) === null) return 'does not begin with its severity';
  return body.length > BODY_MAX_CHARS ? 'is too long' : undefined;
}

/** For one remark outside of the diff GitHub refuses the whole review. */
function listMisplaced(comments: readonly DraftedComment[], plan: PlanReport): string[] {
  const lines = splitDiffLines(readRegularText(plan.diffPathAbsolute));
  // Path and line are joined by a NUL, which no path can contain, so different pairs can't give
  // the same key.
  const places = new Set(
    findSections(lines).flatMap(file =>
      collectNewSideLines(lines, file).map(({ newLine }) => `${file.path}\0${newLine}`),
    ),
  );
  return comments.flatMap(({ path, line }, index) =>
    places.has(`${path}\0${line}`)
      ? []
      : [`comments[${index}] is on ${path}:${line}, which is no line of the diff`],
  );
}

async function keepWithSession(place: PlatformPlace, url: string): Promise<void> {
  const sessionId = process.env['TARN_CODE_SESSION_ID'];
  // Without a session there is nowhere to keep the link, and without an address nothing to keep.
  if (!sessionId || !url) return;
  try {
    const storage = { getProjectDir: () => projectDirFromEnv(process.env) };
    const sidecar = getSidecarPath(storage, 'pr', sessionId);
    // The fragment points at a single review, while the entry is for the pull request:
    // `pull/7#review-3` is kept as `pull/7`.
    const entry = { number: place.number, url: url.replace(/#.*/, ''), source: 'review' as const };
    await upsertSessionPr(sidecar, entry);
  } catch {
    // The review stands, and that is what counts.
  }
}
