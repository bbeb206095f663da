/** What has become of the findings of earlier rounds. */
import type { PlanReport } from '../diff/planTypes.ts';
import type { LedgerClosure, LedgerFinding } from '../findings/findingsLedger.ts';
import { LEDGER_MAX_ROUND } from '../findings/ledgerIds.ts';
import type { ReviewLedger } from '../findings/ledgerMarker.ts';
import { readReviewRecord } from '../lib/reviewRecords.ts';
import type { Bilingual } from './composeGates.ts';
import type { ReviewState } from './composeInputs.ts';
import { markdownField } from './inertMarkdown.ts';

export interface EarlierFindings {
  open: LedgerFinding[];
  /** They wait, and nobody is reminded of them. */
  deferred: LedgerFinding[];
  closed: LedgerClosure[];
  /** For the reader. */
  lines: Bilingual[];
}

/** A finding stays open until somebody has seen that it is mended. */
export function judgeEarlierFindings(
  planPath: string,
  plan: PlanReport,
  previous: ReviewLedger | undefined,
  { outcomes }: Pick<ReviewState, 'outcomes'>,
): EarlierFindings {
  const repeated = readRepeated(planPath, plan);
  const byId = new Map(outcomes.map(outcome => [outcome.id, outcome]));
  const isClosed = (finding: LedgerFinding) =>
    !repeated.has(finding.id) &&
    (byId.get(finding.id)?.outcome === 'fixed' || isGone(plan, finding));
  const all = (previous?.findings ?? []).map(({ u, ...finding }) => ({
    ...finding,
    ...(u && !repeated.get(finding.id) && { u }),
  }));
  const isPosted = ({ id }: LedgerFinding) => id.startsWith('R');
  const closed = all.filter(isClosed);
  const open = all.filter(finding => isPosted(finding) && !isClosed(finding));
  const r = Math.min((previous?.round ?? 0) + 1, LEDGER_MAX_ROUND);
  return {
    open,
    deferred: all.filter(finding => !isPosted(finding) && !isClosed(finding)),
    closed: closed.filter(({ file }) => file).map(({ id, file }) => ({ r, id, f: file })),
    lines: [
      ...closed.map(it => ({
        en: `Closed: ${describeFinding(it)}`,
        zh: `已解决：${describeFinding(it)}`,
      })),
      ...open.map(it => {
        const note = byId.get(it.id)?.note;
        const text = `${describeFinding(it)}${note ? ` — ${markdownField(note)}` : ''}`;
        return { en: `Still open: ${text}`, zh: `仍未解决：${text}` };
      }),
    ],
  };
}

function describeFinding({ id, title, file, line }: LedgerFinding): string {
  const place = file && ` (${line === undefined ? file : `${file}:${line}`})`;
  return `${id} ${markdownField(`${title}${place}`)}`;
}

/** It was on a line of a file that the change does not touch any more. */
export function isGone(
  { incremental, files }: Pick<PlanReport, 'incremental' | 'files'>,
  { file, line }: Pick<LedgerFinding, 'file' | 'line'>,
): boolean {
  if (line === undefined) return false;
  const scope = incremental?.scope;
  return scope
    ? scope.supersededPaths?.includes(file) === true
    : !files.some(({ path }) => path === file);
}

/** Findings that this round has come upon again, and whether it has proved them. */
function readRepeated(planPath: string, plan: PlanReport): ReadonlyMap<string, boolean> {
  const report = readReviewRecord(planPath, plan, 'ledger-dedup.json');
  return new Map(report?.dropped.map(({ matchedId, isProved }) => [matchedId, isProved]));
}
