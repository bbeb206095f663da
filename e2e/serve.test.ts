/** `tarn serve`, as a program of the user drives it. */
import { existsSync } from 'node:fs';
import { request } from 'node:http';
import { join } from 'node:path';
import type { Frame } from '@tarn-code/testkit/acp/acpClient';
import { expect, test } from 'vitest';
import { readEvents, startDaemon, type TestDaemon } from './support/daemon.ts';
import { home, server, useModelAndHome } from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';

useModelAndHome();

const shell = (command: string) => call('run_shell_command', { command });
const text = (words: string) => ({ prompt: [{ type: 'text', text: words }] });

test('a session over HTTP: prompt, question, vote, answer; a lost connection leaves no gap', async () => {
  const daemon = await startDaemon();
  const { body: session } = await daemon.call('POST', '/session', {});
  server.addSteps(shell('echo hi > f'), { text: 'Written.' });
  const path = `/session/${session.sessionId}`;
  const admitted = await daemon.call('POST', `${path}/prompt`, text('Write f'));
  expect(admitted).toMatchObject({
    status: 202,
    body: { promptId: expect.any(String), lastEventId: expect.any(Number) },
  });
  const { promptId, lastEventId, eventEpoch } = admitted.body;

  const from = (id: number) => ({ 'Last-Event-ID': String(id), 'X-Tarn-Event-Epoch': eventEpoch });
  const first = await readEvents(
    daemon,
    session.sessionId,
    from(lastEventId),
    ({ type }) => type === 'permission_request',
  );
  const { requestId, options } = first.at(-1)?.data ?? {};
  const { optionId } = options.find(({ kind }: { kind: string }) => kind === 'allow_once');
  const vote = () =>
    daemon.call('POST', `${path}/permission/${requestId}`, {
      outcome: { outcome: 'selected', optionId },
    });
  expect([(await vote()).status, (await vote()).status]).toEqual([200, 404]);

  const rest = await readEvents(
    daemon,
    session.sessionId,
    from(first.at(-1)?.id ?? 0),
    ({ type }) => type === 'turn_complete',
  );
  const ids = [...first, ...rest].flatMap(({ id }) => id ?? []);
  expect(ids).toEqual(ids.map((_id, index) => lastEventId + 1 + index));
  expect(rest.at(-1)?.data).toMatchObject({ promptId, stopReason: 'end_turn' });
  expect(existsSync(join(home.project, 'f'))).toBe(true);
  expect((await daemon.call('GET', `${path}/turns/current`)).body).toMatchObject({
    state: 'completed',
  });
  expect((await daemon.call('DELETE', path)).status).toBe(204);
  expect((await daemon.call('GET', `${path}/status`)).body).toMatchObject({
    code: 'session_not_found',
  });
});

test('a stored session comes back after the daemon was killed, and joining it live shows the same', async () => {
  const killed = await startDaemon();
  const { body: session } = await killed.call('POST', '/session', {});
  const path = `/session/${session.sessionId}`;
  server.addSteps({ text: 'Blue.' });
  const { body: prompt } = await killed.call('POST', `${path}/prompt`, text('Which colour?'));
  const hasEnded = ({ type }: { type: string }) => type === 'turn_complete';
  await readEvents(
    killed,
    session.sessionId,
    { 'Last-Event-ID': `${prompt.lastEventId}` },
    hasEnded,
  );
  const live = await killed.call('POST', `${path}/load`, {});
  expect(live.body).toMatchObject({ attached: true, liveJournal: [] });
  killed.child.kill('SIGKILL');
  await killed.exited;

  const daemon = await startDaemon();
  const load = () => daemon.call('POST', `${path}/load`, {});
  const [loaded, again] = await Promise.all([load(), load()]);
  expect(loaded).toMatchObject({ status: 200, body: { attached: false, historyHasMore: false } });
  expect(again.body.compactedReplay).toEqual(loaded.body.compactedReplay);
  const words = (answer: typeof live) =>
    answer.body.compactedReplay.flatMap((event: Frame) => event.data.update?.content?.text || []);
  expect(words(loaded)).toEqual(['Which colour?', 'Blue.']);
  expect(words(live)).toEqual(words(loaded));
  expect(
    (await daemon.call('POST', '/session/00000000-0000-4000-8000-000000000000/load', {})).status,
  ).toBe(404);
});

