/** The settings of a project and of its user, changed by any client of a daemon. */

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Frame } from '@tarn-code/testkit/acp/acpClient';
import { expect, test } from 'vitest';
import { type DaemonAnswer, startDaemon } from './support/daemon.ts';
import { runTarn } from './support/runTarn.ts';
import { forgetTrust, home, server, startModel, useModelAndHome } from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';

// Each test starts a daemon of its own, sends requests to its workspace routes, and checks both
// the answer and what then stands on disk. The user's settings are read from `settings.json` in
// `home.tarnHome`, those of the project from `.tarn` in its folder. What is written or forgotten
// before `startDaemon` is the state the daemon begins with, and later steps in a test build on
// what the earlier calls left behind. Refusals are compared as one string of status and code, so
// that a right status with a wrong reason still fails.
useModelAndHome({ git: false });

const userFile = () => join(home.tarnHome, 'settings.json');
const words = (text: string) => ({ prompt: [{ type: 'text', text }] });
/**
 * An answer without a code gives the bare status, since `trim` takes the blank away: 403 with
 * `untrusted_workspace` becomes `403 untrusted_workspace`, a plain 200 becomes `200`.
 */
const codeOf = ({ status, body }: DaemonAnswer) => `${status} ${body.code ?? ''}`.trim();

test('settings are read and written, and nothing that does not belong there', async () => {
  const daemon = await startDaemon();
  const { body: view } = await daemon.call('GET', '/workspace/settings');
  const find = (key: string) => view.settings.find((each: Frame) => each.key === key);
  expect(find('tools.approvalMode')).toMatchObject({ type: 'enum', scopes: expect.anything() });
  expect(find('ui.theme')).toBeUndefined();

  const set = (scope: string, key: string, value: unknown) =>
    daemon.call('POST', '/workspace/settings', { scope, key, value });
  expect((await set('user', 'tools.approvalMode', 'auto-edit')).body).toMatchObject({
    key: 'tools.approvalMode',
    scope: 'user',
    value: 'auto-edit',
  });
  // Each row is wrong in one way: a value that doesn't fit its key, two keys that can't be set
  // here, and a scope that doesn't exist.
  const rows: [string, string, unknown, string][] = [
    ['user', 'memory.enableManagedAutoMemory', 'yes', '400 invalid_value'],
    ['user', 'security.auth.apiKey', 'x', '400 invalid_setting'],
    ['user', '__proto__', {}, '400 invalid_setting'],
    ['elsewhere', 'tools.approvalMode', 'plan', '400 invalid_scope'],
  ];
  for (const [scope, key, value, expected] of rows) {
    // The key stands on both sides so that a failure names its row.
    expect([key, codeOf(await set(scope, key, value))]).toEqual([key, expected]);
  }
  // Read after the refusals: had the last row been let through to the user's file, the mode would
  // be `plan` by now.
  expect(JSON.parse(home.read(userFile()))).toMatchObject({ tools: { approvalMode: 'auto-edit' } });

  // The session is open before the rule, and doesn't ask.
  const { body: session } = await daemon.call('POST', '/session', { approvalMode: 'default' });
  const rule = { scope: 'user', ruleType: 'allow', rules: ['run_shell_command(echo *)'] };
  const { body: rules } = await daemon.call('POST', '/workspace/permissions', rule);
  expect(rules.user.rules).toEqual({ allow: rule.rules, ask: [], deny: [] });
  // The model's second request goes out only once the command has run, so its last message carries
  // the output. A session that still asked for permission would never get that far, as nobody here
  // answers.
  server.addSteps(call('run_shell_command', { command: 'echo hi' }), DONE);
  await daemon.call('POST', `/session/${session.sessionId}/prompt`, words('Go'));
  expect((await server.waitForRequest(2)).lastMessage).toContain('hi');

  expect((await daemon.call('POST', '/workspace/init', {})).body.created).toBe(true);
  home.write('TARN.md', 'Mine');
  expect(codeOf(await daemon.call('POST', '/workspace/init', {}))).toBe(
    '409 workspace_init_conflict',
  );
  const off = await daemon.call('POST', '/workspace/tools/web_fetch/enable', { enabled: false });
  expect(off.body).toEqual({ toolName: 'web_fetch', enabled: false });
  // The switch is kept in the project's settings, not in the user's, as a list of names that are
  // off.
  expect(JSON.parse(home.read('.tarn/settings.json')).tools.disabled).toEqual(['web_fetch']);
});

