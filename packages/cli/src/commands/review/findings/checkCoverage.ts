/** Holds the reviewers to their tasks, and writes down what they have reported. */

import { budgetGapDisclosures, stripBudgetGapLines } from '../agents/agentBudgets.ts';
import type { AgentWork } from '../agents/agentWork.ts';
import { findingsOf, listUnprepared, readAgentWork } from '../agents/agentWork.ts';
import { readBudgetStop } from '../agents/rounds.ts';
import { appendRunSession } from '../agents/runLedger.ts';
import { findChunkIdProblem } from '../diff/planFacts.ts';
import type { PlanReport } from '../diff/planTypes.ts';
import { readPlan } from '../lib/planFile.ts';
import { besidePlan } from '../lib/reviewPaths.ts';
import {
  type CoverageReport,
  type FindingVerdict,
  writeReviewRecord,
} from '../lib/reviewRecords.ts';
import { ArgumentError, readStepArguments } from '../lib/stepArguments.ts';
import { assertWritableOutPath, writeStepFile } from '../lib/stepFiles.ts';
import { label, merge, subtract } from './coverage.ts';
import { layerAuditGate, stripLayerReceiptLines } from './layerGate.ts';
import { normalizeFindingIds } from './reportedFindings.ts';
import { parseVerdicts } from './verdicts.ts';

const OPTIONS = { plan: { type: 'string' }, out: { type: 'string' } } as const;

/**
 * Writes the full result to the coverage record and the accepted texts to `reports.md`, and
 * returns a short summary with the paths of both. Gaps in coverage do not throw; they show as
 * `complete: false`. An unusable plan or a plan without prepared work does throw.
 */
export function runCheckCoverage(stepArguments: string[]) {
  const { values } = readStepArguments(stepArguments, OPTIONS);
  const { plan: planPath, out } = values;
  if (!planPath) throw new ArgumentError('--plan must name the plan of the review');
  // Checked before any work, so a bad path fails before anything is written.
  if (out !== undefined) assertWritableOutPath(out);
  const plan = readPlan(planPath);
  const problem = plan.chunks.length === 0 ? 'no chunks[]' : findChunkIdProblem(plan.chunks);
  if (problem) throw new Error(`coverage: ${planPath} has ${problem}`);
  appendRunSession(planPath);
  const work = readAgentWork(planPath, plan);
  if (work.length === 0) {
    throw new Error('coverage: no reviewer was prepared for this plan. Call agent-prompt first.');
  }
  const report = measureCoverage(planPath, plan, work);
  const coveragePath = writeReviewRecord(planPath, plan, 'coverage.json', report, out);
  const reportsPath = writeStepFile(besidePlan(planPath, 'reports.md'), renderReports(work));
  const findings = work.flatMap(findingsOf);
  // Any verdict on a finding counts as judged, whatever it says. Only Critical findings without
  // one are listed as unverified.
  const judged = new Set(report.verdicts.map(({ id }) => id));
  const { complete, missing, uncovered } = report;
  return {
    complete,
    missing: missing.slice(0, MAX_PRINTED),
    uncovered: uncovered.slice(0, MAX_PRINTED),
    findings: findings.length,
    unverified: findings
      .filter(({ id, severity }) => severity === 'Critical' && !judged.has(id))
      .map(({ id }) => id),
    coveragePath,
    reportsPath,
  };
}

/**
 * Shortens only the returned lists; the coverage record holds them in full.
 */
const MAX_PRINTED = 50;

function measureCoverage(
  planPath: string,
  plan: PlanReport,
  work: readonly AgentWork[],
): CoverageReport {
  // Two kinds are missing: tasks that nobody prepared, and prepared ones whose work carries a
  // reason in `why`.
  const missing = [
    ...listUnprepared(planPath, plan, work).map(key => ({ key, why: 'it was not prepared' })),
    ...work.flatMap(({ key, why }) => (why === undefined ? [] : [{ key, why }])),
  ];
  // Lines count as read only through accepted work. What a rejected agent has read must be read
  // again.
  const read = merge(work.flatMap(({ accepted, readRanges }) => (accepted ? readRanges : [])));
  // With 100 lines in the diff and accepted reads of 1 to 90, the range 91 to 100 is left.
  const uncovered = subtract([[1, plan.diffLines]], read);
  const stop = readBudgetStop(planPath);
  // Only missing work and unread lines decide `complete`. Gaps, a budget stop and unreviewed
  // layers are recorded beside it and don't change it.
  return {
    complete: missing.length === 0 && uncovered.length === 0,
    missing,
    uncovered,
    verdicts: collectVerdicts(work),
    gaps: work.flatMap(({ accepted }) =>
      accepted
        ? budgetGapDisclosures(accepted.finalText).map(gap => ({ agent: label(accepted), gap }))
        : [],
    ),
    ...(stop && { stop: { entry: stop.entry, entryZh: stop.entryZh } }),
    unreviewedLayers: layerAuditGate(plan, work).unreviewed,
  };
}

/** Of several about one finding the last one counts. */
function collectVerdicts(work: readonly AgentWork[]): FindingVerdict[] {
  const verifiers = work.filter(({ key }) => key.startsWith('verify-'));
  const verdicts = verifiers.flatMap(({ accepted }) => parseVerdicts(accepted?.finalText ?? ''));
  // A later verdict replaces an earlier one with the same id but keeps its place in the list, so
  // the order of `work` decides which one holds.
  return [...new Map(verdicts.map(verdict => [verdict.id, verdict])).values()];
}

/**
 * Agents without accepted work get no section here; `missing` is where they can show up.
 */
function renderReports(work: readonly AgentWork[]): string {
  const sections = work.flatMap(({ key, accepted }) => {
    if (!accepted) return [];
    // The text of a verifier keeps its ids as written, and `collectVerdicts` parses that same
    // text. Other texts have theirs normalized with the key of the agent.
    const text = key.startsWith('verify-')
      ? accepted.finalText
      : normalizeFindingIds(key, accepted.finalText);
    // The lines taken out are reported apart, as `gaps` and `unreviewedLayers` of the coverage
    // record.
    const shown = stripLayerReceiptLines(stripBudgetGapLines(text)).trim();
    return [`# ${label(accepted)}\n\n${shown}\n`];
  });
  return sections.join('\n');
}
