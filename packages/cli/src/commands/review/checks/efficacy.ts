/** Takes parts of the change back and runs its tests: one that stays green covers nothing of it. */
import { existsSync, lstatSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, join, relative } from 'node:path';
import { readGit } from '@tarn-code/core/git/strictGit';
import { discardWorktree } from '@tarn-code/core/git/worktrees/worktreeRemoval';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { getRealPath } from '@tarn-code/core/utils/paths/paths';
import { quoteForShell } from '@tarn-code/core/utils/process/processRunner';
import { gitApply, parseAddedLines } from '../diff/hunks.ts';
import type { FileSection, PlanReport } from '../diff/planTypes.ts';
import { readPlan } from '../lib/planFile.ts';
import { findReviewRoot } from '../lib/reviewPaths.ts';
import {
  readReviewRecord,
  type TestEfficacyReport,
  type TestVerdict,
  writeReviewRecord,
} from '../lib/reviewRecords.ts';
import { ArgumentError, readStepArguments } from '../lib/stepArguments.ts';
import { assertWritableOutPath } from '../lib/stepFiles.ts';
import { pipelineExcludeArgs } from '../trees/ignoreSources.ts';
import { createScratchTree, readTreeOf, scratchPathFor } from '../trees/scratchTrees.ts';
import { ForeignCommandRunner } from './foreignCommand.ts';
import { selectHunkProbes, selectMutants } from './mutants.ts';
import {
  committedSymlinkProbes,
  findVitestBin,
  probeTargetEscapes,
  safeRmWithin,
} from './probeTree.ts';
import { readWorkspaceGlobs, workspaceDirFor } from './workspacePackages.ts';

const OPTIONS = { plan: { type: 'string' }, out: { type: 'string' } } as const;

/**
 * Needs the plan and, if there is one, the record of the builds. The result names only inert tests
 * and survived probes; the written record holds all verdicts.
 */
export async function runTestEfficacy(stepArguments: string[]) {
  const { values } = readStepArguments(stepArguments, OPTIONS);
  const { plan: planPath, out } = values;
  if (!planPath) throw new ArgumentError('--plan must name the plan of the review');
  if (out !== undefined) assertWritableOutPath(out);
  const plan = readPlan(planPath);
  // Only builds that have succeeded are repeated in the scratch tree. Without a record there are
  // none, and the tests run on the tree as it is created.
  const builds = readReviewRecord(planPath, plan, 'build-test.json')?.build ?? [];
  const report = await probeTests(
    plan,
    builds.filter(({ exitCode }) => exitCode === 0).map(({ command }) => command),
  );
  const reportPath = writeReviewRecord(planPath, plan, 'test-efficacy.json', report, out);
  return {
    note: report.note,
    inert: report.tests.filter(({ verdict }) => verdict === 'inert').map(({ file }) => file),
    survived: report.probes
      .filter(({ verdict }) => verdict === 'survived')
      .map(({ kind, file, line }) => `${kind} ${file}:${line}`),
    reportPath,
  };
}

export interface EfficacyPlan {
  /** Tests that belong to no package. */
  unreachable: string[];
  /** The tests that are run. */
  probes: string[];
  /** The sources whose changes are taken back. */
  revert: FileSection[];
}

/**
 * Sorts the files of the change without touching the disk. Files of the kind `test` whose names do
 * not end like `.test.ts` or `.spec.ts`, such as helpers, appear in neither list of tests.
 */
export function planTestEfficacy(
  files: readonly FileSection[],
  globs: readonly string[],
): EfficacyPlan {
  const tests = files.filter(({ kind }) => kind === 'test').map(({ path }) => path);
  const revert = files.filter(({ kind, path }) => kind === 'source' && !FIXTURE.test(path));
  // Without a workspace all tests belong to the one package that there is.
  const isReachable = (path: string) =>
    globs.length === 0 || workspaceDirFor(path, globs) !== undefined;
  const isTest = (path: string) => /\.(?:test|spec)\.[cm]?[jt]sx?$/.test(path);
  // Without a source to take back there is nothing to learn from a run, so `probes` stays empty,
  // while `unreachable` is filled all the same.
  return {
    unreachable: tests.filter(path => isTest(path) && !isReachable(path)),
    probes: revert.length > 0 ? tests.filter(path => isTest(path) && isReachable(path)) : [],
    revert,
  };
}

