/*
 * Plays the part of an editor that talks to the agent over its protocol, and checks what such a
 * client sees, allows and cancels. A test gets a client from `takeAgent` or `connect`, opens a
 * session in the project folder, queues answers on the model server and sends prompts. It then
 * compares three sides: the frames that reached the client, the requests that reached the model,
 * and the files or processes left behind. The queued steps have to be in place before a prompt can
 * ask for them.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { AcpTestClient, Frame } from '@tarn-code/testkit/acp/acpClient';
import { isRunning } from '@tarn-code/testkit/conditions/isRunning';
import { toolServerProgram } from '@tarn-code/testkit/mcp/toolServerProgram';
import type { AnswerPiece, ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import { expect, test } from 'vitest';
import { connect } from './support/acpClients.ts';
import { allowedNow } from './support/busyMachine.ts';
import { takeAgent } from './support/lastingPrograms.ts';
import { runTarn } from './support/runTarn.ts';
import { home, server, useModelAndHome } from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';

useModelAndHome({ signedIn: true, git: false });

/**
 * Builds one call that writes a file of the project, with the absolute path that the tool is
 * given.
 */
const write = (name: string, content: string) => ({
  name: 'write_file',
  arguments: { file_path: join(home.project, name), content },
});

test('an editor sees the work, allows one change and refuses another', async () => {
  const questions: Frame[] = [];
  // Answers the agent's requests for permission: the first change is allowed, and each later one
  // is refused. The questions are kept so that their content can be checked afterwards.
  const client = await takeAgent(question => {
    questions.push(question);
    return questions.length === 1 ? 'proceed_once' : 'cancel';
  });
  const { sessionId, modes, configOptions } = await client.newSession(home.project);
  expect(modes?.currentModeId).toBe('default');
  expect(configOptions?.map(({ id }) => id)).toContain('mode');

  server.addSteps(
    {
      text: ['I change ', 'two files.'],
      toolCalls: [write('a.txt', 'A\n'), write('b.txt', 'B\n')],
    },
    DONE,
  );
  const { stopReason } = await client.prompt(sessionId, 'Write a.txt and b.txt');
  expect(stopReason).toBe('end_turn');
  // The pieces of the first answer and the text after the calls arrive as separate updates, and
  // joined they give both answers without a gap.
  expect(client.text()).toBe('I change two files.Done.');
  // Neither file exists yet, so the old side of each diff is empty.
  expect(questions.map(({ toolCall }) => toolCall.content[0])).toMatchObject([
    { type: 'diff', oldText: '', newText: 'A\n' },
    { type: 'diff', oldText: '', newText: 'B\n' },
  ]);
  expect(questions[0]?.['options'].map(({ name }: Frame) => name)).toEqual([
    'Allow',
    'Allow All Edits',
    'Reject',
  ]);
  expect(readFileSync(join(home.project, 'a.txt'), 'utf8')).toBe('A\n');
  // The refused file must not exist at all, so reading it throws.
  expect(() => readFileSync(join(home.project, 'b.txt'))).toThrow();
  // The second request carries the outcome of both calls: the written file and the refusal.
  const told = JSON.stringify(server.requests[1]?.body);
  expect(told).toContain('a.txt');
  expect(told).toContain('The user refused this call');
});

test('a call is there while its arguments still come, and goes when they break off', async () => {
  const client = await takeAgent();
  const { sessionId } = await client.newSession(home.project);
  // The arguments stop in the middle of their JSON, so the call is known by name and id but can't
  // be run.
  const begun: AnswerPiece = {
    toolCall: { id: 'long', name: 'write_file', arguments: '{"file_path": "' },
  };
  // The stream is held after the fragment and then closed without a proper end. `DONE` serves the
  // new attempt that has to follow, which is why the turn can still end normally.
  server.addSteps({ pieces: [begun, { hold: 'more' }], ending: 'close' }, DONE);
  const turn = client.prompt(sessionId, 'Write a long file');
  const seen = () => client.updates().filter(({ toolCallId }) => toolCallId === 'long');
  await client.waitFor(() => seen().length > 0);
  expect(seen()).toMatchObject([{ sessionUpdate: 'tool_call', _meta: { phase: 'preparing' } }]);
  server.release('more');
  expect(await turn).toMatchObject({ stopReason: 'end_turn' });
  // The announced call must be withdrawn, or the editor would show it as waiting for good.
  expect(seen().slice(1)).toMatchObject([
    { status: 'failed', _meta: { preparationDiscarded: true } },
  ]);
});

