/** Installs, builds and tests what the change can affect, and writes down what came of it. */
import { listGit, readGit } from '@tarn-code/core/git/strictGit';
import type { PlanReport } from '../diff/planTypes.ts';
import { readPlan } from '../lib/planFile.ts';
import { besidePlan } from '../lib/reviewPaths.ts';
import {
  type BuildTestReport,
  type CommandRun,
  readReviewRecord,
  writeReviewRecord,
} from '../lib/reviewRecords.ts';
import { ArgumentError, readStepArguments } from '../lib/stepArguments.ts';
import { assertWritableOutPath } from '../lib/stepFiles.ts';
import { readFilters } from '../trees/readFilters.ts';
import { readTreeOf } from '../trees/scratchTrees.ts';
import { type ForeignCommand, ForeignCommandRunner, type ForeignRun } from './foreignCommand.ts';
import {
  installCommand,
  isInstalled,
  listCommands,
  type NpmScope,
  npmCommand,
  scopeNpmRepository,
} from './npmToolchain.ts';
import { sandboxPolicy } from './reviewSandbox.ts';
import { failingFilesOf, unresolvedWorkspaceDeps } from './runnerOutput.ts';

const OPTIONS = {
  plan: { type: 'string' },
  out: { type: 'string' },
  'build-only': { type: 'boolean' },
  resume: { type: 'boolean' },
} as const;

/**
 * Hands back a short summary for the caller; the outputs of the commands stay in the report at
 * `reportPath`. The work itself is done by `BuildTestRun`.
 */
export async function runBuildTestStep(stepArguments: string[]) {
  const { values } = readStepArguments(stepArguments, OPTIONS);
  const { plan: planPath, out } = values;
  if (!planPath) throw new ArgumentError('--plan must name the plan of the review');
  if (out !== undefined) assertWritableOutPath(out);
  const plan = readPlan(planPath);
  const isBuildOnly = values['build-only'] === true;
  const report = await new BuildTestRun(planPath, plan, {
    ...(isBuildOnly ? BUILD_LIMITS : FULL_LIMITS),
    isBuildOnly,
    resume: values.resume === true,
    out: out ?? besidePlan(planPath, 'build-test.json'),
  }).run();
  // Compared with zero and not tested for truth, so a null exit code from a timeout is listed as
  // failed, too.
  const failed = [...report.build, ...report.test].filter(({ exitCode }) => exitCode !== 0);
  return {
    ok: report.ok,
    toolchain: report.toolchain,
    built: report.build.length,
    tested: report.test.length,
    ...(failed.length > 0 && { failed: failed.map(({ command }) => command) }),
    ...(report.finished === false && { unfinished: true }),
    note: report.note,
    reportPath: out ?? besidePlan(planPath, 'build-test.json'),
  };
}

const MINUTE = 60_000;
/**
 * Three commands that each use their full ten minutes exhaust the budget of thirty. What is left
 * then waits for a call with `--resume`.
 */
const FULL_LIMITS = { commandMs: 10 * MINUTE, budgetMs: 30 * MINUTE };
const BUILD_LIMITS = { commandMs: 5 * MINUTE, budgetMs: 9 * MINUTE };

export interface BuildTestOptions {
  /**
   * Upper bound for one command; `execute` lowers it when less of the budget is left.
   */
  commandMs: number;
  /**
   * Bound for the whole call, install included, counted from when the run is constructed.
   */
  budgetMs: number;
  /** Leaves the tests to a later call with `resume`. */
  isBuildOnly: boolean;
  /**
   * Goes on from the stored report, provided that its `runId` is that of the plan.
   */
  resume: boolean;
  out: string;
}

/**
 * One call of the step. The private methods share `report`, which they change in place and save as
 * they go, and `deadline`, which `execute` checks before it starts a command. The report doubles
 * as the memory between calls: a command recorded in it is not run again on resume.
 */
class BuildTestRun {
  private readonly planPath: string;
  private readonly plan: PlanReport;
  private readonly options: BuildTestOptions;
  private readonly tree: string;
  private readonly deadline: number;
  private report: BuildTestReport;

