// Compares what tarn reads of a large working tree with a plain `git status`, and with `rg --files`.
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Config } from '../packages/core/src/config/config.ts';
import { getGitWorkingTreeStatus } from '../packages/core/src/git/workingTreeStatus.ts';
import { PermissionManager } from '../packages/core/src/permissions/permissionManager.ts';
import { GlobTool } from '../packages/core/src/tools/search/globTool.ts';
import { getBuiltinRipgrep } from '../packages/core/src/tools/search/ripgrepSelection.ts';

/**
 * Multiplied by FILES_IN_EACH, this makes 500 × 100 = 50,000 files, all of them written before the
 * first measurement starts.
 */
const FOLDERS = 500;
const FILES_IN_EACH = 100;
const ROUNDS = 5;

/**
 * Created before the `try`, so the `finally` has a path to remove however the work below ends.
 */
const root = mkdtempSync(join(tmpdir(), 'tarn-bench-status-'));
try {
  const git = (...gitArguments: string[]) =>
    execFileSync('git', gitArguments, { cwd: root, stdio: ['ignore', 'pipe', 'ignore'] });
  for (let folder = 0; folder < FOLDERS; folder++) {
    mkdirSync(join(root, `${folder}`));
    for (let file = 0; file < FILES_IN_EACH; file++) {
      writeFileSync(join(root, `${folder}`, `${file}.txt`), `${file}`);
    }
  }
  git('init', '--quiet');
  // The files are staged but not committed, so a status has to list all 50,000 as added. The
  // longest porcelain line, `A  499/99.txt`, takes 14 bytes with its line break, which keeps the
  // output below 700 kB and within the 1 MiB that `execFileSync` accepts by default.
  git('add', '.');
  await compare(
    'git status',
    '1.3 times git',
    () => getGitWorkingTreeStatus(root, { isTrusted: true }),
    async () => git('--no-optional-locks', 'status', '--porcelain'),
  );

  const config = new Config({ sessionId: 'bench', targetDir: root });
  config.permissionManager = new PermissionManager(config);
  const glob = new GlobTool(config);
  const rg = getBuiltinRipgrep();
  // Without a ripgrep there is nothing to compare with, so the second line of the report is left
  // out.
  if (rg) {
    await compare(
      'glob',
      '2 times rg --files',
      // One file of each folder.
      () => glob.build({ pattern: '**/7.txt' }).execute(new AbortController().signal),
      async () => execFileSync(rg, ['--files'], { cwd: root, maxBuffer: 2 ** 26 }),
    );
  }
} finally {
  rmSync(root, { recursive: true, force: true, maxRetries: 5 });
}

/** Taking turns, because other work on the machine slows both alike. */
async function compare(
  name: string,
  goal: string,
  run: () => Promise<unknown>,
  runPlain: () => Promise<unknown>,
): Promise<void> {
  const plain: number[] = [];
  const ours: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    plain.push(await measure(runPlain));
    ours.push(await measure(run));
  }
  // Divides the unrounded medians: 260 ms against 200 ms prints `x 1.30`. The goal is only printed
  // beside it, and missing it does not fail the run.
  const ratio = (median(ours) / median(plain)).toFixed(2);
  const duration = median(ours).toFixed(0).padStart(5);
  console.log(`${name.padEnd(16)} ${duration} ms  x ${ratio}  (goal: ${goal})`);
}

/**
 * A rejected run passes through without a duration, which ends the whole benchmark.
 */
async function measure(run: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now();
  await run();
  return performance.now() - startedAt;
}

function median(values: number[]): number {
  // Sorts a copy, so the caller's list keeps its order. Five rounds give index 2, the true middle;
  // an empty list gives 0.
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0;
}