test('text that is not saved yet counts, and the change lands in it', async () => {
  const path = join(home.project, 'notes.txt');
  writeFileSync(path, 'one\n');
  // Stands for the open documents of the editor. It differs from the file on the disk by the line
  // "unsaved", so each check can tell which of the two the agent used.
  const buffers = new Map([[path, 'one\nunsaved\n']]);
  let isFull = false;
  const client = await connect({
    capabilities: { fs: { readTextFile: true, writeTextFile: true } },
    handlers: {
      'fs/read_text_file': params => {
        const content = buffers.get(params['path']);
        // A path that isn't open is an error for this editor, and the agent has to cope with that
        // answer.
        if (content === undefined) throw new Error('not open');
        return { content };
      },
      'fs/write_text_file': params => {
        if (isFull) throw new Error('No room on the device');
        buffers.set(params['path'], params['content']);
        return {};
      },
    },
  });
  const { sessionId } = await client.newSession(home.project);
  const edit = (old_string: string, new_string: string): ModelStep => ({
    toolCalls: [{ name: 'edit', arguments: { file_path: path, old_string, new_string } }],
  });
  server.addSteps(
    { toolCalls: [{ name: 'read_file', arguments: { file_path: path } }] },
    edit('unsaved', 'changed'),
    DONE,
  );
  await client.prompt(sessionId, 'Change the word');
  expect(server.requests[1]?.lastMessage).toContain('unsaved');
  expect(buffers.get(path)).toBe('one\nchanged\n');
  // The change went through the editor's own write, so the file on the disk keeps its old text
  // until the user saves.
  expect(readFileSync(path, 'utf8')).toBe('one\n');

  // The user types on: the agent has to look again first.
  buffers.set(path, 'one\nchanged\ntyped\n');
  // The agent last knew the text without "typed". The edit would fit, since "changed" is still
  // there, but it must be refused because the text is newer than the last look at it.
  server.addSteps(edit('changed', 'lost'), DONE);
  await client.prompt(sessionId, 'Once more');
  expect(server.requests.at(-1)?.lastMessage).toContain('has changed since it was read');
  expect(buffers.get(path)).toBe('one\nchanged\ntyped\n');

  buffers.set(path, 'typed since\n');
  server.addSteps({ toolCalls: [{ name: 'read_file', arguments: { file_path: path } }] }, DONE);
  await client.prompt(sessionId, 'Look again');
  // Reading again gives the current text, and it also makes the file editable for the agent once
  // more, which the last part of this test relies on.
  expect(server.requests.at(-1)?.lastMessage).toContain('typed since');

  // A text that the user has begun lies in no file yet.
  const draft = join(home.project, 'draft.txt');
  buffers.set(draft, 'begun\n');
  // No file of this name is on the disk, so a look there alone would take it for a new one and
  // overwrite what the user has begun.
  const replace = { name: 'write_file', arguments: { file_path: draft, content: 'lost' } };
  server.addSteps({ toolCalls: [replace] }, DONE);
  await client.prompt(sessionId, 'Write a draft');
  expect(server.requests.at(-1)?.lastMessage).toContain('that was never saved');
  expect(buffers.get(draft)).toBe('begun\n');

  // From here on the editor refuses to write. The agent has read the latest text, so the edit gets
  // as far as writing and the model is told the editor's own reason.
  isFull = true;
  server.addSteps(edit('typed', 'lost'), DONE);
  await client.prompt(sessionId, 'Write');
  expect(server.requests.at(-1)?.lastMessage).toContain(
    `${path} was not written: No room on the device`,
  );
});

