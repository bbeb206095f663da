// npm run bench: how long whole runs of `tarn` take, as multiples of an empty run of Node.js, and what
// larger work costs. Fails when a start has become slower than its figure, see `benchFigures.mjs`. The rooms
// that have a bench of their own are named: `npm run bench -- serve page`, or `all`.
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import {
  cpSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import { pathToFileURL } from 'node:url';
import { parseArgs } from 'node:util';
import { measureEditor } from './benchEditor.mjs';
import { findSlowerStarts, lowerFigures, readFigures, writeFigures } from './benchFigures.mjs';
import { recordLongSession } from './benchSession.mjs';
import {
  createExtensions,
  createWork,
  measureWork,
  median,
  PROMPT,
  workFiles,
  workSettings,
} from './benchWork.mjs';
import { buildWhenNeeded } from './build/build.mjs';
import { bundleScript } from './build/bundle.mjs';
import { projectRoot } from './build/freshness.mjs';
import { buildHostAppWhenNeeded } from './build/hostApp.mjs';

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

/** @type {{ name: string, command: string[], goal: number, until?: string, cwd?: string, isReported?: boolean, hasExtensions?: boolean, isServer?: boolean, requestCount?: number, runtime?: string }[]} */
const runs = [
  { name: 'node -e 0', command: ['-e', '0'], goal: 1 },
  { name: 'tarn --version', command: [tarn, '--version'], goal: 1.2 },
  { name: 'tarn --help', command: [tarn, '--help'], goal: 1.8 },
  // Loads no adapter.
  { name: 'tarn channel -h', command: [tarn, 'channel', '--help'], goal: 2.2 },
  { name: 'tarn -p', command: [tarn, '-p', 'hi'], goal: 5 },
  // With 200 commands and 200 skills in them. At most 1.15 times as long as without.
  { name: 'tarn -p, 40 ext.', command: [tarn, '-p', 'hi'], goal: 5.75, hasExtensions: true },
  // In a terminal, until the prompt can be seen.
  { name: 'tarn', command: [tarn], goal: 4, until: PROMPT },
  // For an editor: until it knows what the agent can do, and until it has a session.
  { name: 'tarn --acp', command: [tarn, '--acp'], goal: 2.5, requestCount: 1 },
  { name: 'session/new', command: [tarn, '--acp'], goal: 5, requestCount: 2 },
  // Until it tells its address.
  { name: 'tarn serve', command: [tarn, 'serve', '--port', '0'], goal: 2.5, isServer: true },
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
    until: PROMPT,
  },
  // Both wait for the server, whose tools cost a request nothing.
  { name: 'tarn -p, 5 tools', command: [tarn, '-p', 'hi', ...withServers({})], goal: 9 },
  {
    name: 'tarn -p, 505',
    command: [tarn, '-p', 'hi', ...withServers({ toolCount: 500 })],
    goal: 9,
  },
];
/** A resumed session, printed and on a screen of its own; from when on the prompt can be used. */
const RESUMED_ENTRIES = 5000;
const ROUNDS = 15;

const ROOMS = {
  status: 'benchStatus',
  workflows: 'benchWorkflows',
  export: 'benchExport',
  agents: 'benchAgentChild',
  review: 'benchReview',
  client: 'benchDaemonClient',
  app: 'benchHostApp',
  serve: 'benchServe',
  channels: 'benchChannels',
  page: 'benchPage',
  voice: 'benchVoice',
  sessions: 'benchServeSessions',
};
const { values: options, positionals: wanted } = parseArgs({
  allowPositionals: true,
  options: { note: { type: 'boolean' } },
});
const unknown = wanted.find(name => name !== 'all' && !(name in ROOMS));
if (unknown) throw new Error(`There is no ${unknown}, only ${Object.keys(ROOMS).join(', ')}, all.`);

