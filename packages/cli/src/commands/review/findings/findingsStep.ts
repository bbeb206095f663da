/**
 * Takes what the model hands in as the result of a review, holds it against what was measured, finds the
 * lines, and leaves out what is known already.
 */
import { readTextIfPresent } from '@tarn-code/core/utils/files/readTextIfPresent';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import type { PlanReport } from '../diff/planTypes.ts';
import { readPlan } from '../lib/planFile.ts';
import { besidePlan } from '../lib/reviewPaths.ts';
import {
  type CoverageReport,
  type LedgerDedupReport,
  readReviewRecord,
  writeReviewRecord,
} from '../lib/reviewRecords.ts';
import { ArgumentError, readStepArguments } from '../lib/stepArguments.ts';
import { writeStepFile } from '../lib/stepFiles.ts';
import { readReviewState } from '../posting/composeInputs.ts';
import { draftPayload } from '../posting/draftPayload.ts';
import { type AnchorResult, resolveAnchors } from './anchors.ts';
import { type DraftedFinding, readDraft, readJson } from './draftedFindings.ts';
import { candidateMatches, type LedgerFinding } from './findingsLedger.ts';
import {
  anchorlessLocationsFor,
  anchorRequestsFor,
  buildReport,
  holdCriticalsFailingOnBase,
  isPostable,
  type ReviewFinding,
  renderFindings,
  sharedFailingFilesOf,
  sortFindings,
} from './findingsReport.ts';
import { createLedgerId, LEDGER_MAX_ROUND } from './ledgerIds.ts';
import { readPreviousRound, writeLocalLedger } from './localLedger.ts';
import { readCoverage } from './ownReading.ts';

/**
 * Both options are declared as plain strings and checked by hand below, so each gets its own
 * message when it is missing or empty.
 */
const OPTIONS = { plan: { type: 'string' }, in: { type: 'string' } } as const;

/**
 * The order of the steps matters. The previous round and the old findings.json are read before
 * this run writes over them. Ids are given before the lines are looked up, since anchor results
 * are matched to findings by id, and the lines are needed before repeats can be recognised.
 */
export function runFindings(stepArguments: string[]) {
  const { values } = readStepArguments(stepArguments, OPTIONS);
  const { plan: planPath, in: given } = values;
  if (!planPath) throw new ArgumentError('--plan must name the plan of the review');
  if (!given) throw new ArgumentError('--in must name the draft: a file, or - for standard input');
  const plan = readPlan(planPath);
  const draft = readDraft(readJson(given, 'findings'));
  const state = readReviewState(draft.state);
  const previous = readPreviousRound(planPath, plan);
  // Without a previous round this is round 1. After round 999 it stays at 999, because ids can't
  // name a later one.
  const round = Math.min((previous?.round ?? 0) + 1, LEDGER_MAX_ROUND);
  const coverage = readCoverage(planPath, plan);

  // Works from the inside out: refuted findings go first, so they use up no number, and the rest
  // get ids before the test results are held against them. Repeats are dropped only later and
  // leave gaps: if R2-2 was known already, R2-1 and R2-3 remain.
  const held = holdFailingOnBase(
    planPath,
    plan,
    giveIds(dropRefuted(draft.findings, coverage), round),
  );
  const { findings: placed, notes } = findLines(plan, held.findings);
  // One predicate serves the dedup record, the confidence of Criticals and the payload, so the
  // three can't disagree about what is proved.
  const isProved = proofOf(planPath, plan, coverage);
  const { fresh, dropped } = dropRepeated(placed, previous?.findings ?? [], isProved);
  // Written even when nothing was dropped, with an empty list.
  writeReviewRecord(planPath, plan, 'ledger-dedup.json', { dropped });
  // An unproved Critical keeps its severity and only loses confidence. The local ledger later
  // turns that into its `u` mark.
  const findings = fresh.map(finding =>
    finding.severity === 'Critical' && !isProved(finding)
      ? { ...finding, confidence: 'low' as const }
      : finding,
  );
  const report = buildReport(findings);
  const reportPath = writeStepFile(
    besidePlan(planPath, 'findings.json'),
    `${JSON.stringify(report, null, 2)}\n`,
  );
  // With a pull request number nothing is written to the local cache. Otherwise this has to come
  // after readPreviousRound, which reads the same cache that is replaced here.
  if (plan.prNumber === undefined)
    writeLocalLedger(plan, coverage, previous, report.findings, state);

  const payload = draftPayload(plan, report.findings, state, previous, isProved);
  const payloadPath = writeStepFile(
    besidePlan(planPath, 'payload.json'),
    `${JSON.stringify(payload, null, 2)}\n`,
  );
  // Ids are put before the rendered lines by index, which relies on renderFindings giving one line
  // for each finding in the order of the report. The optional keys appear only when they have
  // something to tell.
  return {
    findings: renderFindings(report).map((line, index) => `${report.findings[index]?.id} ${line}`),
    refuted: draft.findings.length - held.findings.length,
    ...(dropped.length > 0 && { alreadyPosted: dropped.map(({ matchedId }) => matchedId) }),
    ...(held.held.length > 0 && { failsWithoutTheChangeToo: held.held }),
    ...(notes.length > 0 && { withoutLine: notes }),
    reportPath,
    payloadPath,
  };
}

