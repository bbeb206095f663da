/** Clients of `tarn serve` steer a live session: how it works, what it is asked beside its work, where it goes on. */

import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { SessionService } from '@tarn-code/core/sessions/store/sessionService';
import type { Frame } from '@tarn-code/testkit/acp/acpClient';
import { toolServerProgram } from '@tarn-code/testkit/mcp/toolServerProgram';
import { expect, test } from 'vitest';
import { readEvents, type StreamedEvent, startDaemon, type TestDaemon } from './support/daemon.ts';
import { keepDaemon } from './support/keptDaemon.ts';
import { forgetTrust, home, server, useModelAndHome } from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';

// Sessions of a daemon are steered over HTTP while a scripted model answers, and the tests compare
// the answers, the event streams and what the model was sent. A prompt is answered with the id of
// the last event before its turn, and reading the stream from there to the turn's end is how a
// test waits. Where something must happen during a turn, a step of the model is held until
// `release`. Steps have to be added before the prompt that uses them.
useModelAndHome();
/**
 * Shared by the tests that take it. Those that first write settings or forget the trust start
 * their own, since a daemon already running would have begun without that.
 */
const kept = keepDaemon(['--session-shell']);

const text = (words: string) => ({ prompt: [{ type: 'text', text: words }] });
/**
 * A failed turn counts as an end too; otherwise a reader would wait for a completion that never
 * comes.
 */
const isEnd = ({ type }: StreamedEvent) => type === 'turn_complete' || type === 'turn_error';

/** Opens a session in which `say` waits for the end of its turn. */
async function openSession(daemon: TestDaemon, body: object = {}, clientId?: string) {
  const headers = clientId === undefined ? {} : { 'X-Tarn-Client-Id': clientId };
  const { body: session } = await daemon.call('POST', '/session', body, headers);
  const { sessionId } = session;
  // `more` replaces the headers of the session and isn't added to them. Leaving it out, or giving
  // `undefined`, keeps the client's id, while `{}` sends none.
  const send = (method: string, path: string, given?: object, more: object = headers) =>
    daemon.call(method, `/session/${sessionId}${path}`, given, more);
  // Events that came between the prompt and this read are sent again from the given id, so none
  // are missed by subscribing late.
  const readFrom = (id: number, isDone: (event: StreamedEvent) => boolean) =>
    readEvents(daemon, sessionId, { 'Last-Event-ID': `${id}` }, isDone);
  // Reading starts at the id from the prompt's own answer. From an earlier one, the end of a
  // former turn would be taken for the end of this one.
  const say = async (words: string) => {
    const { body: admitted } = await send('POST', '/prompt', text(words));
    await readFrom(admitted.lastEventId, isEnd);
  };
  return { sessionId, send, say, readFrom };
}

/**
 * Events without text, or with an empty one, vanish: `flatMap` flattens the empty list to nothing.
 */
const wordsOf = (replay: Frame[]) => replay.flatMap(({ data }) => data.update?.content?.text || []);

