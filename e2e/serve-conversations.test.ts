/** Conversations without a project: each has a folder of its own, and goes with all its files. */

import { randomUUID } from 'node:crypto';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { DaemonClient } from '@tarn-code/cli/daemonClient/daemonClient';
import { beforeAll, expect, test } from 'vitest';
import { readEvents, startDaemon, type TestDaemon } from './support/daemon.ts';
import { home, server, useModelAndHome } from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';

// Drives one daemon over HTTP and through the client library, and compares its answers with what
// lies on the disk. `create` gives the id and folder of a new conversation, and `say` sends a
// prompt and follows the events to the end of the turn. The home and the daemon serve the whole
// file, so conversations of earlier tests may still be there. `daemon` is replaced by `restart`
// and by the test of the second daemon; the helpers read it at each call, while a kept reference
// would point to a process that has ended.
useModelAndHome({ shared: true });

let daemon: TestDaemon;
beforeAll(async () => {
  daemon = await startDaemon();
});

const ROUTE = '/standalone/sessions';
const ask = (method: string, path: string, body?: object) => daemon.call(method, path, body);
const state = (...names: string[]) => join(home.tarnHome, 'conversations', ...names);

/**
 * The id comes back in small letters, as the daemon keeps it, whatever spelling was sent. Mode
 * `yolo` lets tools run without a question; a test that needs the question creates its
 * conversation without this helper.
 */
async function create(sessionId: string = randomUUID()) {
  const { status, body } = await ask('POST', ROUTE, { sessionId, approvalMode: 'yolo' });
  return { status, body, id: sessionId.toLowerCase(), folder: body.projectlessOutputDirectory };
}

/** Gives the last event of the turn. */
async function say(id: string, words: string) {
  const prompt = [{ type: 'text', text: words }];
  const { status, body } = await ask('POST', `/session/${id}/prompt`, { prompt });
  // A refused prompt starts no turn, so there is no event to wait for. The caller gets the code of
  // the refusal in place of a type.
  if (status !== 202) return { status, code: body.code };
  // Reading starts at the event that was the last when the prompt was admitted. Nothing is lost if
  // the turn is quick, and the end of an earlier turn isn't mistaken for this one.
  const from = { 'Last-Event-ID': `${body.lastEventId}` };
  const events = await readEvents(daemon, id, from, ({ type }) => /^turn_(?:comp|err)/.test(type));
  return { status, type: events.at(-1)?.type };
}

async function listIds(): Promise<string[]> {
  const { body } = await ask('GET', ROUTE);
  return body.sessions.map(({ sessionId }: { sessionId: string }) => sessionId);
}

/**
 * SIGKILL leaves no time to save anything, so what a test finds afterwards was already on the
 * disk.
 */
async function restart(): Promise<void> {
  daemon.child.kill('SIGKILL');
  await daemon.exited;
  daemon = await startDaemon();
}