test('a cancelled turn ends at once with its command, and the next prompt runs', async () => {
  const client = await takeAgent();
  const { sessionId } = await client.newSession(home.project);
  // The shell writes its own process id to `pid` and then sleeps, so the test can later ask
  // whether that very process is gone.
  server.addSteps({
    toolCalls: [{ name: 'run_shell_command', arguments: { command: 'echo $$ > pid; sleep 60' } }],
  });
  const first = client.prompt(sessionId, 'Wait');
  // Gives 0 as long as the file is missing or still empty, so the polls can simply wait for a
  // positive number.
  const readPid = () => {
    try {
      return Number(readFileSync(join(home.project, 'pid'), 'utf8'));
    } catch {
      return 0;
    }
  };
  await expect.poll(readPid).toBeGreaterThan(0);
  server.addSteps(DONE);
  const startedAt = Date.now();
  await client.cancel(sessionId);
  // Sent without waiting for the first turn to end, as an editor may do when the user cancels and
  // types on.
  const second = client.prompt(sessionId, 'Go on');
  expect(await first).toEqual({ stopReason: 'cancelled' });
  // A turn that waited for its command would take about 60 seconds, so a short time shows that the
  // command was broken off.
  expect(Date.now() - startedAt).toBeLessThan(allowedNow(3_000));
  expect(await second).toMatchObject({ stopReason: 'end_turn' });
  await expect.poll(() => isRunning(readPid())).toBe(false);
});

test('a prompt that is cancelled while it waits is answered at once and never asked', async () => {
  const client = await takeAgent();
  const { sessionId } = await client.newSession(home.project);
  // There are only two answers for three prompts, because the one in the middle must never reach
  // the model.
  server.addSteps({ text: 'First.', hold: 'first' }, { text: 'Third.' });
  const first = client.prompt(sessionId, 'one');
  // The first prompt has to be with the model already; only then do the others really wait behind
  // it.
  await server.waitForRequest(1);
  const controller = new AbortController();
  // The request goes straight through the connection because it needs a signal of its own, which
  // cancels this one prompt and not the whole session.
  const second = client.connection.agent.request(
    'session/prompt',
    { sessionId, prompt: [{ type: 'text', text: 'two' }] },
    { cancellationSignal: controller.signal },
  );
  const third = client.prompt(sessionId, 'three');
  controller.abort();
  await second.catch(() => {});
  // The agent itself has answered, and not only the client given up.
  await client.waitFor(() => client.frames.some(({ result }) => result?.stopReason));
  expect(server.requests).toHaveLength(1);
  server.release('first');
  expect([await first, await third]).toMatchObject(Array(2).fill({ stopReason: 'end_turn' }));
  expect(server.requests).toHaveLength(2);
  expect(server.requests[1]?.bodyText).not.toContain('"two"');
});

test('two sessions ask one after the other, and a cancelled question makes room', async () => {
  const asked: string[] = [];
  const client = await takeAgent(({ sessionId }) => {
    asked.push(sessionId);
    // The first question gets no answer and stays open, which is what blocks the second session.
    return asked.length === 1 ? undefined : 'proceed_once';
  });
  const [one, two] = await Promise.all([
    client.newSession(home.project),
    client.newSession(home.project),
  ]);
  // Both sessions ask the same server, so each step is tied to its prompt. By order alone one
  // session could get the command meant for the other.
  const run = (command: string, prompt: string): ModelStep => ({
    when: { lastMessage: prompt },
    toolCalls: [{ name: 'run_shell_command', arguments: { command } }],
  });
  server.addSteps(run('touch one', 'first'), run('touch two', 'second'), DONE);
  const first = client.prompt(one.sessionId, 'first');
  await client.waitFor(() => asked.length === 1);
  const second = client.prompt(two.sessionId, 'second');
  // The call of the second session must have been announced before the check below. Otherwise its
  // question might be missing only because the session had not come that far.
  await client.waitFor(() =>
    client.updates(two.sessionId).some(({ sessionUpdate }) => sessionUpdate === 'tool_call'),
  );
  expect(asked).toEqual([one.sessionId]);
  // Cancelling takes the open question away, and only then is the second session asked, as the
  // list at the end shows.
  await client.cancel(one.sessionId);
  expect(await first).toMatchObject({ stopReason: 'cancelled' });
  expect(await second).toMatchObject({ stopReason: 'end_turn' });
  expect(asked).toEqual([one.sessionId, two.sessionId]);
});