test('model, effort, mode and name change while a turn runs, and every client hears of each once', async () => {
  // With these two efforts `high` can be chosen below and `heroic` can't.
  const reasoning = { thinking: true, disableField: 'reasoning_effort', efforts: ['low', 'high'] };
  const model = { baseUrl: server.baseUrl, capabilities: { reasoning } };
  home.write(join(home.tarnHome, 'settings.json'), {
    modelProviders: {
      openai: ['scripted-model', 'other-model'].map(id => ({ id, ...model })),
    },
  });
  const daemon = await startDaemon();
  const { send, readFrom } = await openSession(daemon, {}, 'desk');
  // The first turn stays open until `release`, so all changes up to there meet a running turn. The
  // second step is for the prompt at the end.
  server.addSteps({ ...DONE, hold: 'first' }, DONE);
  const { body: first } = await send('POST', '/prompt', text('One'));
  // Only when the request has reached the model is the turn surely under way.
  await expect.poll(() => server.requests.length).toBe(1);

  const { body: before } = await send('GET', '/context');
  const models = before.state.models.availableModels.map(({ modelId }: Frame) => modelId);
  // The id that clients use is looked up rather than written out, as it may hold more than the
  // name that the model's server gets.
  const modelId = models.find((id: string) => id.includes('other-model'));
  // Sent together to show that the one bad wish doesn't spoil the other three. The answers keep
  // the order of this list, whichever comes first, so they can be checked by position.
  const changes = await Promise.all([
    send('POST', '/config-option', { configId: 'reasoning_effort', value: 'heroic' }),
    send('POST', '/model', { modelId }),
    send('POST', '/approval-mode', { mode: 'auto-edit', persist: true }),
    send('PATCH', '/metadata', {
      displayName: 'Plovers',
      pr: { number: 7, url: 'https://git.example/a/b/pull/7' },
    }),
  ]);
  expect(changes.map(({ status }) => status)).toEqual([400, 200, 200, 200]);
  expect(changes[2]?.body).toMatchObject({ previous: 'default', next: 'auto-edit' });
  expect(changes[3]?.body).toMatchObject({ displayName: 'Plovers', prs: [{ number: 7 }] });
  const effort = { configId: 'reasoning_effort', value: 'high' };
  expect(await send('POST', '/config-option', effort)).toMatchObject({
    status: 200,
    body: {
      configOptions: expect.arrayContaining([
        expect.objectContaining({ id: 'reasoning_effort', currentValue: 'high' }),
      ]),
      persisted: false,
    },
  });
  server.release('first');
  const events = await readFrom(first.lastEventId, isEnd);
  // The events run from before the changes to the end of the turn. A list must match in length as
  // well, so news sent twice would fail.
  const count = (type: string) => events.filter(event => event.type === type);
  expect(count('model_switched').map(({ data }) => data)).toMatchObject([{ modelId }]);
  expect(count('approval_mode_changed')).toMatchObject([
    { data: { next: 'auto-edit', persisted: true }, originatorClientId: 'desk' },
  ]);
  expect(count('session_metadata_updated')).toHaveLength(1);
  expect(events.at(-1)?.data).toMatchObject({ stopReason: 'end_turn' });
  expect(readFileSync(join(home.project, '.tarn', 'settings.json'), 'utf8')).toContain('auto-edit');

  const { body: second } = await send('POST', '/prompt', text('Two'));
  await readFrom(second.lastEventId, isEnd);
  // What changed during the first turn must show in the request of the next.
  expect(server.requests.at(-1)?.body).toMatchObject({
    model: 'other-model',
    reasoning_effort: 'high',
  });
});

test('back to the second prompt, with its files, for all clients and for one that joins later', async () => {
  const daemon = await kept.take();
  const { sessionId, say, send, readFrom } = await openSession(daemon, { approvalMode: 'yolo' });
  const file = join(home.project, 'f');
  // Every round takes two steps, the write and the closing words, and overwrites the same file.
  // Its content therefore tells which turn it was left at.
  for (const word of ['one', 'two', 'three']) {
    server.addSteps(call('write_file', { file_path: file, content: word }), {
      text: `Is ${word}.`,
    });
    await say(`Write ${word}`);
  }
  const { body: known } = await send('GET', '/rewind/snapshots');
  const prompts = known.snapshots.map(({ promptId }: Frame) => promptId);
  expect(prompts).toHaveLength(3);
  // Loading also tells the id of the latest event, so the read further down begins right before
  // the rewind.
  const { body: status } = await daemon.call('POST', `/session/${sessionId}/load`, {});
  const rewound = await send('POST', '/rewind', { promptId: prompts[1] });
  expect(rewound).toMatchObject({ status: 200, body: { rewound: true, filesChanged: [file] } });
  // Going back to a prompt means to the moment before it: the second one wrote `two`, so `one` is
  // back. Turns are counted from 0, hence the index 1 below.
  expect(readFileSync(file, 'utf8')).toBe('one');
  const told = await readFrom(status.lastEventId, ({ type }) => type === 'session_rewound');
  expect(told.at(-1)?.data).toMatchObject({ promptId: prompts[1], targetTurnIndex: 1 });
  const { body: joined } = await daemon.call('POST', `/session/${sessionId}/load`, {});
  expect(wordsOf(joined.compactedReplay)).toEqual(['Write one', 'Is one.']);
  expect(joined.liveJournal).toEqual([]);

  // To the very beginning, and on from there.
  await send('POST', '/rewind', { promptId: prompts[0], rewindFiles: false });
  expect(existsSync(file)).toBe(true);
  server.addSteps(DONE);
  await say('Anew');
  const { body: anew } = await daemon.call('POST', `/session/${sessionId}/load`, {});
  expect(wordsOf(anew.compactedReplay)).toEqual(['Anew', 'Done.']);
});