await buildWhenNeeded();
await buildHostAppWhenNeeded();
const home = mkdtempSync(join(tmpdir(), 'tarn-bench-'));
const project = join(home, 'project');
const ownScreen = join(home, 'ownScreen');
const nativeScreen = join(home, 'nativeScreen');
const testkitNode = await bundleScript('packages/testkit/src/terminal/nativeNode.ts');
/** @type {typeof import('../packages/testkit/src/terminal/nativeNode.ts')} */
const { nativeNode } = await import(pathToFileURL(testkitNode).href);
const modelServer = await startModelServer();
/** @type {typeof import('@lydell/node-pty')} */
const pty = createRequire(join(projectRoot, 'packages/testkit/package.json'))('@lydell/node-pty');
// Else the first thing on the screen would be a question.
mkdirSync(join(home, '.tarn'));
mkdirSync(project);
for (const [folder, ui] of /** @type {const} */ ([
  [ownScreen, { useTerminalBuffer: true }],
  [nativeScreen, { renderer: 'native' }],
])) {
  mkdirSync(join(folder, '.tarn'), { recursive: true });
  writeFileSync(join(folder, '.tarn', 'settings.json'), JSON.stringify({ ui }));
}
writeFileSync(
  join(home, '.tarn', 'trusted-folders.json'),
  JSON.stringify(
    Object.fromEntries(
      [project, ownScreen, nativeScreen, process.cwd()].map(folder => [folder, 'TRUST']),
    ),
  ),
);
writeFileSync(join(home, '.tarn', 'settings.json'), JSON.stringify(workSettings));
for (const [name, text] of Object.entries(workFiles)) writeFileSync(join(project, name), text);
const extendedHome = join(home, '.extended');
cpSync(join(home, '.tarn'), extendedHome, { recursive: true });
for (const [name, text] of Object.entries(createExtensions())) {
  const file = join(extendedHome, 'extensions', name);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
}
const reviewStep = [tarn, 'review', 'parse-args', '7'];
runs.push({ name: 'review step', command: reviewStep, goal: 3, cwd: project });
if (nativeNode) {
  // On the same newer Node.js: the native interface may take 1.4 times as long as the classic one.
  const start = { command: [tarn], until: PROMPT, runtime: nativeNode };
  runs.push({ ...start, name: 'tarn, newer Node', cwd: project, goal: 4 });
  runs.push({ ...start, name: 'native interface', cwd: nativeScreen, goal: 5.6 });
}
runs.push({ name: 'tarn -p, updated', command: [await installUpdated(), '-p', 'hi'], goal: 5 });
/** @type {NodeJS.ProcessEnv} */
const env = {
  ...process.env,
  HOME: home,
  TARN_HOME: join(home, '.tarn'),
  ...modelServer.env,
};
// With either, an empty run of Node.js itself takes half as long again, and all else looks better.
delete env['NODE_EXTRA_CA_CERTS'];
delete env['NODE_OPTIONS'];

try {
  if (wanted.length === 0) {
    await measureStarts();
    await measureWork({
      command: [tarn],
      env,
      cwd: project,
      startInTerminal,
      nextRequest: modelServer.nextRequest,
    });
    await measureRoom(ROOMS.status);
  }
  for (const [name, script] of Object.entries(ROOMS)) {
    if (wanted.includes(name) || wanted.includes('all')) await measureRoom(script);
  }
} finally {
  modelServer.stop();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
}

