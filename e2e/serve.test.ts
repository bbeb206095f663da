/** `tarn serve`, as a program of the user drives it. */

import { once } from 'node:events';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { request } from 'node:http';
import { connect } from 'node:net';
import { join } from 'node:path';
import type { Frame } from '@tarn-code/testkit/acp/acpClient';
import { isRunning } from '@tarn-code/testkit/conditions/isRunning';
import { expect, test } from 'vitest';
import { readEvents, startDaemon, type TestDaemon } from './support/daemon.ts';
import { keepDaemon } from './support/keptDaemon.ts';
import { runTarn } from './support/runTarn.ts';
import { forgetTrust, home, server, useModelAndHome } from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';

useModelAndHome({ git: false });
const kept = keepDaemon();

/**
 * Neither helper sends anything: a shell step takes effect once it is given to `server.addSteps`,
 * and `text` builds the body for a prompt route.
 */
const shell = (command: string) => call('run_shell_command', { command });
const text = (words: string) => ({ prompt: [{ type: 'text', text: words }] });

test('a session over HTTP: prompt, question, vote, answer; a lost connection leaves no gap', async () => {
  const daemon = await kept.take();
  const { body: session } = await daemon.call('POST', '/session', {});
  // The steps are queued before the prompt is posted, so the model has its answers ready: first
  // the tool call, then the text that ends the turn.
  server.addSteps(shell('echo hi > f'), { text: 'Written.' });
  const path = `/session/${session.sessionId}`;
  const admitted = await daemon.call('POST', `${path}/prompt`, text('Write f'));
  expect(admitted).toMatchObject({
    status: 202,
    body: { promptId: expect.any(String), lastEventId: expect.any(Number) },
  });
  const { promptId, lastEventId, eventEpoch } = admitted.body;

  // Reading goes on behind the given id: with 7, the first event to arrive is 8. The epoch from
  // the prompt's answer goes along with each reading here.
  const from = (id: number) => ({ 'Last-Event-ID': String(id), 'X-Tarn-Event-Epoch': eventEpoch });
  // This reading stops at the question, while the turn still waits for a vote. The rest has to
  // come over a second connection.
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
  // The second vote is sent after the first is answered. The first settles the question, so the
  // same request id is unknown by then.
  expect([(await vote()).status, (await vote()).status]).toEqual([200, 404]);

  const rest = await readEvents(
    daemon,
    session.sessionId,
    from(first.at(-1)?.id ?? 0),
    ({ type }) => type === 'turn_complete',
  );
  // Events without an id are dropped by the empty array, as they don't take part in the count.
  const ids = [...first, ...rest].flatMap(({ id }) => id ?? []);
  // With `lastEventId` 4 and three events, the ids have to be 5, 6 and 7. An event that is lost,
  // repeated or out of order between the two connections breaks this.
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
  const killed = await kept.take();
  const { body: session } = await killed.call('POST', '/session', {});
  const path = `/session/${session.sessionId}`;
  server.addSteps({ text: 'Blue.' });
  const { body: prompt } = await killed.call('POST', `${path}/prompt`, text('Which colour?'));
  const hasEnded = ({ type }: { type: string }) => type === 'turn_complete';
  // The turn has to be over before the session is loaded, or the journal of the running turn would
  // not be empty below.
  await readEvents(
    killed,
    session.sessionId,
    { 'Last-Event-ID': `${prompt.lastEventId}` },
    hasEnded,
  );
  // This daemon still holds the session, hence `attached`. The answer is kept to be compared with
  // what the next daemon rebuilds from the disk.
  const live = await killed.call('POST', `${path}/load`, {});
  expect(live.body).toMatchObject({ attached: true, liveJournal: [] });

  // SIGKILL can't be handled, so the daemon has no chance to save anything on its way out. What
  // comes back was on the disk before.
  const daemon = await kept.restart('SIGKILL');
  // Read from the disk: no agent is running yet.
  const stored = `/workspaces/${encodeURIComponent(home.project)}${path}`;
  // The project's path is encoded to stay one segment of the URL: `/a/b` becomes `%2Fa%2Fb`. A
  // page of one entry forces a second request with the cursor, and both pages together must give
  // each text once and in order.
  const page = await daemon.call('GET', `${stored}/transcript?limit=1`);
  const rest = await daemon.call('GET', `${stored}/transcript?cursor=${page.body.nextCursor}`);
  const spoken = [page, rest].flatMap(({ body }) =>
    body.events.flatMap(({ data }: Frame) => data.content?.text || []),
  );
  expect(spoken).toEqual(['Which colour?', 'Blue.']);
  expect((await daemon.call('GET', `${stored}/turn-index`)).body).toMatchObject({
    total: 1,
    turns: [{ kind: 'prompt', label: 'Which colour?' }],
  });
  expect((await daemon.call('GET', `${stored}/transcript?cursor=x`)).status).toBe(400);
  const load = () => daemon.call('POST', `${path}/load`, {});
  // Both loads are under way at once, and whichever is served first, they must get the same
  // replay.
  const [loaded, again] = await Promise.all([load(), load()]);
  expect(loaded).toMatchObject({ status: 200, body: { attached: false, historyHasMore: false } });
  expect(again.body.compactedReplay).toEqual(loaded.body.compactedReplay);
  // In a replay the text lies one level deeper than in a transcript page: under `update`, not
  // directly under `data`.
  const words = (answer: typeof live) =>
    answer.body.compactedReplay.flatMap((event: Frame) => event.data.update?.content?.text || []);
  expect(words(loaded)).toEqual(['Which colour?', 'Blue.']);
  expect(words(live)).toEqual(words(loaded));
  expect(
    (await daemon.call('POST', '/session/00000000-0000-4000-8000-000000000000/load', {})).status,
  ).toBe(404);
});