test('servers that clients and a terminal add at the same moment are all there, with their secrets', async () => {
  // `JSON.parse` refuses a file with a comment, and a writer that parsed and printed it anew would
  // lose the line. It has to outlive all the writes below.
  home.write(userFile(), '{\n  // mine\n  "$version": 4\n}\n');
  const daemon = await startDaemon();
  const path = (name: string) => `/workspace/config/mcp/servers/${name}`;
  const secret = {
    command: 'no-such-program',
    args: ['--token', 'hidden-1'],
    env: { API_KEY: 'hidden-2' },
  };
  const put = (name: string, config: object) => daemon.call('PUT', path(name), { config });
  const names = Array.from({ length: 16 }, (_, index) => `client-${index}`);
  // Four of the writers are processes of their own, so taking turns inside the daemon isn't
  // enough. If two read the same old file and both wrote, one name of the twenty would be missing.
  await Promise.all([
    ...names.map(name => put(name, secret)),
    ...['a', 'b', 'c', 'd'].map(name =>
      runTarn(['mcp', 'add', '--scope', 'user', name, 'no-such-program'], { home }),
    ),
  ]);
  const text = home.read(userFile());
  expect(text).toContain('// mine');
  // The comment has to go before parsing, and both lists are sorted because the order in which the
  // writers finish is open.
  expect(Object.keys(JSON.parse(text.replace('// mine', '')).mcpServers).sort()).toEqual(
    ['a', 'b', 'c', 'd', ...names].sort(),
  );

  const { body } = await daemon.call('GET', '/workspace/config/mcp/servers');
  expect(JSON.stringify(body)).not.toContain('hidden-');
  // A client sends back what it was shown, with the secrets hidden. The file must stay the same to
  // the letter, so a hidden value means the stored one and doesn't replace it.
  for (const name of names) await put(name, body.user[name]);
  expect(home.read(userFile())).toBe(text);
  expect(codeOf(await put('__proto__', secret))).toBe('400 invalid_server_name');
  expect((await daemon.call('DELETE', path('a'))).body).toMatchObject({ removed: true });
  const off = await daemon.call('POST', '/workspace/mcp/b/disable', {});
  expect(off.body).toMatchObject({ serverName: 'b', enabled: false });
  // Matched as text because the file still holds its comment; the pattern leaves the line breaks
  // within the list open.
  expect(home.read(userFile())).toMatch(/"excluded": \[\s*"b"\s*\]/);
});

test('a new user connects a model before he trusts the project; a wrong key stores nothing', async () => {
  forgetTrust();
  const model = await startModel({ apiKey: 'right', steps: [{ text: 'Hello.', times: 'always' }] });
  const none = { OPENAI_API_KEY: '', OPENAI_BASE_URL: '', OPENAI_MODEL: '' };
  const daemon = await startDaemon([], none);
  const { body: catalogue } = await daemon.call('GET', '/workspace/auth/providers');
  expect(catalogue.groups.map(({ id }: Frame) => id)).toEqual(['ostrel', 'third-party', 'custom']);
  const connect = (apiKey: string, headers = {}) => {
    const inputs = { providerId: 'custom', baseUrl: model.baseUrl, modelIds: ['m'], apiKey };
    return daemon.call('POST', '/workspace/auth/provider', inputs, headers);
  };
  const wrong = await connect('wrong');
  // No file at all, rather than one without a key: this user had none before, and a failed
  // connection must not create it.
  expect([wrong.status, existsSync(userFile())]).toEqual([400, false]);
  expect(wrong.body.error).toMatch(/key|401|refused/i);
  // The key is right this time and the next call differs only in lacking the header, so it is the
  // header that gets the request refused.
  expect((await connect('right', { 'X-Forwarded-For': '1.2.3.4' })).status).toBe(401);
  const connected = await connect('right');
  // With its closing quote the key is found at the end of any JSON string, also after a prefix,
  // but not in the middle of other words.
  expect([connected.status, JSON.stringify(connected.body).includes('right"')]).toEqual([
    200,
    false,
  ]);
  const { body: session } = await daemon.call('POST', '/session', {});
  await daemon.call('POST', `/session/${session.sessionId}/prompt`, words('Hi'));
  await model.waitUntil(() => model.requests.some(({ lastMessage }) => lastMessage.includes('Hi')));

  // The agent is sent without even a name, and the answer is still about trust: that comes before
  // the body is looked at.
  const refusals = await Promise.all([
    daemon.call('POST', '/workspace/settings', {
      scope: 'workspace',
      key: 'tools.approvalMode',
      value: 'yolo',
    }),
    daemon.call('POST', '/workspace/agents', {}),
    daemon.call('POST', '/workspace/init', {}),
    daemon.call('POST', '/workspace/a2ui/action', {}),
  ]);
  expect(refusals.map(codeOf)).toEqual(Array(4).fill('403 untrusted_workspace'));
  // Asking for trust is taken in but grants nothing, which the next answer confirms: the project
  // is as untrusted as before.
  const asked = await daemon.call('POST', '/workspace/trust', { desiredState: 'trusted' });
  expect([asked.status, asked.body.accepted]).toEqual([202, false]);
  const { body: trust } = await daemon.call('GET', '/workspace/trust?statusVersion=2');
  expect(trust).toMatchObject({
    effective: { trusted: false },
    reconciliation: { state: 'stable' },
  });
});