async function measureStarts() {
  for (const cwd of [project, ownScreen]) {
    const id = recordLongSession({ command: [tarn], env, cwd, entries: RESUMED_ENTRIES });
    runs.push({
      name: cwd === project ? 'tarn --resume' : 'own screen',
      command: [tarn, '--resume', id],
      cwd,
      goal: 6,
      until: PROMPT,
    });
  }
  // A new build is compiled by its first start, which keeps the result after a second.
  for (const run of runs) {
    if (run.until) await measureInTerminal(run.command, run.until, { ...run, stayMs: 1500 });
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

  /** @type {Record<string, number>} */
  const ratios = {};
  for (const [index, { name, isReported }] of runs.entries()) {
    if (index > 0 && !isReported) ratios[name] = (medians[index] ?? 0) / (medians[0] ?? 1);
  }
  const figures = readFigures();
  if (options.note) writeFigures(lowerFigures(ratios, figures));
  for (const problem of findSlowerStarts(ratios, figures)) {
    console.log(`Slower than before: ${problem}`);
    process.exitCode = 1;
  }
}

/** @param {string} script */
async function measureRoom(script) {
  const room = [await bundleScript(`scripts/${script}.ts`)];
  // 5,000 turns.
  const session = { command: [tarn], env, cwd: project, entries: 10_000 };
  if (script === ROOMS.sessions) room.push(recordLongSession(session));
  const place = script === ROOMS.sessions ? { cwd: project, env } : {};
  const { status } = spawnSync(process.execPath, room, { stdio: 'inherit', ...place });
  if (status !== 0) process.exitCode = 1;
}

/** Gives a launcher that starts a version which an update has put beside it. */
async function installUpdated() {
  const source = await bundleScript('packages/cli/src/updates/managedInstallation.ts');
  /** @type {typeof import('../packages/cli/src/updates/managedInstallation.ts')} */
  const installation = await import(pathToFileURL(source).href);
  const launcher = join(home, 'launcher');
  cpSync(dirname(tarn), launcher, { recursive: true });
  const bootstrap = join(launcher, 'index.js');
  const { version: baseVersion } = JSON.parse(readFileSync(join(launcher, 'package.json'), 'utf8'));
  const updateRoot = installation.getUpdateRoot(join(home, '.tarn'));
  const launcherRoot = installation.getLauncherRoot(updateRoot, bootstrap);
  const folder = installation.getVersionFolder(launcherRoot, '99.0.0');
  cpSync(dirname(tarn), installation.getPackageFolder(folder), { recursive: true });
  const bootstrapCtimeMs = statSync(bootstrap).ctimeMs;
  const record = { version: '99.0.0', bootstrap, baseVersion, bootstrapCtimeMs };
  writeFileSync(installation.getActiveRecordPath(launcherRoot), JSON.stringify(record));
  return bootstrap;
}

/** @param {(typeof runs)[number]} run */
async function measureRun({
  command,
  cwd,
  until,
  isReported,
  isServer,
  requestCount,
  hasExtensions,
  runtime,
}) {
  if (until) return measureInTerminal(command, until, { cwd, runtime });
  if (isServer) return measureFirstLine(command);
  if (requestCount) return measureEditor(command, { cwd: project, env, requestCount });
  return isReported ? readMeasurement(command) : measure(command, { cwd, hasExtensions });
}

/**
 * @param {string[]} command
 * @param {{ cwd?: string | undefined, hasExtensions?: boolean | undefined }} options
 */
function measure(command, { cwd, hasExtensions } = {}) {
  const variables = hasExtensions ? { ...env, TARN_HOME: extendedHome } : env;
  const startedAt = performance.now();
  const { status } = spawnSync(process.execPath, command, { cwd, stdio: 'ignore', env: variables });
  if (status !== 0) throw new Error(`Failed: node ${command.join(' ')}`);
  return performance.now() - startedAt;
}

/** @param {string[]} command */
async function measureFirstLine(command) {
  const startedAt = performance.now();
  const server = spawn(process.execPath, command, { stdio: ['ignore', 'pipe', 'ignore'], env });
  await once(server.stdout, 'data');
  const duration = performance.now() - startedAt;
  server.kill();
  await once(server, 'exit');
  return duration;
}

/** @param {string[]} command */
function readMeasurement(command) {
  return Number(spawnSync(process.execPath, command, { encoding: 'utf8', env }).stdout);
}

/**
 * @param {string[]} command
 * @param {string} text
 * @param {{ stayMs?: number, cwd?: string | undefined, runtime?: string | undefined }} options
 */
async function measureInTerminal(command, text, { stayMs = 0, cwd, runtime }) {
  const startedAt = performance.now();
  const terminal = startInTerminal(command, cwd, runtime);
  await terminal.see(text);
  const duration = performance.now() - startedAt;
  await new Promise(resolve => setTimeout(resolve, stayMs));
  await terminal.end();
  return duration;
}

/** @param {string[]} command */
function startInTerminal(command, cwd = project, runtime = process.execPath) {
  const options = { cols: 100, rows: 30, cwd, env };
  const terminal = pty.spawn(runtime, command, options);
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
    /** Tells when the model is asked with such a message, and with how many characters in all. */
    nextRequest: (/** @type {string} */ text) =>
      /** @type {Promise<import('./benchWork.mjs').SeenRequest>} */ (
        new Promise(resolve => {
          const look = (/** @type {string} */ line) => {
            if (!line.startsWith('# ') || !line.includes(text)) return;
            lines.off('line', look);
            const size = Number(/ (\d+) characters \w+$/.exec(line)?.[1]);
            resolve({ at: performance.now(), size });
          };
          lines.on('line', look);
        })
      ),
  };
}