  constructor(planPath: string, plan: PlanReport, options: BuildTestOptions) {
    this.planPath = planPath;
    this.plan = plan;
    this.options = options;
    this.tree = readTreeOf(plan);
    this.deadline = Date.now() + options.budgetMs;
    const earlier = options.resume && readReviewRecord(planPath, plan, 'build-test.json');
    // A report of another run describes another state of the code, so its results are dropped and
    // the work starts afresh.
    this.report =
      earlier && earlier.runId === plan.runId ? earlier : { ...emptyReport(), runId: plan.runId };
  }

  /**
   * Goes through install, build, test and restore in this order, and ends early with a finished
   * report when the policy refuses, the repository has no npm scope, or no packages could be
   * installed. Each of those exits goes through `finish`, so the stored record matches what is
   * returned.
   */
  async run(): Promise<BuildTestReport> {
    const { plan, tree, options } = this;
    const runner = new ForeignCommandRunner(tree);
    const scope = scopeNpmRepository(tree, plan.files);
    if (runner.refusal !== undefined) {
      // What has run under another policy is still evidence.
      if (this.report.finished === false) throw new Error(runner.refusal);
      return this.finish(refusedReport(runner.refusal));
    }
    if (!scope) return this.finish(this.handOff());
    const { affected, buildSet } = scope;
    // Marked unfinished before the first command, so a record saved midway does not pass for a
    // complete one if the process dies.
    Object.assign(this.report, { toolchain: 'npm', affected, buildSet, finished: false });
    const disclosure = runner.disclosure && `${runner.disclosure}. `;

    // A change may bring a folder of packages along, so only what was installed here counts.
    const hasPackages = this.report.install !== null && isInstalled(tree);
    // In other modes nothing is installed here, and the commands use the tree as it stands.
    if (plan.mode === 'pr-worktree' && !hasPackages) await this.install(runner);
    // The text claims that the packages are usable after all. That holds where it is used, because
    // the next check returns when they are not.
    const framing = installFailureFraming(this.report.install);
    // A failed install is fatal only when it has left no packages. Finished is true here, as
    // another call would meet the same environment.
    if (this.report.install && this.report.install.exitCode !== 0 && !isInstalled(tree)) {
      return this.finish({
        ...this.report,
        notBuilt: buildSet,
        ok: false,
        finished: true,
        note: `${disclosure}Nothing was built or tested: the packages could not be installed. That is a result about the environment, and not about the change, unless it touches the list of packages.`,
      });
    }
    await this.build(runner, scope);
    if (!options.isBuildOnly) await this.test(runner, scope);
    // Comes after the last command, since builds and tests may rewrite tracked files.
    this.putBack();
    const { build, test, timedOut, notBuilt = [] } = this.report;
    // `every` is true for empty lists, so a change without scripts to run comes out as ok, and the
    // note has to say that nothing ran.
    const isGreen = [...build, ...test].every(({ exitCode }) => exitCode === 0);
    const left = this.listLeft(scope);
    return this.finish({
      ...this.report,
      ok: isGreen && timedOut.length === 0 && notBuilt.length === 0,
      finished: left.length === 0,
      note: [
        disclosure + framing,
        build.length + test.length === 0 &&
          'The affected packages have no scripts to build or test. ',
        left.length > 0 && `Not run yet: ${left.join(', ')}. Call again with --resume. `,
        notBuilt.length > 0 && `Not built: ${notBuilt.join(', ')}. `,
      ]
        .filter(Boolean)
        .join('')
        .trim(),
    });
  }

  /** Scripts of packages run without the file that may hold the user's token, if they run in a container. */
  private async install(runner: ForeignCommandRunner): Promise<void> {
    // In a container the install skips scripts, and `npm rebuild` then runs them in a second
    // command that does not ask for the network.
    const command = installCommand(this.tree);
    const { isContained } = runner;
    const install = await this.execute(runner, {
      // The settings of the repository could name a program of its own in the place of git.
      command: isContained ? `${command} --ignore-scripts --git=git` : command,
      needsNetwork: true,
    });
    // Out of time: `install` stays null in the report, which makes a resumed call try again.
    if (!install) return;
    this.report.install = toRecord(install);
    if (isContained && install.exitCode === 0) {
      const rebuild = await this.execute(runner, { command: 'npm rebuild' });
      // The failed rebuild replaces the record of the install that went well, or the report would
      // show no sign of the trouble.
      if (rebuild && rebuild.exitCode !== 0) this.report.install = toRecord(rebuild);
    }
    this.save();
  }

