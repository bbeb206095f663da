// Compares the status that tarn reads of a large working tree with a plain `git status`.
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { getGitWorkingTreeStatus } from '../packages/core/src/git/workingTreeStatus.ts';

const FOLDERS = 500;
const FILES_IN_EACH = 100;
const ROUNDS = 9;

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
  git('add', '.');
  const plain: number[] = [];
  const ours: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    plain.push(await measure(async () => git('--no-optional-locks', 'status', '--porcelain')));
    ours.push(await measure(() => getGitWorkingTreeStatus(root, { isTrusted: true })));
  }
  const ratio = (median(ours) / median(plain)).toFixed(2);
  console.log(
    `git status       ${median(ours).toFixed(0).padStart(5)} ms  x ${ratio}  (goal: 1.3 times git)`,
  );
} finally {
  rmSync(root, { recursive: true, force: true, maxRetries: 5 });
}

async function measure(run: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now();
  await run();
  return performance.now() - startedAt;
}

function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0;
}