test('a question without a project: its files lie where the user is told, and it comes back', async () => {
  const { body: options } = await ask('GET', '/standalone/session-options');
  expect(options).toMatchObject({ initialized: true, providers: expect.any(Array) });
  const { id, body, folder } = await create();
  expect(body).toMatchObject({ sessionId: id, workingDirectory: { state: 'ready' } });
  // The folder that holds the conversations' folders is addressed here as if it were a project. It
  // shows no channels and refuses to start any.
  const channels = `/workspaces/${encodeURIComponent(dirname(folder))}/channels`;
  expect((await ask('GET', channels)).body).toMatchObject({ channels: [] });
  expect((await ask('POST', `${channels}/all/start`, {})).body).toMatchObject({
    code: 'live_channel_management_reserved',
  });
  const write = call('write_file', { file_path: join(folder, 'result.txt'), content: 'x' });
  server.addSteps(write, DONE);
  expect(await say(id, 'Calculate')).toMatchObject({ type: 'turn_complete' });
  // The result is the only entry, so the daemon puts nothing of its own among the user's files.
  expect(readdirSync(folder)).toEqual(['result.txt']);

  await restart();
  expect(await listIds()).toContain(id);
  const loaded = await ask('POST', `${ROUTE}/${id}/load`, {});
  expect(loaded.body).toMatchObject({ projectlessOutputDirectory: folder });
  expect(JSON.stringify(loaded.body.compactedReplay)).toContain('Calculate');
  server.addSteps(DONE);
  expect(await say(id, 'Go on')).toMatchObject({ type: 'turn_complete' });
  const renamed = await ask('PATCH', `${ROUTE}/${id}/metadata`, { displayName: 'Sums' });
  expect(renamed.body).toEqual({ sessionId: id, displayName: 'Sums' });
  expect((await ask('GET', `${ROUTE}/${id}`)).body).toMatchObject({ displayName: 'Sums' });
  const exported = await ask('GET', `${ROUTE}/${id}/export?format=md`);
  expect(exported.headers.get('Content-Disposition')).toMatch(/^attachment; filename="\S+\.md"$/);
  expect(exported.body).toContain('Calculate');
  expect((await ask('GET', `${ROUTE}/${id}/export?format=doc`)).body).toEqual({
    code: 'invalid_request',
    error: '`format` must be one of html, md, json, jsonl.',
  });

  // What the user says of folders is no business of conversations.
  const getProject = async () => (await ask('GET', '/workspaces')).body.workspaces[0];
  // An empty list takes the trust from the project. The daemon notices the changed file by itself,
  // hence the polls, and the conversation has to go on after both changes.
  home.write(join(home.tarnHome, 'trusted-folders.json'), {});
  await expect.poll(getProject, { timeout: 5_000 }).toMatchObject({ trusted: false });
  home.trustProject();
  await expect.poll(getProject, { timeout: 5_000 }).toMatchObject({ trusted: true });
  server.addSteps(DONE);
  expect(await say(id, 'And now')).toMatchObject({ type: 'turn_complete' });
});

test('the client library makes, finds, archives and deletes conversations', async () => {
  const client = new DaemonClient({ baseUrl: daemon.url });
  const { sessionId, workingDirectory } = await client.createStandaloneSession();
  expect(workingDirectory.state).toBe('ready');
  const list = async (archiveState: string) =>
    (await client.listStandaloneSessionsPage({ archiveState })).sessions.map(it => it.sessionId);
  expect((await client.getStandaloneSessionOptions())['initialized']).toBe(true);
  await client.renameStandaloneSession(sessionId, 'Kept');
  expect(await client.archiveStandaloneSessions([sessionId])).toMatchObject({ errors: [] });
  expect(await list('archived')).toEqual([sessionId]);
  // An archived conversation can't be loaded. It has to be taken out of the archive first, as
  // happens next.
  await expect(client.loadStandaloneSession(sessionId)).rejects.toMatchObject({ status: 409 });
  expect(await client.unarchiveStandaloneSessions([sessionId])).toMatchObject({ errors: [] });
  expect(await list('active')).toContain(sessionId);
  // A page of one entry has a successor only if there is a second active conversation. The test
  // before has left one.
  const { nextCursor = '' } = await client.listStandaloneSessionsPage({ pageSize: 1 });
  const next = { cursor: nextCursor, pageSize: 1 };
  expect((await client.listStandaloneSessionsPage(next)).sessions).toHaveLength(1);
  // A cursor belongs to the list it came from. Used with another `archiveState` it is refused, and
  // doesn't begin a new list.
  await expect(
    client.listStandaloneSessionsPage({ ...next, archiveState: 'archived' }),
  ).rejects.toMatchObject({ status: 400, code: 'invalid_cursor' });
  // Loading under a client id attaches that client. While `me` is attached the deletion is refused
  // as busy, and after `detachSession` the same call succeeds.
  const loaded = await client.loadStandaloneSession(sessionId, {}, 'me');
  expect(loaded).toMatchObject({ clientId: 'me', sourceType: 'standalone' });
  const refused = await client.deleteStandaloneSessions([sessionId]);
  expect(refused.errors).toMatchObject([{ sessionId, code: 'session_busy' }]);
  await client.detachSession(sessionId, 'me');
  expect(await client.deleteStandaloneSessions([sessionId])).toMatchObject({
    removed: [sessionId],
  });
});

