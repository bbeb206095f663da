// What the host app carries: how soon each tool server has listed its tools, and how long ten slides take.
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { hasBrowser, installBrowser } from '@tarn-code/testkit/browser/installBrowser';
import { projectFolder } from '@tarn-code/testkit/projectFolder';

/**
 * An odd count, so the median is a measured run: floor(9 / 2) is 4, the fifth of the nine sorted
 * times.
 */
const ROUNDS = 9;
const SERVERS = [
  'browser-webview-mcp',
  'device-screen-mcp',
  'devloop-bridge',
  'homework-mcp-server',
];
const folder = join(projectFolder, 'build', 'host-app');
const SLIDE = `<!DOCTYPE html><style>body { margin: 0; width: 960px; height: 540px }</style>
<h1>Title</h1><ul>${'<li>An <b>entry</b> of the list</li>'.repeat(8)}</ul>`;

/**
 * The start of a bare Node process is the base for each server. A server that takes 120 ms against
 * 40 ms here prints as x 3.00, over the goal of 2.
 */
const empty = await measure(async () => {
  spawnSync(process.execPath, ['-e', '0']);
});
for (const name of SERVERS) {
  const took = await measure(() => listTools(join(folder, 'mcp', `${name}.mjs`)));
  console.log(
    `${name.padEnd(19)} ${took.toFixed(0)} ms  x ${(took / empty).toFixed(2)}  (goal: 2)`,
  );
}
if (hasBrowser) await convertSlides(10);

/** Gives the median, in milliseconds. */
async function measure(run: () => Promise<void>): Promise<number> {
  const durations: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const startedAt = performance.now();
    await run();
    durations.push(performance.now() - startedAt);
  }
  return durations.sort((a, b) => a - b)[Math.floor(ROUNDS / 2)] ?? 0;
}

async function listTools(file: string): Promise<void> {
  // Input and output are pipes, to ask and to hear the answer. What the server writes to stderr is
  // dropped.
  const server = spawn(process.execPath, [file], { stdio: ['pipe', 'pipe', 'ignore'] });
  server.stdin.write('{"jsonrpc":"2.0","id":1,"method":"tools/list"}\n');
  // The first chunk of output ends the wait, so a long answer is not read to its end.
  await once(server.stdout, 'data');
  server.kill();
}

async function convertSlides(count: number): Promise<void> {
  const work = mkdtempSync(join(tmpdir(), 'tarn-bench-slides-'));
  try {
    const pages = Array.from({ length: count }, (_, index) => join(work, `${index}.html`));
    for (const page of pages) writeFileSync(page, SLIDE);
    // A browser that has to be installed first is fetched here, before the clock starts.
    const env = { ...process.env, TARN_BROWSER: await installBrowser() };
    const converter = join(folder, 'skills/pptx/scripts/slideConverter.mjs');
    const startedAt = performance.now();
    const command = [converter, '--out', join(work, 'deck.pptx'), ...pages];
    const { status, stderr } = spawnSync(process.execPath, command, { env, encoding: 'utf8' });
    // A failed run could look fast, so it throws before its time is printed. The folder is still
    // removed below.
    if (status !== 0) throw new Error(stderr);
    const seconds = (performance.now() - startedAt) / 1000;
    console.log(`${`${count} slides`.padEnd(19)} ${seconds.toFixed(1)} s  (goal: 5)`);
  } finally {
    rmSync(work, { recursive: true, force: true });
  }
}