/**
 * Matches a folder at any depth, so `src/fixtures/a.ts` is left alone but `src/fixtures.ts` is
 * taken back.
 */
const FIXTURE = /(?:^|\/)(?:fixtures|__fixtures__|testdata|snapshots)\//;

async function probeTests(
  plan: PlanReport,
  builds: readonly string[],
): Promise<TestEfficacyReport> {
  const source = readTreeOf(plan);
  const { unreachable, probes, revert } = planTestEfficacy(plan.files, readWorkspaceGlobs(source));
  const report: TestEfficacyReport = {
    tests: [],
    probes: [],
    unreachable,
    skippedForCap: 0,
    note: '',
  };
  // A test that the change deletes is listed in the plan but cannot be run.
  const present = probes.filter(path => existsSync(join(source, path)));
  if (present.length === 0) {
    return {
      ...report,
      note: 'The change has no tests together with sources, so nothing was tried.',
    };
  }
  let vitest: string;
  try {
    // Looked up before the scratch tree is created, so a missing runner costs no tree. Each test
    // is then reported as inconclusive instead of the step failing.
    vitest = findVitestBin(source);
  } catch (error) {
    const reason = getErrorMessage(error);
    const tests = present.map((file): TestVerdict => ({ file, verdict: 'inconclusive', reason }));
    return { ...report, tests, note: `Nothing was tried: ${reason}.` };
  }
  const path = scratchPathFor(plan, 'efficacy');
  const remove = () => discardWorktree(findReviewRoot(), path);
  // An earlier run may have left its tree at the same path. `lstatSync` also sees a link whose
  // target is gone, which `existsSync` would not.
  if (lstatSync(path, { throwIfNoEntry: false })) await remove();
  await createScratchTree(plan, path);
  try {
    const run = new EfficacyRun(plan, path, vitest, present, revert);
    // The `await` is needed: without it the `finally` block would remove the tree while the probes
    // still run in it.
    return await run.probe(report, builds);
  } finally {
    // A failure to clean up must not replace the report or the error of the run.
    await remove().catch(() => {});
  }
}

/**
 * All probes share one tree, so they run strictly one after the other: change the sources, run the
 * tests, restore. A probe that did not restore would spoil the verdicts of all that follow.
 */
class EfficacyRun {
  private readonly plan: PlanReport;
  private readonly tree: string;
  private readonly vitest: string;
  private readonly tests: readonly string[];
  private readonly revert: readonly FileSection[];
  private readonly runner: ForeignCommandRunner;
  /**
   * Counts from the construction, so the builds and the baseline use up the same ten minutes as
   * the probes.
   */
  private readonly deadline = Date.now() + BUDGET_MS;

  constructor(
    plan: PlanReport,
    tree: string,
    vitest: string,
    tests: readonly string[],
    revert: readonly FileSection[],
  ) {
    this.plan = plan;
    this.tree = tree;
    this.vitest = vitest;
    // Tests that are reported as links are left out, and sources whose paths lead out of the tree
    // are never taken back, as the probes delete and write at these paths.
    const links = committedSymlinkProbes(tree, tests);
    this.tests = tests.filter(test => !links.includes(test));
    this.revert = revert.filter(({ path }) => !probeTargetEscapes(tree, path));
    this.runner = new ForeignCommandRunner(tree, readTreeOf(plan));
    // The tree already exists here; `probeTests` constructs this object within its `try`, so the
    // tree is still removed.
    if (this.runner.refusal !== undefined) throw new Error(this.runner.refusal);
  }

