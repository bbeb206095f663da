/** Shows what would be posted, and writes it down for the steps after it. */

import { describeChildFailure } from '@tarn-code/core/utils/process/childFailure';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import { cutText } from '@tarn-code/core/utils/text/formatters';
import { sanitizeMultilineForDisplay } from '@tarn-code/core/utils/text/sanitizeText';
import { getCliVersion } from '../../../utils/version.ts';
import type { PlanReport } from '../diff/planTypes.ts';
import { type OpenCritical, openLedgerCriticalEntries } from '../findings/findingsLedger.ts';
import { readWrittenLedger } from '../findings/ledgerMarker.ts';
import { readPlan } from '../lib/planFile.ts';
import { besidePlan } from '../lib/reviewPaths.ts';
import { operatorReviewSettings } from '../lib/reviewSettings.ts';
import { ArgumentError, readStepArguments } from '../lib/stepArguments.ts';
import { writeStepFile } from '../lib/stepFiles.ts';
import { carriedClaimLine, countInlineFindings, markUnverified } from './commentText.ts';
import { planPrIdentity, readPayload, readStopSnapshot } from './composeInputs.ts';
import { type ComposedReview, composeReview, type ReviewSignature } from './composeReview.ts';
import { writeHeadlessReport } from './headlessReport.ts';
import { type PlatformFacts, readPlatformFacts } from './presubmit.ts';

/**
 * Turns a plan into a composed review, either from its stop reason or from the drafted payload,
 * and renders that as text. The whole text goes into the headless report, the structured result
 * goes as JSON beside the plan, and a possibly shortened text goes back to the caller. The stored
 * body and comments stay as composed, while the printed form is sanitized, loses its trailing
 * ledger marker and shows just the claim line of a remark.
 */
export const COMPOSED_FILE = 'review.json';

export function runComposeReview(stepArguments: string[]): string {
  const { values } = readStepArguments(stepArguments, { plan: { type: 'string' } });
  const { plan: planPath } = values;
  if (!planPath) throw new ArgumentError('--plan must name the plan of the review');
  const plan = readPlan(planPath);
  // Only one branch runs, so on a stop neither readPayload nor askPlatform is called.
  const composed = plan.nothingToReview
    ? composeStop(planPath, plan, plan.nothingToReview.reason)
    : composeReview(
        planPath,
        plan,
        readPayload(besidePlan(planPath, 'payload.json'), plan.runId),
        askPlatform(plan),
        readSignature(),
      );
  const text = renderComposed(composed);
  // Must come before the record is built, because the record holds the path of this report.
  const reportPath = writeHeadlessReport(plan.target, text);
  const { event, cappedBy, floorEnforced, notChecked, body, comments } = composed;
  // JSON.stringify leaves out undefined members, so headlessRun is missing from the file when the
  // variable is not set. The notes are not stored; they go to stderr alone.
  const record = {
    runId: plan.runId,
    headlessRun: process.env['TARN_REVIEW_RUN_ID'],
    event,
    cappedBy,
    floorEnforced,
    notChecked,
    reportPath,
    body,
    comments,
  };
  const path = writeStepFile(besidePlan(planPath, COMPOSED_FILE), JSON.stringify(record, null, 2));
  for (const note of composed.notes) writeStderrLine(`NOTE: ${note}`);
  // A text of exactly 12,000 characters is still returned whole. A longer one is cut, and the path
  // of the record is added after the cut, so the result may exceed the limit slightly.
  if (text.length <= MAX_PRINTED_CHARS) return text;
  return `${cutText(text, MAX_PRINTED_CHARS)}…\n\nAll of it stands in ${path}.`;
}

const MAX_PRINTED_CHARS = 12_000;

export function readSignature(): ReviewSignature {
  return {
    attribution: operatorReviewSettings().attribution,
    modelId: process.env['TARN_CODE_MODEL'],
    version: getCliVersion(),
  };
}

/** Without an answer the review can still be shown. */
function askPlatform(plan: PlanReport): PlatformFacts | undefined {
  // Without an identity there is nobody to ask, so this returns without a call and without a note.
  const place = planPrIdentity(plan);
  if (!place) return undefined;
  try {
    return readPlatformFacts(place);
  } catch (error) {
    // Goes to stderr so that the text returned by runComposeReview does not contain it.
    writeStderrLine(`NOTE: the code platform gives no answer: ${describeChildFailure(error)}`);
    return undefined;
  }
}

/** Nothing has changed, so what was open still is. */
function composeStop(planPath: string, plan: PlanReport, reason: string): ComposedReview {
  // The list may be null when it can't be read, and that gives COMMENT, as an empty list does. One
  // verified Critical is enough for REQUEST_CHANGES; two that are both unverified still give
  // COMMENT.
  const open = listOpenCriticals(planPath, plan);
  return {
    event: open?.some(({ isUnverified }) => !isUnverified) ? 'REQUEST_CHANGES' : 'COMMENT',
    body: `${reason}\n\n${describeOpen(open)}`,
    floorEnforced: false,
    comments: [],
    notChecked: [],
    notes: [],
  };
}

/**
 * Null means that the earlier findings could not be read, an empty array that none is open.
 * describeOpen words the two differently, so keep them apart.
 */
function listOpenCriticals(planPath: string, plan: PlanReport): OpenCritical[] | null {
  if (plan.prNumber === undefined) return openLedgerCriticalEntries(readStopSnapshot(plan));
  // Ids starting with R are the posted findings; deferred ones get a D and are left out here. The
  // ledger's short flag `u` is taken off and becomes isUnverified, which is absent, not false, on
  // a verified finding.
  const findings = readWrittenLedger(planPath)?.findings ?? [];
  return findings
    .filter(({ id, sev }) => sev === 'C' && id.startsWith('R'))
    .map(({ u, ...finding }) => ({ ...finding, ...(u && { isUnverified: true as const }) }));
}

function describeOpen(open: OpenCritical[] | null): string {
  if (!open) return 'What earlier rounds have found can not be read.';
  if (open.length === 0) return 'No Critical of an earlier round is open.';
  // An unverified finding is marked over its whole line, with id and place, and the list dash is
  // put in front afterwards.
  const lines = open.map(({ id, title = '', file, isUnverified }) => {
    const place = file ? ` (${file})` : '';
    const line = `${id} ${title}${place}`;
    return `- ${isUnverified ? markUnverified(line) : line}`;
  });
  return `Still open:\n\n${lines.join('\n')}`;
}

function renderComposed({ event, body, comments }: ComposedReview): string {
  // Matches the marker at the very end of the body only, with nothing but whitespace after it. The
  // record written by runComposeReview keeps it.
  const shown = body.replace(/<!-- review-ledger [^<>]* -->\s*$/, '').trim();
  const remarks = comments.map(
    comment => `- ${comment.path}:${comment.line} ${carriedClaimLine(comment.body)}`,
  );
  const { criticalsInline, suggestionsInline } = countInlineFindings(comments);
  const heading = `## Remarks on lines (${criticalsInline} Critical, ${suggestionsInline} Suggestion)`;
  const list = remarks.length > 0 ? `\n\n${heading}\n\n${remarks.join('\n')}` : '';
  // Sanitizing comes last, so it covers the body and the remarks as well as the heading.
  return sanitizeMultilineForDisplay(`# ${event}\n\n${shown}${list}\n`);
}
