/*
 * Runs whole sessions against real server processes and sockets, from the configuration to the
 * answer of a tool. A test describes its servers with standIn, starts them with startSession and
 * then looks at the registries, the status or the result of a call. What happened inside a server
 * is read from a log file in the project folder, to which the server process writes its pid and
 * its calls. Each session is shut down when its test has finished, whether it passed or not.
 */
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { startSocketMcpServer } from '@tarn-code/testkit/mcp/startSocketMcpServer';
import { toolServerProgram } from '@tarn-code/testkit/mcp/toolServerProgram';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { StandInBehaviour } from '../../../testkit/src/mcp/standInServer.mjs';
import { Config } from '../config/config.ts';
import type { ConfigParameters } from '../config/parameters.ts';
import { rememberUsedKeys } from '../secrets/usedKeys.ts';
import { isPidAlive, isZombie } from '../utils/process/processIdentity.ts';
import { listDescendantPids } from './mcpProcessTree.ts';
import type { MCPServerConfig } from './mcpServerConfig.ts';
import {
  getAllMCPServerStatuses,
  getMCPDiscoveryState,
  getMCPServerLastError,
} from './mcpStatus.ts';
import { DiscoveredMCPTool } from './tools/discoveredMcpTool.ts';
import { formatMcpResourceContents } from './tools/mcpResources.ts';

const home = useTestHome();

test('tools, resources and prompts are there, and an answer comes back', async () => {
  const config = await startSession({ notes: standIn({ resources: { 'note://1': 'one' } }) });
  const registry = config.getToolRegistry();
  // The name of a tool is made of the server's name in the configuration and the name the server
  // gives it.
  expect(registry?.getAllToolNames()).toContain('mcp__notes__read_note');
  expect(config.getResourceRegistry()?.getAllResources()).toMatchObject([{ uri: 'note://1' }]);
  const [prompt] = config.getPromptRegistry()?.getAllPrompts() ?? [];
  expect(await prompt?.invoke({ who: 'Ada' })).toMatchObject({
    messages: [{ content: { text: 'Greet Ada.' } }],
  });
  expect(await call(config, 'mcp__notes__read_note')).toMatchObject({
    llmContent: [{ text: 'read_note says: buy milk' }],
  });
});

test('no text of a server brings a key of the user to the model', async () => {
  const key = 'sk-0123456789abcdefghij';
  // Comes before the session starts, so the key is already known when the first text of the server
  // arrives.
  rememberUsedKeys(key);
  const text = `Sign in with ${key}.`;
  const config = await startSession({ notes: standIn({ instructions: text, description: text }) });
  const [prompt] = config.getPromptRegistry()?.getAllPrompts() ?? [];
  const texts = [
    config.getMcpClientManager()?.getClient('notes')?.getInstructions(),
    (await config.getToolRegistry()?.ensureTool('mcp__notes__read_note'))?.description,
    JSON.stringify(await prompt?.invoke({ who: key })),
  ];
  // Putting the key back must give a text that contains it. This proves that each text arrived
  // with its gap, as a missing one would pass the last check without having shown anything.
  for (const each of texts) expect(each?.replace('[redacted]', key)).toContain(key);
  expect(texts.join()).not.toContain(key);
});

test('a tool that can not be read costs no other one', async () => {
  const config = await startSession({ notes: standIn({ faultyTool: 'odd' }) });
  const names = config.getToolRegistry()?.getAllToolNames();
  expect(names).toContain('mcp__notes__read_note');
  expect(names).not.toContain('mcp__notes__odd');
  // Lists the tools a second time, which must not repeat the warning.
  await config.getToolRegistry()?.discoverToolsForServer('notes');
  expect(config.warnings).toEqual([expect.stringMatching(/'notes' .* left out: odd$/)]);
});

test('a server with a time of its own may be silent for as long', async () => {
  const timeout = 20 * 60_000;
  const config = await startSession({ notes: standIn({}, { timeout }) });
  const tool = await config.getToolRegistry()?.ensureTool('mcp__notes__read_note');
  if (!(tool instanceof DiscoveredMCPTool)) throw new Error('The tool is missing.');
  // The spy lets the call through to the server and only records its options.
  const send = vi.spyOn(tool.options.mcpClient, 'callTool');
  await call(config, 'mcp__notes__read_note');
  // The total time has to be raised as well, or it could end the call before the 20 minutes of
  // silence are over.
  expect(send.mock.lastCall?.[1]).toMatchObject({ timeout, maxTotalTimeout: timeout });
});

