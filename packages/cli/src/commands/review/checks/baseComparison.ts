/** Which of the failing tests fail without the change, too. */
import { lstatSync } from 'node:fs';
import { discardWorktree } from '@tarn-code/core/git/worktrees/worktreeRemoval';
import type { PlanReport } from '../diff/planTypes.ts';
import { readPlan } from '../lib/planFile.ts';
import { findReviewRoot } from '../lib/reviewPaths.ts';
import {
  type CommandRun,
  readReviewRecord,
  type TestDeltaReport,
  writeReviewRecord,
} from '../lib/reviewRecords.ts';
import { ArgumentError, readStepArguments } from '../lib/stepArguments.ts';
import { assertWritableOutPath } from '../lib/stepFiles.ts';
import { createScratchTree, readTreeOf, scratchPathFor } from '../trees/scratchTrees.ts';
import { ForeignCommandRunner } from './foreignCommand.ts';
import { failingFilesOf } from './runnerOutput.ts';

const OPTIONS = { plan: { type: 'string' }, out: { type: 'string' } } as const;

/**
 * Takes the commands that have failed from the record build-test has left for this plan, has
 * `compare` run them again, and stores the entries as `test-delta.json`. It throws when there is
 * no such record.
 */
export async function runTestDelta(stepArguments: string[]) {
  const { values } = readStepArguments(stepArguments, OPTIONS);
  const { plan: planPath, out } = values;
  if (!planPath) throw new ArgumentError('--plan must name the plan of the review');
  // Checked up front, since the reruns below can take many minutes.
  if (out !== undefined) assertWritableOutPath(out);
  const plan = readPlan(planPath);
  const report = readReviewRecord(planPath, plan, 'build-test.json');
  if (!report) throw new Error('nothing was tested for this change yet. Call build-test first.');
  // A run that was ended for its time has null as exit code, and so counts as failed here.
  const failed = report.test.filter(({ exitCode }) => exitCode !== 0);
  const entries = await compare(plan, report.build, failed);
  const path = writeReviewRecord(planPath, plan, 'test-delta.json', { entries }, out);
  return { entries, reportPath: path };
}

/**
 * Runs the failed commands in two scratch trees, one after the other, and sorts the failing files
 * of the first report by what both reruns say.
 */
async function compare(
  plan: PlanReport,
  builds: readonly CommandRun[],
  failed: readonly CommandRun[],
): Promise<TestDeltaReport['entries']> {
  if (failed.length === 0) return [];
  const base = plan.mode === 'local' ? plan.headSha : plan.mergeBaseSha;
  if (!base) throw new Error('no merge base is known, so nothing can be compared');
  const before = await rerun(plan, 'delta-base', base, builds, failed);
  const again = await rerun(plan, 'delta-head', undefined, builds, failed);
  return failed.map(({ command, failingFiles = [] }, index) => {
    // Pairing by index holds because `rerun` pushes one result per failed command, in the order
    // given.
    const [old, second] = [before[index], again[index]];
    const empty = { command, shared: [], netNew: [], flaky: [] };
    if (failingFiles.length === 0) {
      const before = old?.passed ? 'passes' : 'fails, too';
      const inconclusive = `the output names no test file that has failed; on the merge base the command ${before}`;
      return { ...empty, inconclusive };
    }
    // A second run that has not got as far as the tests clears no file: without `hasRun`, its
    // empty list would make each failure look flaky.
    const isFlaky = (file: string) => second?.hasRun === true && !second.failing.includes(file);
    const flaky = failingFiles.filter(isFlaky);
    const stable = failingFiles.filter(file => !isFlaky(file));
    if (!old?.hasRun) {
      return { ...empty, flaky, inconclusive: 'the tests could not run on the merge base' };
    }
    // Say a, b and c have failed, the second run fails in a and b, and the base in a. Then c is
    // flaky, a is shared and b is net new.
    return {
      command,
      shared: stable.filter(file => old.failing.includes(file)),
      netNew: stable.filter(file => !old.failing.includes(file)),
      flaky,
    };
  });
}

interface Rerun {
  /** False when no test has started. */
  hasRun: boolean;
  failing: string[];
  passed: boolean;
}

async function rerun(
  plan: PlanReport,
  label: string,
  commit: string | undefined,
  builds: readonly CommandRun[],
  failed: readonly CommandRun[],
): Promise<Rerun[]> {
  const tree = scratchPathFor(plan, label);
  const remove = () => discardWorktree(findReviewRoot(), tree);
  // `lstatSync` sees a dangling link too, so whatever an interrupted run has left under this path
  // goes first.
  if (lstatSync(tree, { throwIfNoEntry: false })) await remove();
  await createScratchTree(plan, tree, commit);
  try {
    const runner = new ForeignCommandRunner(tree, readTreeOf(plan));
    if (runner.refusal !== undefined) throw new Error(runner.refusal);
    const run = (command: string) =>
      runner.run({ command, directory: tree, timeoutMs: COMMAND_MS });
    // Exit codes of the builds are passed over; a broken build shows in the tests that follow.
    for (const { command } of builds) await run(command);
    const results: Rerun[] = [];
    for (const { command } of failed) {
      const { exitCode, fullOutput } = await run(command);
      const failing = exitCode === 0 ? [] : failingFilesOf(fullOutput, tree);
      const passed = exitCode === 0;
      // A failure that names no test file counts as not run, as after a missing module.
      results.push({ hasRun: passed || failing.length > 0, failing, passed });
    }
    return results;
  } finally {
    // An error in removal must not take the place of the results, or of the error that led here.
    await remove().catch(() => {});
  }
}

const COMMAND_MS = 10 * 60_000;