test('who gets an answer: by name, page, proxy and token', async () => {
  const open = await startDaemon();
  const guarded = await startDaemon(['--require-auth', '--token', ' '], {
    TARN_SERVER_TOKEN: 'abc',
  });
  const bearer = { Authorization: 'bearer  abc' };
  const rows: [TestDaemon, string, string, Record<string, string>, number][] = [
    [open, 'GET', '/capabilities', {}, 200],
    [open, 'GET', '/capabilities', { Host: 'evil.example' }, 403],
    [open, 'GET', '/capabilities', { Origin: 'http://evil.example' }, 403],
    [open, 'POST', '/session', { Origin: 'null' }, 403],
    [open, 'OPTIONS', '/session', { Origin: 'http://evil.example' }, 403],
    [open, 'GET', '/capabilities', { Origin: open.url }, 200],
    [open, 'GET', '/events', { Connection: 'Upgrade', Upgrade: 'websocket' }, 404],
    [guarded, 'GET', '/health', {}, 200],
    [guarded, 'GET', '/capabilities', {}, 401],
    [guarded, 'GET', '/capabilities', { Authorization: 'Bearer abd' }, 401],
    [guarded, 'GET', '/capabilities', { Authorization: 'Bearer' }, 401],
    [guarded, 'GET', '/capabilities', bearer, 200],
  ];
  for (const [daemon, method, path, headers, status] of rows) {
    const answered = await ask(daemon, method, path, headers);
    expect([method, path, headers, answered]).toEqual([method, path, headers, status]);
  }
});

test('what no client should send is answered clearly, and the daemon lives', async () => {
  const daemon = await startDaemon();
  const send = async (body: string, path = '/session') => {
    const headers = { 'Content-Type': 'application/json' };
    const response = await fetch(daemon.url + path, { method: 'POST', headers, body });
    return [response.status, await response.json()];
  };
  expect(await send('{"token": "secret"')).toEqual([
    400,
    { error: 'Invalid JSON in request body' },
  ]);
  expect(await send(`"${'x'.repeat(11 * 1024 * 1024)}"`)).toEqual([
    413,
    { error: 'Request body too large (max 10 MB)' },
  ]);
  expect(await send('{"__proto__": {"cwd": 1}, "cwd": 5}')).toMatchObject([
    400,
    { code: 'invalid_request' },
  ]);
  expect(await send('{"cwd": "/elsewhere"}')).toMatchObject([400, { code: 'workspace_mismatch' }]);
  expect(await send('{}', '/session/%E0%A4%A/prompt')).toMatchObject([
    400,
    { error: 'Malformed URL encoding' },
  ]);
  expect(await send('{}', '/nowhere')).toMatchObject([404, { code: 'route_not_found' }]);
  expect((await daemon.call('GET', '/health')).status).toBe(200);
});

test('the end of a daemon ends its agents and keeps the conversation; twice does so at once', async () => {
  const daemon = await startDaemon();
  const { body: session } = await daemon.call('POST', '/session', { approvalMode: 'yolo' });
  server.addSteps(shell('touch begun; sleep 600'), DONE);
  await daemon.call('POST', `/session/${session.sessionId}/prompt`, text('Sleep'));
  await expect.poll(() => existsSync(join(home.project, 'begun'))).toBe(true);
  daemon.child.kill('SIGTERM');
  expect(await daemon.exited).toEqual([0, null]);

  const inUse = await startDaemon();
  const second = await startDaemon(['--port', new URL(inUse.url).port]);
  expect(await second.exited).toEqual([1, null]);
  expect(second.lines).toEqual([expect.stringContaining('is in use')]);
});

/** `fetch` sets some headers itself. */
function ask({ url }: TestDaemon, method: string, path: string, headers: object): Promise<number> {
  return new Promise((resolve, reject) => {
    const sent = request(url + path, { method, headers: { ...headers } }, response => {
      response.resume();
      resolve(response.statusCode ?? 0);
    });
    sent.on('upgrade', () => resolve(101)).on('error', reject);
    sent.end();
  });
}