test('commands answer, failures can be read, and the session lives on', async () => {
  const client = await takeAgent();
  const { sessionId } = await client.newSession(home.project);
  await client.waitFor(() =>
    client.updates().some(({ sessionUpdate }) => sessionUpdate === 'available_commands_update'),
  );
  await client.prompt(sessionId, '/about');
  expect(client.text()).toContain('Tarn Code');
  await client.prompt(sessionId, '/nonsense');
  expect(client.text()).toContain('Unknown command: /nonsense');

  server.addSteps({ status: 401, error: { message: 'No such key' } });
  // A refused key fails the prompt at once with an advice for the user, and the session can still
  // be used afterwards.
  await expect(client.prompt(sessionId, 'Hello')).rejects.toThrow(
    /\(HTTP 401\)\. Check your API key or sign in again/,
  );
  // A busy server is different: the agent tries again by itself, takes `DONE` from the queue, and
  // the turn ends as usual.
  server.addSteps({ status: 503, error: { message: 'Busy' } }, DONE);
  expect(await client.prompt(sessionId, 'Again')).toMatchObject({ stopReason: 'end_turn' });
  const thoughts = client
    .updates()
    .filter(({ sessionUpdate }) => sessionUpdate === 'agent_thought_chunk');
  // The list has exactly one entry, so the wait for the retry is announced once, as a thought and
  // not as part of the answer.
  expect(thoughts.map(({ content }) => content.text)).toEqual([
    expect.stringMatching(/Busy \(HTTP 503\)\] Retrying in \d+ seconds/),
  ]);

  // A mode that the folder must not have leaves the old one.
  await expect(
    client.request('session/set_mode', { sessionId, modeId: 'nonsense' }),
  ).rejects.toMatchObject({ code: -32602 });
  // An id that looks like a path is turned down as an invalid parameter, with the code that
  // JSON-RPC has for it, and not taken for a session that merely doesn't exist.
  await expect(
    client.request('tarn/control/session/close', { sessionId: '../../x' }),
  ).rejects.toMatchObject({ code: -32602 });
});

test('an editor that knows forms shows one for what the agent wants to know', async () => {
  let form: Frame = {};
  const client = await connect({
    capabilities: { elicitation: { form: {} } },
    handlers: {
      'elicitation/create': params => {
        form = params;
        // The answer goes by the position of the question, 0 for the first, and not by its header.
        // The schema below has its properties under the same numbers.
        return { action: 'accept', content: { 0: 'Milk' } };
      },
    },
  });
  const { sessionId } = await client.newSession(home.project);
  const options = ['Tea', 'Milk'].map(label => ({ label, description: 'A drink.' }));
  const questions = [{ question: 'Which drink?', header: 'Drink', options, multiSelect: false }];
  server.addSteps({ toolCalls: [{ name: 'ask_user_question', arguments: { questions } }] }, DONE);
  await client.prompt(sessionId, 'Bring a drink');
  expect(form['requestedSchema'].properties[0].oneOf).toMatchObject([
    { const: 'Tea' },
    { const: 'Milk' },
  ]);
  // The model gets plain text made of the question and the chosen label, with nothing of the form
  // around it.
  expect(server.requests.at(-1)?.lastMessage).toBe('Which drink? Milk');
});

test('without a key the client learns how to sign in, and a key counts once it is written', async () => {
  // The variables that lead to the model server are removed before the agent starts, so that it
  // finds no key.
  for (const name of Object.keys(server.env)) delete home.env[name];
  const client = await connect();
  // The refusal carries the ways to sign in, from which the editor can build its own dialog.
  await expect(client.newSession(home.project)).rejects.toMatchObject({
    code: -32000,
    data: { authMethods: expect.arrayContaining([expect.objectContaining({ id: 'openai' })]) },
  });
  const signIn = () => client.request('authenticate', { methodId: 'openai' });
  await expect(signIn()).rejects.toThrow(/OPENAI_API_KEY/);
  // The same variables now go into a file while the agent is running. Signing in again has to read
  // them from there, since the environment of a running process doesn't change.
  const lines = Object.entries(server.env).map(([name, value]) => `${name}=${value}\n`);
  home.write(join(home.tarnHome, '.env'), lines.join(''));
  await signIn();
  const { sessionId } = await client.newSession(home.project);
  server.addSteps(DONE);
  await client.prompt(sessionId, 'Hello');
  expect(client.text()).toBe('Done.');
});