test('a branch and a question on the side, while the session is at work', async () => {
  const daemon = await kept.take();
  const { sessionId, say, send, readFrom } = await openSession(daemon);
  server.addSteps({ text: 'Blue.' });
  await say('Which colour?');
  // Bound to the message `Work`, so the question on the side can't use up this step, and held, so
  // the turn is still running when that question comes.
  server.addSteps({ text: 'Late.', hold: 'work', when: { lastMessage: 'Work' } });
  const { body: work } = await send('POST', '/prompt', text('Work'));
  await expect.poll(() => server.requests.length).toBe(2);

  server.addSteps({ text: 'On the side.' });
  expect((await send('POST', '/btw', { question: ' Why? ' })).body).toEqual({
    sessionId,
    answer: 'On the side.',
  });
  const { status, body: branch } = await send('POST', '/branch', { name: 'Other way' });
  expect([status, branch]).toMatchObject([
    200,
    { forkedFrom: sessionId, displayName: 'Other way', attached: false },
  ]);
  // The branch holds what was finished when it was made; the prompt still being worked on isn't
  // part of it.
  expect(wordsOf(branch.compactedReplay)).toEqual(['Which colour?', 'Blue.']);
  const { body: task } = await send('POST', '/side-task', {});
  // A side task knows its parent but starts with an empty conversation, unlike a branch.
  expect(task).toMatchObject({ parentSessionId: sessionId, compactedReplay: [] });
  server.release('work');
  const events = await readFrom(work.lastEventId, isEnd);
  // Both are announced in the stream of the session they came from, in the order they were made.
  expect(events.filter(({ type }) => type === 'session_branched')).toMatchObject([
    { data: { newSessionId: branch.sessionId, displayName: 'Other way' } },
    { data: { newSessionId: task.sessionId } },
  ]);

  server.addSteps(DONE);
  const { body: prompt } = await daemon.call(
    'POST',
    `/session/${branch.sessionId}/prompt`,
    text('And now?'),
  );
  // `readFrom` is tied to the parent, so the branch needs a read of its own.
  await readEvents(daemon, branch.sessionId, { 'Last-Event-ID': `${prompt.lastEventId}` }, isEnd);
  const asked = server.requests.at(-1)?.bodyText;
  expect(asked).toContain('Which colour?');
  // The parent has its late answer by now. The branch must know the shared beginning and nothing
  // that came after it.
  expect(asked).not.toContain('Late.');
});

test('a session that goes on in a subfolder still belongs to its workspace, and comes back there', async () => {
  const daemon = await kept.take();
  const sub = join(home.project, 'sub');
  home.write(join(sub, '.tarn', 'commands', 'sing.md'), 'Sing.');
  // The first one has said nothing before it goes, so its whole transcript is about the subfolder.
  for (const saysFirst of [false, true]) {
    const { sessionId, say, send } = await openSession(daemon);
    // One step per prompt: two when the session speaks before it moves, otherwise one.
    server.addSteps(...(saysFirst ? [DONE] : []), DONE);
    if (saysFirst) await say('Here');
    expect((await send('POST', '/cd', { path: sub })).body).toEqual({ cwd: sub });
    await say('There');
    expect((await send('DELETE', '')).status).toBe(204);
    // The session was closed above, so it has to be found again from the project's daemon although
    // it last worked in the subfolder.
    const loaded = await daemon.call('POST', `/session/${sessionId}/load`, {});
    expect([saysFirst, loaded.status]).toEqual([saysFirst, 200]);
    expect((await send('GET', '/context')).body.workspaceCwd).toBe(sub);
    const { body } = await send('GET', '/supported-commands');
    // This command exists only in the subfolder, so listing it shows that the commands are read
    // from there after the return.
    expect(JSON.stringify(body.availableCommands)).toContain('"sing"');
  }
});