  /**
   * The order is fixed: builds first, since tests may need their output, then the baseline with
   * the whole change in place, against which everything later is judged, then all sources at once,
   * and at last single lines and hunks while time is left.
   */
  async probe(report: TestEfficacyReport, builds: readonly string[]): Promise<TestEfficacyReport> {
    for (const command of builds) {
      await this.runner.run({ command, directory: this.tree, timeoutMs: this.getTime(5 * 60_000) });
    }
    const baseline = await this.runTests();
    report.tests = await this.takeAllBack(baseline);
    const diff = readRegularText(this.plan.diffPathAbsolute);
    const added = parseAddedLines(diff);
    // `takeAllBack` has restored the tree by now, so the contents read here are those with the
    // change. Sources that the change has deleted have no content and yield no mutants.
    const mutants = selectMutants(
      this.revert.flatMap(({ path }) =>
        existsSync(join(this.tree, path))
          ? [
              {
                path,
                content: readRegularText(join(this.tree, path)),
                added: added.get(path) ?? [],
              },
            ]
          : [],
      ),
    );
    // Runs all the tests again, so it must be called while the tree is altered and before
    // `restore`.
    const judge = async (kind: 'mutant' | 'hunk', file: string, line: number) => {
      const verdict = judgeProbe(kind, file, baseline, await this.runTests());
      report.probes.push({ kind, file, line, ...verdict });
    };
    let left = 0;
    for (const { file, line } of mutants) {
      // The loop goes on after the deadline only to count what is left for the report.
      if (this.isOver()) {
        left++;
        continue;
      }
      // Asked again right before writing, since builds and tests have run in the tree after the
      // constructor asked. Such a mutant is not counted as left.
      if (probeTargetEscapes(this.tree, file)) continue;
      const path = join(this.tree, file);
      const lines = readFileSync(path, 'utf8').split('\n');
      lines[line - 1] = '';
      writeFileSync(path, lines.join('\n'));
      await judge('mutant', file, line);
      this.restore();
    }
    const { probes, skippedForCap } = selectHunkProbes(
      diff,
      this.revert.map(section => ({
        section,
        hasNewTests: this.tests.some(test => isCollocated(test, section.path)),
        mutantLines: mutants.filter(it => it.file === section.path).map(({ line }) => line),
      })),
    );
    for (const { file, startLine, patch } of probes) {
      if (this.isOver()) {
        left++;
        continue;
      }
      const { status } = gitApply(this.tree, ['--reverse'], patch);
      // A patch that does not apply yields no probe at all, as a run on unaltered sources would
      // look like a survivor. The tree is restored in either case.
      if (status === 0) await judge('hunk', file, startLine);
      this.restore();
    }
    // Adds what the selection has left out and what time did not allow: 3 and 2 give 5. It must be
    // set before `describeReport` reads it.
    report.skippedForCap = skippedForCap + left;
    return { ...report, note: describeReport(report) };
  }

  /** All changes to the sources at once. */
  private async takeAllBack(baseline: readonly TestVerdict[]): Promise<TestVerdict[]> {
    const { plan, tree, revert } = this;
    // In local mode the sources go back to the head commit, otherwise to the merge base.
    const base = plan.mode === 'local' ? plan.headSha : plan.mergeBaseSha;
    if (!base) {
      return baseline.map(({ file }) => ({
        file,
        verdict: 'inconclusive',
        reason: 'no merge base is known',
      }));
    }
    for (const { path, renameFrom } of revert) {
      // Removed first, so that a file which the base does not have stays away. A renamed source
      // vanishes under its new name and comes back under its old one.
      safeRmWithin(tree, path);
      const before = renameFrom ?? path;
      if (probeTargetEscapes(tree, before)) continue;
      try {
        // Literal pathspecs keep a name such as `[id].ts` from being read as a pattern. The
        // checkout also changes the index, which the hard reset in `restore` undoes.
        readGit(tree, ['--literal-pathspecs', 'checkout', '--quiet', base, '--', before]);
      } catch {
        // The change has created it.
      }
    }
    const without = await this.runTests();
    this.restore();
    return baseline.map((before): TestVerdict => {
      const { file, verdict, reason } = before;
      // Here `gated` means red although the change is present, so a red run without it would prove
      // nothing. Only tests that were green before get the verdict of the run without the change:
      // `inert` if they stay green, `gated` if they turn red.
      if (verdict === 'gated') {
        return { file, verdict: 'inconclusive', reason: 'it fails with the change, too' };
      }
      if (verdict === 'inconclusive') return { file, verdict, ...(reason && { reason }) };
      return without.find(it => it.file === file) ?? notReported(file);
    });
  }

