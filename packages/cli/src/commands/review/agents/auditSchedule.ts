/** Which parts of a large change are searched once more. Two searches without a find are enough. */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import type { DiffChunk, PlanReport } from '../diff/planTypes.ts';
import { describeRanges, subtract } from '../findings/coverage.ts';
import { promptRecordDir } from '../lib/reviewPaths.ts';
import { type AgentWork, findingsOf, readAgentWork } from './agentWork.ts';
import { claimRetirementDegradeNote } from './rounds.ts';

export interface AuditSchedule {
  /** The chunks that are still searched. */
  open: DiffChunk[];
  /** Why chunks that were searched twice are not done. */
  diagnostics: string[];
}

/**
 * `auditKey(2, 7)` gives `audit-2--chunk-7`, and without a chunk it gives `audit-2`. The test is
 * against `undefined`, so a chunk 0 keeps its part. `scheduleAudits` looks work up by this exact
 * text: work under a key of another shape is not found, and its chunk just stays open.
 */
export function auditKey(round: number, chunk?: number): string {
  return chunk === undefined ? `audit-${round}` : `audit-${round}--chunk-${chunk}`;
}

/**
 * Looks only at rounds before `round`, so in rounds 1 and 2 no chunk can have two dry audits yet
 * and all stay open. The dry ones need not follow each other: in round 4, the results dry, one
 * finding, dry make `dry` 2, and the chunk is left out of `open`.
 */
export function scheduleAudits(
  work: readonly AgentWork[],
  chunks: readonly DiffChunk[],
  round: number,
): AuditSchedule {
  const byKey = new Map(work.map(entry => [entry.key, entry]));
  const diagnostics: string[] = [];
  const open = chunks.filter(({ id, startLine, endLine }) => {
    const failures: string[] = [];
    let [audits, dry] = [0, 0];
    for (let earlier = 1; earlier < round; earlier++) {
      const audit = byKey.get(auditKey(earlier, id));
      if (!audit) continue;
      audits++;
      const unread = subtract([[startLine, endLine]], audit.readRanges);
      const count = findingsOf(audit).length;
      // An audit is dry only if it passes three tests: it was accepted, it has no findings, and
      // every line of the chunk was read. The first test that fails gives the reason, so an audit
      // that was not accepted is not judged by an empty list of findings.
      if (!audit.accepted) failures.push(`round ${earlier}: ${audit.why}`);
      else if (count > 0) failures.push(`round ${earlier}: ${count} finding(s)`);
      else if (unread.length > 0) {
        failures.push(`round ${earlier}: lines ${describeRanges(unread)} were not read`);
      } else dry++;
    }
    // Silent as soon as one audit was dry, since that chunk merely lacks its second.
    if (audits >= AUDITS_TO_RETIRE && dry === 0)
      diagnostics.push(`chunk ${id}: ${failures.join('; ')}`);
    return dry < AUDITS_TO_RETIRE;
  });
  return { open, diagnostics };
}

const AUDITS_TO_RETIRE = 2;

/** Without a schedule all parts are searched: that costs more, and loses nothing. */
export function reverseAuditScheduleOrNote(
  planPath: string,
  plan: PlanReport,
  chunks: readonly DiffChunk[],
  round: number,
): AuditSchedule {
  try {
    return scheduleAudits(readAgentWork(planPath, plan), chunks, round);
  } catch (error) {
    if (claimRetirementDegradeNote(planPath, round)) {
      writeStderrLine(
        `NOTE: reverse-audit retirement unavailable this round — ${getErrorMessage(error)} — every chunk stays under audit.`,
      );
    }
    // A copy, as `open` is a mutable array and `chunks` belongs to the caller.
    return { open: [...chunks], diagnostics: [] };
  }
}

export function noteUncertifiedChunks(planPath: string, diagnostics: readonly string[]): void {
  if (diagnostics.length === 0) return;
  writeStderrLine(
    `NOTE: reverse-audit retirement certified nothing for ${diagnostics.length} twice-audited chunk(s) — they stay under audit (the safe direction), but a chunk that looks dry and never retires is the cost this schedule exists to stop paying. The bar each round fell at:\n${diagnostics.join('\n')}\nCompare the recorded prompts in ${promptRecordDir(planPath)} against this session's subagent transcripts to see the mismatch.`,
  );
}
