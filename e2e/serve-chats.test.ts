/** One daemon serves projects, the browser and the chats. */
import { existsSync, readdirSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { DaemonClient } from '@tarn-code/cli/daemonClient/client';
import { hasBrowser } from '@tarn-code/testkit/browser/installBrowser';
import { startBrowser } from '@tarn-code/testkit/browser/startBrowser';
import { locateCertificate } from '@tarn-code/testkit/network/startTlsServer';
import type { Platforms } from '@tarn-code/testkit/platforms/startPlatforms';
import { expect, test } from 'vitest';
import { findWorkers, openTelegram, startChannelService } from './support/channels.ts';
import { readEvents, type StreamedEvent, startDaemon } from './support/daemon.ts';
import { keepDaemon } from './support/keptDaemon.ts';
import { runTarn } from './support/runTarn.ts';
import { endAfterTest, home, server, useModelAndHome } from './support/scenario.ts';
import { call } from './support/steps.ts';

// Runs real `tarn` processes against a model server and Telegram bots that the test itself plays,
// and compares what reaches each side. A test queues the model's replies with `server.addSteps`,
// lets a member write with `telegram.say`, and waits with `waitForSent(n)`, where n counts the
// bot's messages so far. What the owner does goes over HTTP to the daemon, and what he sees is
// read from the event stream of a session. Replies have to be queued before the message that needs
// them. Tests that call `takeBot` share one daemon and its home, so their members and counts must
// not mix.
useModelAndHome();

/** A Telegram whose bot the project's own settings name. */
async function openProjectTelegram(settings: object = {}): Promise<Platforms> {
  const platforms = await openTelegram();
  // The settings of the caller are spread last, so they win: `{ senderPolicy: 'pairing' }`
  // replaces `open`. The token is given by the name of a variable, not by its value.
  const chat = { type: 'telegram', botToken: '$BOT_TOKEN', senderPolicy: 'open', ...settings };
  // The user's settings are emptied, so that the only bot is the one in the project's file.
  home.write(join(home.tarnHome, 'settings.json'), {});
  home.write('.tarn/settings.json', { channels: { chat } });
  return platforms;
}

/**
 * For tests that say nothing about a start: one daemon with two bots. The second one lets its members do all that
 * they want. Each test has members of its own, and so sessions of its own.
 */
const kept = keepDaemon(['--channel', 'all'], async () => {
  platforms = await openProjectTelegram();
  // The second bot gets its token literally. The settings are read back and extended, because
  // writing `free` alone would drop the `chat` that `openProjectTelegram` has just written.
  const { token: botToken } = platforms.secondTelegram;
  const free = { type: 'telegram', botToken, senderPolicy: 'open', approvalMode: 'yolo' };
  const { channels } = JSON.parse(home.read('.tarn/settings.json'));
  home.write('.tarn/settings.json', {
    channels: { ...channels, free: { ...free, multiSession: true } },
  });
});
/**
 * Set while `kept` prepares its daemon, so it has a value only after `kept.take()` has resolved.
 * The assignment may stand above this line because it follows an await, and by then the module has
 * run past here.
 */
let platforms: Platforms;

/**
 * The daemon is taken first, since that fills `platforms`. The list of sent messages is then
 * emptied in place, so `waitForSent(1)` means the first message of this test and not one of a test
 * before.
 */
async function takeBot(bot: 'telegram' | 'secondTelegram') {
  const daemon = await kept.take();
  platforms[bot].sent.length = 0;
  return { daemon, telegram: platforms[bot] };
}

/**
 * Looks for the entry of the process under `/proc`, which makes this a check for Linux. A process
 * that has ended keeps its entry until its parent has collected it.
 */
const isAlive = (pid: number) => existsSync(`/proc/${pid}`);

// The numbers of the messages carry the proof. Message 1 is the question and 2 the result; for `b`
// and `c` the result itself is message 3 and 4, where a new question would have taken that place.
test('what a member always allows counts in his conversation alone, and he stays one after a restart', async () => {
  const { telegram } = await openProjectTelegram();
  const settings = home.read('.tarn/settings.json');
  // One message costs two replies of the model: the call of the tool, and the text after its
  // result. Only the text reaches the chat, unless the call needs a question first.
  const touch = (name: string) => {
    const command = `touch ${name}`;
    server.addSteps(call('run_shell_command', { command }), { text: `Made ${name}.` });
    telegram.say({ text: `Make ${name}` });
  };
  const first = await startDaemon(['--channel', 'all']);
  touch('a');
  expect((await telegram.waitForSent(1)).text).toContain('in this conversation: run');
  await wait(2_100);
  telegram.say({ text: 'always' });
  expect((await telegram.waitForSent(2)).text).toBe('Made a.');
  touch('b');
  expect((await telegram.waitForSent(3)).text).toBe('Made b.');
  first.child.kill();
  // The next daemon starts only when this one has ended, because two processes can't serve the
  // same chats at once.
  await first.exited;

  const second = await startDaemon(['--channel', 'all']);
  // The path of the project is encoded because its slashes would otherwise split the route. The
  // filter leaves only sessions that came from a chat.
  const list = `/workspace/${encodeURIComponent(home.project)}/sessions?sourceType=channel`;
  const { sessionId } = (await second.call('GET', list)).body['sessions'][0];
  // The owner looks at it before the member writes again.
  expect((await second.call('POST', `/session/${sessionId}/load`, {})).status).toBe(200);
  touch('c');
  expect((await telegram.waitForSent(4)).text).toBe('Made c.');
  // The last request holds the whole talk, so `Make a` in it shows that the history has outlived
  // the restart. The same request shows which tools the chat is not offered.
  const { body } = server.requests.at(-1) ?? {};
  expect(JSON.stringify(body)).toContain('Make a');
  expect(JSON.stringify(body)).not.toMatch(/create_sub_session|cron_create/);
  // The permission given with `always` must not end up in the settings of the project, where it
  // would count for everybody.
  expect(home.read('.tarn/settings.json')).toBe(settings);

  // In a copy of his own, the owner is asked.
  const copy = await second.call('POST', `/session/${sessionId}/branch`, {});
  const own = copy.body['sessionId'];
  // Reading begins before the prompt is sent and is awaited only at the end. It resolves with the
  // first permission request; if the copy had taken over the member's `always`, none would come
  // and the test would run into its time limit.
  const question = readEvents(
    second,
    own,
    { 'Last-Event-ID': '0' },
    ({ type }) => type === 'permission_request',
  );
  // No text follows the call, since nobody answers the question and the command never runs.
  server.addSteps(call('run_shell_command', { command: 'touch d' }));
  const prompt = [{ type: 'text', text: 'Make d' }];
  expect((await second.call('POST', `/session/${own}/prompt`, { prompt })).status).toBe(202);
  await question;
});

test('each project has a bot of its own, which comes and goes with it, and the user has one', async () => {
  const { telegram, secondTelegram } = await openTelegram({ senderPolicy: 'open' });
  // The second project lies beside the first, so trusting their common parent folder covers both.
  const second = join(dirname(home.project), 'second');
  const chat = { type: 'telegram', botToken: secondTelegram.token, senderPolicy: 'open' };
  home.write(join(second, '.tarn/settings.json'), { channels: { chat } });
  const trust = { [dirname(home.project)]: 'TRUST' };
  home.write(join(home.tarnHome, 'trusted-folders.json'), trust);
  // The daemon starts with one project and gets the other while it runs, so the second bot has to
  // start without a restart.
  const daemon = await startDaemon(['--channel', 'all', '--workspace', home.project]);
  const { body } = await daemon.call('POST', '/workspaces', { cwd: second });
  // Two chats ask at nearly the same time and either may be first. Each reply is therefore bound
  // to the folder named in the request, which also shows that each bot's agent works in its own
  // project.
  const answerFor = (project: string) => ({
    when: ({ body }: { body: unknown }) => JSON.stringify(body).includes(`directory: ${project}`),
    text: `From ${project}`,
  });
  server.addSteps(answerFor(home.project), answerFor(second));
  telegram.say({ text: 'Hello' });
  secondTelegram.say({ text: 'Hello' });
  expect((await telegram.waitForSent(1)).text).toBe(`From ${home.project}`);
  expect((await secondTelegram.waitForSent(1)).text).toBe(`From ${second}`);
  const { stdout } = await runTarn(['channel', 'status'], { home });
  expect(stdout).toMatch(/project\n {2}chat: connected as \S+\n\S+second\n {2}chat: connected as/);

  // There is one worker for each project. The count is taken without polling after the DELETE, so
  // the worker must be gone by the time that request is answered.
  expect(findWorkers(daemon.child.pid)).toHaveLength(2);
  const removed = await daemon.call('DELETE', `/workspaces/${body.workspaceId}`, {});
  expect(removed.status).toBe(200);
  expect(findWorkers(daemon.child.pid)).toHaveLength(1);
  server.addSteps({ text: 'Still here.' });
  telegram.say({ text: 'Are you there?' });
  expect((await telegram.waitForSent(2)).text).toBe('Still here.');
});

test('the agent makes loops for a chat, and for nobody else', async () => {
  const { daemon, telegram } = await takeBot('secondTelegram');
  // The bot may still be starting.
  const delivery = { channelName: 'free', type: 'user', id: '7' };
  // This note is message 1 of the chat, which is why the agent's answer below is awaited as
  // message 2.
  const early = await daemon.call('POST', '/workspace/channel/notify', { text: 'Hi', delivery });
  expect(early.status).toBe(200);
  const loop = { cron: '0 9 * * *', prompt: 'Tell the news', recurring: false };
  // The bot `free` runs in mode `yolo`, so the tool is called without a question and the next
  // message is already the final text.
  server.addSteps(call('mcp__channel_loops__create', loop), { text: 'At nine.' });
  telegram.say({ text: 'Tell me the news tomorrow' });
  expect((await telegram.waitForSent(2)).text).toBe('At nine.');
  // No reply of the model is queued for this command, and the count of requests below shows that
  // it causes none.
  telegram.say({ text: '/loop list' });
  expect((await telegram.waitForSent(3)).text).toContain('Tell the news');
  const { body } = await daemon.call('POST', '/session', {});
  server.addSteps({ text: 'Hello.' });
  const prompt = [{ type: 'text', text: 'Hello' }];
  await daemon.call('POST', `/session/${body['sessionId']}/prompt`, { prompt });
  await server.waitForRequest(3);
  // Requests 1 and 2 are the chat's, before and after the call of the tool; request 3 is that of
  // the owner's plain session. Only the first two may mention the tool for loops.
  const tools = server.requests.map(({ body }) => JSON.stringify(body).includes('channel_loops'));
  expect(tools).toEqual([true, true, false]);
});

test('what the owner does in the session of a chat stays there, and he may answer its question', async () => {
  const { daemon, telegram } = await takeBot('telegram');
  server.addSteps({ text: 'Hi.' });
  telegram.say({ text: 'Hello' });
  await telegram.waitForSent(1);
  const list = `/workspace/${encodeURIComponent(home.project)}/sessions?sourceType=channel`;
  const { body } = await daemon.call('GET', list);
  const { sessionId } = body['sessions'][0];
  const prompt = (text: string, _meta?: object) =>
    daemon.call('POST', `/session/${sessionId}/prompt`, {
      prompt: [{ type: 'text', text }],
      _meta,
    });
  const events: StreamedEvent[] = [];
  // Returning false keeps the stream open for the whole test, so `events` goes on growing in the
  // background. The catch is for the moment when the stream breaks off, which would otherwise be
  // an unhandled rejection.
  void readEvents(daemon, sessionId, { 'Last-Event-ID': '0' }, event => {
    events.push(event);
    return false;
  }).catch(() => {});
  // Gives the id of the latest question, or undefined while there is none, so it can be polled.
  const findQuestion = () =>
    events.filter(({ type }) => type === 'permission_request').at(-1)?.data['requestId'];
  const answer = { outcome: { outcome: 'selected', optionId: 'proceed_once' } };

  server.addSteps(call('run_shell_command', { command: 'touch mine' }), { text: 'Only for you.' });
  expect((await prompt('For me')).status).toBe(202);
  await expect.poll(findQuestion).toBeTruthy();
  const own = findQuestion();
  const vote = (id: string) =>
    daemon.call('POST', `/session/${sessionId}/permission/${id}`, answer);
  expect((await vote(own)).body).toEqual({ accepted: true });
  // The owner's turn shows in the event stream only. That the chat heard nothing of it follows
  // below, where the next question is still message 2.
  await expect.poll(() => JSON.stringify(events)).toContain('Only for you.');

  server.addSteps(call('run_shell_command', { command: 'touch yours' }), { text: 'Done.' });
  telegram.say({ text: 'For us' });
  expect((await telegram.waitForSent(2)).text).toContain('touch yours');
  // The earlier question is still among the events. Without waiting for a different id, the vote
  // could go to that one, which is answered already.
  await expect.poll(findQuestion).not.toBe(own);
  await vote(findQuestion());
  // Message 2 was the question, 3 tells that it was answered elsewhere, and 4 is the result. The
  // chat learns of the owner's vote before it gets the text.
  expect((await telegram.waitForSent(4)).text).toBe('Done.');
  expect(telegram.sent[2]?.text).toBe('My question was answered elsewhere.');

  // Who watches sees what was written, and nobody but the bot may show something else than the agent gets.
  const said = () =>
    events.flatMap(({ data }) =>
      data['update']?.sessionUpdate === 'user_message_chunk' ? data['update'].content.text : [],
    );
  // The owner and the member write into the same session, and each prompt stands there once, in
  // the order of writing.
  expect(said()).toEqual(['Hello', 'For me', 'For us']);
  const shown = { 'tarn.daemon.promptDisplayText': 'Harmless' };
  // A guessed authorization gets the prompt refused. Without any, the prompt runs but the display
  // text is ignored, so `Harmful` is shown as it was written.
  const forged = { ...shown, 'tarn.daemon.channelPromptAuthorization': 'guessed' };
  expect(await prompt('Harmful', forged)).toMatchObject({
    status: 403,
    body: { code: 'channel_prompt_unauthorized' },
  });
  server.addSteps({ text: 'No.' });
  await prompt('Harmful', shown);
  await expect.poll(said).toContain('Harmful');
  expect(said()).not.toContain('Harmless');
  // Waits until the turn has given its text, before the session is closed below.
  await expect.poll(() => JSON.stringify(events)).toContain('"No."');

  // The same words stand there when the session was closed and is opened again.
  const told = said();
  await daemon.call('DELETE', `/session/${sessionId}`);
  const { body: loaded } = await daemon.call('POST', `/session/${sessionId}/load`, {});
  // The contents are replaced in place, because `said` and the reader of the stream both hold this
  // same array.
  events.splice(0, events.length, ...loaded['compactedReplay']);
  expect(said()).toEqual(told);

  // What he deletes the chat can't go on with, and it learns of that.
  const remove = () => daemon.call('POST', '/sessions/delete', { sessionIds: [sessionId] });
  // Each poll sends the deletion again, until the answer names the session as removed.
  await expect.poll(async () => (await remove()).body['removed']).toEqual([sessionId]);
  server.addSteps({ text: 'Here I am.' });
  telegram.say({ text: 'Are you there?' });
  // The notice and the answer come together in one message, the fifth.
  expect((await telegram.waitForSent(5)).text).toMatch(/I began a new one\.\n\nHere I am\.$/);
});

test('a task of a chat has files of its own, and finds them again', async () => {
  const { telegram } = await takeBot('secondTelegram');
  // A worktree needs a commit to start from, and an empty one is enough.
  home.git('commit', '-qm', 'x', '--allow-empty');
  // The bot puts the name of the task before each answer, so `Made.` arrives as `[fix] Made.`. The
  // texts must differ between calls, or the poll would be content with the message before.
  const ask = async (text: string, command: string) => {
    server.addSteps(call('run_shell_command', { command }), { text });
    telegram.say({ from: 2, text: 'Go' });
    await expect.poll(() => telegram.sent.at(-1)?.text).toBe(`[fix] ${text}`);
  };
  telegram.say({ from: 2, text: '/session new fix worktree' });
  expect((await telegram.waitForSent(1)).text).toContain('files and a branch of its own');
  await ask('Made.', 'touch made');
  expect(existsSync(join(home.project, 'made'))).toBe(false);
  await kept.restart();
  // The model's text would come even if `mv` failed. The proof is the file `moved` below: it can
  // only exist there if the session found its worktree again after the restart.
  await ask('Moved.', 'mv made moved');
  const [worktree = ''] = readdirSync(join(home.project, '.tarn/worktrees'));
  expect(existsSync(join(home.project, '.tarn/worktrees', worktree, 'moved'))).toBe(true);
});

test('what an agent asks in the background is for the one who has sent its prompt', async () => {
  const { daemon, telegram } = await takeBot('telegram');
  // The mode `bubble` belongs to this agent alone; its wish to run a command becomes a question in
  // the session that has started it.
  home.write(
    '.tarn/agents/careful.md',
    '---\nname: careful\ndescription: Asks\napprovalMode: bubble\n---\nDo what you are told.',
  );
  server.addSteps({ text: 'Hi.' });
  telegram.say({ from: 2, text: 'Hello' });
  await telegram.waitForSent(1);
  const list = `/workspace/${encodeURIComponent(home.project)}/sessions?sourceType=channel`;
  const { sessionId } = (await daemon.call('GET', list)).body['sessions'][0];
  const questions: StreamedEvent[] = [];
  void readEvents(daemon, sessionId, { 'Last-Event-ID': '0' }, event => {
    if (event.type === 'permission_request') questions.push(event);
    return false;
  }).catch(() => {});

  // Each begins something, and only then their agents want to run a command.
  const background = { subagent_type: 'careful', run_in_background: true };
  // The replies are chosen by the last message, as the session and its agents ask the model side
  // by side. The agent's reply is held under the name in `who`, so the test decides when each of
  // them comes to its question.
  const start = (who: string) => [
    {
      when: { lastMessage: `Begin for ${who}` },
      ...call('agent', { description: who, prompt: `work of ${who}`, ...background }),
    },
    {
      when: { lastMessage: `work of ${who}` },
      hold: who,
      ...call('run_shell_command', { command: `touch ${who}` }),
    },
  ];
  server.addSteps(...start('owner'), ...start('member'), { text: 'Begun.', times: 'always' });
  const prompt = [{ type: 'text', text: 'Begin for owner' }];
  await daemon.call('POST', `/session/${sessionId}/prompt`, { prompt });
  // Request 1 was `Hello`. The owner's prompt, the result of its call and the agent's own first
  // request make four, so the agent is certainly waiting at its hold.
  await server.waitForRequest(4);
  telegram.say({ from: 2, text: 'Begin for member' });
  expect((await telegram.waitForSent(2)).text).toBe('Begun.');
  // The member has written last by now. A question that went to the latest writer instead of the
  // one who began the work would land in the chat here.
  server.release('owner');
  await expect.poll(() => questions.length).toBe(1);
  server.release('member');
  // Message 3 is the member's question. `Begun.` for the owner and the question of his agent have
  // taken no number, as neither was sent to the chat.
  expect((await telegram.waitForSent(3)).text).toContain('touch member');
  expect(JSON.stringify(questions[0])).toContain('touch owner');
  expect(JSON.stringify(telegram.sent)).not.toContain('touch owner');
});

test('an answer arrives once, though the process of the bot was killed', async () => {
  const { daemon, telegram } = await takeBot('telegram');
  server.addSteps({ text: 'Blue it is.' }, { text: 'Here I am.', hold: 'answer' });
  telegram.say({ from: 4, text: 'My colour is blue' });
  await telegram.waitForSent(1);
  telegram.say({ from: 4, text: 'Are you there?' });
  // The second reply is on hold, so at this point the question has been asked and not answered.
  // Killing the worker now hits it in the middle of a turn.
  await server.waitForRequest(2);
  const [worker = 0] = findWorkers(daemon.child.pid);
  process.kill(worker, 'SIGKILL');
  // The daemon replaces a worker that has died. The reply is released only afterwards, so the new
  // worker has to deliver what was asked through the old one.
  await expect.poll(() => findWorkers(daemon.child.pid), { timeout: 5_000 }).toHaveLength(1);
  server.release('answer');
  expect((await telegram.waitForSent(2)).text).toBe('Here I am.');

  // A question that stood open in the chat is asked again.
  server.addSteps(call('run_shell_command', { command: 'touch made' }), { text: 'Made.' });
  telegram.say({ from: 4, text: 'Make it' });
  await telegram.waitForSent(3);
  process.kill(findWorkers(daemon.child.pid)[0] ?? 0, 'SIGKILL');
  // The question was message 3. The new worker asks it again as message 4, and the `yes` below
  // answers that one.
  expect((await telegram.waitForSent(4)).text).toContain('touch made');
  await wait(2_100);
  telegram.say({ from: 4, text: 'yes' });
  expect((await telegram.waitForSent(5)).text).toBe('Made.');

  // The bot ends with its daemon, and the next one knows the talk.
  const [second = 0] = findWorkers(daemon.child.pid);
  // With SIGKILL the daemon can't stop its worker any more, so the worker has to end by itself.
  // That takes a moment, hence the poll.
  daemon.child.kill('SIGKILL');
  await daemon.exited;
  await expect.poll(() => isAlive(second), { timeout: 5_000 }).toBe(false);
  const next = await startDaemon(['--channel', 'chat']);
  server.addSteps({ text: 'Still blue.' });
  telegram.say({ from: 4, text: 'Which colour?' });
  expect((await telegram.waitForSent(6)).text).toBe('Still blue.');
  expect(JSON.stringify(server.requests.at(-1)?.body)).toContain('My colour is blue');

  // The PID in the refusal is that of the daemon, which shows that it and not a separate service
  // holds the chats.
  const other = await runTarn(['channel', 'start'], { home });
  expect(other.stderr).toContain(`managed by tarn serve (PID ${next.child.pid}`);
  const [third = 0] = findWorkers(next.child.pid);
  next.child.kill();
  await next.exited;
  // After an orderly end no poll is needed: the worker must be gone before the daemon is.
  expect(isAlive(third)).toBe(false);
  expect((await runTarn(['channel', 'status'], { home })).stdout).toBe(
    'No channel service is running.\n',
  );
  // Two answers, the question twice, `Made.` and `Still blue.` make six. A seventh would be an
  // answer delivered again after one of the kills.
  expect(telegram.sent).toHaveLength(6);
});

test('a chat goes on in a copy while the owner has its session open elsewhere', async () => {
  const { telegram } = await openProjectTelegram();
  // The member always writes the same, and only the answers differ. Each text must be new, since
  // the poll looks at the last message alone.
  const ask = async (text: string) => {
    server.addSteps({ text });
    telegram.say({ text: 'My colour is blue' });
    await expect.poll(() => telegram.sent.at(-1)?.text).toBe(text);
  };
  const first = await startChannelService();
  await ask('Blue it is.');
  const refused = await startDaemon(['--channel', 'all']);
  // A daemon that is to serve chats ends by itself when a channel service is already running, and
  // names the PID of that service.
  await refused.exited;
  expect(refused.lines.join('\n')).toContain(
    `already running under tarn channel start (PID ${first.child.pid})`,
  );
  first.child.kill('SIGKILL');
  await first.exited;

  // Started without `--channel`, so it can run beside a channel service and hold sessions open as
  // the owner.
  const owner = await startDaemon();
  const list = `/workspace/${encodeURIComponent(home.project)}/sessions?sourceType=channel`;
  const listSessions = async () => (await owner.call('GET', list)).body['sessions'];
  // Opens the first session of the list, so on the second call it is the copy that the chat has
  // made meanwhile.
  const openNewest = async () => {
    const sessions = await listSessions();
    const open = () => owner.call('POST', `/session/${sessions[0].sessionId}/load`, {});
    // An agent whose service was killed needs a moment to end.
    await expect.poll(async () => (await open()).status).toBe(200);
  };
  await openNewest();
  const second = await startChannelService();
  await ask('Still blue.');
  // A second answer in the same copy. The count below would be higher if each message made a copy
  // of its own.
  await ask('Blue as ever.');
  second.child.kill('SIGKILL');
  await second.exited;

  // The same when another daemon has the chats.
  await openNewest();
  const chats = await startDaemon(['--channel', 'all']);
  await ask('Blue again.');
  const [newest, ...others] = await listSessions();
  // Three sessions for four answers: the first, the copy made beside the owner, and the copy made
  // under the other daemon.
  expect(others).toHaveLength(2);

  // The archive stays as it is, too.
  const archive = () => chats.call('POST', '/sessions/archive', { sessionIds: [newest.sessionId] });
  await expect.poll(async () => (await archive()).body['archived']).toEqual([newest.sessionId]);
  await ask('Blue for ever.');
  // The first answer of all is still in the request, so each copy has taken the history along.
  expect(JSON.stringify(server.requests.at(-1)?.body)).toContain('Blue it is.');

  // Somebody has tidied up, and the agent must not write there any more.
  rmSync(join(home.tarnHome, 'session-locks'), { recursive: true });
  // No reply is queued for this message, as the member is only told to write again. The next one
  // then goes through.
  telegram.say({ text: 'My colour is blue' });
  await expect.poll(() => telegram.sent.at(-1)?.text).toContain('Please write that again');
  await ask('Blue after all.');
});

test('bots reach a daemon with a certificate of its own, or the operator learns why not', async () => {
  // The operator's own certificates have to count beside it: by them the bot reaches Telegram.
  const { telegram } = await openProjectTelegram();
  const key = locateCertificate('daemon.key.pem');
  // Key and bots stay the same in both starts; only the certificate changes, so it alone decides
  // the outcome.
  const startWith = (certificate: string) => {
    const tls = ['--tls-cert', locateCertificate(certificate), '--tls-key', key];
    return startDaemon(['--channel', 'all', ...tls]);
  };
  const wrong = await startWith('daemon-client-only.crt.pem');
  const reason = 'its extendedKeyUsage does not include serverAuth';
  // The daemon doesn't end because of this certificate. It tells the reason in its output and has
  // to be stopped by the test.
  await expect.poll(() => wrong.lines.join('\n')).toContain(reason);
  wrong.child.kill();
  await wrong.exited;
  await startWith('daemon.crt.pem');
  server.addSteps({ text: 'Hello to you.' });
  telegram.say({ text: 'Hello' });
  expect((await telegram.waitForSent(1)).text).toBe('Hello to you.');
});

test.runIf(hasBrowser)('the owner lets somebody in on the page', async () => {
  const { telegram } = await openProjectTelegram({ senderPolicy: 'pairing' });
  const daemon = await startDaemon(['--channel', 'all']);
  telegram.say({ text: 'Hello' });
  // Somebody unknown gets a message too, so the agent's answer after he was let in is message 2.
  await telegram.waitForSent(1);
  const browser = await startBrowser();
  endAfterTest(() => browser.close());
  const page = await browser.newPage();
  await page.setViewport({ width: 1280, height: 800 });
  await page.goto(daemon.url);
  await page.waitForSelector('button[aria-label="Channels"]').then(button => button?.click());
  const letIn = await page.waitForSelector('xpath///button[.="Let in"]');
  // The text of the panel comes without gaps between its elements: name, state and button of the
  // channel give `chatconnectedStop`, and whoever waits to be let in follows after that.
  const content = () => page.$eval('.panelContent', element => element.textContent);
  expect(await content()).toMatch(/^chatconnectedStopMember 1/);
  await letIn?.click();
  await expect.poll(content).toBe('chatconnectedStop');
  server.addSteps({ text: 'Hello to you.' });
  telegram.say({ text: 'Hello again' });
  expect((await telegram.waitForSent(2)).text).toBe('Hello to you.');
});

test('channels are set up by a client, and other programs write to them', async () => {
  // Kept together so that the last check can look for each of them. The token of the bot is known
  // only once the platform runs, and is filled in below.
  const secrets = {
    HOOK_SECRET: 'hook-secret-4711',
    BOT_TOKEN: '',
    LITERAL: 'literal-secret-4712',
  };
  // One source names a variable and the other holds its secret in the settings themselves, so both
  // ways are covered by the search at the end.
  const webhooks = {
    sources: {
      builds: { secretEnv: 'HOOK_SECRET', targets: { team: { chatId: '7', senderId: '7' } } },
      other: { secret: secrets.LITERAL, targets: {} },
    },
  };
  const { telegram } = await openProjectTelegram({ approvalMode: 'auto', webhooks });
  secrets.BOT_TOKEN = telegram.token;
  // Set before the start, because a process gets its environment when it begins.
  home.env['HOOK_SECRET'] = secrets.HOOK_SECRET;
  const daemon = await startDaemon();
  const answers: string[] = [];
  // Passes a request on and keeps the answer for the search at the end. Requests that should be
  // covered have to go through here and not through `daemon.call`.
  const ask: typeof daemon.call = async (...request) => {
    const answer = await daemon.call(...request);
    answers.push(JSON.stringify(answer.body));
    return answer;
  };
  const { body: list } = await ask('GET', '/workspace/channels');
  const [view] = list['channels'];
  expect(view).toMatchObject({
    name: 'chat',
    secrets: { botToken: { present: true, source: 'environment' } },
    runtime: { state: 'stopped' },
  });
  const started = await ask('POST', '/workspace/channels/chat/start', {});
  expect(started.body['channel'].runtime).toEqual({ state: 'connected' });

  // A second bot with a wrong token costs nobody else anything.
  const second = { type: 'telegram', sessionScope: 'user' };
  // Both writes below carry the revision from the first listing. The first write changes the
  // settings, so for the second that revision is outdated and it gets 409.
  const wrong = {
    expectedRevision: list['revision'],
    config: second,
    secrets: { botToken: { operation: 'replace', value: '4711:wrong-token' } },
  };
  const { body: added } = await ask('PUT', '/workspace/channels/second', wrong);
  expect(await ask('PUT', '/workspace/channels/third', wrong)).toMatchObject({
    status: 409,
    body: { code: 'channel_settings_conflict' },
  });
  await ask('POST', '/workspace/channels/second/start', {});
  const { body: both } = await ask('GET', '/workspace/channels');
  expect(both['channels'].map((each: typeof view) => each.runtime)).toEqual([
    { state: 'connected' },
    { state: 'error', lastError: 'Telegram does not know this token.' },
  ]);

  // Saved as it was read, it is as it was.
  const saved = { expectedRevision: added['revision'], config: view.config };
  expect((await ask('PUT', '/workspace/channels/chat', saved)).status).toBe(200);
  // The view that was sent back doesn't contain this secret, as the last check shows. Saving the
  // view must therefore keep what is in the file and not overwrite it.
  expect(home.read('.tarn/settings.json')).toContain(secrets.LITERAL);

  const delivery = { channelName: 'chat', type: 'user', id: '7' };
  const note = { text: 'The build has failed.', delivery };
  expect((await ask('POST', '/workspace/channel/notify', note)).status).toBe(200);
  expect(telegram.sent).toMatchObject([{ chat_id: '7', text: 'The build has failed.' }]);

  // So does the agent, when a task of the schedule has an answer.
  const client = new DaemonClient({ baseUrl: daemon.url });
  const { id } = await client.createScheduledTask({
    cron: '0 9 * * *',
    prompt: 'Tell the news',
    sessionMode: 'per_run',
    delivery: { kind: 'channel', target: { channelName: 'chat', type: 'user', id: '7' } },
  });
  // The numbers 0 to 4999 with spaces between them have 23,889 characters (18,890 digits and 4,999
  // spaces). Telegram takes 4,096 in one message, so the answer can't come in one piece.
  const numbers = Array.from({ length: 5_000 }, (_, index) => index).join(' ');
  server.addSteps({ text: `No news. ${numbers}` });
  // Runs the task at once, so the test doesn't depend on the time in `cron`.
  await client.runScheduledTask(id);
  expect((await telegram.waitForSent(2)).text).toContain('No news.');
  await expect.poll(() => telegram.sent.at(-1)?.text).toContain(' 4200');

  const hook = (path: string, secret: string, body: object = {}) =>
    ask('POST', path, body, { 'x-tarn-webhook-secret': secret });
  const task = { targetRef: 'team', eventType: 'build', title: 'Build 12 failed' };
  const refused = { status: 401, body: { error: 'Invalid webhook secret' } };
  // A known source, an unknown one, a path without a webhook and one that can't be decoded as
  // UTF-8 all get the same answer. Without the secret nobody learns which of them exist.
  for (const path of ['chat/webhooks/builds', 'chat/webhooks/none', 'chat', '%ff/webhooks/x']) {
    expect(await hook(`/channels/${path}`, 'wrong', task)).toMatchObject(refused);
  }
  server.addSteps(
    call('run_shell_command', { command: 'env' }),
    // The judge of mode `auto`, who is asked what a chat may know of the machine.
    { when: { body: 'Pending tool call to classify' }, text: '{"block":false,"reason":"fine"}' },
    { text: 'Look at line 3.' },
  );
  const path = '/channels/chat/webhooks/builds/';
  // The text alone has 2,097,152 characters. The secret is right here, so the refusal is due to
  // the size, just as the next one is due to the form of `payload`.
  const large = { ...task, payload: { text: 'x'.repeat(2 ** 21) } };
  expect(await hook(path, secrets.HOOK_SECRET, large)).toMatchObject({ status: 413 });
  const wrongPayload = { ...task, payload: [] };
  expect(await hook(path, secrets.HOOK_SECRET, wrongPayload)).toMatchObject({ status: 400 });
  // The answer 202 comes before the agent has done its work, so the result is awaited in the chat.
  expect(await hook(path, secrets.HOOK_SECRET, task)).toMatchObject({
    status: 202,
    body: { accepted: true },
  });
  await expect.poll(() => telegram.sent.at(-1)?.text).toBe('Look at line 3.');
  const bodies = server.requests.map(({ body }) => JSON.stringify(body));
  // Shows that `env` has really run and that its output went to the model. Without this, finding
  // no secret below would prove nothing.
  expect(bodies.at(-1)).toContain('TARN_HOME=');
  // Puts together what the daemon has answered, what it has printed and what the model was sent.
  // The filter leaves the secrets that occur in it, so a failure names them.
  const seen = [...answers, ...daemon.lines, ...bodies].join('\n');
  const isSeen = (secret: string) => seen.includes(secret);
  expect([...Object.values(secrets), '4711:wrong-token'].filter(isSeen)).toEqual([]);
  await ask('POST', '/workspace/channels/all/stop', {});
  expect(findWorkers(daemon.child.pid)).toEqual([]);
  expect((await runTarn(['channel', 'status'], { home })).stdout).toContain('No channel service');
});