test('a conversation looks into the folder of another one only after its user has allowed it', async () => {
  const other = await create();
  writeFileSync(join(other.folder, 'private.txt'), 'x');
  // Created without `approvalMode`, because in mode `yolo` the question that this test waits for
  // would not come.
  const { body } = await ask('POST', ROUTE, { sessionId: randomUUID() });
  server.addSteps(call('read_file', { file_path: join(other.folder, 'private.txt') }));
  const prompt = [{ type: 'text', text: 'Look around' }];
  const path = `/session/${body.sessionId}`;
  const { body: admitted } = await ask('POST', `${path}/prompt`, { prompt });
  const from = { 'Last-Event-ID': `${admitted.lastEventId}` };
  const isAsked = ({ type }: { type: string }) => type === 'permission_request';
  const asked = await readEvents(daemon, body.sessionId, from, isAsked);
  const { requestId } = asked.at(-1)?.data ?? {};
  // Cancelled, so the file isn't read and no open question is left in the daemon for the tests
  // that follow.
  await ask('POST', `${path}/permission/${requestId}`, { outcome: { outcome: 'cancelled' } });
});

test('settings among the files of a conversation run nothing', async () => {
  const { id, folder } = await create();
  // A hook that leaves a file behind as a trace: `foreign` for the settings in the conversation's
  // folder, `own` for those of the user.
  const touch = (path: string) => ({
    hooks: { UserPromptSubmit: [{ hooks: [{ type: 'command', command: `touch '${path}'` }] }] },
  });
  // As they come with an archive that the agent unpacks.
  home.write(join(folder, '.tarn', 'settings.json'), touch(join(home.home, 'foreign')));
  const settings = join(home.tarnHome, 'settings.json');
  // The home is shared, so the user's settings are put back after the test. Otherwise the hook
  // would run in the later tests too.
  const before = existsSync(settings) ? home.read(settings) : '{}';
  home.write(settings, touch(join(home.home, 'own')));
  // The user's hook is the counter-check: once `own` exists, hooks do run at a prompt, and only
  // then does the absence of `foreign` mean something. Each poll is a new turn, as the changed
  // settings may take a moment to count.
  const runsOwnHook = async () => {
    server.addSteps(DONE);
    await say(id, 'Look at the files');
    return existsSync(join(home.home, 'own'));
  };
  await expect.poll(runsOwnHook).toBe(true);
  home.write(settings, before);
  expect(existsSync(join(home.home, 'foreign'))).toBe(false);
});

test('a copy stays when its conversation goes; a session that the agent has started does not', async () => {
  const { id, folder } = await create();
  server.addSteps({ text: 'One.' });
  await say(id, 'First');
  const elsewhere = await ask('POST', `/session/${id}/cd`, { path: home.project });
  expect(elsewhere.status).toBe(400);
  // Copied after the first turn and before the deletion, so both exist when the original goes.
  const { body: copy } = await ask('POST', `/session/${id}/branch`, {});
  const start = call('create_sub_session', { prompt: 'Help', wait: true });
  const write = call('write_file', { file_path: join(folder, 'help.txt'), content: 'x' });
  // The order holds because the conversation waits for its helper: it calls for help, the helper
  // writes the file and says `Helped.`, and only then does the conversation get `DONE`.
  server.addSteps(start, write, { text: 'Helped.' }, DONE);
  const count = readdirSync(state('folders')).length;
  expect(await say(id, 'Get help')).toMatchObject({ type: 'turn_complete' });
  expect(readdirSync(folder)).toEqual(['help.txt']);
  expect(await listIds()).toEqual(expect.arrayContaining([id, copy.sessionId]));

  const { body } = await ask('POST', `${ROUTE}/delete`, { sessionIds: [id] });
  expect(body).toMatchObject({ removed: [id], fileCleanupPending: [] });
  expect(existsSync(folder)).toBe(false);
  // Just one folder fewer than before the helper was started. The copy has kept its folder, and
  // the helper has left none behind.
  expect(readdirSync(state('folders'))).toHaveLength(count - 1);
  server.addSteps({ text: 'Two.' });
  expect(await say(copy.sessionId, 'Second')).toMatchObject({ type: 'turn_complete' });
});