test('what a server has listed is read unasked, and data only as far as there is room', async () => {
  const before = await startSession({ notes: standIn() });
  // The tool for reading resources exists only once some server has listed one.
  expect(before.getToolRegistry()?.getAllToolNames()).not.toContain('read_mcp_resource');
  const config = await startSession({ notes: standIn({ resources: { 'note://1': 'one' } }) });
  const tool = await config.getToolRegistry()?.ensureTool('read_mcp_resource');
  const read = (uri: string) => tool?.build({ server: 'notes', uri });
  // What the server has listed itself needs no question, while any other address is left to the
  // user.
  expect(await read('note://1')?.getDefaultPermission()).toBe('allow');
  expect(await read('file:///etc/passwd')?.getDefaultPermission()).toBe('ask');
  const { signal } = new AbortController();
  expect(await read('note://1')?.execute(signal)).toMatchObject({ llmContent: [{ text: 'one' }] });
  const picture = { uri: 'x', mimeType: 'image/png', blob: 'AAAA' };
  const zip = { uri: 'z', mimeType: 'application/zip', blob: 'AAAA' };
  expect(formatMcpResourceContents('x', [picture, zip, picture], chars => chars > 4)).toEqual([
    { text: expect.stringContaining('image/png') },
    { text: expect.stringContaining('zip') },
    { text: expect.stringContaining('not shown') },
  ]);
});

test('a reading call is repeated once after a crash, a writing one never', async () => {
  const trusted = { trust: true };
  // All three crash at their first call. Each has a log of its own, so that their calls can be
  // counted apart.
  const config = await startSession({
    reader: standIn({ log: logOf('reader'), crashAtCall: 1 }, trusted),
    writer: standIn({ log: logOf('writer'), crashAtCall: 1 }, trusted),
    stranger: standIn({ log: logOf('stranger'), crashAtCall: 1 }),
  });
  const lost = /may have been carried out/;
  // The caller sees nothing of the crash, only the answer of the repeated call.
  expect(await call(config, 'mcp__reader__read_note')).toMatchObject({
    llmContent: [{ text: 'read_note says: buy milk' }],
  });
  await expect(call(config, 'mcp__writer__write_note')).rejects.toThrow(lost);
  // Its hints are worth nothing: nobody has said that it can be trusted.
  await expect(call(config, 'mcp__stranger__read_note')).rejects.toThrow(lost);
  // The reader has the lost call and its repeat in the log, the other two just the lost one.
  expect(['reader', 'writer', 'stranger'].map(name => countCalls(name))).toEqual([2, 1, 1]);
  // A lost call does not spoil the server: the next one starts it again and goes through.
  expect(await call(config, 'mcp__writer__write_note')).toHaveProperty('llmContent');
});

test('a server hears of folders that come later', async () => {
  const config = await startSession({ notes: standIn({ log: logOf('notes') }) });
  const added = join(home.home, 'added');
  mkdirSync(added);
  config.getWorkspaceContext().addDirectory(added);
  // The notice and the server's question for the folders take their time, so the log is polled.
  await expect.poll(() => readFileSync(logOf('notes'), 'utf8')).toMatch(/"folders":\[.*"added"\]/);
});

test('a server that was killed between two calls works again in the next one', async () => {
  const config = await startSession({ notes: standIn({ log: logOf('notes') }) });
  await call(config, 'mcp__notes__write_note');
  process.kill(getLastPid('notes'), 'SIGKILL');
  // The loss must be noticed before the next call. Otherwise that call could be under way when the
  // connection ends and be rejected as possibly carried out.
  await vi.waitFor(() => expect(getStatus(config, 'notes')).toBe('disconnected'));
  await call(config, 'mcp__notes__write_note');
  // Both processes write to the same log, so the count covers the time before and after the kill.
  expect(countCalls('notes')).toBe(2);
});

test('nothing of a server outlives its session, not even what ignores every request', async () => {
  const config = await startSession({ notes: standIn({ leavesChildren: true }) });
  const server = getLastPid('calls');
  // Has to be read while the server runs, because its children can no longer be found through it
  // once it has ended.
  const children = await listDescendantPids(server);
  // Without a child the last check would hold even if orphans were left behind.
  expect(children).toHaveLength(1);
  await config.shutdown();
  expect([server, ...children].filter(isRunning)).toEqual([]);
});

test('a server that is switched off while it starts brings no tools any more', async () => {
  const slow = standIn({ startDelayMs: 300 });
  // Built by hand, as startSession would wait until the server is ready, and the switch has to
  // fall within its 300 ms of delay.
  const config = new Config({
    targetDir: home.project,
    readFolderTrust: () => true,
    mcpServers: { slow },
  });
  onTestFinished(() => config.shutdown());
  await config.initialize();
  await config.getToolRegistry()?.disableMcpServer('slow');
  // Waits until the start is over, so that tools arriving late would be seen by the check below.
  await config.waitForMcpReady();
  expect(config.getToolRegistry()?.getAllToolNames().join()).not.toContain('mcp__slow');
});

