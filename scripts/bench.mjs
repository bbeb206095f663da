// npm run bench: how long whole runs of `tarn` take, as multiples of an empty run of Node.js.
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { buildWhenNeeded } from './build/build.mjs';
import { bundleScript } from './build/bundle.mjs';
import { projectRoot } from './build/freshness.mjs';

const tarn = 'build/package/index.js';
const runs = [
  { name: 'node -e 0', command: ['-e', '0'], goal: 1 },
  { name: 'tarn --version', command: [tarn, '--version'], goal: 1.2 },
  { name: 'tarn --help', command: [tarn, '--help'], goal: 1.8 },
  { name: 'tarn -p', command: [tarn, '-p', 'hi'], goal: 5 },
  // In a terminal, until the prompt can be seen.
  { name: 'tarn', command: [tarn], goal: 5, until: 'Type a prompt' },
];
const ROUNDS = 25;

await buildWhenNeeded();
const home = mkdtempSync(join(tmpdir(), 'tarn-bench-'));
const modelServer = await startModelServer();
/** @type {typeof import('@lydell/node-pty')} */
const pty = createRequire(join(projectRoot, 'packages/testkit/package.json'))('@lydell/node-pty');
// Else the first thing on the screen would be a question.
mkdirSync(join(home, '.tarn'));
writeFileSync(
  join(home, '.tarn', 'trusted-folders.json'),
  JSON.stringify({ [process.cwd()]: 'TRUST' }),
);
const env = { ...process.env, HOME: home, TARN_HOME: join(home, '.tarn'), ...modelServer.env };

try {
  // A new build is compiled by its first start, which keeps the result after a second.
  for (const { command, until } of runs) {
    if (until) await measureInTerminal(command, until, 1500);
    else measure(command);
  }

  const durations = runs.map(() => /** @type {number[]} */ ([]));
  // Taking turns, so that other work on the machine slows all of them alike.
  for (let round = 0; round < ROUNDS; round++) {
    for (const [index, { command, until }] of runs.entries()) {
      durations[index]?.push(until ? await measureInTerminal(command, until) : measure(command));
    }
  }

  const medians = durations.map(each => each.sort((a, b) => a - b)[Math.floor(ROUNDS / 2)] ?? 0);
  for (const [index, { name, goal }] of runs.entries()) {
    const median = medians[index] ?? 0;
    const ratio = (median / (medians[0] ?? median)).toFixed(2);
    console.log(
      `${name.padEnd(16)} ${median.toFixed(0).padStart(5)} ms  x ${ratio}  (goal: ${goal})`,
    );
  }
  spawnSync(process.execPath, [await bundleScript('scripts/benchStatus.ts')], { stdio: 'inherit' });
} finally {
  modelServer.stop();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
}

/** @param {string[]} command */
function measure(command) {
  const startedAt = performance.now();
  const { status } = spawnSync(process.execPath, command, { stdio: 'ignore', env });
  if (status !== 0) throw new Error(`Failed: node ${command.join(' ')}`);
  return performance.now() - startedAt;
}

/**
 * @param {string[]} command
 * @param {string} text
 * @param {number} stayMs
 */
async function measureInTerminal(command, text, stayMs = 0) {
  const startedAt = performance.now();
  const terminal = pty.spawn(process.execPath, command, { cols: 100, rows: 30, env });
  const ended = new Promise(resolve => terminal.onExit(resolve));
  let output = '';
  await new Promise((resolve, reject) => {
    terminal.onData((/** @type {string} */ data) => {
      output += data;
      // A real terminal says at once what it is.
      if (data.includes('\x1b]11;?')) terminal.write('\x1b]11;rgb:0000/0000/0000\x07');
      if (data.includes('\x1b[c')) terminal.write('\x1b[?62c');
      if (output.includes(text)) resolve(undefined);
    });
    ended.then(() => reject(new Error(`Failed: node ${command.join(' ')}\n${output}`)));
  });
  const duration = performance.now() - startedAt;
  await new Promise(resolve => setTimeout(resolve, stayMs));
  terminal.kill('SIGTERM');
  await ended;
  return duration;
}

/** In a process of its own, because measuring blocks this one. */
async function startModelServer() {
  const program = await bundleScript('packages/testkit/src/modelServer/cli.ts');
  const server = spawn(process.execPath, [program], { stdio: ['ignore', 'pipe', 'inherit'] });
  /** @type {Record<string, string>} */
  const variables = {};
  const lines = createInterface(server.stdout);
  lines.on('line', line => {
    const [, name, value] = /^export (\w+)='(.*)'$/.exec(line) ?? [];
    if (name && value) variables[name] = value;
  });
  while (!variables['OPENAI_MODEL']) await once(lines, 'line');
  return { env: variables, stop: () => server.kill() };
}