  /**
   * Starts one run for each folder with settings, not for each test, and gives one verdict for
   * each test. The verdicts are grouped by folder, so callers find them by file and not by
   * position.
   */
  private async runTests(): Promise<TestVerdict[]> {
    const { tree, tests, vitest } = this;
    const folders = new Map(tests.map(test => [test, findTestFolder(tree, test)]));
    const verdicts: TestVerdict[] = [];
    for (const folder of new Set(folders.values())) {
      const files = tests.filter(test => folders.get(test) === folder);
      const output = join(tree, 'node_modules', '.tarn-review-probe.json');
      // Every run writes to the same path. If the old results stayed, a run that dies early would
      // be judged by those of the run before.
      safeRmWithin(tree, relative(tree, output));
      const names = files.map(file => quoteForShell(relative(folder, join(tree, file))));
      const command = `node ${quoteForShell(vitest)} run --reporter=json --outputFile=${quoteForShell(output)} ${names.join(' ')}`;
      const run = await this.runner.run({
        command,
        directory: folder,
        timeoutMs: this.getTime(PROBE_MS),
      });
      // The exit code is not looked at, because the report tells which files are red. After a
      // timeout all files of the folder are inconclusive, even if some had finished.
      const results = run.timedOut ? undefined : readResults(output);
      for (const file of files) {
        verdicts.push(
          run.timedOut
            ? { file, verdict: 'inconclusive', reason: 'the run took too long' }
            : classifyProbeRun(results, tree, file),
        );
      }
    }
    return verdicts;
  }

  private restore(): void {
    // The reset brings back tracked files and the index; the clean then removes untracked files
    // but spares ignored ones, as `-x` is not given. The excludes stand before `clean` because
    // they are options of git itself.
    readGit(this.tree, ['reset', '--quiet', '--hard']);
    // What was built is still needed.
    readGit(this.tree, [...pipelineExcludeArgs(), 'clean', '--quiet', '--force', '-d']);
  }

  private getTime(wanted: number): number {
    // With 20 seconds left a wish for 60 gets 20. After the deadline it is still one second, so a
    // limit is never zero or negative.
    return Math.max(1_000, Math.min(wanted, this.deadline - Date.now()));
  }

  private isOver(): boolean {
    return Date.now() >= this.deadline;
  }
}

/**
 * Holds for the run of one folder, so a probe over three folders may take three times as long
 * within the budget.
 */
const PROBE_MS = 60_000;
const BUDGET_MS = 10 * 60_000;

/** The nearest folder with settings of its own for tests. */
function findTestFolder(tree: string, test: string): string {
  // Climbs from the folder of the test and ends only on reaching `tree`, so the test must lie
  // below it and `tree` must be spelled as `join` would spell it. The root needs no settings, as
  // it is the fallback.
  for (let folder = dirname(join(tree, test)); folder !== tree; folder = dirname(folder)) {
    const hasConfig = ['vitest', 'vite'].some(name =>
      ['ts', 'mts', 'js', 'mjs'].some(ending =>
        existsSync(join(folder, `${name}.config.${ending}`)),
      ),
    );
    if (hasConfig) return folder;
  }
  return tree;
}

function readResults(path: string): unknown {
  try {
    // A missing or broken report becomes undefined, which `classifyProbeRun` turns into a test
    // that was not reported.
    return readMember(parseJson(readRegularText(path)), 'testResults');
  } catch {
    return undefined;
  }
}

/** `inert`: green. `gated`: red. A file that could not be loaded says nothing about its tests. */
export function classifyProbeRun(results: unknown, tree: string, file: string): TestVerdict {
  const root = getRealPath(tree);
  const result = (Array.isArray(results) ? results : []).find((it: unknown) => {
    const name = readText(it, 'name');
    // Both sides are resolved to real paths, since the tree may be reached through a link while
    // the report names the target. Backslashes are turned because the plan writes paths with
    // slashes.
    return name !== undefined && relative(root, getRealPath(name)).replaceAll('\\', '/') === file;
  });
  if (!result) return notReported(file);
  const tests = readMember(result, 'assertionResults');
  const statuses = Array.isArray(tests) ? tests.map((it: unknown) => readText(it, 'status')) : [];
  // Must come before the status of the file: a file with a red test counts as failed as well and
  // would pass for one that could not be loaded.
  if (statuses.includes('failed')) return { file, verdict: 'gated' };
  if (readText(result, 'status') === 'failed') {
    return { file, verdict: 'inconclusive', reason: 'the file could not be loaded' };
  }
  // One green test is enough when none is red; a file whose tests were all skipped stays
  // undecided.
  return statuses.includes('passed')
    ? { file, verdict: 'inert' }
    : { file, verdict: 'inconclusive', reason: 'no test of it has run' };
}