test('when the editor dies, nothing of the agent is left', async () => {
  const client = await connect();
  const { sessionId } = await client.newSession(home.project);
  server.addSteps({
    toolCalls: [{ name: 'run_shell_command', arguments: { command: 'echo $$ > pid; sleep 60' } }],
  });
  // The connection breaks before this prompt is answered, so its rejection is expected and must
  // not count as unhandled.
  client.prompt(sessionId, 'Wait').catch(() => {});
  const path = join(home.project, 'pid');
  // The shell creates the file before it writes the number, so the wait is for content and not
  // just for the file.
  await expect.poll(() => existsSync(path) && readFileSync(path, 'utf8').trim()).toBeTruthy();
  const pid = Number(readFileSync(path, 'utf8'));
  // What an editor leaves behind is the end of its pipes.
  client.child.stdin.destroy();
  client.child.stdout.destroy();
  // Nobody ends the agent here. It has to notice the closed pipes and leave in an orderly way,
  // with code 0.
  expect(await client.ended).toMatchObject({ code: 0 });
  await expect.poll(() => isRunning(pid)).toBe(false);
  server.addSteps(DONE);
  // The session can be resumed by another run, so the sudden end has not damaged or locked what
  // was stored.
  const { stdout } = await runTarn(['-p', 'again', '--resume', sessionId], { home });
  expect(stdout).toContain('Done.');
});

test('a command that ends in the background speaks up by itself, once', async () => {
  // The command loops until the file `told` exists, so the test decides when it ends. That way the
  // first turn is surely over before there is any news.
  const command = 'echo begun; until [ -e told ]; do sleep 0.1; done; echo built';
  const client = await takeAgent();
  const { sessionId } = await client.newSession(home.project);
  server.addSteps(
    call('run_shell_command', { command, is_background: true }),
    { text: 'It runs.' },
    { text: 'The build is done.' },
  );
  await client.prompt(sessionId, 'Build in the background and tell me');
  expect(client.text()).toContain('It runs.');
  home.write('told', '');
  // The turn about the news has no prompt of the client, so there is no promise to await; this
  // message tells that it has ended.
  await client.waitFor(() => client.frames.some(({ method }) => method === '_tarncode/end_turn'));
  // Editors join what comes one after the other, unless it is kept apart.
  expect(client.text()).toMatch(/^It runs\.\n\n.*echo built\n\n\s*The build is done\.\s*$/);
  // Three ids are expected: the first answer, the news about the command, and the answer to it.
  // Updates without an id are left out.
  const ids = client.updates().flatMap(({ messageId }) => messageId ?? []);
  expect(new Set(ids).size).toBe(3);
  // One request starts the command, one brings "It runs." and one follows the news. A fourth would
  // mean that the end was told twice.
  expect(server.requests).toHaveLength(3);
});