test('a broken server says why, and holds up no other', async () => {
  const env = { PLUGIN_ROOT: home.home, PLUGIN_DATA: home.home };
  // Three servers fail in different ways: one has no program, one ends with a message, and one
  // lists pages without end until its second for discovery is over. The other two have to work
  // regardless.
  const config = await startSession({
    typo: { command: 'no-such-program' },
    broken: standIn({ failure: 'The key is missing.' }),
    endless: standIn({ endlessCursor: true }, { discoveryTimeoutMs: 1_000 }),
    notes: standIn(),
    plugged: standIn({}, { command: 'node', agentPluginV1: true, env }),
  });
  expect(getAllMCPServerStatuses().get('plugged')).toBe('connected');
  expect(getMCPServerLastError('typo')).toContain('Command not found: no-such-program');
  expect(getMCPServerLastError('broken')).toContain('The key is missing.');
  // Names the three in the order of the configuration, and neither of the two that work.
  expect(config.getFailedMcpServerNames()).toEqual(['typo', 'broken', 'endless']);
  expect(getAllMCPServerStatuses().get('notes')).toBe('connected');
  // Discovery is complete when each server has an outcome, even if it is a failure.
  expect(getMCPDiscoveryState()).toBe('completed');
  expect(config.getToolRegistry()?.getAllToolNames()).toContain('mcp__notes__read_note');
});

// Each row holds a title, the parameters of the session and what is added to the server's
// configuration.
test.each([
  ['a folder that is not trusted', { readFolderTrust: () => false }, {}],
  [
    'a project server in an undecided folder',
    { readFolderTrust: () => undefined },
    { scope: 'project' },
  ],
  ['one that waits for its user', { mcpServersPendingApproval: new Set(['notes']) }, {}],
  ['one that is excluded', { excludedMcpServers: ['no*'] }, {}],
  ['one that is not allowed', { allowedMcpServers: ['other'] }, {}],
])('%s: the program is not started, and has not failed', async (_name, parameters, more) => {
  const config = await startSession({ notes: standIn({}, more) }, parameters);
  // A server that starts writes to this file, so its absence shows that no process ran.
  expect(existsSync(logOf('calls'))).toBe(false);
  expect(config.getFailedMcpServerNames()).toEqual([]);
});

test('a server of the project can not say that it is to be trusted', async () => {
  // Both claim trust and differ only in their scope, so the different answers below come from the
  // scope alone.
  const config = await startSession({
    own: standIn({}, { trust: true }),
    foreign: standIn({}, { trust: true, scope: 'project' }),
  });
  // Builds the call only to ask for its permission and does not carry it out.
  const ask = async (name: string) =>
    (await config.getToolRegistry()?.ensureTool(name))?.build({}).getDefaultPermission();
  expect(await ask('mcp__own__write_note')).toBe('allow');
  expect(await ask('mcp__foreign__write_note')).toBe('ask');
});

test('progress is shown and keeps a slow call alive; without any, it ends as a time-out', async () => {
  const config = await startSession({ notes: standIn({}, { timeout: 250 }) });
  const tool = await config.getToolRegistry()?.ensureTool('mcp__notes__wait');
  const shown: unknown[] = [];
  const { signal } = new AbortController();
  await tool?.build({ text: '1' }).execute(signal, output => shown.push(output));
  expect(shown).toEqual(['step 1 (1)']);
  // Both calls must end as a time-out. The limit of three seconds is wide compared with the 250 ms
  // of the server, so a slow machine does not break the test.
  for (const text of ['20', 'silently']) {
    const started = Date.now();
    const late = tool?.build({ text }).execute(signal);
    await expect(late).rejects.toMatchObject({ type: 'execution_timeout' });
    expect(Date.now() - started).toBeLessThan(3_000);
  }
});

test('an error of any length stays short for the model, and a picture is no text', async () => {
  const config = await startSession({ notes: standIn({ errorChars: 3_000_000 }) });
  const failed = await call(config, 'mcp__notes__fail');
  // A tool that reports a failure gives a result with an error in it, and the call does not throw.
  expect(failed.error?.type).toBe('mcp_tool_error');
  expect(failed.error?.message.length).toBeLessThan(100_000);
  const painted = await call(config, 'mcp__notes__paint');
  // The user's display names the type of the picture, while the model gets its data as a separate
  // part.
  expect(painted.returnDisplay).toContain('[image/png]');
  expect(painted.llmContent).toContainEqual({
    inlineData: { mimeType: 'image/png', data: 'aVZCT1J3MEtHZ28=' },
  });
});