/** A finding counts as refuted when that holds for each report of it. */
function dropRefuted(
  findings: readonly DraftedFinding[],
  coverage: CoverageReport | undefined,
): DraftedFinding[] {
  const refuted = verdictsOf(coverage, 'refuted');
  // The check for an empty list is needed because `every` is true for one, which would drop
  // findings that name no report. With reports a-1 and b-2 of which only a-1 is refuted, the
  // finding stays.
  return findings.filter(
    ({ reportedAs = [] }) => reportedAs.length === 0 || !reportedAs.every(id => refuted.has(id)),
  );
}

/**
 * Without coverage the set is empty, so nothing counts as refuted and nothing as confirmed.
 */
function verdictsOf(coverage: CoverageReport | undefined, wanted: string): ReadonlySet<string> {
  const found = coverage?.verdicts.filter(({ verdict }) => verdict === wanted) ?? [];
  return new Set(found.map(({ id }) => id));
}

function giveIds(findings: readonly DraftedFinding[], round: number): ReviewFinding[] {
  // Sorting comes before numbering, so the numbers follow the sorted order: in round 2 the first
  // finding becomes R2-1, the next R2-2.
  return sortFindings(findings.map(finding => ({ id: '', ...finding }))).map((finding, index) => ({
    ...finding,
    id: createLedgerId('R', round, index + 1),
  }));
}

/** A Critical that was held back once, and is raised again, stays one. */
function holdFailingOnBase(planPath: string, plan: PlanReport, findings: readonly ReviewFinding[]) {
  const delta = readReviewRecord(planPath, plan, 'test-delta.json');
  // This is the report of an earlier run of the step for the same plan. It has to be read before
  // runFindings replaces it.
  const earlier = parseJson(readTextIfPresent(besidePlan(planPath, 'findings.json')) ?? '');
  const listed = readMember(earlier, 'findings');
  // The old report is read as unknown data: an entry without a summary or without the file of its
  // measurement is passed over.
  const heldBefore = (Array.isArray(listed) ? listed : []).flatMap((finding: unknown) => {
    const file = readText(readMember(finding, 'heldByMeasurement'), 'file');
    const summary = readText(finding, 'summary');
    return isRecord(finding) && file && summary ? [{ file, summary }] : [];
  });
  const known = findings.map((finding): ReviewFinding => {
    // Compared by the exact summary, since ids are given anew in each run. A reworded summary is
    // not recognised.
    const entry = heldBefore.find(({ summary }) => summary === finding.summary);
    return entry ? { ...finding, heldByMeasurement: { file: entry.file } } : finding;
  });
  return holdCriticalsFailingOnBase(known, sharedFailingFilesOf(delta).shared);
}

