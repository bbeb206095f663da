/** Turns findings into the remarks of a review. */
import { compressFindingSummary } from '@tarn-code/core/tools/findings';
import { cutText } from '@tarn-code/core/utils/text/formatters';
import { readDiff } from '../capture/pullRequestTree.ts';
import { parseAddedLines } from '../diff/hunks.ts';
import type { PlanReport } from '../diff/planTypes.ts';
import { isChurning } from '../findings/convergence.ts';
import { LEDGER_MAX_TITLE } from '../findings/findingsLedger.ts';
import { isPostable, type ReviewFinding } from '../findings/findingsReport.ts';
import { createLedgerId, LEDGER_MAX_ROUND } from '../findings/ledgerIds.ts';
import type { ReviewLedger } from '../findings/ledgerMarker.ts';
import { findReviewRoot } from '../lib/reviewPaths.ts';
import { operatorReviewSettings } from '../lib/reviewSettings.ts';
import {
  type ClaimFacts,
  markUnverified,
  SEVERITY_PREFIXES,
  writeClaimLine,
} from './commentText.ts';
import { criticalFloorKind, isDeferrableCritical } from './composeGates.ts';
import type { DeferredEntry, DraftedComment, ReviewPayload, ReviewState } from './composeInputs.ts';
import { inertMarkdown, markdownField } from './inertMarkdown.ts';
import { writeBodyCritical } from './postedFindings.ts';

/** `payload.json`: what stands on lines, in the body, and what waits. */
export function draftPayload(
  plan: PlanReport,
  findings: readonly ReviewFinding[],
  state: ReviewState,
  previous: ReviewLedger | undefined,
  isProved: (finding: ReviewFinding) => boolean,
): ReviewPayload & { runId: string } {
  // A floor in the state wins over the operator's setting. The one chosen is written back into the
  // returned state.
  const floor = state.severityFloor ?? operatorReviewSettings().severityFloor;
  const isRaised =
    criticalFloorKind({
      floor,
      contextUnavailable: state.contextUnavailable,
      previousRound: previous?.round ?? 0,
      isSignalled: isChurning(previous),
    }) !== undefined;
  // Undefined means that it could not be measured, an empty map that no mended lines were found.
  // measuresFixes in the result passes on this difference.
  const mended = findMendedLines(plan, previous, state);
  const comments: DraftedComment[] = [];
  // Criticals carried over in the state are all marked unverified. This has to happen before the
  // loop adds new ones, which get their mark from isProved instead.
  const bodyCriticals = state.bodyCriticals.map(markUnverified);
  const deferred: DeferredEntry[] = state.deferred.map(entry => ({ ...entry }));
  for (const finding of findings.filter(isPostable)) {
    const { severity, locations, shortSummary, direction, baseline, source } = finding;
    const [place] = locations;
    const isCritical = severity === 'Critical';
    // Suggestions from a test or a tool are not held back by a raised floor. For a Critical,
    // isDeferrableCritical decides.
    const mayWait = isCritical
      ? isDeferrableCritical(finding)
      : source !== 'test' && source !== 'tool';
    const hasLine = place?.line !== undefined;
    // A Suggestion without a line waits whatever the floor is, as it has no place for a remark. A
    // Critical without a line goes on to the body unless the floor is raised and it may wait.
    if ((isRaised && mayWait) || (!isCritical && !hasLine)) {
      // `locations` counts the further places only: three locations give 2, and Math.max keeps an
      // empty list at 0 instead of -1.
      deferred.push({
        file: place?.file ?? '',
        ...(hasLine && { line: place.line }),
        locations: Math.max(0, locations.length - 1),
        severity: isCritical ? 'Critical' : 'Suggestion',
        ...(direction && { direction }),
        ...(baseline && { baseline }),
        source: source ?? 'review',
        title: shortSummary,
      });
      continue;
    }
    // A finding counts as induced by a fix when its first line is among the mended ones of that
    // file. Only Criticals can be marked unverified here; an unproved Suggestion is not.
    const facts = {
      ...finding,
      fixInduced: hasLine && mended?.get(place.file)?.has(place.line ?? 0) === true,
      isUnverified: isCritical && !isProved(finding),
    };
    if (place?.line !== undefined) {
      const { file: path, line } = place;
      comments.push({ path, line, body: writeComment(finding, facts) });
    } else {
      // Only Criticals get here, since Suggestions without a line were deferred above. The file
      // may be unknown, too, and is then empty.
      const title = compressFindingSummary(finding.summary, LEDGER_MAX_TITLE);
      const scenario = cutText(finding.failureScenario, MAX_SUMMARY_CHARS);
      bodyCriticals.push(writeBodyCritical(facts, title, place?.file ?? '', scenario));
    }
  }
  // The first round has no ledger and gives 0 + 1 = 1. At the maximum the number stays where it
  // is.
  const round = Math.min((previous?.round ?? 0) + 1, LEDGER_MAX_ROUND);
  // The new lists must follow the spread of the old state, or the old ones would win. Deferred
  // entries are numbered afresh, carried ones included: two carried and one new get 1, 2 and 3,
  // and an id from before is overwritten.
  return {
    runId: plan.runId,
    comments,
    state: {
      ...state,
      ...(floor && { severityFloor: floor }),
      bodyCriticals,
      deferred: deferred.map((entry, index) => ({
        ...entry,
        id: createLedgerId('D', round, index + 1),
      })),
    },
    measuresFixes: mended !== undefined,
  };
}