test('a session in a worktree of its own goes on there when the daemon was started anew', async () => {
  const killed = await kept.take();
  // Git needs a commit to base a worktree on, and an empty one will do.
  home.git('commit', '-q', '--allow-empty', '-m', 'start');
  const first = await openSession(killed, { worktree: { slug: 'plover' }, approvalMode: 'yolo' });
  // The file shows the folder twice, by where it lies and by what it says. It is also the
  // uncommitted work over which the reset further down is first refused.
  server.addSteps(call('run_shell_command', { command: 'pwd > here' }), DONE);
  await first.say('Where?');
  const { body: status } = await first.send('GET', '/status');
  expect(status).toMatchObject({ worktreeState: 'persisted-v1', worktree: { slug: 'plover' } });
  const { path } = status.worktree;
  expect(readFileSync(join(path, 'here'), 'utf8').trim()).toBe(path);
  expect(path).not.toBe(home.project);
  const { status: refused, body } = await killed.call('POST', '/session', {
    worktree: { slug: '../x' },
  });
  expect([refused, body.code]).toEqual([400, 'worktree_refused']);

  // Killed without a chance to tidy up, so whatever the new daemon knows of the worktree comes
  // from disk.
  const daemon = await kept.restart('SIGKILL');
  const load = () => daemon.call('POST', `/session/${first.sessionId}/load`, {});
  await expect
    .poll(async () => (await load()).body, { timeout: 20_000 })
    .toMatchObject({
      worktree: { path },
    });

  // The task begins anew, and whoever asks for the old session is sent on.
  const ask = (to: TestDaemon, rest: string, given: object = {}) =>
    to.call('POST', `/session/${first.sessionId}${rest}`, given);
  const here = join(path, 'here');
  const refusal = { status: 409, body: { code: 'worktree_has_work' } };
  expect(await ask(daemon, '/worktree/reset')).toMatchObject(refusal);
  // Nothing has happened to it.
  const { status: open } = await daemon.call('GET', `/session/${first.sessionId}/status`);
  expect(open).toBe(200);
  // The same call as the refused one, now with leave to throw the work away. The folder stays, its
  // contents go, and a new session takes the place of the old.
  const anew = await ask(daemon, '/worktree/reset', { discard: true });
  const replacementSessionId = anew.body.sessionId;
  expect(anew).toMatchObject({
    status: 200,
    body: { supersedes: first.sessionId, worktree: { path }, clientCount: 0 },
  });
  expect(existsSync(here)).toBe(false);
  const moved = {
    status: 409,
    body: { code: 'worktree_session_superseded', replacementSessionId },
  };
  // Prompting and loading the old session both fail, but name the one that replaced it, so a
  // client can follow.
  expect(await ask(daemon, '/prompt', text('x'))).toMatchObject(moved);
  expect(await load()).toMatchObject(moved);

  // As if it had been cut off before its last step.
  daemon.child.kill('SIGKILL');
  // The daemon has to be gone before its file is changed by hand, or it could still write to it.
  await daemon.exited;
  const store = new SessionService(home.project, { runtimeBaseDir: home.tarnHome });
  const sidecar = store.getWorktreeSessionPath(first.sessionId);
  // Without this entry the old session no longer says who replaced it, as if the reset had stopped
  // just short of that. The leftover file stands for a worktree only half cleared.
  const { supersededBy: _cut, ...before } = JSON.parse(readFileSync(sidecar, 'utf8'));
  home.write(sidecar, before);
  writeFileSync(here, 'half');
  const last = await kept.take();
  const interrupted = { status: 409, body: { code: 'worktree_reset_interrupted' } };
  expect(await ask(last, '/load')).toMatchObject(interrupted);
  // It succeeds without `discard` although a file lies there, and with the same replacement as
  // before: the reset is carried to its end, not begun a second time.
  await expect
    .poll(() => ask(last, '/worktree/reset'), { timeout: 20_000 })
    .toMatchObject({ status: 200, body: { sessionId: replacementSessionId, worktree: { path } } });
  expect(existsSync(here)).toBe(false);
});