/** Lines that a model has counted are only used to choose between equal pieces of code. */
function findLines(
  plan: PlanReport,
  findings: readonly ReviewFinding[],
): { findings: ReviewFinding[]; notes: string[] } {
  const diff = readRegularText(plan.diffPathAbsolute);
  const results = resolveAnchors(diff, anchorRequestsFor(findings));
  const notes = anchorlessLocationsFor(findings)
    .filter(({ anchored }) => anchored === 0)
    .map(({ id }) => `${id}: it has no \`anchor\`, the code at its place`);
  const placed = findings.map((finding): ReviewFinding => {
    if (!isPostable(finding)) return finding;
    // A finding may have several results, with ids such as R1-1-2. The dash in the prefix keeps
    // R1-1 from taking the results of R1-10.
    const own = results.filter(({ id }) => id === finding.id || id.startsWith(`${finding.id}-`));
    // The key joins path and anchor with a NUL character, so that two different pairs can't run
    // together into one key. A result without a match is kept as undefined and gives no line.
    const lines = new Map(own.map(result => [`${result.path}\0${result.anchor}`, lineOf(result)]));
    const failed = own.find(result => result.status !== 'matched');
    // A note is due only when no place of the finding was matched. One match is enough to stay
    // silent, and a finding without results is left to the notes on missing anchors above.
    if (failed && own.every(result => result.status !== 'matched')) {
      notes.push(`${finding.id}: ${'reason' in failed ? failed.reason : ''}`);
    }
    // The line from the draft is taken off here, and a location gets one back only when its anchor
    // was matched.
    const locations = finding.locations.map(({ line: _, ...location }) => {
      const line = lines.get(`${location.file}\0${location.anchor ?? ''}`);
      return { ...location, ...(line !== undefined && { line }) };
    });
    // The remark stands at the first place that has a line.
    return { ...finding, locations: locations.toSorted((a, b) => rankOf(a) - rankOf(b)) };
  });
  return { findings: placed, notes };
}

function lineOf(result: AnchorResult): number | undefined {
  return result.status === 'matched' ? result.line : undefined;
}

/**
 * The sort is stable, so places of equal rank keep their order: no line, 12, 30 becomes 12, 30, no
 * line.
 */
function rankOf({ line }: { line?: number }): number {
  return line === undefined ? 1 : 0;
}

function dropRepeated(
  findings: readonly ReviewFinding[],
  known: readonly LedgerFinding[],
  isProved: (finding: ReviewFinding) => boolean,
) {
  const dropped: LedgerDedupReport['dropped'] = [];
  const fresh = findings.filter(finding => {
    const { severity, locations, summary, shortSummary } = finding;
    // Only the first place is compared. After findLines that is one with a line, if the finding
    // has any.
    const [place] = locations;
    // Both titles are tried, because the ledger keeps just one; writeLocalLedger stores the short
    // summary.
    const candidates = [shortSummary, summary].map(title => ({
      severity,
      file: place?.file ?? '',
      line: place?.line,
      title,
    }));
    const match = known.find(entry => candidates.some(it => candidateMatches(it, entry)));
    if (match) dropped.push({ matchedId: match.id, isProved: isProved(finding) });
    return !match;
  });
  return { fresh, dropped };
}

/** Another reviewer has failed to refute it, or a test fails that passes without the change. */
function proofOf(planPath: string, plan: PlanReport, coverage: CoverageReport | undefined) {
  const confirmed = verdictsOf(coverage, 'confirmed');
  const delta = readReviewRecord(planPath, plan, 'test-delta.json');
  const broken = delta?.entries.flatMap(({ netNew }) => netNew) ?? [];
  return ({ reportedAs = [], source, summary, failureScenario }: ReviewFinding): boolean => {
    // One confirmed report is enough here, whereas dropRefuted asks for all of them to be refuted.
    if (reportedAs.some(id => confirmed.has(id))) return true;
    const text = `${summary}\n${failureScenario}`;
    // A failing test proves only a finding that comes from the tests and names the failing file in
    // its summary or scenario. Without a test record the list is empty and proves nothing.
    return source === 'test' && broken.some(file => text.includes(file));
  };
}