function notReported(file: string): TestVerdict {
  return { file, verdict: 'inconclusive', reason: 'the run has not reported it' };
}

/**
 * One red test among those green in the baseline is enough for `caught`, even if others are
 * unclear. `survived` is left for last, when every test that was green has stayed green and
 * nothing speaks against relying on that.
 */
function judgeProbe(
  kind: 'mutant' | 'hunk',
  file: string,
  baseline: readonly TestVerdict[],
  now: readonly TestVerdict[],
): Pick<TestEfficacyReport['probes'][number], 'verdict' | 'reason'> {
  const green = baseline.filter(({ verdict }) => verdict === 'inert').map(test => test.file);
  const judged = now.filter(test => green.includes(test.file));
  if (judged.some(({ verdict }) => verdict === 'gated')) return { verdict: 'caught' };
  const unclear = judged.find(({ verdict }) => verdict === 'inconclusive');
  if (unclear) {
    return { verdict: 'inconclusive', reason: `${unclear.file}: ${unclear.reason ?? 'not clear'}` };
  }
  // If `src/a.ts` is altered and `src/a.test.ts` was red before, a green `src/b.test.ts` does not
  // show that the line is uncovered.
  const collocated = baseline.find(test => isCollocated(test.file, file));
  if (collocated && collocated.verdict !== 'inert') {
    const reason = collocatedNotGreenDetail(kind, collocated.file, baseline);
    return { verdict: 'inconclusive', reason };
  }
  if (judged.length === 0) return { verdict: 'inconclusive', reason: 'no test was green before' };
  return { verdict: 'survived' };
}

/**
 * Looks the test up in the baseline itself, so the text holds for any verdict. `judgeProbe` calls
 * it only for tests that were not green.
 */
export function collocatedNotGreenDetail(
  kind: 'mutant' | 'hunk',
  test: string,
  baseline: readonly TestVerdict[],
): string {
  const entry = baseline.find(({ file }) => file === test);
  const reason =
    entry?.verdict === 'gated'
      ? 'it was RED there'
      : entry?.verdict === 'inert'
        ? 'the baseline reported it GREEN, so this explanation does not apply to it'
        : (entry?.reason ?? 'the run has not reported it');
  const what = kind === 'mutant' ? 'the statement' : 'the hunk';
  return `this ${kind}'s collocated test ${test} did not run green in the unmutated baseline — ${reason}, so the remaining probes passing cannot show ${what} is uncovered`;
}

/** Whether a test was written for a source, by its place and name. */
function isCollocated(test: string, source: string): boolean {
  // `src/__tests__/a.test.ts` gives the folder `src` and the stem `a`, as does `src/a.ts`. For
  // `tests/a.test.ts` the folder becomes empty, and the dot makes it equal to what `dirname` gives
  // for `a.ts`.
  const stem = (path: string) => basename(path).replace(/(?:\.(?:test|spec))?\.[^.]+$/, '');
  const folder = dirname(test).replace(/(?:^|\/)(?:__tests__|tests?)$/, '') || '.';
  return folder === dirname(source) && stem(test) === stem(source);
}

function describeReport({ tests, probes, skippedForCap }: TestEfficacyReport): string {
  const count = (verdict: string) => probes.filter(it => it.verdict === verdict).length;
  const inert = tests.filter(({ verdict }) => verdict === 'inert').map(({ file }) => file);
  // Sentences whose condition fails are `false` and are filtered out before joining.
  return [
    inert.length > 0
      ? `These tests stay green without the change: ${inert.join(', ')}.`
      : 'No test stays green without the change.',
    probes.length > 0 &&
      `Of ${probes.length} parts that were taken back, tests have noticed ${count('caught')} and missed ${count('survived')}; ${count('inconclusive')} could not be decided.`,
    skippedForCap > 0 && `${skippedForCap} more were not tried.`,
  ]
    .filter(Boolean)
    .join(' ');
}
