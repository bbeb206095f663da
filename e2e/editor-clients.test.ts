import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Frame } from '@tarn-code/testkit/acp/acpClient';
import { toolServerProgram } from '@tarn-code/testkit/mcp/toolServerProgram';
import { expect, test } from 'vitest';
import { useAcpScene } from './support/acpClients.ts';
import { call, DONE } from './support/steps.ts';
import { waitForRecord } from './support/transcripts.ts';

const scene = useAcpScene();
const write = (name: string, content: string) =>
  call('write_file', { file_path: join(scene.home.project, name), content });
const settingsPath = () => join(scene.home.home, '.tarn', 'settings.json');
const writeSettings = (settings: object) => writeFileSync(settingsPath(), JSON.stringify(settings));
const control = (name: string) => `tarn/control/session/${name}`;
const status = (name: string) => `tarn/status/session/${name}`;

test('a client renames, asks, rewinds and deletes a session', async () => {
  const { server, home } = scene;
  const client = await scene.connect();
  const { sessionId } = await client.newSession(home.project);
  const cwd = home.project;
  server.addSteps(write('a.txt', 'A\n'), DONE, write('b.txt', 'B\n'), DONE);
  await client.prompt(sessionId, 'First');
  await client.prompt(sessionId, 'Second');
  expect(await client.request('renameSession', { sessionId, title: 'Letters' })).toEqual({
    success: true,
  });
  const { sessions } = await client.request('session/list', { cwd });
  expect(sessions).toMatchObject([{ title: 'Letters' }]);
  const titles = client.updates().filter(it => it['sessionUpdate'] === 'session_info_update');
  expect(titles).toMatchObject([{ title: 'Letters' }]);

  const page = await client.request(status('transcript'), { sessionId, cwd, limit: 500 });
  expect(JSON.stringify(page['events'])).toContain('Second');
  const { turns } = await client.request(status('turn_index'), { sessionId, cwd });
  expect(turns.map(({ label }: Frame) => label)).toEqual(['First', 'Second']);

  server.addSteps({ text: 'It writes letters.' });
  const { answer } = await client.request(control('btw'), { sessionId, question: 'What is this?' });
  expect(answer).toBe('It writes letters.');

  const { snapshots } = await client.request(status('rewind_snapshots'), { sessionId });
  expect(snapshots).toMatchObject([
    { text: 'First', changedFileCount: 2 },
    { text: 'Second', changedFileCount: 1 },
  ]);
  const rewound = await client.request('rewindSession', {
    sessionId,
    promptId: snapshots[1].promptId,
  });
  expect(rewound).toMatchObject({ success: true, prompt: 'Second' });
  expect(existsSync(join(home.project, 'b.txt'))).toBe(false);
  expect(existsSync(join(home.project, 'a.txt'))).toBe(true);
  server.addSteps(DONE);
  await client.prompt(sessionId, 'Third');
  const told = JSON.stringify(server.requests.at(-1)?.body);
  expect(told).toContain('First');
  expect(told).not.toContain('Second');

  expect(await client.request('deleteSession', { sessionId, cwd })).toEqual({ success: true });
  expect((await client.request('session/list', { cwd }))['sessions']).toEqual([]);
});

test('sessions share a tool server, and a client hosts one of its own', async () => {
  const { server, home } = scene;
  writeSettings({
    mcpServers: { shared: { command: process.execPath, args: [toolServerProgram] } },
  });
  const asked: Frame[] = [];
  const client = await scene.connect({
    isDaemon: true,
    handlers: {
      'tarn/client/mcp_message': params => {
        asked.push(params);
        return { payload: answerAsToolServer(params['payload']) };
      },
    },
  });
  const [one, two] = await Promise.all([
    client.newSession(home.project),
    client.newSession(home.project),
  ]);
  const listTools = async () => {
    const { tools } = await client.request('tarn/status/workspace/tools');
    return tools.map(({ name }: Frame) => name).filter((name: string) => /^mcp__/.test(name));
  };
  await expect.poll(listTools).toContainEqual(expect.stringMatching(/^mcp__shared__/));
  const processes = execFileSync('ps', ['-A', '-o', 'ppid=,args='], { encoding: 'utf8' });
  const own = processes.split('\n').filter(line => Number.parseInt(line, 10) === client.child.pid);
  expect(own.filter(line => line.includes(toolServerProgram))).toHaveLength(1);
  const added = await client.request('tarn/control/workspace/mcp_runtime_add', {
    name: 'hosted',
    config: { clientMcpOverWs: true, trust: true },
  });
  expect(added).toMatchObject({ name: 'hosted', transport: 'sdk', toolCount: 1 });
  // The workspace itself is no session.
  expect(asked[0]).not.toHaveProperty('sessionId');
  server.addSteps({ toolCalls: [{ name: 'mcp__hosted__greet', arguments: {} }] }, DONE);
  await client.prompt(two.sessionId, 'Greet');
  expect(server.requests.at(-1)?.lastMessage).toContain('Hello from the client');
  expect(asked.at(-1)).toMatchObject({ server: 'hosted', sessionId: two.sessionId });

  const restart = () =>
    client.request('tarn/control/workspace/mcp_restart', { serverName: 'shared' });
  await Promise.all([restart(), restart()]);
  server.addSteps(DONE);
  await client.prompt(one.sessionId, 'Go on');
  expect(JSON.stringify(server.requests.at(-1)?.body)).toContain('mcp__shared__');
  await client.request('tarn/control/workspace/mcp_runtime_remove', { name: 'hosted' });
  expect(await listTools()).not.toContain('mcp__hosted__greet');
});