test('an id is used once, whatever its spelling', async () => {
  const id = randomUUID();
  // Both requests are under way at once, with the same id in small and in capital letters. Either
  // may win, so the states are sorted before they are compared.
  const both = await Promise.all([create(id), create(id.toUpperCase())]);
  expect(both.map(({ status }) => status).sort()).toEqual([200, 409]);
  expect(await create(id)).toMatchObject({
    status: 409,
    body: { code: 'standalone_session_conflict' },
  });
  expect((await ask('GET', `${ROUTE}/${randomUUID()}`)).body.code).toBe(
    'standalone_session_not_found',
  );
});

test('a folder that is another one is left alone; one that is gone is made anew', async () => {
  const { id, folder } = await create();
  home.write('../precious/file', 'x');
  const aside = `${folder}-aside`;
  // The first replacement is a plain folder with the strict mode 0700, so the daemon can't go by
  // path, kind and mode alone. It has to recognize the folder it made itself.
  const replace: Array<() => void> = [
    () => mkdirSync(folder, { mode: 0o700 }),
    () => symlinkSync(join(home.project, '..', 'precious'), folder),
    () => writeFileSync(folder, 'x'),
  ];
  for (const put of replace) {
    renameSync(folder, aside);
    put();
    expect(await say(id, 'Write')).toMatchObject({ code: 'working_directory_compromised' });
    // For the link this removes the link and not the folder behind it. The real folder is then
    // moved back, still the same one, so the next round starts from a sound state.
    rmSync(folder, { recursive: true });
    renameSync(aside, folder);
  }
  expect(home.read('../precious/file')).toBe('x');

  rmSync(folder, { recursive: true });
  // A folder that is gone has a code of its own, and a prompt doesn't make it anew. That takes the
  // explicit repair below, and the files that were in it don't return.
  expect(await say(id, 'Write')).toMatchObject({ code: 'working_directory_missing' });
  const repaired = await ask('POST', `${ROUTE}/${id}/repair-directory`, {});
  expect(repaired.body.workingDirectory).toEqual({ state: 'recreated' });
  expect((await ask('POST', `${ROUTE}/${id}/load`, {})).status).toBe(200);
  server.addSteps(DONE);
  expect(await say(id, 'Write')).toMatchObject({ type: 'turn_complete' });
  expect(readdirSync(folder)).toEqual([]);
});

test('a conversation with a command in the background stays', async () => {
  const { id, folder } = await create();
  // The command waits for a file that the test writes, so the test alone decides how long the
  // conversation is busy.
  const command = 'until [ -e end ]; do sleep 0.1; done; echo done > result';
  server.addSteps(call('run_shell_command', { command, is_background: true }), DONE, DONE);
  expect(await say(id, 'Calculate')).toMatchObject({ type: 'turn_complete' });
  for (const action of ['delete', 'archive']) {
    const { body } = await ask('POST', `${ROUTE}/${action}`, { sessionIds: [id] });
    expect(body.errors).toMatchObject([{ sessionId: id, code: 'session_busy' }]);
  }
  writeFileSync(join(folder, 'end'), '');
  await expect.poll(() => existsSync(join(folder, 'result'))).toBe(true);
  // The command may have written its result and not yet be counted as ended, so the deletion is
  // repeated until it goes through.
  const remove = async () => (await ask('POST', `${ROUTE}/delete`, { sessionIds: [id] })).body;
  await expect.poll(remove, { timeout: 10_000 }).toMatchObject({ removed: [id] });
});

test('a prompt and a deletion at the same moment: one of them is refused', async () => {
  // In even rounds the prompt is sent first and in odd ones the deletion. Neither is awaited
  // before the other is sent, and the test accepts either winner as long as the other is refused.
  for (let round = 0; round < 6; round++) {
    const { id, folder } = await create();
    // A turn that has ended before the deletion arrives would be no obstacle to it.
    server.addSteps({ ...DONE, hold: `deletion ${round}` });
    const remove = () => ask('POST', `${ROUTE}/delete`, { sessionIds: [id] });
    const isPromptFirst = round % 2 === 0;
    const earlyTurn = isPromptFirst ? say(id, 'Hi') : undefined;
    const deletion = remove();
    const laterTurn = earlyTurn ?? say(id, 'Hi');
    const isDeleted = (await deletion).body.removed.length === 1;
    // Releases the earlier rounds too. If the deletion won in round 1, its reply was never fetched
    // and stays in the queue, so the turn of round 2 may get the one held as `deletion 1`.
    for (let each = 0; each <= round; each++) server.release(`deletion ${each}`);
    const turn = await laterTurn;
    // A conversation that was deleted is unknown to the prompt, which gets 404. If the prompt was
    // admitted with 202, the deletion has removed nothing and the folder still exists.
    expect(turn.status).toBe(isDeleted ? 404 : 202);
    expect(existsSync(folder)).toBe(!isDeleted);
  }
});

