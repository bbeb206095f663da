// npm run bench: how long whole runs of `tarn` take, as multiples of an empty run of Node.js, and what
// larger work costs.
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { measureEditor } from './benchEditor.mjs';
import { createWork, measureWork, median, workFiles, workSettings } from './benchWork.mjs';
import { buildWhenNeeded } from './build/build.mjs';
import { bundleScript } from './build/bundle.mjs';
import { projectRoot } from './build/freshness.mjs';

const tarn = join(projectRoot, 'build', 'package', 'index.js');
/** @param {object[]} servers What each tool server does. */
const withServers = (...servers) => {
  const program = join(projectRoot, 'packages', 'testkit', 'src', 'mcp', 'stdioServer.mjs');
  const entries = servers.map((behaviour, index) => [
    `server${index}`,
    { command: process.execPath, args: [program, JSON.stringify(behaviour)] },
  ]);
  return ['--mcp-config', JSON.stringify(Object.fromEntries(entries))];
};
const never = { startDelayMs: 1e9 };

const runs = [
  { name: 'node -e 0', command: ['-e', '0'], goal: 1 },
  { name: 'tarn --version', command: [tarn, '--version'], goal: 1.2 },
  { name: 'tarn --help', command: [tarn, '--help'], goal: 1.8 },
  { name: 'tarn -p', command: [tarn, '-p', 'hi'], goal: 5 },
  // In a terminal, until the prompt can be seen.
  { name: 'tarn', command: [tarn], goal: 4, until: 'Type a prompt' },
  // For an editor: until it knows what the agent can do, and until it has a session.
  { name: 'tarn --acp', command: [tarn, '--acp'], goal: 2.5, requestCount: 1 },
  { name: 'session/new', command: [tarn, '--acp'], goal: 5, requestCount: 2 },
  // Among 500 that have been read before. The program measures this part of its run itself.
  {
    name: 'choose memories',
    command: [await bundleScript('e2e/support/memory.ts'), 'choose'],
    goal: 1,
    isReported: true,
  },
  // Nobody waits for servers, not even for one that never answers.
  {
    name: 'tarn, 5 servers',
    command: [tarn, ...withServers({}, {}, {}, {}, never)],
    goal: 4.4,
    until: 'Type a prompt',
  },
  // Both wait for the server, whose tools cost a request nothing.
  { name: 'tarn -p, 5 tools', command: [tarn, '-p', 'hi', ...withServers({})], goal: 9 },
  {
    name: 'tarn -p, 505',
    command: [tarn, '-p', 'hi', ...withServers({ toolCount: 500 })],
    goal: 9,
  },
];
const ROUNDS = 25;

await buildWhenNeeded();
const home = mkdtempSync(join(tmpdir(), 'tarn-bench-'));
const project = join(home, 'project');
const modelServer = await startModelServer();
/** @type {typeof import('@lydell/node-pty')} */
const pty = createRequire(join(projectRoot, 'packages/testkit/package.json'))('@lydell/node-pty');
// Else the first thing on the screen would be a question.
mkdirSync(join(home, '.tarn'));
mkdirSync(project);
writeFileSync(
  join(home, '.tarn', 'trusted-folders.json'),
  JSON.stringify({ [project]: 'TRUST', [process.cwd()]: 'TRUST' }),
);
writeFileSync(join(home, '.tarn', 'settings.json'), JSON.stringify(workSettings));
for (const [name, text] of Object.entries(workFiles)) writeFileSync(join(project, name), text);
const env = {
  ...process.env,
  HOME: home,
  TARN_HOME: join(home, '.tarn'),
  ...modelServer.env,
  // With either, an empty run of Node.js itself takes half as long again, and all else looks better.
  NODE_EXTRA_CA_CERTS: undefined,
  NODE_OPTIONS: undefined,
};