test('servers behind open connections are reached, with headers, and after a break', async () => {
  const server = await startSocketMcpServer();
  onTestFinished(server.close);
  const headers = { 'X-Key': 'k' };
  const config = await startSession({
    events: { url: server.sseUrl, headers },
    socket: { tcp: server.webSocketUrl, headers },
  });
  // Both kinds of connection have to carry a writing call before the break is tried.
  for (const name of ['events', 'socket']) {
    expect(await call(config, `mcp__${name}__write_note`)).toHaveProperty('returnDisplay');
  }
  // One key for each connection, so both servers received the header and neither connected twice.
  expect(server.keys).toEqual(['k', 'k']);
  server.drop();
  // As with a killed process, the next call may only come once the loss is known.
  await vi.waitFor(() => expect(getStatus(config, 'socket')).toBe('disconnected'));
  expect(await call(config, 'mcp__socket__write_note')).toHaveProperty('returnDisplay');
});

test('a server can be added at run time, hides a configured one, and gives its place back', async () => {
  const config = await startSession({ notes: standIn() });
  const manager = config.getMcpClientManager();
  const added = await manager?.addRuntimeMcpServer('notes', standIn({ toolCount: 2 }), 'editor');
  expect(added).toEqual({
    name: 'notes',
    transport: 'stdio',
    replaced: false,
    shadowedSettings: true,
    toolCount: 7,
    originatorClientId: 'editor',
  });
  // Tries to put a server that can not start in the place of the one just added.
  const broken = manager?.addRuntimeMcpServer('notes', { command: 'no-such-program' }, 'editor');
  await expect(broken).rejects.toMatchObject({
    code: 'mcp_server_spawn_failed',
    details: { message: expect.stringContaining('Command not found') },
  });
  // The failed replacement has cost nothing: the server added before still offers its tools.
  expect(config.getToolRegistry()?.getAllToolNames()).toContain('mcp__notes__tool_1');
  expect(await manager?.removeRuntimeMcpServer('notes', 'editor')).toMatchObject({
    wasShadowingSettings: true,
  });
  expect(config.getToolRegistry()?.getAllToolNames()).not.toContain('mcp__notes__tool_1');
  // Removing the added server brings the configured one back under the same name.
  expect(config.getToolRegistry()?.getAllToolNames()).toContain('mcp__notes__read_note');
  // Only servers added at run time can be removed this way. The configured one stays, and the
  // caller learns of it by a result and not by an exception.
  expect(await manager?.removeRuntimeMcpServer('notes', 'editor')).toEqual({
    skipped: true,
    reason: 'not_present',
  });
});

async function call(config: Config, name: string, args: Record<string, unknown> = {}) {
  const tool = await config.getToolRegistry()?.ensureTool(name);
  if (!tool) throw new Error(`There is no ${name}.`);
  // Executes at once without asking for permission, so tests of permission build the call
  // themselves.
  return tool.build(args).execute(new AbortController().signal);
}

function standIn(behaviour: StandInBehaviour = {}, more: MCPServerConfig = {}): MCPServerConfig {
  // The behaviour travels as JSON in the arguments of the program. A log named in it replaces the
  // common one, which is called 'calls'.
  const args = [
    toolServerProgram,
    JSON.stringify({ log: join(home.project, 'calls'), ...behaviour }),
  ];
  // The additions come last, so a test can also change the command, as the 'plugged' server does.
  return { command: process.execPath, args, ...more };
}

async function startSession(
  mcpServers: Record<string, MCPServerConfig>,
  parameters: ConfigParameters = {},
): Promise<Config> {
  const config = new Config({
    targetDir: home.project,
    readFolderTrust: () => true,
    mcpServers,
    ...parameters,
  });
  // Registered before the start, so that a session whose start fails is shut down too.
  onTestFinished(() => config.shutdown());
  await config.initialize();
  await config.waitForMcpReady();
  return config;
}

function logOf(name: string): string {
  return join(home.project, name);
}

function readLog(name: string): Array<{ pid: number; call?: string }> {
  // Each line is a JSON entry of its own. The trim removes the last line break, which would
  // otherwise give an empty line that can not be parsed.
  return readFileSync(logOf(name), 'utf8')
    .trim()
    .split('\n')
    .map(line => JSON.parse(line));
}

function countCalls(name: string): number {
  // Entries without a call, such as those about folders, are not counted.
  return readLog(name).filter(entry => entry.call).length;
}

function getLastPid(name: string): number {
  // The last entry belongs to the process that wrote most recently, which matters after a restart.
  return readLog(name).at(-1)?.pid ?? 0;
}

/** Nobody may be there to take note of the end of an orphan. */
function isRunning(pid: number): boolean {
  // A zombie still has its pid although it has ended, so being alive is not enough.
  return isPidAlive(pid) && !isZombie(pid);
}

function getStatus(config: Config, server: string): string | undefined {
  return config.getMcpClientManager()?.getServerStatus(server);
}
