/** What the steps of a review have measured. A missing file means that nothing was checked. */
import type { PlanReport } from '../diff/planTypes.ts';
import {
  type BuildTestReport,
  type CoverageReport,
  readReviewRecord,
  type ScriptLintReport,
  type TestDeltaReport,
  type TestEfficacyReport,
  type TestPlanReport,
} from '../lib/reviewRecords.ts';

export interface ReviewEvidence {
  coverage: CoverageReport | undefined;
  buildTest: BuildTestReport | undefined;
  testDelta: TestDeltaReport | undefined;
  scriptLint: ScriptLintReport | undefined;
  testPlan: TestPlanReport | undefined;
  testEfficacy: TestEfficacyReport | undefined;
}

export function readEvidence(planPath: string, plan: PlanReport): ReviewEvidence {
  const buildTest = readReviewRecord(planPath, plan, 'build-test.json');
  return {
    coverage: readReviewRecord(planPath, plan, 'coverage.json'),
    // The same diff may have been captured twice, onto another state of the base branch.
    buildTest:
      buildTest?.runId === undefined || buildTest.runId === plan.runId ? buildTest : undefined,
    testDelta: readReviewRecord(planPath, plan, 'test-delta.json'),
    scriptLint: readReviewRecord(planPath, plan, 'script-lint.json'),
    testPlan: readReviewRecord(planPath, plan, 'test-plan.json'),
    testEfficacy: readReviewRecord(planPath, plan, 'test-efficacy.json'),
  };
}

export type TestResult = 'passed' | 'failed' | 'unknown';

/** A test that fails without the change, too, or that passes at the second try, is no failure of it. */
export function judgeTests({ buildTest, testDelta }: ReviewEvidence): TestResult {
  if (!buildTest) return 'unknown';
  const { build, test, timedOut, notBuilt = [], finished } = buildTest;
  if (testDelta?.entries.some(({ netNew }) => netNew.length > 0)) return 'failed';
  if (build.some(({ exitCode }) => exitCode !== 0) || notBuilt.length > 0) return 'unknown';
  if (test.length === 0 || timedOut.length > 0 || finished === false) return 'unknown';
  const isExplained = (command: string) =>
    testDelta?.entries.some(entry => entry.command === command && entry.inconclusive === undefined);
  const failed = test.filter(({ exitCode }) => exitCode !== 0);
  return failed.every(({ command }) => isExplained(command)) ? 'passed' : 'unknown';
}
