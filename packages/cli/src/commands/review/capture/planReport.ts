/** Turns a captured diff into the files with which every later step begins. */
import { randomUUID } from 'node:crypto';
import { readRegularFile, readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import { recordRestart, recordResume } from '../agents/runLedger.ts';
import { splitDiffLines } from '../diff/diffParser.ts';
import { buildDiffPlan } from '../diff/diffPlan.ts';
import type { DiffPlan, FileSection, PlanReport, ReviewEffort } from '../diff/planTypes.ts';
import type { ReviewLedger } from '../findings/ledgerMarker.ts';
import { asEffort } from '../lib/effortMemory.ts';
import { readPlan, warnOnReportSize, writePlan } from '../lib/planFile.ts';
import { tmpFile } from '../lib/reviewPaths.ts';
import { writeStepFile } from '../lib/stepFiles.ts';
import { countLines, type TreeReader } from './treeReader.ts';

export interface Capture {
  root: string;
  diff: Buffer;
  /** Reads files as they are after the change; missing when there is nothing but the diff. */
  readFile?: TreeReader;
  facts: Omit<PlanReport, keyof DiffPlan | 'runId' | 'diffPathAbsolute'>;
  /** Go on with the run that was broken off, if the change is still the same. */
  resume?: boolean | undefined;
}

/** Is printed: all that somebody needs who reads the change by himself. */
export interface CaptureResult {
  planPath: string;
  diffPath: string;
  worktreePath?: string;
  nothingToReview?: { reason: string };
  /** First and last line of each in the diff. Left to the plan when there are very many. */
  chunks?: Array<[number, number]>;
  /** Files that are best read as a whole. */
  heavy?: string[];
  /** What earlier rounds have found, and what was still open then. */
  earlierFindings?: string[];
}

export function writeCapture(capture: Capture): CaptureResult {
  const { root, diff, resume, facts } = capture;
  const planPath = tmpFile(facts.target, 'plan.json', root);
  const earlier = resume ? readSameCapture(planPath, diff) : undefined;
  if (earlier) {
    recordResume(planPath);
    return describeCapture(planPath, earlier);
  }
  const result = writeNewCapture(capture);
  if (resume) {
    recordRestart(planPath, RESTART_REASON);
    writeStderrLine(`NOTE: the review begins anew: ${RESTART_REASON}.`);
  }
  return result;
}

const RESTART_REASON = 'there is no earlier run over the same change';

function readSameCapture(planPath: string, diff: Buffer): PlanReport | undefined {
  try {
    const plan = readPlan(planPath);
    return readRegularFile(plan.diffPathAbsolute).equals(diff) ? plan : undefined;
  } catch {
    return undefined;
  }
}

function writeNewCapture({ root, diff, readFile, facts }: Capture): CaptureResult {
  const text = diff.toString('utf8');
  const plan = buildDiffPlan(text);
  const lines = splitDiffLines(text);
  const { target } = facts;
  const diffPath = writeStepFile(tmpFile(target, 'diff.patch', root), diff);
  const effort = facts.effort ?? resolveEffort(undefined, tmpFile(target, 'args.json', root));
  const nothingToReview =
    facts.nothingToReview ??
    (plan.diffLines === 0 ? { reason: 'The change is empty.' } : undefined);
  const report: PlanReport = {
    ...facts,
    runId: randomUUID(),
    diffPathAbsolute: diffPath,
    ...(effort && { effort }),
    ...(nothingToReview && { nothingToReview }),
    ...plan,
    files: plan.files.map(file => ({ ...file, ...measureRewrite(file, lines, readFile) })),
  };
  // Last of all: who finds the plan finds the diff as well.
  const planPath = writePlan(tmpFile(target, 'plan.json', root), report);
  warnOnReportSize(planPath);
  return describeCapture(planPath, report);
}

function describeCapture(planPath: string, plan: PlanReport): CaptureResult {
  const { diffPathAbsolute: diffPath, worktreePath, nothingToReview } = plan;
  return {
    planPath,
    diffPath,
    ...(worktreePath && { worktreePath }),
    ...(nothingToReview ? { nothingToReview } : describeReading(plan)),
  };
}

function describeReading({ chunks, files }: PlanReport): Pick<CaptureResult, 'chunks' | 'heavy'> {
  const heavy = files.filter(file => file.heavy).map(({ path }) => path);
  return {
    ...(chunks.length <= MAX_PRINTED && {
      chunks: chunks.map(({ startLine, endLine }) => [startLine, endLine]),
    }),
    ...(heavy.length > 0 && heavy.length <= MAX_PRINTED && { heavy }),
  };
}

const MAX_PRINTED = 100;

export function listEarlierFindings(
  ledger: ReviewLedger | undefined,
): Pick<CaptureResult, 'earlierFindings'> {
  const open = ledger?.findings.filter(({ id }) => id.startsWith('R')) ?? [];
  if (open.length === 0) return {};
  return {
    earlierFindings: open.slice(0, MAX_PRINTED).map(({ id, sev, file, line, title }) => {
      const place = line === undefined ? file : `${file}:${line}`;
      return sanitizeLine(`${id} ${sev === 'C' ? 'Critical' : 'Suggestion'} ${place} ${title}`);
    }),
  };
}

/** What the user has asked for in this review. */
export function resolveEffort(
  explicit: string | undefined,
  argsReport: string,
): ReviewEffort | undefined {
  const level = asEffort(explicit);
  if (level) return level;
  try {
    return asEffort(readText(parseJson(readRegularText(argsReport)), 'effort'));
  } catch {
    return undefined;
  }
}

function measureRewrite(
  file: FileSection,
  lines: readonly string[],
  readFile: TreeReader | undefined,
): Partial<FileSection> {
  if (!readFile || file.binary || file.kind !== 'source' || file.hunks.length === 0) return {};
  const content = readFile(file.path);
  const fileLines = content ? countLines(content) : 0;
  let [added, removed] = [0, 0];
  for (const { diffStart, diffEnd } of file.hunks) {
    for (let line = diffStart; line < diffEnd; line++) {
      if (lines[line]?.startsWith('+')) added++;
      else if (lines[line]?.startsWith('-')) removed++;
    }
  }
  const before = Math.max(0, fileLines - added + removed);
  const changed = Math.max(added, removed);
  return { fileLines, ...classifyHeavy(before, fileLines, changed, file.binary, file.kind) };
}

/** A deleted file is never heavy: there is nothing left to read as a whole. */
export function classifyHeavy(
  linesBefore: number,
  linesAfter: number,
  changedLines: number,
  binary: boolean,
  kind: string,
): { rewriteRatio: number; heavy: boolean } {
  const ratio = linesAfter === 0 ? 0 : changedLines / linesAfter;
  const isLarge = ratio >= HEAVY_REWRITE_RATIO || changedLines >= HEAVY_CHANGED_LINES;
  return {
    rewriteRatio: Math.round(ratio * 100) / 100,
    heavy:
      !binary && kind === 'source' && linesAfter > 0 && linesBefore >= HEAVY_MIN_LINES && isLarge,
  };
}

const HEAVY_MIN_LINES = 80;
const HEAVY_REWRITE_RATIO = 0.5;
const HEAVY_CHANGED_LINES = 400;