function writeComment(finding: ReviewFinding, facts: ClaimFacts): string {
  const { severity, summary, failureScenario, locations } = finding;
  // The full summary follows below the title only if shortening has changed it; otherwise the same
  // words would stand there twice.
  const title = compressFindingSummary(summary, LEDGER_MAX_TITLE);
  const prefix = SEVERITY_PREFIXES[severity === 'Critical' ? 'critical' : 'suggestion'];
  // The first location is where the remark stands, so only the others are named, such as "Also:
  // src/b.ts:7, src/c.ts" when the second has no line.
  const more = locations.slice(1).map(({ file, line }) => (line ? `${file}:${line}` : file));
  return [
    `${prefix} ${writeClaimLine(facts, markdownField(title, LEDGER_MAX_TITLE))}`,
    summary !== title && inertMarkdown(cutText(summary, MAX_SUMMARY_CHARS)),
    inertMarkdown(cutText(failureScenario, MAX_SCENARIO_CHARS)),
    more.length > 0 && `Also: ${more.map(it => markdownField(it)).join(', ')}`,
  ]
    .filter(Boolean)
    .join('\n\n');
}

/**
 * Also limits the failure scenario of a Critical in the body, which thus gets less room than the
 * 12,000 characters of a remark on a line.
 */
const MAX_SUMMARY_CHARS = 4_000;
const MAX_SCENARIO_CHARS = 12_000;

/** Lines that have changed since the last round, in files in which a finding was mended meanwhile. */
function findMendedLines(
  plan: PlanReport,
  previous: ReviewLedger | undefined,
  { outcomes }: ReviewState,
): ReadonlyMap<string, ReadonlySet<number>> | undefined {
  // Comparing needs the heads of both rounds and a pull request; without one of them nothing is
  // measured.
  if (!previous?.head || !plan.headSha || plan.prNumber === undefined) return undefined;
  const fixed = new Set(outcomes.flatMap(({ id, outcome }) => (outcome === 'fixed' ? [id] : [])));
  // Outcomes carry only ids, so the files come from the previous ledger. An id marked fixed that
  // is not in it adds no file.
  const files = new Set(
    previous.findings.filter(({ id }) => fixed.has(id)).map(({ file }) => file),
  );
  // Nothing was mended, which is a measured answer and needs no diff. Returning undefined here
  // would turn measuresFixes off.
  if (files.size === 0) return new Map();
  try {
    // The diff runs from the previous head to the present one, so the line numbers are those of
    // the new state and can be compared with the finding's line.
    const added = parseAddedLines(
      readDiff(findReviewRoot(), previous.head, plan.headSha).toString('utf8'),
    );
    return new Map(
      [...added].filter(([file]) => files.has(file)).map(([file, it]) => [file, new Set(it)]),
    );
  } catch {
    // After a forced push the old commit may be gone.
    return undefined;
  }
}