test('the client chooses model, mode and effort, and brings a tool server along', async () => {
  const client = await takeAgent();
  // The tool server comes with the request for the session and not from the settings, and its
  // tools have to be offered to the model in the first request.
  const { sessionId, configOptions } = await client.newSession(home.project, {
    mcpServers: [{ name: 'notes', command: process.execPath, args: [toolServerProgram], env: [] }],
  });
  const model = configOptions?.find(({ id }) => id === 'model');
  expect(model).toMatchObject({ type: 'select', category: 'model' });
  const answer = await client.request('session/set_config_option', {
    sessionId,
    configId: 'mode',
    value: 'plan',
  });
  expect(answer['configOptions'][0]).toMatchObject({ id: 'mode', currentValue: 'plan' });
  await client.waitFor(() =>
    client.frames.some(({ method }) => method === 'tarn/notify/session/mode-update'),
  );
  server.addSteps(DONE);
  await client.prompt(sessionId, 'Hello');
  expect(JSON.stringify(server.requests[0]?.body)).toContain('mcp__notes__');
  // What is typed changes what the editor shows.
  await client.prompt(sessionId, '/approval-mode default');
  const told = client
    .updates()
    .filter(update => update['sessionUpdate'] === 'config_option_update');
  // The last update is taken because the earlier switch to `plan` may have caused one as well; the
  // mode is the first of the options.
  expect(told.at(-1)?.['configOptions'][0]).toMatchObject({ id: 'mode', currentValue: 'default' });
});

test('the editor learns at once that a plan is being carried out', async () => {
  const client = await takeAgent(() => 'proceed_always');
  const { sessionId } = await client.newSession(home.project);
  await client.request('session/set_mode', { sessionId, modeId: 'plan' });
  // The second answer is held, so the new mode has to be told while the turn is still running. If
  // it came only at the end, the wait below would never finish.
  server.addSteps(
    { toolCalls: [{ name: 'exit_plan_mode', arguments: { plan: 'Dig a hole' } }] },
    { text: 'I dig.', hold: 'digging' },
  );
  const turn = client.prompt(sessionId, 'Plan a hole');
  // Allowing the plan with `proceed_always` leads from `plan` to `auto-edit`, and the editor must
  // hear of it without having asked.
  await client.waitFor(() =>
    client.updates().some(({ currentModeId }) => currentModeId === 'auto-edit'),
  );
  server.release('digging');
  expect(await turn).toMatchObject({ stopReason: 'end_turn' });
});

test('the prompts of a tool server are there for the editor and for the model', async () => {
  const titles: unknown[] = [];
  const client = await takeAgent(({ toolCall }) => {
    titles.push(toolCall.title);
    return 'proceed_once';
  });
  const { sessionId } = await client.newSession(home.project, {
    mcpServers: [
      { name: 'post', command: process.execPath, args: [toolServerProgram, '{}'], env: [] },
    ],
  });
  // The model calls the server's prompt through the `skill` tool. The arguments are split for it:
  // "Ada" is the first and "the rain" the rest, as the text checked below shows.
  server.addSteps(
    { toolCalls: [{ name: 'skill', arguments: { skill: 'letter', args: 'Ada the rain' } }] },
    DONE,
  );
  await client.prompt(sessionId, 'Write a letter');
  // The server gets what the model has written, so it is asked about like a call of a tool.
  expect(titles).toEqual(['Skill: letter Ada the rain']);
  expect(server.requests[1]?.lastMessage).toContain('Write to Ada about the rain.');
  await client.waitFor(() => hasCommand(client, 'letter'));
});

test('servers and models that the user adds later can be used at once', async () => {
  const client = await connect();
  await client.newSession(home.project);
  await client.waitFor(() => hasCommand(client, 'model'));
  // The command must be missing first; otherwise finding it after the settings are written would
  // prove nothing.
  expect(hasCommand(client, 'letter')).toBe(false);
  home.write(join(home.tarnHome, 'settings.json'), {
    mcpServers: { post: { command: process.execPath, args: [toolServerProgram, '{}'] } },
    modelProviders: { openai: [{ id: 'other-model', baseUrl: server.baseUrl }] },
  });
  await client.waitFor(() => hasCommand(client, 'letter'));
  // An update without options gives `undefined` instead of a text, and the optional call skips it.
  await client.waitFor(() =>
    client.updates().some(update => JSON.stringify(update['configOptions'])?.includes('other-')),
  );
});

/**
 * Looks only at the latest list that was sent, because a new list replaces the one before. It
 * gives false as long as none has come, so it can be used for waiting.
 */
function hasCommand(client: AcpTestClient, wanted: string): boolean {
  const told = client.updates().findLast(({ availableCommands }) => availableCommands);
  return told?.['availableCommands'].some(({ name }: Frame) => name === wanted) ?? false;
}

