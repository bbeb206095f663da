/** With low effort nobody is sent out: then it counts what the session itself has read of the diff. */
import { parseTranscript } from '../agents/agentRecord.ts';
import { runEpoch } from '../agents/runLedger.ts';
import { sessionTranscript, transcriptPaths } from '../agents/runTranscripts.ts';
import type { PlanReport } from '../diff/planTypes.ts';
import { type CoverageReport, readReviewRecord, writeReviewRecord } from '../lib/reviewRecords.ts';
import { merge, subtract } from './coverage.ts';

/**
 * At low effort the session's own reading is measured anew on each call and, when that succeeds,
 * replaces the stored record. When it fails, the stored record is returned, if there is one.
 */
export function readCoverage(planPath: string, plan: PlanReport): CoverageReport | undefined {
  const known = readReviewRecord(planPath, plan, 'coverage.json');
  if (plan.effort !== 'low') return known;
  const own = measureOwnReading(planPath, plan);
  if (own) writeReviewRecord(planPath, plan, 'coverage.json', own);
  return own ?? known;
}

function measureOwnReading(planPath: string, plan: PlanReport): CoverageReport | undefined {
  try {
    const { projectDir, sessionId } = transcriptPaths();
    const file = sessionTranscript(projectDir, sessionId);
    const record = parseTranscript(file, plan.diffPathAbsolute, runEpoch(planPath));
    if (!record) return undefined;
    // Ranges are merged first, so overlapping reads count once. Of 100 diff lines, reading 1 to 40
    // and 30 to 80 leaves 81 to 100 uncovered, and the review is not complete.
    const uncovered = subtract([[1, plan.diffLines]], merge(record.readRanges));
    // With no verdicts, runFindings can neither drop a finding as refuted nor take one as
    // confirmed; only a failing test can still prove it.
    return {
      complete: uncovered.length === 0,
      missing: [],
      uncovered,
      verdicts: [],
      gaps: [],
      unreviewedLayers: [],
    };
  } catch {
    // In a plain shell there is no session.
    return undefined;
  }
}
