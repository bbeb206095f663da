/** What steps write for later ones, beside the plan. A file counts only for the diff that it names. */
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { hashDiff } from '../diff/planFacts.ts';
import type { PlanReport } from '../diff/planTypes.ts';
import { isOfThisRun } from './planFile.ts';
import { besidePlan } from './reviewPaths.ts';
import { writeStepFile } from './stepFiles.ts';

/** First and last line of the diff. */
export type LineRange = [start: number, end: number];

/** `coverage.json`: what the reviewers were given, and what of it they have really read. */
export interface CoverageReport {
  complete: boolean;
  /** Reviewers without a report that counts. */
  missing: Array<{ key: string; why: string }>;
  /** Lines of the diff that no reviewer has read. */
  uncovered: LineRange[];
  /** What became of the findings that were handed to another reviewer. */
  verdicts: FindingVerdict[];
  /** What reviewers have left out, in their own words. */
  gaps: Array<{ agent: string; gap: string }>;
  /** Why the search for more findings has ended early. */
  stop?: { entry: string; entryZh: string };
  /** Layers of the modelled system that nobody has walked through. */
  unreviewedLayers: string[];
}

export interface FindingVerdict {
  id: string;
  verdict: 'confirmed' | 'refuted' | 'unproven';
  reason: string;
}

/** One run of a command of the reviewed repository. */
export interface CommandRun {
  command: string;
  /** Null when it was ended by a signal. */
  exitCode: number | null;
  /** Beginning and end. */
  output: string;
  durationMs: number;
  /** The test files that have failed, as far as the output names them. */
  failingFiles?: string[];
}

/** `build-test.json`. */
export interface BuildTestReport {
  /** `none` when nothing here knows how to build the repository. */
  toolchain: 'npm' | 'none' | 'refused';
  affected: string[];
  buildSet: string[];
  widenedWith: string[];
  install: CommandRun | null;
  build: CommandRun[];
  test: CommandRun[];
  /** The commands that ran out of time. */
  timedOut: string[];
  ok: boolean;
  note: string;
  notBuilt?: string[];
  /** Tracked files that a test has changed, and that were put back. */
  restored?: string[];
  /** The capture to which the runs belong. Missing when nothing was allowed to run. */
  runId?: string;
  /** False while there are commands that have not run yet. */
  finished?: boolean;
}

/** `test-delta.json`: which of the failing tests fail without the change, too. */
export interface TestDeltaReport {
  entries: Array<{
    command: string;
    /** They fail on the merge base as well. */
    shared: string[];
    netNew: string[];
    /** They passed when they ran once more. */
    flaky: string[];
    /** Why nothing is known about the merge base. */
    inconclusive?: string;
  }>;
}

export interface LintFinding {
  line: number;
  code: string;
  level: string;
  message: string;
  /** The line is new. */
  inDiff: boolean;
}

interface LintedFile {
  path: string;
  tool: string;
}

/** `script-lint.json`. */
export interface ScriptLintReport {
  checked: Array<LintedFile & { findings: LintFinding[] }>;
  skipped: LintedFile[];
  errored: Array<LintedFile & { reason: string }>;
  deferred: Array<LintedFile & { reason: string }>;
  /** Errors and warnings on new lines. */
  blocking: number;
  note: string;
}

/** `test-efficacy.json`: which tests would also pass without the change. */
export interface TestEfficacyReport {
  /** Each new test with all changes to the sources taken back. */
  tests: TestVerdict[];
  /** Single statements and hunks that were taken back. */
  probes: Array<{
    kind: 'mutant' | 'hunk';
    file: string;
    line: number;
    verdict: 'caught' | 'survived' | 'inconclusive';
    reason?: string;
  }>;
  /** Test files that belong to no package. */
  unreachable: string[];
  skippedForCap: number;
  note: string;
}

export interface TestVerdict {
  file: string;
  verdict: 'gated' | 'inert' | 'inconclusive';
  reason?: string;
}

/** `test-plan.json`: what the description claims, and what was seen of it. */
export interface TestPlanReport {
  claims: Array<{
    kind: 'path' | 'count';
    text: string;
    verdict: 'reproduces' | 'contradicted' | 'differs' | 'unchecked';
    observed?: string;
    note: string;
  }>;
}

/** `ledger-dedup.json`: findings that an earlier round has posted already. */
export interface LedgerDedupReport {
  dropped: Array<{
    matchedId: string;
    /** This round has proved it. */
    isProved: boolean;
  }>;
}

/** `assets.json`: pictures that were published for this review, as Markdown. */
export interface AssetsReport {
  links: string[];
}

export interface ReviewRecords {
  'ledger-dedup.json': LedgerDedupReport;
  'assets.json': AssetsReport;
  'coverage.json': CoverageReport;
  'build-test.json': BuildTestReport;
  'test-delta.json': TestDeltaReport;
  'script-lint.json': ScriptLintReport;
  'test-efficacy.json': TestEfficacyReport;
  'test-plan.json': TestPlanReport;
}

/** Gives the path. */
export function writeReviewRecord<Name extends keyof ReviewRecords>(
  planPath: string,
  plan: Pick<PlanReport, 'diffPathAbsolute'>,
  name: Name,
  record: ReviewRecords[Name],
  out: string = besidePlan(planPath, name),
): string {
  const content = { diffHash: hashDiff(plan.diffPathAbsolute), ...record };
  return writeStepFile(out, `${JSON.stringify(content, null, 2)}\n`);
}

/**
 * Nothing when the step has not run for this diff since it was captured. On a build server the change itself
 * may be checked out here, with records that its author has made up.
 */
export function readReviewRecord<Name extends keyof ReviewRecords>(
  planPath: string,
  plan: Pick<PlanReport, 'diffPathAbsolute'>,
  name: Name,
): ReviewRecords[Name] | undefined {
  try {
    const path = besidePlan(planPath, name);
    if (!isOfThisRun(planPath, path)) return undefined;
    const record = parseJson(readRegularText(path));
    const isOurs = isRecord(record) && record['diffHash'] === hashDiff(plan.diffPathAbsolute);
    // Only steps write below this name: a review's own folder is closed to everything that it runs.
    return isOurs ? (record as unknown as ReviewRecords[Name]) : undefined;
  } catch {
    return undefined;
  }
}