test('a session comes back in the editor as it was, also while it is live', async () => {
  const client = await connect();
  const { sessionId } = await client.newSession(home.project);
  server.addSteps(
    { thoughts: 'Hm.', text: 'I write it.', toolCalls: [write('a.txt', 'A\n')] },
    DONE,
    { text: 'Still here.' },
  );
  await client.prompt(sessionId, 'Write a.txt');
  // Reduces the updates of the session to rows of kind, text, status and title, so that a live
  // conversation and a loaded one can be compared. A pending call counts as `tool_call` whichever
  // kind of update brought it; updates about usage or unfinished arguments are dropped.
  const seen = (frames: AcpTestClient) =>
    frames
      .updates(sessionId)
      .filter(({ sessionUpdate }) => /_chunk|tool_call/.test(sessionUpdate))
      // A call is announced while its arguments come; later it is there at once.
      .filter(({ _meta }) => !_meta?.usage && _meta?.phase !== 'preparing')
      .map(({ sessionUpdate, content, status, title }) => [
        status === 'pending' ? 'tool_call' : sessionUpdate,
        content?.text,
        status,
        title,
      ]);
  // That a call was in progress is a passing state which loading doesn't bring back, so it is
  // taken out of the live side.
  const live = seen(client).filter(([, , status]) => status !== 'in_progress');
  // The agent gets no chance to save anything on its way out, so what is loaded next must have
  // been stored during the turn.
  client.child.kill('SIGKILL');
  await client.ended;

  const later = await connect();
  await later.request('session/load', { sessionId, cwd: home.project, mcpServers: [] });
  // The client knew its own prompt while it was live, so only the loaded history begins with a row
  // for it.
  expect(seen(later)).toEqual([
    ['user_message_chunk', 'Write a.txt', undefined, undefined],
    ...live,
  ]);
  expect(await later.prompt(sessionId, 'Still there?')).toMatchObject({ stopReason: 'end_turn' });

  const before = later.updates(sessionId).length;
  await later.request('session/load', { sessionId, cwd: home.project, mcpServers: [] });
  // Loading a session that is already live sends the history again. It is longer than `live`
  // because the prompts and the second answer are in it as well.
  expect(later.updates(sessionId).length).toBeGreaterThan(before + live.length);
  await expect(
    later.request('session/load', { sessionId, cwd: home.home, mcpServers: [] }),
  ).rejects.toMatchObject({ message: 'The live session belongs to another workspace.' });

  const { sessions } = await later.request('session/list', { cwd: home.project });
  expect(sessions).toMatchObject([{ sessionId, title: 'Write a.txt' }]);
  // What a daemon keeps of the session's files comes back with it.
  const artifacts = [{ id: 'a', kind: 'file', storage: 'workspace', workspacePath: 'a.txt' }];
  // The part that each stored snapshot needs; `persist` puts the artifacts behind it and lets a
  // call replace single fields.
  const head = { v: 1, sessionId, sequence: 1, recordedAt: '2026-01-01T00:00:00Z' };
  const persist = (payload: object) =>
    later.request('tarn/control/session/persist_artifacts', {
      sessionId,
      kind: 'snapshot',
      payload: { ...head, artifacts, ...payload },
    });
  await persist({});
  // One bad entry refuses the whole snapshot, and the good one beside it isn't taken either. The
  // earlier snapshot stays, as resuming shows below.
  await expect(persist({ artifacts: [...artifacts, {}] })).rejects.toMatchObject({
    message: 'Invalid session artifact persist payload',
  });
  await later.prompt(sessionId, '/rename Letters');
  const countTitles = () => later.updates().filter(({ title }) => title === 'Letters').length;
  // Renaming tells the new title exactly once. Resuming the closed session tells it again, which
  // makes the 2 that the last line waits for.
  expect(countTitles()).toBe(1);
  await later.request('session/close', { sessionId });
  expect(await later.request('session/resume', { sessionId, cwd: home.project })).toMatchObject({
    artifactSnapshot: { sessionId, artifacts },
  });
  await later.waitFor(() => countTitles() === 2);
});
