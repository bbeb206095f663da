// Compares a workflow whose agents have all been asked before with one that asks none.
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { Config } from '../packages/core/src/config/config.ts';
import { CallKeys } from '../packages/core/src/workflows/runJournal.ts';
import { startWorkflow } from '../packages/core/src/workflows/workflowRunner.ts';

const CALLS = 200;
const ROUNDS = 9;
const FORMER_RUN = 'wf_0123456789abcdef';

const root = mkdtempSync(join(tmpdir(), 'tarn-bench-workflows-'));
// Set before the Config is created, so that code which looks up this variable from here on finds
// the temporary folder.
process.env['TARN_HOME'] = join(root, 'home');
try {
  const config = new Config({ sessionId: 'bench', targetDir: root });
  const journal = config.getStorage().getWorkflowRunJournalPath(FORMER_RUN);
  // One instance makes all the keys, in the order in which the script below makes its calls. The
  // prompts must also stay equal to those of the script, from `call 0` to `call 199`.
  const keys = new CallKeys();
  const lines = Array.from({ length: CALLS }, (_, index) => {
    const key = keys.next({ prompt: `call ${index}`, options: {} });
    // The values alone add up to 200 × 1,000 = 200,000 characters of journal.
    return JSON.stringify({ type: 'result', key, value: 'x'.repeat(1_000), at: 0 });
  });
  mkdirSync(dirname(journal), { recursive: true });
  writeFileSync(journal, `${lines.join('\n')}\n`);

  const empty: number[] = [];
  const served: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    // Both scripts name the same former run, so they differ only in the 200 calls.
    empty.push(await measure(config, 'return 1;'));
    served.push(
      await measure(config, `for (let i = 0; i < ${CALLS}; i++) await agent('call ' + i);`),
    );
  }
  const ratio = (median(served) / median(empty)).toFixed(2);
  console.log(
    `workflow again   ${median(served).toFixed(0).padStart(5)} ms  x ${ratio}  (goal: 10 times an empty one)`,
  );
} finally {
  rmSync(root, { recursive: true, force: true, maxRetries: 5 });
}

async function measure(config: Config, script: string): Promise<number> {
  const startedAt = performance.now();
  // Starting resolves before the workflow is done, so `completion` is awaited as well. A run that
  // did not complete throws, because its time would say nothing about the calls.
  const run = await startWorkflow(config, { script, resumeFromRunId: FORMER_RUN });
  await run.completion;
  if (run.entry.status !== 'completed') throw new Error(run.entry.error);
  return performance.now() - startedAt;
}

function median(values: number[]): number {
  // Nine rounds give index 4, with four values on either side.
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0;
}