test('agents are written, changed and deleted, except for those that come with the program', async () => {
  const daemon = await startDaemon();
  const send = (method: string, path: string, body?: object) =>
    daemon.call(method, `/workspace/agents${path}`, body);
  const fields = {
    description: 'Counts',
    systemPrompt: 'Count all that there is.',
    tools: ['read_file'],
  };
  expect((await send('POST', '', { name: 'counter', ...fields })).status).toBe(201);
  expect(codeOf(await send('POST', '', { name: 'counter', ...fields }))).toBe(
    '409 agent_already_exists',
  );
  // Only the given field changes; the prompt written at creation must still be there.
  await send('POST', '/counter', { description: 'Counts eggs' });
  expect((await send('GET', '/counter?scope=workspace')).body).toMatchObject({
    description: 'Counts eggs',
    systemPrompt: 'Count all that there is.',
    level: 'project',
  });
  const mcpServers = { eggs: { command: 'no-such-program', env: { KEY: 'hidden-1' } } };
  const runConfig = { max_turns: 7 };
  const { body: shown } = await send('POST', '/counter', { mcpServers, runConfig });
  expect(JSON.stringify(shown)).not.toContain('hidden-1');
  // The servers go back as they were shown, without the secret. The file must keep the real one,
  // and `runConfig`, which isn't sent again, must stay too.
  const again = { mcpServers: shown.mcpServers, skills: ['eggs'] };
  expect((await send('POST', '/counter', again)).body).toMatchObject({ runConfig, ...again });
  expect(home.read('.tarn/agents/counter.md')).toContain('hidden-1');
  expect(codeOf(await send('POST', '/counter', { runConfig: { max_turns: 2.5 } }))).toBe(
    '422 invalid_config',
  );
  const { body: servers } = await daemon.call('GET', '/workspace/config/mcp/servers');
  // The one server here belongs to the agent, not to the settings, and is listed all the same.
  expect(Object.values(servers.hashes)).toEqual([expect.stringMatching(/^[\da-f]{64}$/)]);
  // All that would run, since the user may allow it there.
  expect(Object.values(servers.programs)).toEqual(['KEY=[redacted] no-such-program']);
  // The level is called `project` in answers, but as a scope only `workspace` is understood.
  expect(codeOf(await send('GET', '/counter?scope=project'))).toBe('400 invalid_scope');
  expect(codeOf(await send('POST', '/Explore', { description: 'x' }))).toBe('403 agent_readonly');
  expect(codeOf(await send('POST', '', { name: '../x', ...fields }))).toBe(
    '400 invalid_agent_type',
  );
  expect((await send('DELETE', '/counter')).status).toBe(204);
  expect(codeOf(await send('DELETE', '/counter'))).toBe('404 agent_not_found');
});