test('an agent is made ready with the tool servers of its workspace, or says which one fails', async () => {
  const settings = join(home.tarnHome, 'settings.json');
  const post = { command: process.execPath, args: [toolServerProgram, '{}'] };
  home.write(settings, { mcpServers: { post } });
  const daemon = await startDaemon();
  const { body: cold } = await daemon.call('GET', '/workspace/runtime/status');
  // Asked before `ensure`, which would change it: a new daemon has started no tool servers yet.
  expect(cold).toMatchObject({ state: 'cold', capabilities: { mcp: { state: 'not_started' } } });
  const { body: ready } = await daemon.call('POST', '/workspace/runtime/ensure', {});
  expect(ready).toMatchObject({
    runtimeLive: true,
    capabilities: { mcp: { state: 'ready' }, skills: { state: 'ready' } },
  });
  // Even one unknown field is refused, not ignored.
  const { body: refused } = await daemon.call('POST', '/workspace/runtime/ensure', { now: true });
  expect(refused.code).toBe('workspace_runtime_ensure_takes_no_parameters');

  home.write(settings, { mcpServers: { post: { command: 'no-such-program' } } });
  const broken = await startDaemon();
  const { body: failed } = await broken.call('POST', '/workspace/runtime/ensure', {});
  // The failure is reported in the state of the tool servers, and its message names the server
  // from the settings, `post`.
  expect(failed.capabilities.mcp).toMatchObject({
    state: 'error',
    error: { code: 'mcp_prepare_failed', message: expect.stringContaining('post') },
  });
});

test('a session that the model starts tells its parent of the end, also when that was closed meanwhile', async () => {
  const daemon = await kept.take();
  const parent = await openSession(daemon, { approvalMode: 'yolo' });
  const eggs = { prompt: 'Count the eggs', name: 'Eggs' };
  // The first step is bound to the child's prompt and held, so the parent gets the other two in
  // order and ends its turn while the child is still busy.
  server.addSteps(
    { text: 'Three eggs.', hold: 'eggs', when: { lastMessage: 'Count the eggs' } },
    call('create_sub_session', eggs),
    DONE,
  );
  await parent.say('Start it');
  // The id reaches the test only by way of the model: the tool's result, sent back in a later
  // request, holds a link to the new session.
  const asked = server.requests.map(({ bodyText }) => bodyText).join();
  const [, id] = /tarn-session:\/\/([\w-]+)/.exec(asked) ?? [];
  const { body: status } = await daemon.call('GET', `/session/${id}/status`);
  expect(status).toMatchObject({
    parentSessionId: parent.sessionId,
    currentApprovalMode: 'yolo',
    displayName: expect.stringContaining('Eggs'),
  });
  expect((await parent.send('DELETE', '')).status).toBe(204);
  // Added before the release, so that an answer is ready when the news of the child's end wakes
  // the parent.
  server.addSteps({ text: 'Noted.', when: { lastMessage: 'task-notification' } });
  server.release('eggs');
  const told = () => server.requests.find(each => each.lastMessage.includes('task-notification'));
  await expect.poll(told, { timeout: 30_000 }).toBeDefined();
  expect(told()?.lastMessage).toContain('Three eggs.');
  // The parent was closed, yet its first prompt is in this request: the news went to its old
  // conversation, not to an empty one.
  expect(told()?.bodyText).toContain('Start it');
});