test('a second daemon says who serves the conversations, and takes over when that one is gone', async () => {
  const first = daemon;
  // From here on the helpers talk to the second daemon, which also serves the tests below.
  daemon = await startDaemon();
  const { status, body } = await ask('GET', ROUTE);
  expect({ status, code: body.code }).toEqual({
    status: 503,
    code: 'conversation_runtime_unavailable',
  });
  expect(body.error).toContain(`${first.child.pid}`);
  first.child.kill('SIGKILL');
  await first.exited;
  // The second daemon takes over without being restarted itself, at the first request after the
  // other has ended.
  expect((await ask('GET', ROUTE)).status).toBe(200);
});

test('a deletion that is cut off ends, or never was', async () => {
  const kept = await create();
  writeFileSync(join(kept.folder, 'kept'), 'x');
  for (let round = 0; round < 3; round++) {
    const made = [];
    for (let count = 0; count < 5; count++) made.push(await create());
    for (const { folder } of made) writeFileSync(join(folder, 'file'), 'x');
    const sessionIds = made.map(({ id }) => id);
    // The kill cuts the connection, so this request may fail. The error is swallowed, because only
    // the state after the restart counts.
    const deletion = ask('POST', `${ROUTE}/delete`, { sessionIds }).catch(() => {});
    // Waits 0, 60 and 120 milliseconds in the three rounds, so that the kill hits the deletion at
    // different stages.
    await new Promise(resolve => setTimeout(resolve, round * 60));
    await restart();
    await deletion;
    const left = await listIds();
    for (const { id, folder } of made) {
      // Each conversation is either still listed with its file or gone together with it. Some of
      // the five may be gone and others left, but none may be half there.
      expect(existsSync(join(folder, 'file'))).toBe(left.includes(id));
    }
    // Nothing that was begun may remain after the restart: no note of a deletion, and no folder
    // under a name that starts with a dot.
    expect(readdirSync(state('deletions'))).toEqual([]);
    expect(readdirSync(state('folders')).filter(name => name.startsWith('.'))).toEqual([]);
  }
  expect(readFileSync(join(kept.folder, 'kept'), 'utf8')).toBe('x');
  const { body } = await ask('POST', `${ROUTE}/delete`, { sessionIds: [kept.id, randomUUID()] });
  expect(body).toMatchObject({ removed: [kept.id], errors: [], fileCleanupPending: [] });
  // An id that nobody knows is reported apart and not as an error, and it doesn't hinder the
  // deletion of the other.
  expect(body.notFound).toHaveLength(1);
  expect(existsSync(kept.folder)).toBe(false);
});

test('when others can enter the folder of all conversations, these end and projects go on', async () => {
  const { id } = await create();
  // With 0755 other users of the machine can list and enter the folder, which should be open to
  // its owner alone.
  chmodSync(state('folders'), 0o755);
  const { status, body } = await ask('GET', ROUTE);
  expect({ status, code: body.code }).toEqual({
    status: 409,
    code: 'conversation_runtime_ownership_compromised',
  });
  expect(body.error).toContain(state('folders'));
  chmodSync(state('folders'), 0o700);
  // Putting the mode back isn't enough: the daemon goes on refusing until it is restarted, as
  // others could have been in the folder meanwhile.
  expect((await ask('GET', ROUTE)).status).toBe(409);
  // A conversation that was already open ends as well, though not necessarily at once, so the
  // prompt is repeated until it is refused.
  await expect.poll(async () => (await say(id, 'Hi')).status).not.toBe(202);
  expect((await ask('POST', '/session', {})).status).toBe(200);
  await restart();
  expect(await listIds()).toContain(id);
});