try {
  // A new build is compiled by its first start, which keeps the result after a second.
  for (const run of runs) {
    if (run.until) await measureInTerminal(run.command, run.until, 1500);
    else await measureRun(run);
  }

  const durations = runs.map(() => /** @type {number[]} */ ([]));
  // Taking turns, so that other work on the machine slows all of them alike.
  for (let round = 0; round < ROUNDS; round++) {
    for (const [index, run] of runs.entries()) durations[index]?.push(await measureRun(run));
  }

  const medians = durations.map(median);
  for (const [index, { name, goal }] of runs.entries()) {
    const median = medians[index] ?? 0;
    const ratio = (median / (medians[0] ?? median)).toFixed(2);
    console.log(
      `${name.padEnd(16)} ${median.toFixed(0).padStart(5)} ms  x ${ratio}  (goal: ${goal})`,
    );
  }
  await measureWork({
    ...{ command: [tarn], env, cwd: project, startInTerminal },
    nextRequest: modelServer.nextRequest,
  });
  spawnSync(process.execPath, [await bundleScript('scripts/benchStatus.ts')], { stdio: 'inherit' });
} finally {
  modelServer.stop();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
}

/** @param {(typeof runs)[number]} run */
async function measureRun({ command, until, isReported, requestCount }) {
  if (until) return measureInTerminal(command, until);
  if (requestCount) return measureEditor(command, { cwd: project, env, requestCount });
  return isReported ? readMeasurement(command) : measure(command);
}

/** @param {string[]} command */
function measure(command) {
  const startedAt = performance.now();
  const { status } = spawnSync(process.execPath, command, { stdio: 'ignore', env });
  if (status !== 0) throw new Error(`Failed: node ${command.join(' ')}`);
  return performance.now() - startedAt;
}

/** @param {string[]} command */
function readMeasurement(command) {
  return Number(spawnSync(process.execPath, command, { encoding: 'utf8', env }).stdout);
}

/**
 * @param {string[]} command
 * @param {string} text
 * @param {number} stayMs
 */
async function measureInTerminal(command, text, stayMs = 0) {
  const startedAt = performance.now();
  const terminal = startInTerminal(command);
  await terminal.see(text);
  const duration = performance.now() - startedAt;
  await new Promise(resolve => setTimeout(resolve, stayMs));
  await terminal.end();
  return duration;
}

/** @param {string[]} command */
function startInTerminal(command) {
  const options = { cols: 100, rows: 30, cwd: project, env };
  const terminal = pty.spawn(process.execPath, command, options);
  const ended = new Promise(resolve => terminal.onExit(resolve));
  let output = '';
  let check = () => {};
  terminal.onData((/** @type {string} */ data) => {
    // A real terminal says at once what it is.
    if (data.includes('\x1b]11;?')) terminal.write('\x1b]11;rgb:0000/0000/0000\x07');
    if (data.includes('\x1b[c')) terminal.write('\x1b[?62c');
    output = (output + data).slice(-100_000);
    check();
  });
  return {
    type: (/** @type {string} */ text) => terminal.write(text),
    see: (/** @type {string} */ text) =>
      /** @type {Promise<void>} */ (
        new Promise((resolve, reject) => {
          check = () => {
            if (!output.includes(text)) return;
            output = '';
            resolve();
          };
          check();
          ended.then(() => reject(new Error(`Failed: node ${command.join(' ')}\n${output}`)));
        })
      ),
    end: async () => {
      terminal.kill('SIGTERM');
      await ended;
    },
  };
}

/** In a process of its own, because measuring blocks this one. */
async function startModelServer() {
  const program = await bundleScript('packages/testkit/src/modelServer/cli.ts');
  const script = join(home, 'script.json');
  writeFileSync(script, JSON.stringify(createWork()));
  const server = spawn(process.execPath, [program, script], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  /** @type {Record<string, string>} */
  const variables = {};
  const lines = createInterface(server.stdout);
  lines.on('line', line => {
    const [, name, value] = /^export (\w+)='(.*)'$/.exec(line) ?? [];
    if (name && value) variables[name] = value;
  });
  while (!variables['OPENAI_MODEL']) await once(lines, 'line');
  return {
    env: variables,
    stop: () => server.kill(),
    /** Gives the time at which the model is asked with such a message. */
    nextRequest: (/** @type {string} */ text) =>
      /** @type {Promise<number>} */ (
        new Promise(resolve => {
          const look = (/** @type {string} */ line) => {
            if (!line.startsWith('# ') || !line.includes(text)) return;
            lines.off('line', look);
            resolve(performance.now());
          };
          lines.on('line', look);
        })
      ),
  };
}