function answerAsToolServer({ id, method, params }: Frame): Frame {
  const results: Record<string, object> = {
    initialize: {
      protocolVersion: params?.protocolVersion,
      capabilities: { tools: {} },
      serverInfo: { name: 'hosted', version: '1' },
    },
    'tools/list': {
      tools: [{ name: 'greet', description: 'Greets', inputSchema: { type: 'object' } }],
    },
    'tools/call': { content: [{ type: 'text', text: 'Hello from the client' }] },
  };
  return { jsonrpc: '2.0', id: id ?? 0, result: results[method] ?? {} };
}

test('a screen for settings changes what it shows, and never sees a secret', async () => {
  const { server, home } = scene;
  const text = `{
  // My servers
  "mcpServers": {
    "web": { "httpUrl": "https://u:p4ss@h.test/mcp", "headers": { "Authorization": "s3cret" }, "oauth": { "clientId": "me" } }
  },
  "hooks": { "Stop": [{ "hooks": [
    { "type": "http", "url": "https://one.test", "headers": { "Authorization": "first" } },
    { "type": "http", "url": "https://two.test", "headers": { "Authorization": "second" } }
  ] }] }
}
`;
  writeFileSync(settingsPath(), text);
  const client = await scene.connect();
  const settings = (name: string, params: object = {}) =>
    client.request(`tarn/settings/${name}`, { cwd: home.project, ...params });
  const { servers } = await settings('mcp_servers/list');
  const { name, server: shown } = servers[0];
  await settings('mcp_servers/write', { name, server: { ...shown, timeout: 5000 } });
  const { hooks } = await settings('hooks/list');
  const [{ event, index, hook }] = hooks;
  await settings('hooks/write', { event, index, hook: { ...hook, hooks: [hook.hooks[1]] } });
  await settings('memory/write', { memory: { enableTeamMemory: true } });
  const baseUrl = server.env['OPENAI_BASE_URL'] ?? '';
  const connect = (params: object) =>
    settings('providers/connect', { providerId: 'custom', modelIds: ['m'], ...params });
  server.addSteps(DONE, DONE);
  await connect({ baseUrl, apiKey: 'k3y' });
  await connect({ modelIds: ['n'] });
  const elsewhere = baseUrl.replace('127.0.0.1', 'localhost');
  await expect(connect({ baseUrl: elsewhere })).rejects.toThrow('Missing apiKey');
  const { providers } = await settings('providers/list');
  expect(providers).toContainEqual(
    expect.objectContaining({
      id: 'custom',
      existingConfig: { protocol: 'openai', baseUrl, hasApiKey: true, modelIds: ['n', 'm'] },
    }),
  );

  const after = readFileSync(settingsPath(), 'utf8');
  expect(after).toContain('// My servers');
  expect(JSON.parse(after.replace(/^\s*\/\/.*$/gm, ''))).toMatchObject({
    mcpServers: {
      web: {
        httpUrl: 'https://u:p4ss@h.test/mcp',
        oauth: { clientId: 'me' },
        timeout: 5000,
        headers: { Authorization: 's3cret' },
      },
    },
    hooks: {
      Stop: [{ hooks: [{ url: 'https://two.test', headers: { Authorization: 'second' } }] }],
    },
    memory: { enableTeamMemory: true },
  });
  expect(JSON.stringify(client.frames)).not.toMatch(/s3cret|p4ss|first|second|k3y/);
});

test('a parent ends the agent during two turns, and hears of what has failed', async () => {
  const { server, home } = scene;
  for (const [command, code] of [
    ['true', 0],
    ['sleep 9', 1],
  ] as const) {
    writeSettings({
      hooks: { SessionEnd: [{ hooks: [{ type: 'command', command, timeout: 300 }] }] },
    });
    const client = await scene.connect({ isDaemon: true });
    const sessions = [
      await client.newSession(home.project),
      await client.newSession(home.project),
    ].map(({ sessionId }) => sessionId);
    for (const sessionId of sessions) {
      server.addSteps({
        toolCalls: [
          { name: 'run_shell_command', arguments: { command: `touch ${sessionId}; sleep 60` } },
        ],
      });
      client.prompt(sessionId, 'Wait').catch(() => {});
      await expect.poll(() => existsSync(join(home.project, sessionId))).toBe(true);
    }
    client.child.kill('SIGTERM');
    expect(await client.ended).toMatchObject({ code });
    const locks = readdirSync(home.home, { recursive: true }).filter(name =>
      /\.(?:lock|lease)$/.test(String(name)),
    );
    expect(locks).toEqual([]);
  }
});