  /**
   * Runs the builds in the order of `listCommands`. When one fails over a workspace package that
   * it can't resolve, that package is built first and the command gets one more try. Say a fails
   * for want of b: b is built and recorded, then a runs again, and only its second result is kept.
   */
  private async build(runner: ForeignCommandRunner, scope: NpmScope): Promise<void> {
    const { report } = this;
    const widened = new Set(report.widenedWith);
    for (const command of listCommands(scope, 'build', scope.buildSet)) {
      if (hasRun(report.build, command)) continue;
      let run = await this.execute(runner, { command });
      if (run && run.exitCode !== 0) {
        const names = unresolvedWorkspaceDeps(run.fullOutput, scope.packages);
        // Packages without a build script can't help, and those already recorded have had their
        // turn, which also keeps a package from being built twice.
        const missing = scope.packages.filter(
          ({ name, dir, scripts }) =>
            names.includes(name) &&
            scripts.includes('build') &&
            !hasRun(report.build, npmCommand('build', dir)),
        );
        // A package that nobody has declared may still be needed.
        for (const { dir } of missing) {
          const first = await this.execute(runner, { command: npmCommand('build', dir) });
          if (first) report.build.push(toRecord(first));
          widened.add(dir);
        }
        // If no time is left for the second try, the first failure stands.
        if (missing.length > 0) run = (await this.execute(runner, { command })) ?? run;
      }
      // Leaves the loop and not the method, because `notBuilt` below must still be worked out from
      // what has run.
      if (!run) break;
      report.build.push(toRecord(run));
      report.widenedWith = [...widened];
      this.save();
    }
    // Read from the whole record, so failures of an earlier call count as well. A package whose
    // build has not been tried is missing here; `listLeft` reports that one.
    const failed = new Set(
      report.build.filter(({ exitCode }) => exitCode !== 0).map(({ command }) => command),
    );
    const notBuilt = scope.buildSet.filter(dir => failed.has(npmCommand('build', dir)));
    // A resumed report may carry a list from before, which would keep `ok` false.
    if (notBuilt.length > 0) report.notBuilt = notBuilt;
    else delete report.notBuilt;
  }

  /**
   * A failing test command does not stop the others. Only a lack of time does, and what remains is
   * then found by `listLeft`.
   */
  private async test(runner: ForeignCommandRunner, scope: NpmScope): Promise<void> {
    for (const command of listCommands(scope, 'test', scope.testSet)) {
      if (hasRun(this.report.test, command)) continue;
      const run = await this.execute(runner, { command });
      if (!run) return;
      // Taken from the full output, which `toRecord` drops. The comparison with the merge base
      // works on these names, so a failure without them ends as inconclusive there.
      const failingFiles = run.exitCode === 0 ? [] : failingFilesOf(run.fullOutput, this.tree);
      this.report.test.push({ ...toRecord(run), failingFiles });
      this.save();
    }
  }

  /** Nothing when there is no time left for it. */
  private async execute(
    runner: ForeignCommandRunner,
    command: Pick<ForeignCommand, 'command' | 'needsNetwork'>,
  ): Promise<ForeignRun | undefined> {
    // With 40 seconds left and a limit of ten minutes, the command gets 40 seconds. With less than
    // one second left it is not started, and the caller sees undefined.
    const left = this.deadline - Date.now();
    if (left < MIN_COMMAND_MS) return undefined;
    const timeoutMs = Math.min(this.options.commandMs, left);
    const run = await runner.run({ ...command, directory: this.tree, timeoutMs });
    // Noted by command, which keeps `ok` false for the whole report, also after a resume.
    if (run.timedOut) this.report.timedOut.push(run.command);
    return run;
  }

  /**
   * With `isBuildOnly` the tests turn up here, so the report stays unfinished and its note asks
   * for `--resume`.
   */
  private listLeft(scope: NpmScope): string[] {
    const { build, test } = this.report;
    return [
      ...listCommands(scope, 'build', scope.buildSet).filter(it => !hasRun(build, it)),
      ...listCommands(scope, 'test', scope.testSet).filter(it => !hasRun(test, it)),
    ];
  }

