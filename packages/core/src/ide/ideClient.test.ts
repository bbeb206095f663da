import { chmodSync, existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { type Companion, startCompanion } from '@tarn-code/testkit/ide/startCompanion';
import { afterEach, expect, test } from 'vitest';
import { isPortOfOtherUser, listListeners } from './companionTransport.ts';
import { connectedIde } from './connectedIde.ts';
import {
  getAllConnectionConfigs,
  getStdioConfigFromEnv,
  hasCompanionSign,
  parseWorkspacePathEnv,
  validateWorkspacePath,
} from './connectionFiles.ts';
import { IdeClient } from './ideClient.ts';
import { ideContextStore } from './ideContextStore.ts';
import { detectIde } from './ideDetection.ts';
import { findIdeInTable, getIdeProcessInfoForUnix } from './ideProcess.ts';

const home = useTestHome();
const folder = () => join(home.home, '.tarn', 'ide');
let companion: Companion | undefined;

afterEach(async () => {
  await companion?.close();
  companion = undefined;
});

test('a port that another user of the computer has taken is no editor', async () => {
  const table = [
    '  sl  local_address rem_address   st tx_queue rx_queue tr tm->when retrnsmt   uid  timeout inode',
    '   0: 0100007F:1F90 00000000:0000 0A 00000000:00000000 00:00000000 00000000  1001        0 7',
    '   1: 0100007F:1F90 0100007F:A000 01 00000000:00000000 00:00000000 00000000  1002        0 8',
    '   2: 0100007F:1F91 00000000:0000 0A 00000000:00000000 00:00000000 00000000  1003        0 9',
  ];
  expect(listListeners(table.join('\n'), 8080)).toEqual([1001]);
  companion = await startCompanion({ folder: folder(), workspace: process.cwd() });
  expect(await isPortOfOtherUser(companion.port)).toBe(false);
});

test('shows a change, and either side settles it', async () => {
  expect(await hasCompanionSign({})).toBe(false);
  companion = await startCompanion({ folder: folder(), workspace: process.cwd() });
  expect(await hasCompanionSign({})).toBe(true);
  const client = new IdeClient();
  await client.connect();
  expect(client.getConnectionStatus()).toEqual({ status: 'connected' });
  expect(connectedIde.get()?.getDetectedIdeDisplayName()).toBe('Test Editor');

  await companion.connected();
  await companion.sendContext({ openFiles: [{ path: '/a', isActive: true }, 7], isTrusted: true });
  await expect
    .poll(() => ideContextStore.get())
    .toEqual({ workspaceState: { openFiles: [{ path: '/a', isActive: true }], isTrusted: true } });

  const first = client.openDiff('/a', 'new');
  await companion.waitForDiff('/a');
  await companion.settle('/a', 'accepted', 'newer');
  expect(await first).toEqual({ status: 'accepted', content: 'newer' });

  const second = client.openDiff('/a', 'new');
  await companion.waitForDiff('/a');
  await client.resolveDiffFromCli('/a', 'accepted');
  expect(await second).toEqual({ status: 'accepted', content: 'new' });
  expect(companion.diffs.size).toBe(0);

  const third = client.openDiff('/a', 'new');
  await companion.waitForDiff('/a');
  await client.disconnect();
  expect(await third).toEqual({ status: 'undecided' });
  expect([companion.diffs.size, ideContextStore.get(), connectedIde.get()]).toEqual([
    0,
    undefined,
    undefined,
  ]);
  expect(client.getConnectionStatus().details).toContain('/ide enable');
});

test('an editor that dies leaves the question open', async () => {
  companion = await startCompanion({ folder: folder(), workspace: process.cwd() });
  const client = new IdeClient();
  await client.connect();
  const outcome = client.openDiff('/a', 'new');
  await companion.waitForDiff('/a');
  await companion.close();
  companion = undefined;
  expect(await outcome).toEqual({ status: 'undecided' });
  await expect.poll(() => client.getConnectionStatus().status).toBe('disconnected');
});

test('connection files count only when nobody else could have written them', async () => {
  const write = (port: number, record: object) =>
    home.write(join(folder(), `${port}.json`), record);
  write(1, { workspacePath: home.project });
  write(2, {});
  write(3, { ppid: 2 ** 30 });
  write(4, { workspacePath: `/gone:${home.project}` });
  write(5, { workspacePath: '/gone' });
  write(6, { ppid: process.pid, workspacePath: '/gone' });
  chmodSync(join(folder(), '2.json'), 0o666);
  expect((await getAllConnectionConfigs()).map(({ port }) => port)).toEqual([1, 4, 6]);
  const left = [1, 2, 3, 4, 5, 6].filter(it => existsSync(join(folder(), `${it}.json`)));
  expect(left).toEqual([1, 2, 4, 6]);
});

test.each([
  ['["/a", "b", ""]', ['/a']],
  ['[1]', []],
  ['/a:b:/c d', ['/a', '/c d']],
])('workspace %s: %j', (value, folders) => {
  expect(parseWorkspacePathEnv(value)).toEqual(folders);
});

test('the folder has to be open in the editor', () => {
  mkdirSync(join(home.project, 'sub'));
  const validate = (value: string | undefined) =>
    validateWorkspacePath(value, join(home.project, 'sub'));
  expect(validate(`/x:${home.project}`)).toEqual({ isValid: true });
  expect(validate(undefined).error).toContain('/ide install');
  expect(validate('').error).toContain('open a workspace folder');
  expect(validate('/x:/y').error).toMatch(/^Directory mismatch.*: \/x, \/y$/);
});

test.each([
  [{ CURSOR_TRACE_ID: '1' }, {}, undefined],
  [{ TERM_PROGRAM: 'vscode', CURSOR_TRACE_ID: '1' }, {}, 'Cursor'],
  [{ TERM_PROGRAM: 'vscode', REPLIT_USER: '' }, { name: 'x', displayName: '' }, 'VS Code'],
  [{}, { name: 'x', displayName: 'X' }, 'X'],
])('editor of %o and %o: %s', (env, info, name) => {
  expect(detectIde({ pid: 1, command: '/usr/share/code' }, info, env)?.displayName).toBe(name);
});

test('the editor is two steps above the shell', async () => {
  const walk = (names: string[]) =>
    getIdeProcessInfoForUnix(
      async pid => ({
        pid,
        parentPid: pid - 1,
        name: names[pid] ?? '',
        command: names[pid] ?? '',
      }),
      names.length - 1,
    );
  expect(await walk(['', 'init', 'code', 'helper', 'zsh', 'node'])).toMatchObject({ pid: 2 });
  expect(await walk(['', 'init', 'bash', 'node'])).toMatchObject({ pid: 1 });
  expect(await walk(['', 'init', 'node', 'node'])).toMatchObject({ pid: 2 });
  const table = new Map(
    [5, 4, 3, 2, 1].map(pid => [pid, { pid, parentPid: pid - 1, name: '', command: '' }]),
  );
  expect(findIdeInTable(table, 5).pid).toBe(3);
  expect(findIdeInTable(new Map([...table].slice(3)), 2).pid).toBe(1);
  expect(findIdeInTable(new Map(), 9)).toEqual({ pid: 9, command: '' });
});

test.each([
  ['["a", "b"]', ['a', 'b']],
  ['{}', []],
  ['no', []],
])('arguments %s: %j', (text, args) => {
  const env = { TARN_CODE_IDE_SERVER_STDIO_COMMAND: 'x', TARN_CODE_IDE_SERVER_STDIO_ARGS: text };
  expect(getStdioConfigFromEnv(env)).toEqual({ command: 'x', args });
});
