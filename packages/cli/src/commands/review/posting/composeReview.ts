/** Composes what is posted: the verdict, the body, and the remarks on lines. */
import { maskSecrets } from '@tarn-code/core/utils/text/secretPatterns';
import type { PlanReport } from '../diff/planTypes.ts';
import {
  BLOCKING_STREAK,
  type ConvergenceAssessment,
  convergenceAssessment,
  countStreak,
  findSuccessorChains,
  isChurning,
  nonConvergenceCritical,
  type RoundCensus,
  renderSuccessorChain,
} from '../findings/convergence.ts';
import { LEDGER_MAX_ROUND } from '../findings/ledgerIds.ts';
import { type ReviewLedger, writeLedgerMarker } from '../findings/ledgerMarker.ts';
import { readPreviousRound } from '../findings/localLedger.ts';
import { readReviewRecord } from '../lib/reviewRecords.ts';
import {
  isUnverifiedClaim,
  linkifyCommentRefs,
  markUnverified,
  quotedProse,
  readClaimHead,
  stripFooterSpans,
  stripTrailingFooter,
  withoutUnverifiedMark,
} from './commentText.ts';
import {
  type Bilingual,
  criticalFloorKind,
  type DeferralSplit,
  renderDeferredEntry,
  sameInBoth,
  splitDeferralChannel,
} from './composeGates.ts';
import {
  type DraftedComment,
  planPrIdentity,
  type ReviewPayload,
  type ReviewState,
  readReviewState,
} from './composeInputs.ts';
import { type EarlierFindings, judgeEarlierFindings } from './earlierFindings.ts';
import { readEvidence } from './evidence.ts';
import { markdownField, readField } from './inertMarkdown.ts';
import {
  countCensus,
  listInduced,
  listPostedFindings,
  type PostedFinding,
  toLedgerEntries,
} from './postedFindings.ts';
import type { PlatformFacts } from './presubmit.ts';
import { type BodySection, describeTrimming, layOutBody } from './reviewBody.ts';
import { reviewFooter } from './reviewFooter.ts';
import { listUnchecked } from './uncheckedParts.ts';
import { decideVerdict, type ReviewEvent, type Verdict } from './verdict.ts';

/**
 * Turns a plan and the drafted payload into the event, the body and the line comments of a review.
 * `judgeRound` runs first and settles everything that depends on earlier rounds: the floor, the
 * cleaned comments, the split of deferred entries and the streak. The verdict is then decided from
 * counts over that result, and the section builders only read it. Each entry is masked and linked
 * before the body is laid out. For a pull request the body ends with a ledger marker, which
 * carries this round's findings and number on to the next one.
 */
export interface ReviewSignature {
  attribution: boolean;
  modelId: string | undefined;
  version: string;
}

export interface ComposedReview {
  event: ReviewEvent;
  body: string;
  cappedBy?: string;
  /** Only what is grave was posted. */
  floorEnforced: boolean;
  comments: DraftedComment[];
  notChecked: string[];
  /** What the model has to pass on. */
  notes: string[];
}

