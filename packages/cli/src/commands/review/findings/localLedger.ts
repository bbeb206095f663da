/** For changes of the user's own the memory lies in his checkout, beside what each file was. */

import { readTextIfPresent } from '@tarn-code/core/utils/files/readTextIfPresent';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import type { PlanReport } from '../diff/planTypes.ts';
import type { CoverageReport } from '../lib/reviewRecords.ts';
import { writeStepFile } from '../lib/stepFiles.ts';
import type { ReviewState } from '../posting/composeInputs.ts';
import { isGone } from '../posting/earlierFindings.ts';
import { isLedgerFinding, type LedgerFinding } from './findingsLedger.ts';
import type { ReviewFinding } from './findingsReport.ts';
import { birthRound, LEDGER_MAX_ROUND } from './ledgerIds.ts';
import { type ReviewLedger, readWrittenLedger } from './ledgerMarker.ts';

/** What earlier rounds have found, wherever that is kept. */
export function readPreviousRound(planPath: string, plan: PlanReport): ReviewLedger | undefined {
  // Without a pull request number the cache of the checkout counts, otherwise the ledger that lies
  // beside the plan.
  return plan.prNumber === undefined ? readLocalLedger(plan) : readWrittenLedger(planPath);
}

export function readLocalLedger({
  cachePath,
  runId,
}: Partial<Pick<PlanReport, 'cachePath' | 'runId'>>): ReviewLedger | undefined {
  const cache = parseJson((cachePath && readTextIfPresent(cachePath)) || '');
  const [listed, lastRound] = [readMember(cache, 'findings'), Number(readMember(cache, 'round'))];
  // A missing round becomes NaN and fails the integer check, so an incomplete cache counts as no
  // earlier round.
  if (!Array.isArray(listed) || !Number.isSafeInteger(lastRound) || lastRound < 1) return undefined;
  // The step may be called twice for one capture. What it has written itself is no earlier round.
  const isRepeated = runId !== undefined && readMember(cache, 'run') === runId;
  const findings = listed.flatMap((entry: unknown): LedgerFinding[] => {
    if (!isRecord(entry)) return [];
    // The cache spells severity out, while the ledger has `sev`. Whatever is not Critical becomes
    // S.
    const { severity, ...rest } = entry;
    const finding = { ...rest, sev: severity === 'Critical' ? 'C' : 'S' };
    if (!isLedgerFinding(finding, LEDGER_MAX_ROUND)) return [];
    // In a repeated call, findings born in the last round are the step's own and fall out; older
    // ones stay whatever their status, so the call starts from the same findings as the first.
    // With last round 3, R2-1 stays and R3-1 goes. For a new capture only open findings are
    // carried on.
    const counts = isRepeated
      ? (birthRound(finding.id) ?? 0) < lastRound
      : entry['status'] === 'open';
    return counts ? [finding] : [];
  });
  // Callers add one to this. A repeated call in round 3 returns 2 and so arrives at 3 again; in
  // round 1 it returns 0.
  const round = isRepeated ? lastRound - 1 : lastRound;
  return { v: 1, run: '', round, head: '', findings, closed: [], fresh: 0, induced: 0, streak: 0 };
}

/**
 * Only after a review that has read everything: its files are not looked at again as long as they stay as
 * they are.
 */
export function writeLocalLedger(
  plan: PlanReport,
  coverage: CoverageReport | undefined,
  previous: ReviewLedger | undefined,
  findings: readonly ReviewFinding[],
  { outcomes }: ReviewState,
): void {
  const { cachePath, identities } = plan;
  // After an incomplete review the old cache stays untouched, and so does its round.
  if (!cachePath || !identities || !coverage?.complete) return;
  const statusOf = (id: string) => outcomes.find(it => it.id === id)?.outcome ?? 'open';
  // That the code is gone outweighs any outcome in the review state. A finding without an outcome
  // stays open. Whatever is not open is written once more, but a later capture no longer reads it.
  const carried = (previous?.findings ?? []).map(({ sev, id, title, file, line, u }) => ({
    id,
    severity: sev === 'C' ? 'Critical' : 'Suggestion',
    status: isGone(plan, { file, ...(line !== undefined && { line }) }) ? 'fixed' : statusOf(id),
    title,
    file,
    ...(line !== undefined && { line }),
    ...(u && { u }),
  }));
  // Notes are not remembered. `u` marks a Critical whose confidence runFindings has lowered for
  // want of proof, and it is carried along in later rounds.
  const fresh = findings
    .filter(({ severity }) => severity !== 'Note')
    .map(({ id, severity, confidence, shortSummary, locations: [place] }) => ({
      id,
      severity,
      status: 'open',
      title: shortSummary,
      file: place?.file ?? '',
      ...(place?.line !== undefined && { line: place.line }),
      ...(severity === 'Critical' && confidence === 'low' && { u: 1 }),
    }));
  const round = (previous?.round ?? 0) + 1;
  // `run` is what lets readLocalLedger recognise a second call for the same capture.
  const cache = {
    run: plan.runId,
    round,
    effort: plan.effort,
    identities,
    findings: [...carried, ...fresh],
  };
  writeStepFile(cachePath, `${JSON.stringify(cache, null, 2)}\n`);
}