test('who gets an answer: by name, page, proxy and token', async () => {
  const open = await kept.take();
  // The token on the command line is blank and the environment has a real one. The last row below
  // passes with `abc`, so the blank one doesn't displace it.
  const guarded = await startDaemon(['--require-auth', '--token', ' '], {
    TARN_SERVER_TOKEN: 'abc',
  });
  // The scheme is in lower case and followed by two spaces, and is to be accepted all the same.
  const bearer = { Authorization: 'bearer  abc' };
  // Each row ends with the status it expects. The open daemon has no token, so its refusals come
  // from Host and Origin alone, and its own address as Origin passes. The guarded one answers
  // `/health` without a token, but not `/capabilities`.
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
    // The request stands on both sides of the comparison, so that a failure shows which row it
    // was.
    expect([method, path, headers, answered]).toEqual([method, path, headers, status]);
  }
});

test('what no client should send is answered clearly, and the daemon lives', async () => {
  const daemon = await kept.take();
  // The body goes out as the string it is, which lets broken JSON reach the daemon.
  const send = async (body: string, path = '/session') => {
    const headers = { 'Content-Type': 'application/json' };
    const response = await fetch(daemon.url + path, { method: 'POST', headers, body });
    return [response.status, await response.json()];
  };
  // The closing brace is missing. The answer is compared as a whole, so it can't quote any of the
  // body, such as the token.
  expect(await send('{"token": "secret"')).toEqual([
    400,
    { error: 'Invalid JSON in request body' },
  ]);
  // The string with its quotes is valid JSON, so its size of 11 MB is the only reason to refuse
  // it.
  expect(await send(`"${'x'.repeat(11 * 1024 * 1024)}"`)).toEqual([
    413,
    { error: 'Request body too large (max 10 MB)' },
  ]);
  // `JSON.parse` makes `__proto__` an ordinary property of its own. The number as `cwd` is refused
  // as invalid, unlike the next body, whose path is well formed but belongs to another folder.
  expect(await send('{"__proto__": {"cwd": 1}, "cwd": 5}')).toMatchObject([
    400,
    { code: 'invalid_request' },
  ]);
  expect(await send('{"cwd": "/elsewhere"}')).toMatchObject([400, { code: 'workspace_mismatch' }]);
  // The last escape, `%A`, lacks a digit, so the path can't be decoded.
  expect(await send('{}', '/session/%E0%A4%A/prompt')).toMatchObject([
    400,
    { error: 'Malformed URL encoding' },
  ]);
  // Media type and body are fine here, which leaves the unknown charset as the reason for 415.
  const type = 'application/json; charset=klingon';
  const body = Buffer.from('{}');
  const headers = { 'Content-Type': type };
  expect((await fetch(`${daemon.url}/session`, { method: 'POST', headers, body })).status).toBe(
    415,
  );
  // Node sends an array as two header lines of the same name, where `fetch` would join them into
  // one. Creating a session with two ids is refused, while the status route gets as far as the
  // unknown session.
  const twice = { 'X-Tarn-Client-Id': ['a', 'b'] };
  expect(await ask(daemon, 'GET', '/session/x/status', twice)).toBe(404);
  expect(await ask(daemon, 'POST', '/session', twice)).toBe(400);
  // The sender has gone in the middle of its upload.
  const upload = request(`${daemon.url}/session`, {
    method: 'POST',
    headers: { 'Content-Length': 9 },
  });
  // One byte of the nine announced is sent, so the daemon is left waiting for the rest. Without
  // the listener, the error from `destroy` would be thrown in the test itself.
  upload.on('error', () => {}).write('{');
  await once(upload, 'socket');
  upload.destroy();
  // So does any page that opens a WebSocket and goes on.
  for (let i = 0; i < 20; i++) {
    const socket = connect(Number(new URL(daemon.url).port), '127.0.0.1');
    await once(socket, 'connect');
    socket.write('GET / HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n');
    // This sends a reset instead of an orderly end, so the daemon may find the connection broken
    // while it answers. Twenty rounds let that happen at different moments.
    socket.resetAndDestroy();
  }
  expect(await send('{}', '/nowhere')).toMatchObject([404, { code: 'route_not_found' }]);
  expect((await daemon.call('GET', '/health')).status).toBe(200);
});