export function composeReview(
  planPath: string,
  plan: PlanReport,
  payload: ReviewPayload,
  platform: PlatformFacts | undefined,
  signature: ReviewSignature,
): ComposedReview {
  const round = judgeRound(planPath, plan, payload, signature);
  const evidence = readEvidence(planPath, plan);
  const { state, posted, earlier, split } = round;
  // Taken from the line comments and the body Criticals together, since `posted` is listed from
  // both.
  const criticals = posted.filter(({ severity }) => severity === 'Critical');
  const unverified = criticals.filter(({ claim }) => isUnverifiedClaim(claim));
  const open = earlier.open.filter(({ sev }) => sev === 'C');
  const openUnverified = open.filter(({ u }) => u);
  // Each Critical goes into one count. With 3 posted, 1 of them marked unverified, and a stuck
  // round, 3 - 1 + 1 = 3 are confirmed; the marked one joins the relocated and the earlier
  // unverified ones. Without platform facts the review is not treated as the user's own.
  const verdict = decideVerdict({
    effort: plan.effort,
    isOwn: platform !== undefined && nameOf(platform.account) === nameOf(platform.author),
    confirmedCriticals: criticals.length - unverified.length + (round.isStuck ? 1 : 0),
    unverifiedCriticals: unverified.length + split.relocated.length + openUnverified.length,
    openCriticals: open.length - openUnverified.length,
    cannotTell: state.cannotTell.length,
    contextUnavailable: state.contextUnavailable,
    checks: platform?.checks,
    refusesApproval: platform?.refusesApproval === true,
    evidence,
  });
  const unchecked = listUnchecked(plan, evidence, state);
  const pictures = readReviewRecord(planPath, plan, 'assets.json')?.links ?? [];
  const place = planPrIdentity(plan);
  // Masking comes first, so a link is built from text that no longer holds a secret. Without a
  // pull request no links are made.
  const finish = (text: string) => linkifyCommentRefs(maskSecrets(text, '***'), place);
  const sections = [
    openWith(verdict),
    listBodyCriticals(round, signature),
    describeUnchecked(unchecked, plan),
    describeEarlierRounds(round, criticals.length + open.length),
    listDeferred(split),
    {
      rank: 1,
      heading: { en: 'Pictures', zh: '图片' },
      entries: pictures.map(sameInBoth),
    } as const,
  ].map(section => ({
    ...section,
    entries: section.entries.map(({ en, zh }) => ({ en: finish(en), zh: finish(zh) })),
  }));
  const { attribution, modelId, version } = signature;
  const footer = attribution && modelId ? [reviewFooter(modelId, version)] : [];
  // `whole` is recorded only when coverage is complete, so that a partial reading is not taken for
  // a full one later.
  const ledger = {
    ...round.ledger,
    ...(evidence.coverage?.complete && { whole: plan.effort ?? 'medium' }),
  };
  // What only the user reads needs neither.
  const end = place ? [...footer, writeLedgerMarker(ledger)].join('\n\n') : '';
  const body = layOutBody(sections, end, plan.prDescriptionHasHan === true);
  const trimming = describeTrimming(body.droppedRanks);
  // The floor counts as enforced only if something was really deferred; a raised floor with
  // nothing held back reports false.
  return {
    event: verdict.event,
    body: body.text,
    ...(verdict.cappedBy && { cappedBy: verdict.cappedBy.en }),
    floorEnforced: round.isFloorRaised && split.deferred.length > 0,
    comments: round.comments,
    notChecked: unchecked.map(({ en }) => readField(en)),
    notes: trimming ? [trimming] : [],
  };
}

interface JudgedRound {
  state: ReviewState;
  previous: ReviewLedger | undefined;
  /**
   * The cleaned comments, which are also the ones posted, not those of the payload.
   */
  comments: DraftedComment[];
  posted: PostedFinding[];
  earlier: EarlierFindings;
  split: DeferralSplit;
  /**
   * `induced` stays undefined here when it is not known, while the ledger stores 0 for it.
   */
  census: RoundCensus;
  isFloorRaised: boolean;
  /** Mending brings faults again and again. */
  isStuck: boolean;
  /** What the next round will know. */
  ledger: ReviewLedger;
}

