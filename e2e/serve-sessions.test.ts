/** Clients of `tarn serve` look after all sessions of a project. */
import { readdirSync, readFileSync, unlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { upsertSessionPr } from '@tarn-code/core/git/platforms/sessionPullRequests';
import { SessionService } from '@tarn-code/core/sessions/store/sessionService';
import { TestTranscript } from '@tarn-code/core/sessions/testTranscripts';
import type { Frame } from '@tarn-code/testkit/acp/acpClient';
import { fakeGh } from '@tarn-code/testkit/programs/fakeGh';
import { expect, test } from 'vitest';
import { readEvents, type TestDaemon } from './support/daemon.ts';
import { keepDaemon } from './support/keptDaemon.ts';
import { runTarn } from './support/runTarn.ts';
import { home, makeFakePrograms, server, useModelAndHome } from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';

useModelAndHome();

const REPOSITORY = 'https://github.com/team/app';
const PULL_REQUEST = { number: 1, url: `${REPOSITORY}/pull/1` };

/**
 * Prepares what several tests rely on: a fake `gh` that reports the pull request as merged, and a
 * model setting that allows images, without which the picture test could not count on its bytes
 * being sent.
 */
const shared = keepDaemon([], async () => {
  const programs = makeFakePrograms();
  programs.add('gh', fakeGh(REPOSITORY, [{ ...PULL_REQUEST, state: 'MERGED' }]));
  home.env['PATH'] = programs.path;
  home.write(join(home.tarnHome, 'settings.json'), {
    model: { generationConfig: { modalities: { image: true } } },
  });
});

/**
 * Looks at the same project and runtime folder as the daemon, so tests can write and read its
 * files directly. It is set by `takeDaemon`, which therefore has to run before `writeSessions` or
 * any other use.
 */
let store: SessionService;

/** Gives the daemon without the sessions of earlier tests. */
async function takeDaemon(): Promise<TestDaemon> {
  const daemon = await shared.take();
  store = new SessionService(home.project, { runtimeBaseDir: home.tarnHome });
  // Active and archived sessions are listed separately, so both lists have to be emptied. One page
  // of 100 is read from each, which is enough as long as a test leaves no more behind.
  for (const state of ['active', 'archived']) {
    const { body } = await daemon.call('GET', `${listPath()}?archiveState=${state}&size=100`);
    const sessionIds = body.sessions.map(({ sessionId }: Frame) => sessionId);
    if (sessionIds.length) await daemon.call('POST', '/sessions/delete', { sessionIds });
  }
  return daemon;
}

/** Sessions that were last written to one minute after the other. The first one is the oldest. */
function writeSessions(count: number): string[] {
  // File times are given in seconds. With 30 sessions, number 0 gets a time 30 minutes ago and
  // number 29 one minute ago, so a higher number means a newer session.
  const begin = Date.now() / 1000 - count * 60;
  return Array.from({ length: count }, (_, n) => {
    const session = new TestTranscript(home.project).turn(`prompt ${n}`, `answer ${n}`);
    // The time is set after writing, since writing would set it to now. Lists sort by it, and
    // without it the order of files written within the same moment would be left to chance.
    utimesSync(session.write(store), begin + n * 60, begin + n * 60);
    return session.sessionId;
  });
}

/**
 * A function, so that the project folder is read at each request and not when the module is
 * loaded. Encoding turns the slashes of the path into a single segment of the address.
 */
const listPath = () => `/workspace/${encodeURIComponent(home.project)}/sessions`;

/**
 * Comes back when the prompt is taken, not when the turn is over. Tests that need the result have
 * to poll or read events.
 */
const prompt = (daemon: TestDaemon, sessionId: string, words: string) =>
  daemon.call('POST', `/session/${sessionId}/prompt`, { prompt: [{ type: 'text', text: words }] });

test('pages hold each session once, pinned ones first, while old ones come to life', async () => {
  const daemon = await takeDaemon();
  const ids = writeSessions(30);
  // Spread over old, middle and new sessions, so that their place at the top can't come from their
  // age alone.
  const pinned = [3, 17, 28].map(n => ids[n]!);
  for (const id of pinned) {
    const path = `/session/${id}/organization`;
    expect(await daemon.call('PATCH', path, { isPinned: true })).toMatchObject({ status: 200 });
  }
  // These two are live before the first page is read, so the list has to merge live sessions with
  // those that exist only on disk.
  for (const n of [5, 29]) await daemon.call('POST', `/session/${ids[n]}/load`, {});

  const seen: Frame[] = [];
  let cursor = '';
  do {
    const query = `view=organized&size=7&cursor=${cursor}`;
    const { status, body } = await daemon.call('GET', `${listPath()}?${query}`);
    expect(status).toBe(200);
    seen.push(...body.sessions);
    // Happens once, between the first and the second page. The prompts make old sessions the
    // newest while a client is in the middle of paging, and this could make them appear twice or
    // not at all.
    if (cursor === '') {
      // The cursor belongs to the organized view. Used with another query it is refused, instead
      // of quietly giving a page from the wrong place.
      const wrong = await daemon.call(
        'GET',
        `${listPath()}?cursor=${body.nextCursor}&sourceType=x`,
      );
      expect(wrong).toMatchObject({ status: 400, body: { code: 'invalid_cursor' } });
      // One that was live, one that was not, and one that the client has on its first page.
      server.addSteps(DONE, DONE, DONE);
      await daemon.call('POST', `/session/${ids[2]}/load`, {});
      await daemon.call('POST', `/session/${ids[27]}/load`, {});
      // Number 5 was live from the start, 2 was just loaded, and 27 follows 29 among the unpinned
      // ones, since 28 is pinned.
      for (const n of [5, 2, 27]) await prompt(daemon, ids[n]!, 'Hello');
      await expect.poll(() => server.requests.length).toBe(3);
    }
    cursor = body.nextCursor ?? '';
  } while (cursor);
  // Both lists are sorted but not freed of doubles, so a session that is missing and one that
  // comes twice both fail here.
  expect(seen.map(({ sessionId }) => sessionId).sort()).toEqual([...ids].sort());
  // Within the pinned ones the newest comes first: 28, 17, 3. Number 29 then leads the unpinned
  // ones.
  expect(seen.slice(0, 3).map(({ sessionId }) => sessionId)).toEqual(pinned.toReversed());
  expect(seen[3]).toMatchObject({ sessionId: ids[29], displayName: 'prompt 29', isPinned: false });

  // Both turns and transcripts have to come to rest before nothing changes any more.
  let again = {};
  // `again` is read at the time of the call, so each request carries the tag of the answer before
  // it. The first one carries none.
  const ask = () => daemon.call('GET', listPath(), undefined, again);
  await expect
    .poll(async () => {
      const { status, headers } = await ask();
      again = { 'If-None-Match': headers.get('ETag') };
      return status;
    })
    .toBe(304);
  // The new name must make the old tag worthless: the same request now gives 200 in place of 304,
  // and the oldest session stands at the top.
  await daemon.call('PATCH', `/session/${ids[0]}/metadata`, { displayName: 'Plovers' });
  const { status, body } = await ask();
  expect(status).toBe(200);
  expect(body.sessions[0]).toMatchObject({ sessionId: ids[0], displayName: 'Plovers' });

  // The search ignores case. With numbers from 0 to 29 no other answer contains "answer 12", so
  // exactly one session may be found.
  const found = await daemon.call('GET', `${listPath()}/search?q=ANSWER%2012`);
  expect(found.body.sessions).toMatchObject([{ sessionId: ids[12], snippet: 'answer 12' }]);
  // Four are live: 5 and 29 from before the paging, 2 and 27 from the middle of it.
  const info = await daemon.call('GET', listPath().replace('/sessions', '/session-info'));
  expect(info.body).toMatchObject({ active: 30, archived: 0, total: 30, live: 4 });
});

test('sessions are archived, brought back and deleted together, with their schedules', async () => {
  const daemon = await takeDaemon();
  const ids = writeSessions(6);
  // Each name tells the state its session is brought into below. `other` stays untouched, as a
  // plain case.
  const [scheduled, own, busy, watched, inTerminal, other] = ids as [string, ...string[]];
  // It doesn't come while the test runs.
  const schedule = { cron: '0 0 1 1 *', recurring: true, createdAt: Date.now() };
  const task = { ...schedule, prompt: 'x', lastFiredAt: null };
  const tasks = store.storage.getScheduledTasksPath();
  const readTasks = () => JSON.parse(readFileSync(tasks, 'utf8'));
  // Task a has no `enabled` field and counts as switched on, while b is switched off by hand.
  // Archiving and bringing back must not confuse the two.
  writeFileSync(
    tasks,
    JSON.stringify([
      { ...task, id: 'a', sessionId: scheduled },
      { ...task, id: 'b', sessionId: own!, enabled: false },
    ]),
  );
  // `path` puts a workspace in front of the address, so the same action can be tried through both
  // forms of it.
  const run = async (action: string, sessionIds: unknown[], path = '') =>
    (await daemon.call('POST', `${path}/sessions/${action}`, { sessionIds })).body;
  for (const id of [busy, watched]) await daemon.call('POST', `/session/${id}/load`, {});
  // The answer of the model is held back under the name "work", which keeps this session busy
  // until the test releases it.
  server.addSteps({ ...DONE, hold: 'work' });
  await prompt(daemon, busy!, 'Work');
  await expect.poll(() => server.requests.length).toBe(1);
  // It has had no prompt yet. Archiving reports it as not found, although the daemon knows it and
  // can delete it later.
  const { body: fresh } = await daemon.call('POST', '/session', { sessionScope: 'thread' });
  // Takes the writer's lease in the test process, which to the daemon looks the same as a session
  // open in another Tarn process.
  const lease = await store.acquireSessionWriterLease(inTerminal!);

  // The last two are no usable ids: one climbs out of the folder, the other is a reserved device
  // name on Windows. They must come back as not found and not disturb the rest.
  const all = [...ids, fresh.sessionId, '../../x', 'CON'];
  // One bad session doesn't stop the others, and every id turns up in exactly one list. `watched`
  // is archived although it is loaded, because nothing is at work in it.
  expect(await run('archive', all)).toEqual({
    archived: [scheduled, own, watched, other],
    alreadyArchived: [],
    resolvedConflicts: [],
    notFound: [fresh.sessionId, '../../x', 'CON'],
    errors: [
      { sessionId: busy, code: 'session_busy', message: expect.stringContaining('at work') },
      {
        sessionId: inTerminal,
        code: 'session_writer_conflict',
        message: 'This session is already open in another Tarn process.',
      },
    ],
  });
  const { body: archived } = await daemon.call('GET', `${listPath()}?archiveState=archived`);
  expect(archived.sessions.map(({ sessionId }: Frame) => sessionId)).toEqual(
    [scheduled, own, watched, other].toReversed(),
  );
  // The mark on a records that archiving has switched it off. That is how it can be told apart
  // from b later.
  expect(readTasks()).toMatchObject([
    { id: 'a', enabled: false, disabledByArchive: true },
    { id: 'b', enabled: false },
  ]);
  const workspace = `/workspaces/${encodeURIComponent(home.project)}`;
  expect(await run('unarchive', [scheduled, own], workspace)).toMatchObject({
    unarchived: [scheduled, own],
  });
  // Only a is switched on again, and it gets a `lastFiredAt` where it had null before. Task b
  // stays off and is otherwise unchanged.
  const [back, off] = readTasks();
  expect(back).toMatchObject({ enabled: true, lastFiredAt: expect.any(Number) });
  expect(off).toMatchObject({ enabled: false, lastFiredAt: null });

  // Two clients at once: each session has one outcome.
  const outcomes = await Promise.all([run('delete', all.slice(0, 5)), run('delete', all.slice(1))]);
  // The first request holds `all` up to `inTerminal`, the second all but `scheduled`, so four ids
  // are in both. Counted together, each deleted session may appear once. Two of them are still
  // archived, which doesn't keep them from being deleted.
  const removed = outcomes.flatMap(outcome => outcome['removed']);
  expect(removed.sort()).toEqual([scheduled, own, watched, other, fresh.sessionId].sort());
  // The tasks go with their sessions, the one that was switched off included.
  expect(readTasks()).toEqual([]);
  await lease.release();
  server.release('work');
  // The held turn needs a moment to end after its release, so deleting is repeated until it
  // reports no more errors.
  await expect.poll(async () => (await run('delete', [busy, inTerminal]))['errors']).toEqual([]);
  expect((await daemon.call('GET', listPath())).body).toEqual({ sessions: [] });
  // An id that isn't a string makes the whole request invalid, unlike an unknown one, which is
  // only reported.
  expect(await daemon.call('POST', '/sessions/delete', { sessionIds: [7] })).toMatchObject({
    status: 400,
  });
});

test('a picture reaches the model, outlives the daemon, and goes with its session', async () => {
  const png = Buffer.from(
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
    'base64',
  );
  const daemon = await takeDaemon();
  const { body: session } = await daemon.call('POST', '/session', {});
  // Uses `fetch` directly, because the body is the file itself and its type goes into the header.
  // `to` is the daemon that takes it.
  const upload = async (name: string, type: string, bytes: BodyInit, to = daemon) => {
    const path = `/session/${session.sessionId}/attachments?name=${encodeURIComponent(name)}`;
    const headers = { 'Content-Type': type };
    const response = await fetch(to.url + path, { method: 'POST', headers, body: bytes });
    return { status: response.status, body: (await response.json()) as Frame };
  };
  const shot = { type: 'image', attachmentId: 'shot.png', mimeType: 'image/png', size: png.length };
  // Of a Windows path only the last part is kept as the name, and the type is put into lower case
  // without its parameters.
  expect(await upload('C:\\tmp\\shot.png', 'image/PNG; a=b', png)).toEqual({
    status: 201,
    body: shot,
  });
  // The name has no ending, so it gets the one of its type. "shot.png" is taken by then, and a
  // number is added instead of overwriting the file.
  expect((await upload('shot', 'image/png', png)).body.attachmentId).toBe('shot (1).png');
  const notes = (await upload('notes.md', 'text/markdown', '# Plovers')).body;
  // The fox takes four bytes in UTF-8, so 80 of them make 320 bytes, too long for a name. The last
  // entry is one byte above 25 MiB and gets 413, while the others are wrong in themselves and get
  // 400.
  for (const [name, type, bytes, status] of [
    ['../..', 'text/plain', 'x', 400],
    ['CON.txt', 'text/plain', 'x', 400],
    ['🦊'.repeat(80), 'text/plain', 'x', 400],
    ['empty.png', 'image/png', '', 400],
    ['big.bin', 'application/octet-stream', Buffer.alloc(25 * 1024 * 1024 + 1), 413],
  ] as const) {
    // The name stands on both sides so that a failure tells which entry it was.
    expect([name, (await upload(name, type, bytes)).status]).toEqual([name, status]);
  }

  const path = `/session/${session.sessionId}`;
  const long = (await upload('long.log', 'text/plain', 'x'.repeat(200_000))).body;
  const content = [{ type: 'text', text: 'What is this?' }, shot, notes, long];
  // Names an attachment that exists, but with a size of 7 that doesn't fit the file. The prompt is
  // refused as a whole instead of going out with another picture.
  const isRefused = await daemon.call('POST', `${path}/prompt`, { prompt: [{ ...shot, size: 7 }] });
  expect(isRefused).toMatchObject({ status: 410, body: { code: 'session_attachment_gone' } });
  const kept = join(store.storage.getProjectDir(), 'attachments', `session-${session.sessionId}`);
  // The model asks for the first line of the long file. The session has no special approval mode,
  // so the turn would stand still here if reading its own attachments needed a permission.
  server.addSteps(call('read_file', { file_path: join(kept, 'long.log'), limit: 1 }), DONE);
  await daemon.call('POST', `${path}/prompt`, { prompt: content });
  await expect.poll(() => server.requests.length).toBe(1);
  // The picture and the short notes travel inside the message itself, the long log only as a hint
  // where to find it.
  const sent = JSON.stringify(server.requests[0]?.body);
  expect(sent.includes(png.toString('base64'))).toBe(true);
  expect(sent.includes('# Plovers')).toBe(true);
  // What is too long for a message, or no text, can be read where it lies, without a question.
  expect(sent.includes('xxx')).toBe(false);
  expect(sent).toContain(`Read it with read_file: ${join(kept, 'long.log')}]`);
  await expect.poll(() => server.requests.length).toBe(2);
  expect(server.requests[1]?.lastMessage).toContain('xxx');
  // The second request is no sign that the turn is over. It has to end before the restart, or it
  // would be cut.
  await expect
    .poll(async () => (await daemon.call('GET', `${path}/status`)).body.hasActivePrompt)
    .toBe(false);
  const next = await shared.restart();
  const { body: loaded } = await next.call('POST', `${path}/load`, {});
  // The user's message must come back piece by piece as it was sent, in the same order, with the
  // attachments as references and not as their contents.
  const said = loaded.compactedReplay
    .map(({ data }: Frame) => data.update)
    .filter((update: Frame) => update?.sessionUpdate === 'user_message_chunk')
    .map((update: Frame) => update.content);
  expect(said).toEqual(content);
  const file = await fetch(`${next.url}${path}/attachments/shot.png`);
  expect(Buffer.from(await file.arrayBuffer())).toEqual(png);
  // Together these headers make a browser save the file and keep it from guessing another type, so
  // an uploaded file isn't shown as a page.
  expect(Object.fromEntries(file.headers)).toMatchObject({
    'content-type': 'image/png',
    'content-disposition': 'attachment',
    'x-content-type-options': 'nosniff',
  });
  // The branch gets copies of its own. Deleting the first session right after it shows this: its
  // folder is gone and that of the branch remains.
  const { body: branch } = await next.call('POST', `${path}/branch`, {});
  await next.call('POST', '/sessions/delete', { sessionIds: [session.sessionId] });
  expect(readdirSync(join(store.storage.getProjectDir(), 'attachments'))).toEqual([
    `session-${branch.sessionId}`,
  ]);
  // The hint for the model contains a full path. In the branch it has to point to the new folder,
  // as the old one no longer exists.
  const branched = readFileSync(store.getSessionTranscriptPath(branch.sessionId), 'utf8');
  expect(branched).toContain(`session-${branch.sessionId}/long.log]`);
  // The second picture was never part of a prompt and is copied all the same.
  const copies = await next.call('GET', `/session/${branch.sessionId}/attachments`);
  expect(copies.body.attachments).toEqual([
    long,
    notes,
    { ...shot, attachmentId: 'shot (1).png' },
    shot,
  ]);
});

test('what the agent has made is listed after a restart, and says when its file has changed or gone', async () => {
  const daemon = await takeDaemon();
  // The client id given here is what later decides who may remove the link, so the requests of
  // this client repeat it.
  const { body: session } = await daemon.call(
    'POST',
    '/session',
    { approvalMode: 'yolo' },
    { 'X-Tarn-Client-Id': 'desk' },
  );
  const path = `/session/${session.sessionId}`;
  const file = join(home.project, 'report.md');
  // The agent first writes the file and then records it, so the artifact refers to something that
  // is there.
  server.addSteps(
    call('write_file', { file_path: file, content: '# Plovers' }),
    call('record_artifact', { path: 'report.md', title: 'Report' }),
    DONE,
  );
  await prompt(daemon, session.sessionId, 'Write a report');
  const list = async (from: TestDaemon) =>
    (await from.call('GET', `${path}/artifacts`)).body.artifacts;
  // Polled, because the prompt is answered before the agent has done its work.
  await expect
    .poll(() => list(daemon))
    .toMatchObject([
      {
        title: 'Report',
        status: 'available',
        retention: 'restorable',
        persistedAt: expect.any(String),
      },
    ]);
  const link = { title: 'Birds', url: 'https://birds.example/', owner: 'x' };
  const desk = { 'X-Tarn-Client-Id': 'desk' };
  const { body: added } = await daemon.call('POST', `${path}/artifacts`, link, desk);
  expect(added.changes).toMatchObject([
    { action: 'created', artifact: { kind: 'link', source: 'client' } },
  ]);
  // The second client joins the session properly. The refusal that follows is therefore about
  // whose link it is, and not about an unknown client.
  await daemon.call('POST', `${path}/load`, {}, { 'X-Tarn-Client-Id': 'couch' });
  const one = `${path}/artifacts/${added.changes[0].artifactId}`;
  const refused = await daemon.call('DELETE', one, undefined, { 'X-Tarn-Client-Id': 'couch' });
  expect(refused).toMatchObject({ status: 403, body: { code: 'SESSION_ARTIFACT_FORBIDDEN' } });
  // Each entry has one fault, and the answer has to name its field: markup in the title, a token
  // in the address, a path that leaves the workspace.
  for (const [input, field] of [
    [{ title: '<img onerror=x>', url: 'https://a.example' }, 'title'],
    [{ title: 'x', url: 'https://a.example/?token=abc' }, 'url'],
    [{ title: 'x', workspacePath: '../../x' }, 'workspacePath'],
  ] as const) {
    const answer = await daemon.call('POST', `${path}/artifacts`, input, desk);
    expect(answer).toMatchObject({
      status: 400,
      body: { error: { code: 'VALIDATION_FAILED', field } },
    });
  }
  // Without a client id it can't be told whether the link belongs to the caller, so the request is
  // refused as incomplete and not as forbidden.
  expect(await daemon.call('DELETE', one)).toMatchObject({ status: 400, body: { v: 1 } });
  await expect
    .poll(async () => (await daemon.call('GET', `${path}/status`)).body.hasActivePrompt)
    .toBe(false);
  const next = await shared.restart();
  // The new daemon knows nothing of the session until it is loaded, and the artifacts are restored
  // with it.
  await next.call('POST', `${path}/load`, {}, desk);
  const restored = { restoreState: 'restored', status: 'available' };
  expect(await list(next)).toMatchObject([
    { title: 'Report', ...restored },
    { title: 'Birds', ...restored },
  ]);
  // Both texts are nine characters long, so the size alone doesn't give the change away. The empty
  // object stands for the link, of which nothing is asked here.
  writeFileSync(file, '# Curlews');
  expect(await list(next)).toMatchObject([{ status: 'changed' }, {}]);
  unlinkSync(file);
  expect(await list(next)).toMatchObject([{ status: 'missing' }, {}]);
  // The client that added the link may still remove it, so its ownership has outlived the restart
  // as well.
  expect(await next.call('DELETE', one, undefined, desk)).toMatchObject({ status: 200 });
  expect(await list(next)).toHaveLength(1);
});

test('a subagent is watched at work, and shows the same conversation after a restart', async () => {
  const daemon = await takeDaemon();
  const { body: session } = await daemon.call('POST', '/session', { approvalMode: 'yolo' });
  const path = `/session/${session.sessionId}`;
  writeFileSync(join(home.project, 'tides.txt'), 'High at noon.');
  const isAgent = { lastMessage: 'Find the tides' };
  // The condition leads the second step to the subagent by its prompt. The third step stops after
  // "High tide" until the test releases it, which leaves time to watch the agent in the middle of
  // a message.
  server.addSteps(
    call('agent', { description: 'Look at tides', prompt: 'Find the tides' }),
    { ...call('read_file', { file_path: 'tides.txt' }), text: 'I look. ', when: isAgent },
    { pieces: [{ text: 'High tide' }, { hold: 'agent' }, { text: ' is at noon.' }] },
    { text: 'At noon.' },
  );
  await prompt(daemon, session.sessionId, 'When is high tide?');
  // The third request is the held one: the main agent, the subagent, and the subagent again after
  // reading the file.
  await expect.poll(() => server.requests.length).toBe(3);
  const callId = await readCallId(daemon, path);
  // The way to a subagent leads through the call that started it. The answer gives a session id,
  // under which it can be loaded like a session of its own.
  const { body: found } = await daemon.call('GET', `${path}/subagents/${callId}`);
  expect(found).toMatchObject({ title: 'Look at tides', status: 'running' });
  const watched = `/session/${found.sessionId}`;
  const { body: early } = await daemon.call('POST', `${watched}/load`, {});
  expect(early).toMatchObject({ hasActivePrompt: true, displayName: 'Look at tides' });
  // Opened before the release and from the last event of the load, so that load and stream
  // together make up the conversation without gap or overlap.
  const live = readEvents(
    daemon,
    found.sessionId,
    { 'Last-Event-ID': String(early.lastEventId) },
    ({ type }) => type === 'turn_complete',
  );
  // The words are told before their message is whole.
  const load = async () => JSON.stringify((await daemon.call('POST', `${watched}/load`, {})).body);
  await expect.poll(load).toContain('High tide');
  server.release('agent');
  const events = [...early.compactedReplay, ...early.liveJournal, ...(await live)];
  const shown = describe(events);
  // The last message is one line although it was interrupted by the hold. A piece that came both
  // with the load and in the stream would show here as doubled text.
  expect(shown).toEqual([
    'user: Find the tides',
    'agent: I look. ',
    'Read: tides.txt',
    'read_file: High at noon.',
    'agent: High tide is at noon.',
  ]);
  // A subagent can be watched but not steered: prompting, closing, branching, attachments and
  // pinning all answer as if there were no such session.
  for (const [method, rest, body] of [
    ['POST', '/prompt', { prompt: [{ type: 'text', text: 'x' }] }],
    ['DELETE', '', undefined],
    ['POST', '/branch', {}],
    ['GET', '/attachments', undefined],
    ['PATCH', '/organization', { isPinned: true }],
  ] as const) {
    const answer = await daemon.call(method, watched + rest, body);
    expect([rest, answer.status]).toEqual([rest, 404]);
  }
  expect(await daemon.call('GET', `${path}/subagents/none`)).toMatchObject({
    status: 404,
    body: { code: 'session_not_found', toolCallId: 'none' },
  });
  await expect
    .poll(async () => (await daemon.call('GET', `${path}/status`)).body.hasActivePrompt)
    .toBe(false);
  const next = await shared.restart();
  const { body: later } = await next.call('POST', `${watched}/load`, {});
  expect(later.hasActivePrompt).toBe(false);
  // Before the restart the conversation came partly from live events, now it comes from the replay
  // alone. Both must read the same.
  expect(describe(later.compactedReplay)).toEqual(shown);
  expect((await next.call('GET', `${path}/subagents/${callId}`)).body).toMatchObject({
    status: 'completed',
    sessionId: found.sessionId,
    inputTokens: expect.any(Number),
  });

  const markdown = await next.call('GET', `${path}/export?format=md`);
  // The terminal writes the same document.
  await runTarn(['--resume', session.sessionId, '-p', '/export md'], { home, env: server.env });
  // The project holds no other file ending in .md, so the one found is the one the terminal has
  // just written.
  const written = readdirSync(home.project).find(name => name.endsWith('.md')) ?? 'missing';
  expect(markdown.body).toBe(home.read(written));
  expect(markdown.headers.get('Content-Disposition')).toMatch(
    /^attachment; filename="tarn-session-.*\.md"$/,
  );
  expect(markdown.body).toContain('When is high tide?');
  expect(markdown.body).toContain('Agent: general-purpose: Look at tides');
  await next.call('POST', '/sessions/archive', { sessionIds: [session.sessionId] });
  const archived = `/workspaces/${encodeURIComponent(home.project)}${path}`;
  // Once archived, the session is no longer exported under its usual address. The archive has an
  // address of its own, and the document there must still contain all of the earlier one.
  expect((await next.call('GET', `${archived}/export?format=md`)).status).toBe(409);
  const old = await next.call('GET', `${archived}/archive/export?format=md`);
  expect(old.body).toContain(markdown.body.trim());
});

test('a pull request that was merged elsewhere shows it', async () => {
  await takeDaemon();
  const [sessionId = ''] = writeSessions(1);
  // Written straight to disk as open, while the fake `gh` says merged. The daemon has to find the
  // difference by itself.
  await upsertSessionPr(store.getPrSessionPath(sessionId), { ...PULL_REQUEST, state: 'open' });
  // It looks when it begins, and then now and then.
  const daemon = await shared.restart();
  const readPrs = async () => (await daemon.call('GET', listPath())).body.sessions[0].prs;
  await expect
    .poll(readPrs, { timeout: 30_000 })
    .toMatchObject([{ ...PULL_REQUEST, state: 'merged' }]);
});

/** The id under which clients know the call that has started the agent. */
async function readCallId(daemon: TestDaemon, path: string): Promise<string> {
  // Reads the live journal, so it has to be called while the turn that started the agent is still
  // open. It takes the first tool call found there and fails if there is none.
  const { body } = await daemon.call('POST', `${path}/load`, {});
  const updates = body.liveJournal.map(({ data }: Frame) => data.update);
  return updates.find((update: Frame) => update?.sessionUpdate === 'tool_call').toolCallId;
}

/** What a reader sees: the pieces of one message are one. */
function describe(events: Frame[]): string[] {
  const lines: string[] = [];
  let last: string | undefined;
  for (const { data } of events) {
    if (!data.update) continue;
    const { sessionUpdate: kind, content, title, _meta } = data.update;
    // Other kinds of updates have no speaker, and so they are not taken for text.
    const speaker = { user_message_chunk: 'user', agent_message_chunk: 'agent' }[kind as string];
    // Pieces of one message share a segment id. Unlike `read` in the other test file, which joins
    // by kind and agent, this relies on the id alone.
    const segment = speaker && content.text ? _meta.tarnTranscript.segmentId : undefined;
    // "High tide" and " is at noon." have the same segment and follow each other, so they end up
    // in one line.
    if (segment && segment === last) lines[lines.length - 1] += content.text;
    else if (segment) lines.push(`${speaker}: ${content.text}`);
    if (kind === 'tool_call') lines.push(title);
    // Expects each update of a call to carry a text as its first content, and fails on one that
    // doesn't.
    if (kind === 'tool_call_update') lines.push(`${_meta.toolName}: ${content[0].content.text}`);
    // A call has no segment and so resets this, which lets text after it begin a new line. Events
    // without an update were skipped above and don't break a message.
    last = segment;
  }
  return lines;
}