test('the end of a daemon ends its agents and keeps the conversation; twice does so at once', async () => {
  // Returns once the command runs inside a turn, with the ids of the shell and of its parent
  // process, so a caller can check that both end with the daemon.
  const sleepInDaemon = async () => {
    const daemon = await kept.take();
    const pids = join(home.project, 'pids');
    const { body: session } = await daemon.call('POST', '/session', { approvalMode: 'yolo' });
    server.addSteps(shell('echo $$ $PPID > pids; sleep 600'));
    await daemon.call('POST', `/session/${session.sessionId}/prompt`, text('Sleep on the plover'));
    await expect.poll(() => existsSync(pids) && readFileSync(pids, 'utf8')).toMatch(/\d \d/);
    const running = readFileSync(pids, 'utf8').trim().split(' ').map(Number);
    // The second run would otherwise find this file and take the old ids for its own.
    rmSync(pids);
    expect(running.every(isRunning)).toBe(true);
    return { daemon, running, sessionId: session.sessionId };
  };
  const first = await sleepInDaemon();
  first.daemon.child.kill('SIGTERM');
  // Code 0 and no signal: the daemon ended by itself instead of being cut off by SIGTERM.
  expect(await first.daemon.exited).toEqual([0, null]);
  expect(first.running.filter(isRunning)).toEqual([]);
  server.addSteps(DONE);
  const options = { home, env: server.env };
  await runTarn(['-p', 'Which bird?', '--resume', first.sessionId], options);
  // The new prompt doesn't mention the plover, so the word can only come from the stored
  // conversation.
  expect(server.requests.at(-1)?.bodyText).toContain('plover');

  const second = await sleepInDaemon();
  second.daemon.child.kill('SIGINT');
  // The second signal has to arrive while the first is being handled, and this line of output
  // shows that it is.
  await expect.poll(() => second.daemon.lines.join('\n')).toContain('draining');
  const secondSignalAt = Date.now();
  second.daemon.child.kill('SIGINT');
  const [status] = (await second.daemon.exited) as [number];
  expect(status).toBe(1);
  expect(Date.now() - secondSignalAt).toBeLessThan(5_000);
  // After a forced end the agents may outlive the daemon for a moment, so this is polled, unlike
  // the check after the orderly end.
  await expect.poll(() => second.running.filter(isRunning)).toEqual([]);
});

test('a wrong start is told in a sentence; a project has no say in the daemon', async () => {
  forgetTrust();
  // The project tries to set a token, the model's address and, below, a mode without questions.
  // `--require-auth` must still complain that it has no token, and the shell command must still be
  // asked about.
  home.write(
    join(home.project, '.env'),
    'TARN_SERVER_TOKEN=abc\nOPENAI_BASE_URL=http://127.0.0.1:1\n',
  );
  home.write(join(home.project, '.tarn', 'settings.json'), { tools: { approvalMode: 'yolo' } });

  // This daemon occupies the port that the first wrong start asks for, and serves the rest of the
  // test.
  const inUse = await startDaemon();
  const wrong = [
    [['--port', new URL(inUse.url).port], /is in use/],
    [['--workspace', join(home.project, 'gone')], /does not exist/],
    [['--allow-origin', 'localhost'], /Invalid --allow-origin/],
    [['--require-auth'], /needs a token/],
  ] as const;
  await Promise.all(
    wrong.map(async ([options, sentence]) => {
      const daemon = await startDaemon([...options]);
      expect(await daemon.exited).toEqual([1, null]);
      // The array has one element, so anything printed besides the sentence, such as a stack
      // trace, fails the test.
      expect(daemon.lines).toEqual([expect.stringMatching(sentence)]);
    }),
  );
  // The reader of its output has gone, as in `tarn serve | head -1`.
  inUse.child.stdout?.destroy();
  const { body: session } = await inUse.call('POST', '/session', {});
  server.addSteps(shell('touch unasked'), DONE);
  await inUse.call('POST', `/session/${session.sessionId}/prompt`, text('Go'));
  const isQuestion = ({ type }: { type: string }) => type === 'permission_request';
  // Reading from 0 includes events that came before this connection, so a question that was quick
  // to arrive isn't missed.
  await readEvents(inUse, session.sessionId, { 'Last-Event-ID': '0' }, isQuestion);
  expect(existsSync(join(home.project, 'unasked'))).toBe(false);
});

/** `fetch` sets some headers itself. */
function ask({ url }: TestDaemon, method: string, path: string, headers: object): Promise<number> {
  return new Promise((resolve, reject) => {
    const sent = request(url + path, { method, headers: { ...headers } }, response => {
      // The body isn't needed, but it has to be consumed for the response to end and the
      // connection to be freed.
      response.resume();
      resolve(response.statusCode ?? 0);
    });
    // A successful upgrade arrives as its own event and not as a response. It is reported as 101,
    // so a wrongly accepted WebSocket shows up as a wrong status.
    sent.on('upgrade', () => resolve(101)).on('error', reject);
    sent.end();
  });
}