function judgeRound(
  planPath: string,
  plan: PlanReport,
  payload: ReviewPayload,
  signature: ReviewSignature,
): JudgedRound {
  // Comes first because it throws on a malformed state, before anything else is worked out.
  const state = readReviewState(payload.state);
  const previous = readPreviousRound(planPath, plan);
  // Without an earlier record this is round 1. At the upper limit the number stays where it is.
  const round = Math.min((previous?.round ?? 0) + 1, LEDGER_MAX_ROUND);
  // With the default floor, a previous round of 5 makes this the sixth, which raises the floor by
  // itself. A churning record can raise it earlier.
  const floorKind = criticalFloorKind({
    floor: state.severityFloor,
    contextUnavailable: state.contextUnavailable,
    previousRound: round - 1,
    isSignalled: isChurning(previous),
  });
  // Cleaned before the findings are listed, so that the ledger describes the text that is posted.
  const comments = normalizeInlineComments(payload.comments, signature);
  const posted = listPostedFindings(comments, state.bodyCriticals);
  // A raised floor of whatever kind lets a Critical wait, provided its axes allow it; the others
  // are relocated into the body.
  const split = splitDeferralChannel(state.deferred, floorKind !== undefined);
  const earlier = judgeEarlierFindings(planPath, plan, previous, state);
  const census = countCensus(posted, payload, round);
  const streak = countStreak(census, previous?.streak ?? 0);
  // A streak alone doesn't make a round stuck: the number of induced findings must also be known.
  // In the ledger, `closed` grows from round to round, while `findings` is put together anew from
  // what is still open, deferred or posted now.
  return {
    state,
    previous,
    comments,
    posted,
    earlier,
    split,
    census,
    isFloorRaised: floorKind !== undefined,
    isStuck: streak >= BLOCKING_STREAK && census.induced !== undefined,
    ledger: {
      v: 1,
      run: plan.runId,
      round,
      head: plan.headSha ?? '',
      findings: [...earlier.open, ...earlier.deferred, ...toLedgerEntries(posted, split)],
      closed: [...(previous?.closed ?? []), ...earlier.closed],
      fresh: census.fresh,
      induced: census.induced ?? 0,
      streak,
    },
  };
}

/** A program is called `app/name` in one answer of GitHub and `name[bot]` in another. */
function nameOf(login: string): string {
  // Both forms end up the same: `app/Helper` and `helper[bot]` become `helper`.
  return login.toLowerCase().replace(/^app\/|\[bot\]$/g, '');
}

/** Each remark ends with one footer, or with none. */
export function normalizeInlineComments(
  comments: readonly DraftedComment[],
  { attribution, modelId, version }: ReviewSignature,
): DraftedComment[] {
  // Footers are taken out before one is added, so a draft that already carries one doesn't end
  // with two. Masking runs before both, and the new footer is not touched by it.
  return comments.map(comment => {
    // Empty bodies are passed through unchanged; a footer alone would make them look like a
    // remark.
    if (typeof comment.body !== 'string' || comment.body.trim() === '') return comment;
    const body = stripFooterSpans(stripTrailingFooter(maskSecrets(comment.body, '***'))).trimEnd();
    const footer = attribution && modelId?.trim() ? `\n\n${reviewFooter(modelId, version)}` : '';
    return { ...comment, body: body + footer };
  });
}

function openWith({ event, reason }: Verdict): BodySection {
  // Typed over all events, so a new event doesn't compile until it has an opening in both
  // languages.
  const openings: Record<ReviewEvent, Bilingual> = {
    APPROVE: { en: 'Approved', zh: '批准' },
    REQUEST_CHANGES: { en: 'Changes are needed', zh: '需要修改' },
    COMMENT: { en: 'No approval', zh: '未批准' },
  };
  const { en, zh } = openings[event];
  const sentence = { en: `${en}: ${reason.en}.`, zh: `${zh}：${reason.zh}。` };
  return { rank: 'keep', isProse: true, entries: [sentence] };
}

function listBodyCriticals(
  { state, split, isStuck, census, ledger }: JudgedRound,
  { attribution }: ReviewSignature,
): BodySection {
  // The room per entry below is 32,000 characters divided by their number, held between 80 and
  // 600: 10 entries get 600 each, 100 get 320, and 1,000 get 80. With none, the division gives
  // Infinity and the limit of 600 applies, unused.
  const { bodyCriticals } = state;
  // Whatever their number, all of them have to fit.
  const room = Math.max(80, Math.min(600, Math.floor(32_000 / bodyCriticals.length)));
  const entries = bodyCriticals.map(entry => {
    // An entry without a ledger id counts as unverified even when it carries no mark.
    const isUnverified = isUnverifiedClaim(entry) || !readClaimHead(entry).id;
    // The mark comes off before the title is shortened and is put back afterwards, so that it
    // can't be cut away with the end.
    const claim = withoutUnverifiedMark(entry);
    const { title } = readClaimHead(claim);
    // The title is the end of the claim, so what precedes it can be cut by length: `R2-1
    // [fails-closed] Token refused` has 33 characters, the title 13, and the first 20 are kept as
    // they are, tags included.
    const head = claim.slice(0, claim.length - title.length);
    // Only the title is free prose. It is stripped of comments and footers first and then made
    // inert within the room.
    const line = head + markdownField(quotedProse(title, attribution), room);
    return isUnverified ? markUnverified(line) : line;
  });
  const stuck = isStuck ? [nonConvergenceCritical(census, ledger.streak, ledger.round)] : [];
  return {
    rank: 'keep',
    heading: { en: 'Critical, and not on a line of the diff', zh: '不在 diff 行上的严重问题' },
    entries: [...entries, ...split.relocated, ...stuck].map(sameInBoth),
  };
}

