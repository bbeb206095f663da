// Planning a large diff, and fetching a pull request beside the programs that this takes.
import { execFileSync } from 'node:child_process';
import { appendFileSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { buildDiffPlan } from '../packages/cli/src/commands/review/diff/diffPlan.ts';
import { createTestHome } from '../packages/testkit/src/homes/createTestHome.ts';
import { createFakePrograms } from '../packages/testkit/src/programs/createFakePrograms.ts';
import { fakeGhForReview } from '../packages/testkit/src/programs/fakeGh.ts';
import { tarnProgram } from '../packages/testkit/src/projectFolder.ts';

const ROUNDS = 5;
/**
 * With a number as its argument, the script is the child that makes one plan and prints its time.
 * Without one, it starts those children and reads the number back from their output.
 */
const [plannedLines] = process.argv.slice(2);

// Each capture is a process of its own, which plans once.
if (plannedLines) console.log(measure(makePlan(Number(plannedLines))));
else {
  // Five new processes for each size, so no run profits from code that an earlier one has warmed
  // up.
  const run = (lines: number) =>
    median(() =>
      Number(execFileSync(process.execPath, [fileURLToPath(import.meta.url), `${lines}`])),
    );
  const [few, many] = [run(10_000), run(100_000)];
  print('plan 100,000', many, many / few, '12 times 10,000 lines');
  measureFetch();
}

/**
 * Builds a diff of new files with 1,000 lines each, six of header and 994 of body, so 10,000 lines
 * make 10 files. The text is built before the returned function runs, and that function alone is
 * timed.
 */
function makePlan(lines: number): () => unknown {
  const files = Array.from({ length: lines / 1_000 }, (_, file) => {
    const body = Array.from({ length: 994 }, (_, line) => (line % 9 ? `+  call(${line});` : '+'));
    const name = `src/${file}.ts`;
    const header = [`diff --git a/${name} b/${name}`, 'new file mode 100644', 'index 0..1'];
    return [...header, '--- /dev/null', `+++ b/${name}`, '@@ -0,0 +1,994 @@', ...body].join('\n');
  });
  const diff = Buffer.from(files.join('\n'));
  return () => buildDiffPlan(diff.toString());
}

/** 5,000 lines in 125 of 500 files. */
function measureFetch(): void {
  const home = createTestHome();
  const programs = createFakePrograms();
  const remote = mkdtempSync(join(tmpdir(), 'tarn-bench-review-'));
  try {
    // Git swaps the address for the bare folder, so the fetch needs no network though origin names
    // a web address.
    const setting = `[url "${remote}"]\n\tinsteadOf = https://github.com/team/app\n`;
    appendFileSync(join(home.home, '.gitconfig'), setting);
    for (let file = 0; file < 500; file++) home.write(`src/${file}.ts`, 'old\n'.repeat(20));
    home.git('add', '.');
    home.git('commit', '--quiet', '-m', 'first');
    // Cloned before the change is committed, so the remote gets that commit only as the head of
    // the pull request.
    home.git('clone', '--quiet', '--bare', '.', remote);
    home.git('remote', 'add', 'origin', 'https://github.com/team/app');
    for (let file = 0; file < 125; file++) home.write(`src/${file}.ts`, 'new\n'.repeat(20));
    home.git('commit', '--quiet', '-am', 'change');
    home.git('push', '--quiet', 'origin', 'HEAD:refs/pull/7/head');
    // HEAD names the change only until the reset below takes it off the branch again.
    const headRefOid = home.git('rev-parse', 'HEAD').trim();
    home.git('reset', '--quiet', '--hard', 'HEAD~1');
    programs.add('gh', fakeGhForReview({ number: 7, headRefOid }));

    // Stand in front of the programs, and note how long each call takes.
    const log = join(home.home, 'calls.log');
    // The real path is looked up without the folder of the timers in PATH, so a timer can't call
    // itself.
    for (const name of ['git', 'gh']) {
      const env = { ...process.env, PATH: programs.path };
      const program = execFileSync('which', [name], { env, encoding: 'utf8' }).trim();
      // EPOCHREALTIME has six digits behind its dot, so without the dot it counts microseconds:
      // 12.000500 becomes 12000500. The status is kept in a variable, since echo would replace it.
      const timer = `#!/bin/bash\nstart=\${EPOCHREALTIME/./}\n"${program}" "$@"\nstatus=$?\necho $((\${EPOCHREALTIME/./} - start)) >> '${log}'\nexit $status\n`;
      writeFileSync(join(home.home, name), timer, { mode: 0o755 });
    }
    const env = { ...home.env, PATH: `${home.home}:${programs.path}` };
    const ratios: number[] = [];
    const took = median(() => {
      // Emptied for each round, so the sum below holds the calls of one fetch.
      writeFileSync(log, '');
      const ms = measure(() =>
        execFileSync(process.execPath, [tarnProgram, 'review', 'fetch-pr', '7'], {
          cwd: home.project,
          env,
          stdio: 'ignore',
        }),
      );
      // The empty string behind the last line break becomes 0 and leaves the sum as it is.
      const calls = readFileSync(log, 'utf8').split('\n').map(Number);
      const empty = measure(() => execFileSync(process.execPath, ['-e', '0']));
      // Microseconds become milliseconds: a fetch of 300 ms, with calls of 150,000 microseconds
      // and an empty start of 50 ms, gives 300 / (150 + 50) = 1.5.
      ratios.push(ms / (calls.reduce((sum, call) => sum + call, 0) / 1_000 + empty));
      return ms;
    });
    // The five rounds above have pushed five ratios, and this median pops each of them once.
    print(
      'review fetch-pr',
      took,
      median(() => ratios.pop() ?? 0),
      '1.5 times git, gh and node',
    );
    const run = join(home.project, '.tarn/tmp/tarn-review-pr-7-');
    const step = [tarnProgram, 'review', 'agent-prompt', '--plan', `${run}plan.json`];
    const prepared = median(() => {
      // Done outside the timed part, so no round finds the prompts of the one before and none pays
      // for removing them.
      rmSync(`${run}prompts`, { recursive: true, force: true });
      const options = { cwd: home.project, env: home.env, stdio: 'ignore' } as const;
      return measure(() => execFileSync(process.execPath, step, options));
    });
    const empty = median(() => measure(() => execFileSync(process.execPath, ['-e', '0'])));
    print('reviewers', prepared, prepared / empty, '4 times node');
  } finally {
    programs.remove();
    home.remove();
    rmSync(remote, { recursive: true, force: true });
  }
}

function measure(run: () => unknown): number {
  const startedAt = performance.now();
  run();
  return performance.now() - startedAt;
}

function median(run: () => number): number {
  const values = Array.from({ length: ROUNDS }, run);
  return values.sort((a, b) => a - b)[Math.floor(ROUNDS / 2)] ?? 0;
}

function print(name: string, ms: number, ratio: number, goal: string): void {
  const time = ms.toFixed(0).padStart(5);
  console.log(`${name.padEnd(16)} ${time} ms  x ${ratio.toFixed(2)}  (goal: ${goal})`);
}
