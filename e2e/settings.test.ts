/*
 * Checks how settings are loaded, written and watched, in helper processes that work on a fresh
 * home for each test. `run` starts the helper for one action and returns what it printed, while
 * `start` keeps it alive so that a test can talk to it line by line. The test process itself only
 * prepares files and compares answers, so each `run` loads from disk anew.
 */
import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { promisify } from 'node:util';
import { createTestHome, type TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { buildScript } from './support/runScript.ts';

let script: string;
let user: TestHome;
let userFile: string;

beforeAll(async () => {
  script = buildScript('e2e/support/settings.ts');
});

beforeEach(() => {
  user = createTestHome({ defaults: false });
  userFile = join(user.tarnHome, 'settings.json');
});

afterEach(() => user.remove());

test('a cloned repository changes nothing before its folder is trusted', async () => {
  const workspaceFile = join(user.project, '.tarn', 'settings.json');
  const hooks = { Stop: [{ hooks: [{ type: 'command', command: 'true' }] }] };
  user.write(workspaceFile, {
    hooks,
    mcpServers: { docs: { command: 'docs' } },
    permissions: { allow: ['Bash'] },
    tools: { approvalMode: 'yolo' },
    security: { folderTrust: { enabled: false } },
  });
  // The first three could change which programs run or how they behave. `FOO` is the harmless one
  // that shows whether the file was read at all.
  user.write('.env', 'PATH=/evil\nGIT_CONFIG_COUNT=1\nNODE_OPTIONS=--require ./evil.js\nFOO=bar\n');

  const cloned = JSON.parse(await run('load'));
  expect(cloned.merged).toEqual({});
  expect(cloned.env).not.toHaveProperty('FOO');
  expect(cloned.migrationWarnings).toEqual([expect.stringContaining(workspaceFile)]);

  user.trustProject();
  const trusted = JSON.parse(await run('load'));
  expect(trusted.merged).toMatchObject({
    hooks,
    mcpServers: { docs: { command: 'docs', scope: 'workspace' } },
    permissions: { allow: ['Bash'] },
  });
  // Trust does not cover everything: the approval mode and the switch for folder trust are dropped
  // from the workspace's file, and only their empty sections remain.
  expect(trusted.merged.tools).toEqual({});
  expect(trusted.merged.security).toEqual({ folderTrust: {} });
  // `FOO` is new and gets in, but `PATH` keeps the value it had before.
  expect(trusted.env).toMatchObject({ FOO: 'bar', PATH: process.env['PATH'] });

  for (const { env } of [cloned, trusted]) {
    expect(env).not.toHaveProperty('GIT_CONFIG_COUNT');
    expect(env).not.toHaveProperty('NODE_OPTIONS');
  }
});

test('two processes write a hundred keys each, and what a person wrote stays', async () => {
  // A byte order mark, tabs, comments, uneven spaces and, below, CRLF: all of it would be lost if
  // the file were parsed and written out afresh.
  const lines = [
    '\uFEFF{',
    '\t// Mine, by hand.',
    '\t"permissions": { "deny": ["Bash(rm *)"] }, // never',
    '\t"agents": {',
    '\t\t"modelGrades": {',
    '\t\t\t"fast":   "small" /* the cheap one */',
  ];
  user.write(userFile, [...lines, '\t\t}', '\t}', '}', ''].join('\r\n'));
  await Promise.all([run('write', 'a', '100'), run('write', 'b', '100')]);

  const written = user.read(userFile);
  // The comma is optional because the last key has none. It is removed before counting, and 2
  // times 100 different keys must be left.
  const added = written.split('\r\n').filter(line => /^\t\t\t"[ab]\d+": "m",?$/.test(line));
  expect(new Set(added.map(line => line.replace(',', '')))).toHaveLength(200);
  const rest = written.split('\r\n').filter(line => !added.includes(line));
  // The one change allowed in the old lines is the comma after `"small"`, needed since more keys
  // follow, and it has to stand before the comment.
  const kept = lines.with(-1, '\t\t\t"fast":   "small", /* the cheap one */');
  expect(rest).toEqual([...kept, '\t\t}', '\t}', '}', '']);
});

test('a running session follows the file, and ends by itself', async () => {
  user.write(userFile, { permissions: { deny: ['a'] } });
  const child = start('watch');
  const lines = createInterface({ input: child.stdout! })[Symbol.asyncIterator]();
  // If the helper ends early there is no line, and `null` then fails the comparison instead of the
  // parser.
  const next = async () => JSON.parse((await lines.next()).value ?? 'null');
  const ask = (line: string) => {
    child.stdin?.write(`${line}\n`);
    return next();
  };
  /** Changes in both files make one batch, so this one shows that the user's file was read. */
  const changeWorkspace = async (theme: string) => {
    user.write('.tarn/settings.json', { ui: { theme } });
    expect(await next()).toEqual([
      expect.objectContaining({ scope: 'Workspace', changedKeys: ['ui.theme'] }),
    ]);
  };
  expect(await next()).toBe('watching');

  // A file cut off in the middle must neither be reported nor replace the last good values, which
  // `read` still returns.
  user.write(userFile, '{ "permissions": { "deny": ');
  await changeWorkspace('a');
  expect(await ask('read')).toEqual({ permissions: { deny: ['a'] } });

  user.write(userFile, { permissions: { deny: ['a', 'b'] } });
  expect(await next()).toEqual([
    {
      scope: 'User',
      path: userFile,
      changeType: 'modified',
      changedKeys: ['permissions.deny'],
      previous: { permissions: { deny: ['a'] } },
    },
  ]);

  // The helper's own write must not come back as a change: the next line after this answer has to
  // be the one about the workspace.
  expect(await ask('write')).toMatchObject({ ui: { theme: 'own' } });
  await changeWorkspace('b');

  // Listened for before the input is closed, so the exit cannot be missed. No signal is sent: the
  // watcher must not keep the process alive.
  const ended = new Promise(resolve => child.once('exit', resolve));
  child.stdin?.end();
  expect(await ended).toBe(0);
});

test('loading takes a few milliseconds', async () => {
  const settings = {
    $version: 4,
    model: { name: 'm' },
    permissions: { allow: Array.from({ length: 40 }, (_, i) => `Bash(tool${i} *)`), deny: ['x'] },
    mcpServers: Object.fromEntries(
      Array.from({ length: 10 }, (_, i) => [`s${i}`, { command: 'node', args: ['$HOME', 'b'] }]),
    ),
  };
  // Without trust the workspace's file would not count, and one of the four would be left out of
  // the measured work.
  user.trustProject();
  for (const path of [
    userFile,
    join('.tarn', 'settings.json'),
    user.env['TARN_SYSTEM_SETTINGS_PATH']!,
    user.env['TARN_SYSTEM_DEFAULTS_PATH']!,
  ]) {
    user.write(path, settings);
  }
  expect(JSON.parse(await run('time'))).toBeLessThan(10);
});

async function run(action: string, ...args: string[]): Promise<string> {
  // Rejects when the helper exits with an error, so a failed action fails the test without a check
  // of its own.
  const { stdout } = await promisify(execFile)(
    process.execPath,
    [script, action, user.project, ...args],
    { env: user.env },
  );
  return stdout;
}

function start(action: string): ChildProcess {
  return spawn(process.execPath, [script, action, user.project], {
    env: user.env,
    stdio: ['pipe', 'pipe', 'inherit'],
  });
}
