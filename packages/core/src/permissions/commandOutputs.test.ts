/*
 * Runs real shell commands in a temporary folder outside the project and then asks the permission
 * gate how it would judge further ones. The order matters: `run` makes the files and lets the
 * session note them, while `judge` only returns the verdict, `run` or `ask`. Each test gets a new
 * config and folder, so no noted output carries over.
 */
import { mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createTestHome, type TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Config } from '../config/config.ts';
import { ToolNames } from '../tools/base/toolNames.ts';
import { ShellTool } from '../tools/shell/shellTool.ts';
import { PermissionManager } from './permissionManager.ts';
import { judgeToolCall } from './toolCallGate.ts';

let home: TestHome;
let folder: string;
let log: string;
let config: Config;
const { signal } = new AbortController();

beforeEach(() => {
  home = createTestHome();
  for (const [name, value] of Object.entries(home.env)) vi.stubEnv(name, value);
  // Resolved first, since the system's temporary folder may itself lie behind a link.
  folder = realpathSync.native(mkdtempSync(join(tmpdir(), 'tarn-outputs-')));
  log = join(folder, 'a.txt');
  writeFileSync(join(folder, 'key'), 'secret\n');
  const permissionsAllow = ['Bash(make …)', 'Bash(cp *)'];
  config = new Config({ targetDir: home.project, interactive: true, permissionsAllow });
  config.permissionManager = new PermissionManager(config);
});

afterEach(() => {
  vi.unstubAllEnvs();
  home.remove();
  rmSync(folder, { recursive: true, force: true });
});

const run = (command: string) => new ShellTool(config).build({ command }).execute(signal);

async function judge(command: string) {
  const invocation = new ShellTool(config).build({ command });
  const args = { command };
  return (await judgeToolCall(config, invocation, ToolNames.SHELL, args, signal)).kind;
}

test.skipIf(process.platform === 'win32')(
  'the log of a command is read and filled again unasked, and never taken for code',
  async () => {
    expect(await judge(`make > ${log} 2>&1`)).toBe('run');
    // Even if `make` fails, the shell has by then created the log for the redirection.
    await run(`make > ${log} 2>&1`);
    // `key` is there before the command, so appending to it doesn't make it an output of the
    // session.
    await run(`make >> ${folder}/key 2>&1`);
    for (const line of [`tail ${log}`, `make > ${log} 2>&1`, `make | tee ${log} | tail`]) {
      expect([line, await judge(line)]).toEqual([line, 'run']);
    }
    for (const line of [`cp ${log} a.test.js`, `make > ${folder}/key`, `cat ${folder}/key`]) {
      expect([line, await judge(line)]).toEqual([line, 'ask']);
    }
  },
);

// Placeholders, because this table is built before `beforeEach` has set the paths.
test.skipIf(process.platform === 'win32').each<[string, string[]]>([
  ['has got a key', ['cat FOLDER/key > LOG']],
  ['has got a key later', ['echo a > LOG', 'cat FOLDER/key >> LOG']],
  ['was copied there', ['echo a > LOG', 'cp FOLDER/key LOG']],
])('a file that %s is closed', async (_, lines) => {
  for (const line of lines) await run(line.replaceAll('LOG', log).replaceAll('FOLDER', folder));
  expect(await judge(`cat ${log}`)).toBe('ask');
});

test.skipIf(process.platform === 'win32')('a link in its place opens nothing', async () => {
  await run(`echo a > ${log}`);
  expect(await judge(`cat ${log}`)).toBe('run');
  rmSync(log);
  // `lstatSync` looks at the link itself, which is no regular file, so the noted path no longer
  // counts.
  symlinkSync(join(folder, 'key'), log);
  expect(await judge(`cat ${log}`)).toBe('ask');
});
