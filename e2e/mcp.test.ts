import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { resolveCommandPath } from '@tarn-code/core/utils/process/processRunner';
import { WITH_WAITING_PARENT } from '@tarn-code/testkit/homes/createTestHome';
import { startHttpMcpServer } from '@tarn-code/testkit/mcp/startHttpMcpServer';
import { toolServerProgram } from '@tarn-code/testkit/mcp/toolServerProgram';
import type { ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import { projectFolder } from '@tarn-code/testkit/projectFolder';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import type { TerminalDriver } from '@tarn-code/testkit/terminal/terminalDriver';
import { afterEach, expect, test, vi } from 'vitest';
import type { StandInBehaviour } from '../packages/testkit/src/mcp/standInServer.mjs';
import { buildScript } from './support/runScript.ts';
import { runTarn } from './support/runTarn.ts';
import { home, letKeyboardRest, server as model, useModelAndHome } from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';
import { type Line, StreamDriver } from './support/streamDriver.ts';

let terminal: TerminalDriver | undefined;

useModelAndHome({ git: false });

afterEach(async () => {
  await terminal?.close();
  terminal = undefined;
});

const SEARCH = call('tool_search', { query: 'note read' });
const READ = call('mcp__notes__read_note');
const PROMPT = 'Type a prompt';

test("a project's server starts only after its user has agreed to exactly this program", async () => {
  expect(await tarn('mcp', 'approve', 'notes')).toMatchObject({ code: 1 });
  writeProjectServer({});
  const before = await ask([DONE]);
  expect(before.stderr).toContain('tarn mcp approve');
  expect(JSON.stringify(before.requests)).not.toContain('mcp__notes');
  expect((await tarn('mcp', 'list')).stdout).toContain('pending approval');
  expect(existsSync(logFile())).toBe(false);

  expect((await tarn('mcp', 'approve', 'notes')).stdout).toContain('Approved MCP server "notes"');
  const allow = '--allow-tools=mcp__notes__read_note';
  const after = await ask([SEARCH, READ, DONE], allow);
  expect(after.stderr).toBe('');
  const [first, second, third] = after.requests;
  expect(JSON.stringify(first?.body)).toContain('mcp__notes__read_note');
  expect(declaredTools(first?.body)).not.toContain('mcp__notes__read_note');
  expect(declaredTools(second?.body)).toContain('mcp__notes__read_note');
  expect(JSON.stringify(third?.body)).toContain('read_note says: buy milk');

  writeProjectServer({ startDelayMs: 1 });
  expect((await ask([DONE])).stderr).toContain('tarn mcp approve');
});

test('the key that lets one server start does not answer for the next one', async () => {
  home.write('.mcp.json', { mcpServers: { notes: standIn({}), other: standIn({}) } });
  terminal = startTarn([], { home, env: model.env, columns: 80, rows: 24 });
  await terminal.waitForText('notes. May it start?');
  await letKeyboardRest();
  terminal.press('1');
  await terminal.waitForText('other. May it start?');
  terminal.press('1');
  await letKeyboardRest();
  expect(terminal.screen().lines.join()).toContain('other. May it start?');
});

test('the user is asked once, switches the server off and on, and sees why another is broken', async () => {
  writeProjectServer({});
  home.write(join(home.tarnHome, 'settings.json'), {
    mcpServers: { typo: { command: 'no-such-program' } },
  });
  terminal = startTarn([], { home, env: model.env, columns: 60, rows: 12 });
  await terminal.waitForText('May it start?');
  await letKeyboardRest();
  terminal.press('up');
  terminal.press('up');
  await terminal.waitForText('❯ 1. Allow it');
  terminal.press('enter');
  await terminal.waitForText(PROMPT);
  // The server takes a moment to start.
  await vi.waitFor(async () => expect(await askAgain()).toContain('mcp__notes__read_note'));

  await terminal.type('/mcp\n');
  await terminal.waitForText('Command not found: no-such-program');
  await terminal.type('notes\n');
  await terminal.waitForText('❯ 1. View tools');
  terminal.press('down');
  await terminal.waitForText('❯ 2. Disable');
  terminal.press('enter');
  await terminal.waitForText('Apply To');
  terminal.press('enter');
  await terminal.waitForText('notes is switched off.');
  terminal.press('escape');
  await terminal.waitForText(PROMPT);
  expect(await askAgain()).toContain('no longer available');

  await terminal.type('/mcp\n');
  await terminal.waitForText('Tool Servers');
  await terminal.type('notes\n');
  await terminal.waitForText('❯ 1. Enable');
  terminal.press('enter');
  await terminal.waitForText('notes is switched on.');
  terminal.press('escape');
  terminal.press('escape');
  await terminal.waitForText(PROMPT);
  expect(await askAgain()).toContain('mcp__notes__read_note');
});

test('a server that hangs holds up no later change of the servers', async () => {
  const settings = join(home.tarnHome, 'settings.json');
  const hangs = { command: 'sleep', args: ['100'] };
  home.write(settings, { mcpServers: { hangs } });
  terminal = startTarn([], { home, env: model.env, columns: 100, rows: 30 });
  await terminal.waitForText('(0/1)');
  home.write(settings, { mcpServers: { hangs, notes: standIn({}) } });
  await terminal.waitForText('(1/2)');
  expect(await askAgain()).toContain('mcp__notes__read_note');
  home.write(settings, { mcpServers: { hangs } });
  await terminal.waitForText('(0/1)');
});

test('who agrees later sees the server as the project has it by then', async () => {
  writeProjectServer({ toolCount: 1 });
  terminal = startTarn([], { home, env: model.env, columns: 250, rows: 30 });
  await terminal.waitForText('May it start?');
  await letKeyboardRest();
  terminal.press('enter');
  await terminal.waitForText(PROMPT);
  writeProjectServer({ toolCount: 2 });
  await terminal.type('/mcp\n');
  await terminal.waitForText('waits for your approval');
  await terminal.type('\n');
  await terminal.waitForText('❯ 1. Approve');
  terminal.press('enter');
  await terminal.waitForText('❯ 3. Decide later');
  expect(terminal.screen().lines.join()).toContain('toolCount\\":2');
  terminal.press('up');
  terminal.press('up');
  await terminal.waitForText('❯ 1. Allow it');
  terminal.press('enter');
  await terminal.waitForText('connected, 7 tools');
});

/** Gives what is new in the request. */
async function askAgain(): Promise<string> {
  model.addSteps(DONE);
  const count = model.requests.length + 1;
  await terminal?.type('go on\n');
  const request = await model.waitForRequest(count);
  await terminal?.waitForText('Done.');
  return JSON.stringify(request.body.messages?.at(-1));
}

test('a cancelled sign-in leaves the dialog usable, and one in the browser is enough', async () => {
  const server = await startHttpMcpServer({ needsToken: true });
  const browser = join(projectFolder, 'packages/testkit/src/mcp/browser.mjs');
  home.write(join(home.tarnHome, 'settings.json'), {
    mcpServers: { hub: { httpUrl: server.url } },
  });
  const env = { ...model.env, DISPLAY: ':9', BROWSER: 'true' };
  terminal = startTarn([], { home, env });
  await terminal.waitForText('needs you to sign in:');
  await terminal.type('/mcp\n');
  await terminal.waitForText('hub  needs a sign-in');
  await terminal.type('\n');
  await terminal.waitForText('Authenticate');
  terminal.press('up');
  await terminal.waitForText('❯ 3. Authenticate');
  terminal.press('enter');
  await terminal.waitForText('or open this address');
  terminal.press('escape');
  await terminal.waitForText('❯ 1. Reconnect');
  await terminal.close();

  const working = { ...env, BROWSER: `${process.execPath} ${browser}` };
  terminal = startTarn([], { home, env: working });
  await terminal.waitForText('needs you to sign in:');
  // No window opens before the user asks for it.
  expect(server.signIns).toBe(0);
  await terminal.type('/mcp\n');
  await terminal.waitForText('hub  needs a sign-in');
  await terminal.type('\n');
  await terminal.waitForText('Authenticate');
  terminal.press('up');
  await terminal.waitForText('❯ 3. Authenticate');
  terminal.press('enter');
  await vi.waitFor(() => expect(server.signIns).toBe(1));
  await terminal.waitForText('connected, ');
  terminal.press('escape');
  await terminal.waitForText('Esc closes');
  terminal.press('escape');
  await terminal.waitForText(PROMPT);
  await vi.waitFor(async () => expect(await askAgain()).toContain('mcp__hub__read_note'));
  expect(server.signIns).toBe(1);
  await terminal.close();
  terminal = undefined;
  await server.close();
});

test.each(['quit', 'SIGTERM', 'SIGHUP'] as const)('no process is left after %s', async end => {
  home.write(join(home.tarnHome, 'settings.json'), {
    mcpServers: { notes: standIn({ leavesChildren: true }) },
  });
  terminal = startTarn([], { home, env: { ...model.env, ...WITH_WAITING_PARENT } });
  await terminal.waitForText(PROMPT);
  await vi.waitFor(() => expect(terminal?.childProcesses()).toHaveLength(2));
  if (end === 'quit') await terminal.type('/quit\n');
  else terminal.kill(end);
  expect(await terminal.exit()).toMatchObject({ childrenLeft: [] });
});

test('servers are added, listed with their state, tried and removed', async () => {
  const { command, args } = standIn({});
  const add = await tarn(
    'mcp',
    'add',
    'notes',
    '--env',
    'A=b=c',
    '--trust',
    '--',
    command,
    ...args,
  );
  expect(add).toMatchObject({ code: 0, stdout: 'Server "notes" added to user settings.\n' });
  await tarn(
    'mcp',
    'add',
    'web',
    'http://ann:s3cret@127.0.0.1:9/mcp',
    '-H',
    'X-Key: 1',
    '--oauth-scopes=a,b',
  );
  await tarn('mcp', 'add', 'team', 'no-such-program', '--scope', 'workspace');
  expect(JSON.parse(home.read(join(home.tarnHome, 'settings.json'))).mcpServers).toEqual({
    notes: { command, args, env: { A: 'b=c' }, trust: true },
    web: {
      httpUrl: 'http://ann:s3cret@127.0.0.1:9/mcp',
      headers: { 'X-Key': '1' },
      oauth: { enabled: true, scopes: ['a', 'b'] },
    },
  });
  const list = (await tarn('mcp', 'list')).stdout;
  expect(list).toMatch(/notes: .* - ✓ Connected/);
  expect(list).toMatch(/web: http:\/\/127.* - ✗ Disconnected/);
  expect(list).not.toContain('s3cret');
  expect(list).toMatch(/team: .* - ○ Not connected: server is pending approval/);

  const tried = await tarn('mcp', 'reconnect', 'notes');
  expect(tried).toMatchObject({ code: 0, stdout: expect.stringContaining('Successfully') });
  expect(await tarn('mcp', 'reconnect', 'team')).toMatchObject({
    code: 1,
    stderr: expect.stringContaining('pending approval'),
  });
  const removed = await tarn('mcp', 'remove', 'notes');
  expect(removed.stdout).toBe('Server "notes" removed from user settings.\n');
  expect((await tarn('mcp', 'remove', 'notes')).stdout).toContain('not found in user settings');
});

test('a program hosts a server, and a call that it can not carry out has a reason', async () => {
  model.addSteps(READ, READ, DONE);
  const program = new StreamDriver(home, ['--yolo'], model.env);
  await program.ask('initialize', { sdk_mcp_servers: ['notes'] });
  program.prompt('Read the note twice.');
  let calls = 0;
  const isDone = (line: Line) => line['type'] === 'result';
  for (;;) {
    const line = await program.next(it => isDone(it) || it['request']?.subtype === 'mcp_message');
    if (isDone(line)) break;
    const { id, method, params } = line['request'].message;
    if (method === 'tools/call') calls += 1;
    if (calls === 2) {
      const response = { subtype: 'error', request_id: line['request_id'], error: 'I am leaving.' };
      program.send({ type: 'control_response', response });
    } else {
      const result = HOSTED_ANSWERS[method]?.(params) ?? {};
      program.answer(line, { message: { jsonrpc: '2.0', id: id ?? 0, result } });
    }
  }
  await program.close();
  expect(model.requests[1]?.lastMessage).toContain('from the program');
  expect(model.requests[2]?.lastMessage).toContain('I am leaving.');
});

const HOSTED_ANSWERS: Record<string, (params: Line) => object> = {
  initialize: ({ protocolVersion }) => ({
    protocolVersion,
    capabilities: { tools: {} },
    serverInfo: { name: 'hosted', version: '1' },
  }),
  'tools/list': () => ({ tools: [{ name: 'read_note', inputSchema: { type: 'object' } }] }),
  'tools/call': () => ({ content: [{ type: 'text', text: 'from the program' }] }),
};

test('tokens lie in the keychain where there is one', async context => {
  const needed = ['dbus-run-session', 'gnome-keyring-daemon'];
  const found = await Promise.all(needed.map(resolveCommandPath));
  if (found.some(({ path }) => !path)) return context.skip();
  const unlock = 'printf pw | gnome-keyring-daemon --unlock --components=secrets >/dev/null';
  const script = await buildScript('e2e/support/keychain.ts');
  const { stdout } = await promisify(execFile)(
    'dbus-run-session',
    ['--', 'sh', '-c', `${unlock} && exec "$0" "$1"`, process.execPath, script],
    { env: { ...home.env, XDG_RUNTIME_DIR: home.home } },
  );
  expect(JSON.parse(stdout)).toEqual({
    type: 'keychain',
    servers: ['my_hub'],
    secrets: ['a key'],
    secret: 'value',
    left: 0,
  });
});

function declaredTools(body: unknown): string[] {
  const { tools = [] } = body as { tools?: Array<{ function: { name: string } }> };
  return tools.map(tool => tool.function.name);
}

async function ask(steps: ModelStep[], ...options: string[]) {
  const { length } = model.requests;
  model.addSteps(...steps);
  const result = await tarn('-p', 'Read the note.', ...options);
  return { ...result, requests: model.requests.slice(length) };
}

function tarn(...programArguments: string[]) {
  return runTarn(programArguments, { home, env: model.env });
}

function logFile(): string {
  return join(home.project, 'calls');
}

function standIn(behaviour: StandInBehaviour) {
  const args = [toolServerProgram, JSON.stringify({ log: logFile(), ...behaviour })];
  return { command: process.execPath, args };
}

function writeProjectServer(behaviour: StandInBehaviour): void {
  home.write('.mcp.json', { mcpServers: { notes: standIn(behaviour) } });
}