test('documents of a session; a wrong wish is refused before anything happens', async () => {
  const daemon = await kept.take();
  const { send } = await openSession(daemon, {}, 'desk');
  const stranger = { 'X-Tarn-Client-Id': 'stranger' };
  const documents = ['context', 'context-usage?detail=true', 'supported-commands', 'lsp', 'stats'];
  // The path is on both sides so that a failure names the document.
  for (const path of [...documents, 'agents', 'hooks']) {
    expect([path, await send('GET', `/${path}`)]).toMatchObject([
      path,
      { status: 200, body: { v: 1 } },
    ]);
  }
  expect((await send('POST', '/shell', { command: 'echo hi' })).body).toMatchObject({
    output: expect.stringContaining('hi'),
    exitCode: 0,
  });
  // The fourth entry replaces the headers of `desk`: `stranger` sends an id that the session
  // doesn't know, `{}` sends none. Rows without it come from `desk` and fail for their body or for
  // the state of the session.
  const rows: [path: string, body: object, code: string | undefined, headers?: object][] = [
    ['/model', {}, 'invalid_request'],
    ['/model', { modelId: 'x' }, 'invalid_client_id', stranger],
    ['/config-option', { configId: 'mode', value: 'yolo' }, 'invalid_request'],
    ['/approval-mode', { mode: 'plan', planMode: true }, 'invalid_plan_mode'],
    ['/approval-mode', { mode: 'yolo' }, 'invalid_client_id', stranger],
    ['/language', { language: 'tlh' }, 'invalid_language'],
    ['/cd', { path: 'sub' }, 'invalid_path'],
    ['/cd', { path: '/' }, 'directory_not_trusted'],
    ['/fork', { directive: ' ' }, 'missing_directive'],
    ['/rewind', { promptId: 'x', rewindFiles: 'false' }, 'invalid_rewind_files_flag'],
    ['/rewind', { promptId: 'x' }, 'prompt_not_found'],
    ['/branch', {}, 'branch_refused'],
    ['/btw', { question: 'x'.repeat(8_001) }, 'invalid_request'],
    ['/shell', { command: 'touch stranger' }, 'missing_client_id', {}],
  ];
  for (const [path, body, code, headers] of rows) {
    const answer = await send('POST', path, body, headers);
    expect([path, body, answer.body.code]).toEqual([path, body, code]);
  }
  // A control character in the name, and a link that isn't a web address.
  for (const metadata of [{ displayName: 'a\u0007' }, { pr: { number: 1, url: 'ftp://x/1' } }]) {
    const answer = await send('PATCH', '/metadata', metadata);
    expect(answer).toMatchObject({ status: 400, body: { code: 'invalid_metadata' } });
  }
  // The refused command would have created this file, so it never ran.
  expect(existsSync(join(home.project, 'stranger'))).toBe(false);
});

test('in a project that the user does not trust, nobody steers with more than the rights of a question', async () => {
  forgetTrust();
  // The shell is switched on here, so the refusal below can't be put down to a missing option.
  const daemon = await startDaemon(['--session-shell']);
  const { send } = await openSession(daemon, {}, 'desk');
  const { status } = await daemon.call('POST', '/session', { approvalMode: 'yolo' });
  expect(status).toBe(403);
  // The last wish asks for the mode the session already has. What is refused there is storing it.
  const wishes: [path: string, body: object][] = [
    ['/shell', { command: 'touch unasked' }],
    ['/fork', { directive: 'Go' }],
    ['/cd', { path: home.home }],
    ['/approval-mode', { mode: 'yolo' }],
    ['/approval-mode', { mode: 'default', persist: true }],
  ];
  for (const [path, body] of wishes) {
    expect([path, (await send('POST', path, body)).status]).toEqual([path, 403]);
  }
  expect(existsSync(join(home.project, 'unasked'))).toBe(false);
  // The same wish as a slash command within a prompt, which is let in as a question would be. Its
  // turn completes, but the mode must be unchanged afterwards.
  await send('POST', '/prompt', { prompt: [{ type: 'text', text: '/approval-mode yolo' }] });
  await expect
    .poll(async () => (await send('GET', '/turns/current')).body)
    .toMatchObject({ state: 'completed' });
  expect((await send('GET', '/status')).body).toMatchObject({ currentApprovalMode: 'default' });
});
