/** Turns that nobody has typed: when they come, for whom they speak, and before whom they wait. */
import { join } from 'node:path';
import { awaitSentCompletionAcceptance } from '@tarn-code/core/tools/subSession/completionDelivery';
import type { AcpTestClient, Frame } from '@tarn-code/testkit/acp/acpClient';
import type { ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import { expect, test } from 'vitest';
import { useAcpScene } from './support/acpClients.ts';
import { takeAgent } from './support/lastingPrograms.ts';
import { call } from './support/steps.ts';

/**
 * Here the agent starts turns by itself: for results of background commands, for notifications
 * from a client and for goals. Tests hold a model answer under a name, let something happen
 * meanwhile, and release it, which fixes an order that would otherwise depend on timing. The
 * number of requests tells how far the agent has come, and their last messages tell what each was
 * about. Steps are used in order across all turns, so one turn too many would take the answer
 * meant for another.
 */
const scene = useAcpScene();
const GUARD = '[Todo Stop Guard]';
const background = (command: string) => call('run_shell_command', { command, is_background: true });
/** A command that ends when the file is there. */
const buildUntil = (file: string) =>
  `echo begun; until [ -e ${file} ]; do sleep 0.1; done; echo built`;
/**
 * The ids are the positions, so `plan('completed')` closes the very item that `plan('pending')`
 * opened.
 */
const plan = (...statuses: string[]) => {
  const todos = statuses.map((status, index) => ({ id: `${index}`, content: 'Item', status }));
  return call('todo_write', { todos });
};
/**
 * This frame comes for turns the agent began itself. Prompts of the user do not add to the count,
 * which is why a test can expect 0 after an answered prompt.
 */
const countEnds = ({ frames }: AcpTestClient) =>
  frames.filter(({ method }) => method === '_tarncode/end_turn').length;
/**
 * The last message of a request is what is new in it: a prompt, a result or a reminder. A missing
 * one becomes '' so that callers can search it.
 */
const listTold = () => scene.server.requests.map(({ lastMessage }) => lastMessage ?? '');
/**
 * Resolves once the agent has accepted the news, which may be long before the model is told.
 * `modelText` goes to the model, and `taskId` is what a repeated notification is recognized by.
 */
const notify = (client: AcpTestClient, sessionId: string, taskId: string) =>
  client.request('tarn/control/session/background_notification', {
    sessionId,
    taskId,
    kind: 'agent',
    status: 'completed',
    modelText: `Result of ${taskId}`,
    displayText: `${taskId} is done`,
  });

test('a result waits behind an open question, and is told when the turn is over', async () => {
  // The executor below runs at once, so this empty function is replaced before anybody can call
  // it.
  let answer = (_outcome: object) => {};
  const question = new Promise<object>(resolve => {
    answer = resolve;
  });
  let isAsked = false;
  const client = await takeAgent(() => {
    isAsked = true;
    return question;
  });
  const { server, home } = scene;
  const { sessionId } = await client.newSession(home.project);
  // The first command goes on in the background for two seconds while the second one raises the
  // question that stays open.
  server.addSteps(
    background('echo built; sleep 2'),
    call('run_shell_command', { command: 'touch x' }),
  );
  server.addSteps({ text: 'Touched.' }, { text: 'Built.' });
  const turn = client.prompt(sessionId, 'Build and touch');
  await client.waitFor(() => isAsked);
  const tasks = () => client.request('tarn/status/session/tasks', { sessionId });
  // The result is ready while the question is still open, so from here on only the agent's own
  // restraint holds it back.
  await expect.poll(async () => (await tasks())['tasks'][0]?.status).toBe('completed');
  answer({ outcome: { outcome: 'selected', optionId: 'proceed_once' } });
  await turn;
  await client.waitFor(() => countEnds(client) === 1);
  expect(client.text()).toMatch(/Touched\..*Built\.\s*$/s);
  // One request each for the background call, the `touch`, 'Touched.' and 'Built.': the result
  // takes a single request after the turn.
  expect(server.requests).toHaveLength(4);
});

test('a user who stops the agent hears no more of the plan, also when a result comes', async () => {
  const client = await takeAgent();
  const { server, home } = scene;
  const { sessionId } = await client.newSession(home.project);
  server.addSteps(plan('pending'), background(buildUntil('stopped')));
  server.addSteps({ text: 'Never sent.', hold: 'stop' }, { text: 'Built.' });
  const turn = client.prompt(sessionId, 'Build it');
  await expect.poll(() => server.requests.length).toBe(3);
  await client.cancel(sessionId);
  expect(await turn).toMatchObject({ stopReason: 'cancelled' });
  // This file ends the loop of the build, whose result then starts a turn though the user has
  // stopped the last one.
  home.write('stopped', '');
  await client.waitFor(() => countEnds(client) === 1);
  expect(client.text()).toContain('Built.');
  expect(listTold().filter(text => text.includes(GUARD))).toEqual([]);
});

test('news about something else come between, and the plan goes on with its own result', async () => {
  const client = await takeAgent();
  const { server, home } = scene;
  const { sessionId } = await client.newSession(home.project);
  server.addSteps(background(buildUntil('old')), { text: 'It runs.' });
  await client.prompt(sessionId, 'Start the old build');
  // With the two requests before, these three make five, the number skipped by `slice(5)` below.
  // No reminder follows 'That too.' while the new build is still running.
  server.addSteps(plan('pending'), background(buildUntil('new')), {
    text: 'That too.',
  });
  await client.prompt(sessionId, 'Start the new build and tidy up');
  server.addSteps({ text: 'The old one.' }, { text: 'The new one.' });
  server.addSteps(plan('completed'), { text: 'Tidy.' });
  // The old build ends first, and it does not belong to the plan. Its turn must therefore end
  // without a reminder.
  home.write('old', '');
  await client.waitFor(() => countEnds(client) === 1);
  home.write('new', '');
  await client.waitFor(() => countEnds(client) === 2);
  const told = listTold().slice(5);
  expect(told.map(text => text.includes(GUARD))).toEqual([false, false, true, false]);
  // Keeps just the texts that close a background answer; an empty list drops the others.
  const answers = client.updates().flatMap(({ content, _meta }) => {
    const { turnId, turnComplete } = _meta?.backgroundTask ?? {};
    return turnId && turnComplete ? [[content.text, turnId]] : [];
  });
  expect(answers.map(([text]) => text.trim())).toEqual(['The old one.', 'The new one.', 'Tidy.']);
  // The answer to the reminder has a turnId of its own, though just two ends were counted.
  expect(new Set(answers.map(([, turnId]) => turnId)).size).toBe(3);
});

test('a result waits for the prompt that waits at the client, and speaks for no prompt', async () => {
  const { server, home } = scene;
  const asked: Frame[] = [];
  // Read anew at each claim, so changing it later changes what the client reports to the agent.
  let hasQueuedPrompt = true;
  const client = await scene.connect({
    isDaemon: true,
    handlers: {
      'tarn/client/claim_continuation': () => ({ claimed: true, hasQueuedPrompt }),
      'tarn/client/tool_guard': request => {
        asked.push(request);
        return { allowed: true };
      },
    },
  });
  const { sessionId } = await client.newSession(home.project);
  // Sends the raw request, as the promptId has to go along in `_meta`. The id is also the text, so
  // it can be found in what the model was told.
  const prompt = (promptId: string) =>
    client.request('session/prompt', {
      sessionId,
      prompt: [{ type: 'text', text: promptId }],
      _meta: { 'tarn.daemon.invocation': { sessionId, promptId } },
    });
  server.addSteps(background('echo built; sleep 2'), { text: 'It runs.', delayMs: 500 });
  await prompt('first');
  server.addSteps({ text: 'Second.', hold: 'second' });
  const second = prompt('second');
  await expect.poll(() => server.requests.length).toBe(3);
  // By now the second prompt has reached the model and nothing waits at the client any more. Its
  // answer is still held, so the result can't start before the steps below are queued.
  hasQueuedPrompt = false;
  server.addSteps(call('run_shell_command', { command: 'echo look' }), { text: 'Built.' });
  server.release('second');
  await second;
  await client.waitFor(() => countEnds(client) === 1);
  expect(listTold()[2]).toContain('second');
  // The background call was made for the prompt 'first'. The call in the turn for the result must
  // carry no promptId, or it would pass as the wish of a prompt that is long over.
  expect(asked.map(({ promptId }) => promptId)).toEqual(['first', undefined]);
});

test('what was accepted while the agent was busy is told after a kill, once', async () => {
  const { server, home } = scene;
  const client = await scene.connect({ isDaemon: true });
  const { sessionId } = await client.newSession(home.project);
  server.addSteps({ text: 'Busy no more.', hold: 'busy' }, { text: 'Lost.', hold: 'dead' });
  const turn = client.prompt(sessionId, 'Work');
  await expect.poll(() => server.requests.length).toBe(1);
  // Accepted while the only running turn is held, so the news can't have been told yet.
  expect(await notify(client, sessionId, 'task-1')).toEqual({ accepted: true });
  server.release('busy');
  await turn;
  // The second request is the turn for the news. It hangs on 'dead', which is never released, so
  // the kill comes before any answer.
  await expect.poll(() => server.requests.length).toBe(2);
  // SIGKILL leaves no time for saving, so what was accepted must be on disk already.
  client.child.kill('SIGKILL');
  await client.ended;

  // The first round finds the news unanswered and tells it again right after loading. The second
  // finds it settled and starts no turn.
  for (const answer of ['So it is done.', undefined]) {
    const next = await scene.connect({ isDaemon: true });
    // Queued before loading, because the turn for the news starts without a prompt.
    if (answer) server.addSteps({ text: answer });
    await next.request('session/load', { sessionId, cwd: home.project, mcpServers: [] });
    if (answer) await next.waitFor(() => countEnds(next) === 1);
    // The repeat is accepted like the first one, but must not reach the model a second time.
    expect(await notify(next, sessionId, 'task-1')).toEqual({ accepted: true });
    server.addSteps({ text: 'Yes.' });
    await next.prompt(sessionId, 'Still there?');
    const body = JSON.stringify(server.requests.at(-1)?.body);
    // Splitting at a text that occurs once gives two parts; 3 would mean it was told twice.
    expect(body.split('Result of task-1')).toHaveLength(2);
    expect(countEnds(next)).toBe(answer ? 1 : 0);
    await next.close();
  }
});

test('a session hears of the end of another one that it has started, as long as it is there', async () => {
  const { server, home } = scene;
  // Keeps the resolvers of the unanswered requests, so that the test can answer one after the turn
  // that asked is cancelled.
  const started: Array<(answer: object) => void> = [];
  const client = await scene.connect({
    isDaemon: true,
    handlers: {
      'tarn/client/create_sub_session': () => new Promise(resolve => started.push(resolve)),
    },
  });
  const { sessionId } = await client.newSession(home.project);
  server.addSteps(call('create_sub_session', { prompt: 'Write the tests', wait: true }));
  const turn = client.prompt(sessionId, 'Have tests written');
  await expect.poll(() => started.length).toBe(1);
  await client.cancel(sessionId);
  expect(await turn).toMatchObject({ stopReason: 'cancelled' });
  // It has come to be all the same.
  started[0]?.({ sessionId: 'sub-1', stopReason: 'end_turn' });

  // Stands in for the parent session and passes notifications on to the agent.
  const parent = {
    enqueueBackgroundNotification: (notification: object) =>
      client
        .request<{ accepted: boolean }>(
          'tarn/control/session/background_notification',
          notification,
        )
        .catch(error => {
          // A session that is gone becomes undefined, which ends in 'missing' below. Other errors
          // are thrown on, so that a real failure does not look like a closed session.
          if (!String(error).includes('Session not found')) throw error;
          return undefined;
        }),
  };
  const deliver = (taskId: string) =>
    awaitSentCompletionAcceptance(
      parent,
      { parentId: sessionId, taskId },
      {
        sessionId,
        taskId,
        kind: 'agent',
        status: 'completed',
        modelText: 'The tests are written.',
        displayText: 'Tests: done',
      },
      { signal: new AbortController().signal, deadline: Date.now() + 5_000 },
    );
  server.addSteps({ text: 'Busy no more.', hold: 'busy' }, { text: 'They are written.' });
  const work = client.prompt(sessionId, 'Work');
  // The first request was the call that started the other session, so the second one is 'Work',
  // held while the news is delivered.
  await expect.poll(() => server.requests.length).toBe(2);
  expect(await deliver('sub-1')).toBe('accepted');
  server.release('busy');
  await work;
  await client.waitFor(() => countEnds(client) === 1);
  expect(client.text()).toMatch(/They are written\.$/);
  await client.request('session/close', { sessionId });
  // The parent is closed now, so there is nobody left to accept the news.
  expect(await deliver('sub-2')).toBe('missing');
});

/**
 * The single quotes keep the shell from eating the double quotes of the JSON.
 */
const HOOK = `echo '{"decision":"block","reason":"Not yet"}'`;

test('hooks that never let the agent stop are reported with the goal, which rests in the end', async () => {
  const { server, home } = scene;
  home.write(join(home.tarnHome, 'settings.json'), {
    hooks: { Stop: [{ hooks: [{ type: 'command', command: HOOK }] }] },
  });
  const client = await scene.connect();
  const { sessionId } = await client.newSession(home.project);
  // The hook sends the agent back again and again, so the number of answers needed is left open.
  server.addSteps({ text: 'Done.', times: 'always' });
  const request = { action: 'create', objective: 'the wall stands' };
  await client.request('tarn/control/session/goal', { sessionId, request });
  await client.waitFor(() => countEnds(client) === 1);
  const metas = client.updates().flatMap(({ _meta }) => _meta ?? []);
  const loops = metas.flatMap(({ stopHookLoop }) => stopHookLoop ?? []);
  // The report comes with the second block in a row. The goal still counts 0 iterations then, so
  // rounds forced by the hook are not taken for progress on it.
  expect(loops[0]).toMatchObject({
    iterationCount: 2,
    reasons: ['Not yet', 'Not yet'],
    stopHookCount: 2,
    goal: { condition: 'the wall stands', iterations: 0 },
  });
  await client.waitFor(() =>
    client.updates().some(({ _meta }) => _meta?.goalStatus?.kind === 'paused'),
  );
});

test('a prompt that comes during a turn for news follows it, before any other news', async () => {
  const { server, home } = scene;
  const client = await scene.connect({ isDaemon: true });
  const { sessionId } = await client.newSession(home.project);
  server.addSteps(plan('pending'), { text: 'One.', hold: 'one' }, { text: 'Hello.' });
  server.addSteps({ text: 'Two.' });
  await notify(client, sessionId, 'task-1');
  await expect.poll(() => server.requests.length).toBe(2);
  const turn = client.prompt(sessionId, 'Hello');
  // Its acceptance is awaited, so the agent has both the prompt and the second piece of news
  // before 'one' is released.
  await notify(client, sessionId, 'task-2');
  server.release('one');
  await turn;
  await client.waitFor(() => countEnds(client) === 2);
  const opened = listTold().map(text => /Result of task-\d|Hello/.exec(text)?.[0]);
  expect(opened).toEqual(['Result of task-1', undefined, 'Hello', 'Result of task-2']);
});

test('a goal lets a prompt go first, and goes on after a rewind to before it', async () => {
  const { server, home } = scene;
  const client = await scene.connect({ programArguments: ['-y'] });
  const { sessionId } = await client.newSession(home.project);
  // Each round of the goal takes two requests, a command and a text that is held under the name of
  // the round.
  const step = (text: string): ModelStep[] => [
    call('run_shell_command', { command: `echo ${text}` }),
    { text, hold: text },
  ];
  server.addSteps(...step('first'), { text: 'Hello.' }, ...step('second'), ...step('third'));
  const request = { action: 'create', objective: 'the wall stands' };
  await client.request('tarn/control/session/goal', { sessionId, request });
  await expect.poll(() => server.requests.length).toBe(2);
  // Whatever was sent before an answer has arrived with it.
  const settle = () => client.request('tarn/status/session/tasks', { sessionId });
  const turn = client.prompt(sessionId, 'Hi there');
  // The prompt must have arrived before 'first' is released, or the goal could begin its next
  // round ahead of it.
  await settle();
  server.release('first');
  await turn;
  // Two requests for the first round, one for the prompt, two for the second round, which is now
  // held.
  await expect.poll(() => server.requests.length).toBe(5);
  const { snapshots } = await client.request('tarn/status/session/rewind_snapshots', { sessionId });
  const { promptId } = snapshots.at(-1);
  // Not awaited, since the second round is still held and is released only after the rewind has
  // arrived.
  const rewind = client.request('rewindSession', { sessionId, promptId });
  await settle();
  server.release('second');
  expect(await rewind).toMatchObject({ success: true, prompt: 'Hi there' });
  await expect.poll(() => server.requests.length).toBe(7);
  expect(listTold()[2]).toContain('Hi there');
  // The third round no longer knows the prompt that was taken back, yet still works on the goal.
  expect(server.requests.at(-1)?.bodyText).not.toContain('Hi there');
  expect(server.requests.at(-1)?.bodyText).toContain('working toward a Goal');
});

test('a goal that was paused stays so when the conversation goes back to before that', async () => {
  const client = await takeAgent();
  const { server, home } = scene;
  const { sessionId } = await client.newSession(home.project);
  const control = (request: object) =>
    client.request('tarn/control/session/goal', { sessionId, request });
  server.addSteps({ text: 'first', hold: 'first' }, { text: 'Hello.' }, { text: 'x', hold: 'x' });
  await control({ action: 'create', objective: 'the wall stands' });
  await expect.poll(() => server.requests.length).toBe(1);
  const turn = client.prompt(sessionId, 'Hi there');
  server.release('first');
  await turn;
  // The first round, the prompt, and the next round of the goal, which hangs on 'x' while the goal
  // is paused.
  await expect.poll(() => server.requests.length).toBe(3);
  await control({ action: 'pause' });
  server.release('x');
  const { snapshots } = await client.request('tarn/status/session/rewind_snapshots', { sessionId });
  const { promptId } = snapshots.at(-1);
  // At the point it goes back to, the goal was still active, so simply restoring that state would
  // set it going again.
  await client.request('rewindSession', { sessionId, promptId });
  const states = client.updates().flatMap(({ _meta }) => _meta?.goalState ?? []);
  expect(states.at(-1)).toMatchObject({
    goal: { status: 'paused', lastReason: expect.stringContaining('taken back') },
  });
  // Still the same three requests: the rewind has not started another round.
  expect(server.requests).toHaveLength(3);
});