test('what was cut off goes on, and hooks that keep the agent at work are told of', async () => {
  const { server, home } = scene;
  const script = join(home.project, 'again.sh');
  home.write(
    script,
    'test "$(cat n 2>/dev/null)" = xx && exit 0; printf x >> n; echo "No tests" >&2; exit 2',
  );
  writeSettings({ hooks: { Stop: [{ hooks: [{ type: 'command', command: `sh ${script}` }] }] } });
  const client = await scene.connect();
  const { sessionId } = await client.newSession(home.project);
  server.addSteps({ text: 'One.' }, { text: 'Two.' }, { text: 'Three.' });
  await client.prompt(sessionId, 'Go');
  const loops = client.updates().flatMap(({ _meta }) => _meta?.stopHookLoop ?? []);
  expect(loops).toMatchObject([{ iterationCount: 2, reasons: ['No tests', 'No tests'] }]);

  const goOn = (to = client) => to.request(control('continue'), { sessionId });
  expect(await goOn()).toMatchObject({ accepted: false });
  server.addSteps({ text: 'Never sent.', hold: 'dead' });
  client.prompt(sessionId, 'Build it').catch(() => {});
  await waitForRecord(sessionId, 'Build it');
  // Killed before its request, it would leave the answer that never comes to the next process.
  await server.waitForRequest(4);
  client.child.kill('SIGKILL');
  await client.ended;
  const next = await scene.connect();
  await next.request('session/load', { sessionId, cwd: home.project, mcpServers: [] });
  expect(await goOn(next)).toMatchObject({ accepted: true });
  server.addSteps({ text: 'It is built.' });
  const _meta = { 'tarn.session.continuation': true };
  await next.request('session/prompt', { sessionId, prompt: [], _meta });
  expect(next.text()).toContain('It is built.');
  expect(JSON.stringify(server.requests.at(-1)?.body).split('Build it')).toHaveLength(2);
});

test('a question that stood open is asked again in the next process', async () => {
  const { server, home } = scene;
  const options = ['Tea', 'Milk'].map(label => ({ label, description: 'A drink.' }));
  const questions = [{ question: 'What?', header: 'Drink', options, multiSelect: false }];
  const client = await scene.connect({ answer: () => undefined });
  const { sessionId } = await client.newSession(home.project);
  server.addSteps({ toolCalls: [{ name: 'ask_user_question', arguments: { questions } }] });
  client.prompt(sessionId, 'Bring a drink').catch(() => {});
  const hasAsked = ({ method }: Frame) => method === 'session/request_permission';
  await client.waitFor(() => client.frames.some(hasAsked));
  await waitForRecord(sessionId, 'ask_user_question');
  client.child.kill('SIGKILL');
  await client.ended;

  server.addSteps({ text: 'Here you are.' });
  const next = await scene.connect({
    programArguments: ['--restore-ask-user-question'],
    answer: () => ({
      outcome: { outcome: 'selected', optionId: 'proceed_once' },
      _meta: { answers: { 0: 'Milk' } },
    }),
  });
  await next.request('session/load', { sessionId, cwd: home.project, mcpServers: [] });
  await next.waitFor(() => next.text().includes('Here you are.'));
  expect(server.requests.at(-1)?.lastMessage).toContain('Milk');

  const other = await scene.connect();
  await expect(
    other.request('session/load', { sessionId, cwd: home.project, mcpServers: [] }),
  ).rejects.toMatchObject({ data: { errorKind: 'session_writer_conflict' } });
});

test('a plan is not carried out by todo items that its reader has not seen', async () => {
  const { server, home } = scene;
  writeSettings({ experimental: { sessionWorkflow: true } });
  let approve = (_answer: object) => {};
  const client = await scene.connect({
    answer: () =>
      new Promise<object>(resolve => {
        approve = resolve;
      }),
  });
  const { sessionId } = await client.newSession(home.project);
  const setMode = (modeId: string) => client.request('session/set_mode', { sessionId, modeId });
  await setMode('plan');
  const todos = [{ id: '1', content: 'Dig', status: 'pending' }];
  server.addSteps(
    { toolCalls: [{ name: 'todo_write', arguments: { todos } }] },
    { toolCalls: [{ name: 'exit_plan_mode', arguments: { plan: 'Dig a hole' } }] },
  );
  const turn = client.prompt(sessionId, 'Plan a hole');
  const hasAsked = ({ method }: Frame) => method === 'session/request_permission';
  await client.waitFor(() => client.frames.some(hasAsked));
  await setMode('default');
  await setMode('plan');
  approve({ outcome: { outcome: 'selected', optionId: 'proceed_once' } });
  expect(await turn).toMatchObject({ stopReason: 'end_turn' });
  expect(JSON.stringify(client.updates(sessionId))).toContain('Plan approval is stale');
  expect(server.requests).toHaveLength(2);
  const { modes } = await client.request('session/load', {
    sessionId,
    cwd: home.project,
    mcpServers: [],
  });
  expect(modes.currentModeId).toBe('plan');
});