function describeUnchecked(entries: readonly Bilingual[], { diffLines }: PlanReport): BodySection {
  // An empty list is read as proof that everything was covered and leads to the sentence below, so
  // `listUnchecked` has to name each gap.
  if (entries.length > 0) {
    return { rank: 2, heading: { en: 'Not checked', zh: '未检查' }, entries };
  }
  const whole = {
    en: `All ${diffLines} lines of the diff were read, and what can be built and tested was built and tested.`,
    zh: `diff 的全部 ${diffLines} 行均已阅读，可构建和测试的部分均已构建并测试。`,
  };
  return { rank: 2, isProse: true, entries: [whole] };
}

function describeEarlierRounds(
  { earlier, posted, ledger, previous, census, isFloorRaised }: JudgedRound,
  criticals: number,
): BodySection {
  // `ledger.closed` already includes what was closed in this round, so a chain can run from an old
  // finding to one posted now.
  const chains = findSuccessorChains(ledger.closed, listInduced(posted)).map(chain => {
    const text = `${markdownField(chain.file)}: ${renderSuccessorChain(chain)}`;
    return { en: `One finding after the other in ${text}`, zh: `接连出现的发现：${text}` };
  });
  // In a first round there is nothing to compare with, and no assessment is made. Only suggestions
  // numbered in the previous round count as posted there: after round 3, `R3-1` does, while `R2-4`
  // was merely carried along. The hyphen keeps `R30-1` out.
  const assessment =
    previous &&
    convergenceAssessment({
      prevHadCritical: previous.findings.some(({ sev }) => sev === 'C'),
      thisCriticals: criticals,
      fresh: census.fresh,
      prevFresh: previous.fresh,
      floorEngaged: isFloorRaised,
      prevPostedSuggestion: previous.findings.some(
        ({ sev, id }) => sev === 'S' && id.startsWith(`R${previous.round}-`),
      ),
      prevCriticals: previous.findings.filter(({ sev }) => sev === 'C').length,
      prevTruncated: previous.cut === true,
    });
  return {
    rank: 0,
    heading: { en: 'Earlier rounds', zh: '此前轮次' },
    entries: [...earlier.lines, ...chains, ...(assessment ? [describeAssessment(assessment)] : [])],
  };
}

/**
 * `criticals` includes earlier ones that are still open, so it can be larger than the number
 * posted in this round.
 */
function describeAssessment({ criticals, fresh, prevFresh }: ConvergenceAssessment): Bilingual {
  return {
    en: `Only Criticals are left, and they don't get fewer (${criticals} now; ${fresh} new ones after ${prevFresh}). Somebody has to decide whether the change lands with what is left.`,
    zh: `仅剩严重问题，且数量没有减少（现有 ${criticals} 个；新增 ${fresh} 个，上一轮为 ${prevFresh} 个）。需要由人决定是否带着剩余风险合并。`,
  };
}

/**
 * Paths and titles come from a draft, so each rendered line is made inert before it enters the
 * body.
 */
function listDeferred({ deferred }: DeferralSplit): BodySection {
  return {
    rank: 1,
    heading: { en: 'For later', zh: '可稍后处理' },
    entries: deferred.map(entry => sameInBoth(markdownField(renderDeferredEntry(entry)))),
  };
}