  /** All reviewers read this tree as the change has left it. */
  private putBack(): void {
    const { tree, plan } = this;
    // Elsewhere the tree may hold work of the user that is not committed, which a forced checkout
    // would destroy.
    if (plan.mode !== 'pr-worktree' || !plan.headSha) return;
    const variables = readFilters(tree);
    // Renames are split into their two paths, and `-z` ends names with a NUL, so odd characters
    // arrive unquoted. An external diff program named in the settings is not started.
    const query = [
      'diff',
      '--name-only',
      '--no-renames',
      '--no-ext-diff',
      '-z',
      plan.headSha,
      '--',
    ];
    const changed = listGit(tree, query, { variables }) ?? [];
    if (changed.length === 0) return;
    // Git also removes folders and links that a test has put in the place of a file.
    const command = ['--literal-pathspecs', 'checkout', '--quiet', '--force', plan.headSha, '--'];
    // A path that the commit does not have, such as one newly added to the index, would make git
    // reject the whole checkout. Such paths are filtered out.
    const known = new Set(listGit(tree, ['ls-tree', '-r', '--name-only', '-z', plan.headSha]));
    const paths = changed.filter(path => known.has(path));
    if (paths.length > 0) readGit(tree, [...command, ...paths], { variables });
    this.report.restored = [...new Set([...(this.report.restored ?? []), ...changed])];
  }

  /**
   * What to do without an npm scope depends on the policy: `required` leads to a refusal, other
   * settings to a note that leaves the build to the reader. In the second case `ok` is true
   * although nothing ran, so the toolchain `none` and the note must be read along with it.
   */
  private handOff(): BuildTestReport {
    const why =
      'review.sandbox is "required" and no toolchain adapter could scope this repository, so the only remaining route was to hand its install, build and test commands to an agent shell this policy cannot contain';
    if (sandboxPolicy() !== 'required') {
      return {
        ...emptyReport(),
        runId: this.plan.runId,
        ok: true,
        finished: true,
        note: 'Nothing was built or tested: this repository is no npm workspace. Its documents say how it is built. Run that in a scratch tree, if the user agrees, and tell what came of it.',
      };
    }
    // Thrown before `finish` can write, so the earlier report stays as it is.
    if (this.options.resume) {
      throw new Error(
        `refusing to continue this run: this repository's toolchain cannot be scoped, and review.sandbox is now "required", so continuing would replace the report at ${this.options.out} with a refusal that records no run identity — killing the resume chain. Re-run without --resume under the new policy.`,
      );
    }
    return refusedReport(why);
  }

  /**
   * Called after recorded commands and not just at the end, so that a call cut short loses little.
   */
  private save(): void {
    const { planPath, plan, options } = this;
    writeReviewRecord(planPath, plan, 'build-test.json', this.report, options.out);
  }

  private finish(report: BuildTestReport): BuildTestReport {
    this.report = report;
    this.save();
    return report;
  }
}

const MIN_COMMAND_MS = 1_000;

/**
 * Builds new arrays on each call, which matters because the run pushes into them. `ok` starts as
 * false, so success has to be stated.
 */
function emptyReport(): BuildTestReport {
  return {
    toolchain: 'none',
    affected: [],
    buildSet: [],
    widenedWith: [],
    install: null,
    build: [],
    test: [],
    timedOut: [],
    ok: false,
    note: '',
  };
}

/**
 * Carries no `runId`, so a later resume does not build on it. `finished` is left out as well, and
 * the summary therefore does not call it unfinished.
 */
function refusedReport(why: string): BuildTestReport {
  return {
    ...emptyReport(),
    toolchain: 'refused',
    note: `no build or test evidence: ${why}. This phase would have had to run the reviewed repository's own commands, which is what the policy forbids — so it ran nothing rather than running them unsandboxed. Do not read this as a passing build, and do not run the commands by hand to fill the gap.`,
  };
}

/** Empty when there is nothing to explain. */
export function installFailureFraming(install: CommandRun | null): string {
  if (!install || install.exitCode === 0) return '';
  return `\`${install.command}\` exited ${install.exitCode} but left a usable \`node_modules\`, so the run went ahead. The install failure is an environment/infrastructure result — report it as informational, never as a Critical, and never against this PR. `;
}

/**
 * Compares the exact text of the command, so a change in how commands are spelled makes a resumed
 * call run them again. Failed runs count as run.
 */
function hasRun(runs: readonly CommandRun[], command: string): boolean {
  return runs.some(run => run.command === command);
}

/**
 * Picks the fields by name to keep `fullOutput` and `timedOut` out of the stored record.
 */
export function toRecord({ command, exitCode, output, durationMs }: ForeignRun): CommandRun {
  return { command, exitCode, output, durationMs };
}
