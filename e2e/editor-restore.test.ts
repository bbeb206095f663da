/** Sessions that come back in an editor: after a crash, while they are at work, and at their end. */

import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { AcpTestClient, Frame } from '@tarn-code/testkit/acp/acpClient';
import { isRunning } from '@tarn-code/testkit/conditions/isRunning';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import { expect, test } from 'vitest';
import { useAcpScene } from './support/acpClients.ts';
import { takeAgent } from './support/lastingPrograms.ts';
import { call, DONE } from './support/steps.ts';
import { readTranscript, waitForRecord } from './support/transcripts.ts';

const scene = useAcpScene();
/**
 * The extra parameters are spread last, so a test can replace a default, as with { cwd: docs }.
 * The project folder is read at each call, because this function is defined before a test has set
 * its scene.
 */
const load = (client: AcpTestClient, sessionId: string, params: object = {}) =>
  client.request('session/load', {
    sessionId,
    cwd: scene.home.project,
    mcpServers: [],
    ...params,
  });

/** While a call runs, there is more to see than afterwards. */
const isProgress = ({ sessionUpdate, status }: Frame) =>
  sessionUpdate === 'tool_call_update' && !['completed', 'failed'].includes(status);

/** What a user would see of the conversation. */
const seen = (client: AcpTestClient, sessionId: string) =>
  client
    .updates(sessionId)
    .filter(({ sessionUpdate }) => /_chunk|tool_call/.test(sessionUpdate))
    .filter(({ _meta }) => !_meta?.usage && !_meta?.parentToolCallId)
    .filter(update => !isProgress(update))
    .map(({ sessionUpdate, content, status, title }) => [
      sessionUpdate,
      content?.text,
      status,
      title,
    ]);

// Three clients take up the same session in turn. The first two are killed in the middle of a
// call, so whatever the next one shows must come from what was already on disk.
test('after a crash the editor shows what was there, asks again, and can take it all back', async () => {
  const { server, home } = scene;
  const file = join(home.project, 'a.txt');
  home.write('a.txt', 'Old\n');
  const client = await scene.connect();
  const { sessionId } = await client.newSession(home.project);
  server.addSteps(
    call('read_file', { file_path: file }),
    call('edit', { file_path: file, old_string: 'Old', new_string: 'New' }),
    DONE,
  );
  await client.prompt(sessionId, 'Change it');
  // The step with `when` is for the agent that is started here, as its last message is the prompt
  // from the call. The last step is what the main conversation says afterwards.
  server.addSteps(
    call('agent', { description: 'Look at tides', prompt: 'Find the tides' }),
    { when: { lastMessage: 'Find the tides' }, text: 'High.' },
    { text: 'They are high.' },
  );
  await client.prompt(sessionId, 'Ask an agent');
  // The new file tells that the command has begun, and the sleep keeps it at work until the kill.
  server.addSteps(call('run_shell_command', { command: 'touch begun; sleep 60' }));
  // The kill breaks this request off. Without the catch, its rejection would go unhandled and fail
  // the test run.
  client.prompt(sessionId, 'Wait').catch(() => {});
  await expect.poll(() => existsSync(join(home.project, 'begun'))).toBe(true);
  // The file proves only that the command runs. The call must also be in the transcript before the
  // kill, or there would be nothing to show again.
  await waitForRecord(sessionId, 'touch begun');
  const live = seen(client, sessionId);
  client.child.kill('SIGKILL');
  await client.ended;

  const second = await scene.connect({ answer: () => undefined });
  await load(second, sessionId);
  const shown = seen(second, sessionId);
  // User messages are left out of the replay only, as the live list is compared whole. After the
  // live entries come two new ones: the command that was cut off, now failed, and a message that
  // tells of it.
  expect(shown.filter(([kind]) => kind !== 'user_message_chunk')).toEqual([
    // Live, a call is announced by its name while its arguments are still being written.
    ...live.map(([kind, text, status, title]) => [
      kind,
      text,
      status,
      title && expect.stringContaining(title),
    ]),
    ['tool_call_update', undefined, 'failed', undefined],
    ['agent_message_chunk', expect.stringContaining('1 failed tool result'), undefined, undefined],
  ]);
  // An editor opens the file by this.
  const diff = { type: 'diff', path: file, oldText: 'Old\n', newText: 'New\n' };
  // The edit was called with "Old" and "New" without a line break, so the expected diff holds the
  // text of the whole file and not just the replaced words.
  expect(second.updates(sessionId)).toContainEqual(expect.objectContaining({ content: [diff] }));
  const options = ['Tea', 'Milk'].map(label => ({ label, description: 'A drink.' }));
  const questions = [{ question: 'Which drink?', header: 'Drink', options, multiSelect: false }];
  server.addSteps(call('ask_user_question', { questions }));
  second.prompt(sessionId, 'Bring a drink').catch(() => {});
  // The question must be on record before the second kill, or the third client could not be asked
  // it again.
  await waitForRecord(sessionId, 'Which drink?');
  second.child.kill('SIGKILL');
  await second.ended;

  const third = await scene.connect({
    programArguments: ['--restore-ask-user-question'],
    // Answers are keyed by the position of the question, so 0 stands for the only one, "Which
    // drink?".
    answer: () => ({
      outcome: { outcome: 'selected', optionId: 'proceed_once' },
      _meta: { answers: { 0: 'Milk' } },
    }),
  });
  // This step has to be ready before the load: the restored question is answered at once, and the
  // agent then asks the model without a new prompt.
  server.addSteps({ text: 'Here you are.' });
  await load(third, sessionId);
  expect(seen(third, sessionId).at(-1)).toEqual([
    'tool_call',
    undefined,
    'pending',
    'Question: Which drink?',
  ]);
  // This client sent no prompt, so there is no response to wait for. The end of the turn is known
  // only from this message.
  await third.waitFor(() => third.frames.some(({ method }) => method === '_tarncode/end_turn'));
  expect(third.text()).toContain('Here you are.');
  expect(server.requests.at(-1)?.lastMessage).toContain('Milk');
  expect(readFileSync(file, 'utf8')).toBe('New\n');
  // The list holds the prompts of both killed processes in their order, so the first entry is the
  // one before the edit.
  const { snapshots } = await third.request('tarn/status/session/rewind_snapshots', { sessionId });
  expect(snapshots.map(({ text }: Frame) => text)).toEqual([
    'Change it',
    'Ask an agent',
    'Wait',
    'Bring a drink',
  ]);
  // Going back to the first prompt must also undo the edit on disk, though a process that is long
  // gone made it.
  const rewound = await third.request('rewindSession', {
    sessionId,
    promptId: snapshots[0].promptId,
  });
  expect(rewound).toMatchObject({ success: true, prompt: 'Change it' });
  expect(readFileSync(file, 'utf8')).toBe('Old\n');
  server.addSteps({ text: 'Once more.' });
  await third.prompt(sessionId, 'Again');
  // The session must be closed before the terminal resumes it, since a second process is refused
  // while the first one holds it.
  await third.request('session/close', { sessionId });

  const terminal = startTarn(['--resume', sessionId], { home });
  await terminal.waitForText('Once more.');
  // Old text might have scrolled off the screen, so the lines above it are searched too.
  const { lines, scrollback } = terminal.screen();
  expect([...scrollback, ...lines].join('\n')).not.toMatch(/Change it|They are high/);
  await terminal.close();
});

test('a session is loaded when its turn has ended, and never from elsewhere', async () => {
  const client = await takeAgent();
  const { server, home } = scene;
  const { sessionId } = await client.newSession(home.project);
  // The reply is held back until release('slow'), which keeps the turn open for all the checks in
  // between.
  server.addSteps({ text: 'A long story.', hold: 'slow' });
  const turn = client.prompt(sessionId, 'Tell me');
  await expect.poll(() => server.requests.length).toBe(1);
  // The other folder is refused at once, without waiting for the turn to end.
  await expect(load(client, sessionId, { cwd: home.home })).rejects.toMatchObject({
    message: 'The live session belongs to another workspace.',
  });
  await expect(load(client, randomUUID())).rejects.toMatchObject({ code: -32002 });
  let isLoaded = false;
  // The first load waits for the turn. The flag lets the test see that it has not come through
  // early.
  const loading = load(client, sessionId).then(() => {
    isLoaded = true;
  });
  // A second load is turned down while the first still waits. Its round trip also gives the first
  // one time to finish wrongly before the flag is read.
  await expect(load(client, sessionId)).rejects.toThrow(/Session (?:is closing|close)/);
  expect(isLoaded).toBe(false);
  server.release('slow');
  await Promise.all([turn, loading]);
  // The story is there twice: once as it was told live, and once as the load replayed it.
  expect(client.text(sessionId)).toBe('A long story.A long story.');
  server.addSteps(DONE);
  await client.prompt(sessionId, 'And then?');
  await client.request('session/close', { sessionId });

  const terminal = startTarn(['--resume', sessionId], { home });
  await terminal.waitForText('A long story.');
  // The transcript is compared before and after, since a refused load must not write to a session
  // that the terminal owns.
  const before = readTranscript(sessionId);
  await expect(load(client, sessionId)).rejects.toMatchObject({
    code: -32010,
    data: { errorKind: 'session_writer_conflict' },
    message: 'This session is already open in another Tarn process.',
  });
  expect(readTranscript(sessionId)).toBe(before);
  server.addSteps({ text: 'They lived on.' });
  await terminal.type('Go on\r');
  await terminal.waitForText('They lived on.');
  await terminal.type('/quit\r');
  // The terminal must be gone before the next loads, or they would meet the same conflict as
  // above.
  await terminal.exit();

  // Of two loads at the same time exactly one may win. Which one is left open, so the outcomes are
  // sorted before they are compared.
  const outcomes = await Promise.allSettled([load(client, sessionId), load(client, sessionId)]);
  expect(outcomes.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected']);
  expect(outcomes.find(({ status }) => status === 'rejected')).toMatchObject({
    reason: { data: { errorKind: 'session_id_conflict' } },
  });
  server.addSteps(DONE);
  await client.prompt(sessionId, 'Still there?');
});

test('a session that went to another folder is found there, and elsewhere told of', async () => {
  const client = await takeAgent();
  const { server, home } = scene;
  home.write('docs/a.md', 'A');
  const docs = join(home.project, 'docs');
  const { sessionId } = await client.newSession(home.project);
  server.addSteps(DONE);
  await client.prompt(sessionId, 'Hello');
  await client.request('tarn/control/session/change_directory', { sessionId, path: 'docs' });
  await client.request('session/close', { sessionId });
  // Without a `cwd` of its own, load asks in the project folder, where the session began. The
  // refusal has to name the folder in which it can be opened.
  await expect(load(client, sessionId)).rejects.toMatchObject({
    message: `The session ${sessionId} belongs to another folder. Open it there: ${docs}`,
  });
  await load(client, sessionId, { cwd: docs });
});

test('a session goes on in its worktree, live or not', async () => {
  const { server, home } = scene;
  // A commit needs a name and an address. They are passed with each command, so no git settings
  // have to exist.
  const user = ['-c', 'user.name=a', '-c', 'user.email=a@b'];
  const git = (...options: string[]) =>
    execFileSync('git', [...user, ...options], { cwd: home.project, env: home.env });
  git('init', '-q');
  // The worktree branches off from a commit, so the new repository needs one, even if it is empty.
  git('commit', '-q', '--allow-empty', '-m', 'x');
  const client = await scene.connect({ programArguments: ['-y'] });
  const { sessionId } = await client.newSession(home.project);
  server.addSteps(call('enter_worktree', { name: 'side' }), DONE);
  await client.prompt(sessionId, 'Work aside');
  // The first load meets the live session, the second one, after the close, has to bring it back
  // from disk. The worktree must survive both.
  await load(client, sessionId);
  await client.request('session/close', { sessionId });
  await load(client, sessionId);
  server.addSteps(call('run_shell_command', { command: 'pwd' }), DONE);
  await client.prompt(sessionId, 'Where are you?');
  // The turn makes two requests: the first carries the prompt with the note on the worktree, the
  // second the output of pwd.
  const [asked, told] = server.requests.slice(-2);
  expect(asked?.lastMessage).toContain('Re-attached to worktree: "side"');
  expect(told?.lastMessage).toMatch(/worktrees\/side$/);

  // The path is relative, so the draft lands in the worktree and not in the project.
  server.addSteps(call('write_file', { file_path: 'a.txt', content: 'draft' }), DONE);
  await client.prompt(sessionId, 'Write it down');
  await client.request('session/close', { sessionId });
  // The draft was never committed, and git removes such a worktree only with --force.
  git('worktree', 'remove', '--force', '.tarn/worktrees/side');
  home.write('a.txt', 'by the user');
  await load(client, sessionId);
  const { snapshots } = await client.request('tarn/status/session/rewind_snapshots', { sessionId });
  // The last snapshot belongs to "Write it down". The project now has a file of the same name,
  // which going back must leave alone, as the turn never touched it.
  await client.request('rewindSession', { sessionId, promptId: snapshots.at(-1).promptId });
  expect(home.read('a.txt')).toBe('by the user');
});

test('a session comes back in the mode in which it was left, unless that one asks less', async () => {
  const { server, home } = scene;
  server.addSteps({ ...DONE, times: 'always' });
  const careless = await scene.connect({ programArguments: ['-y'] });
  const { sessionId } = await careless.newSession(home.project);
  const { sessionId: unused } = await careless.newSession(home.project);
  // Plan is set after default, so default is the mode to which a plan returns once it is carried
  // out. That is the planExecutionMode expected below.
  for (const id of [sessionId, unused]) {
    for (const modeId of ['default', 'plan']) {
      await careless.request('session/set_mode', { sessionId: id, modeId });
    }
  }
  await careless.prompt(sessionId, 'Think about it');
  // There is no orderly close, so the mode must have been recorded by then.
  careless.child.kill('SIGKILL');
  await careless.ended;
  // Changes of mode alone leave no transcript behind; only the session with a prompt has one.
  expect(readTranscript(unused)).toBe('');

  const second = await scene.connect({ programArguments: ['-y'] });
  expect(await load(second, sessionId)).toMatchObject({
    modes: { currentModeId: 'plan', _meta: { planExecutionMode: 'default' } },
  });
  await second.request('session/set_mode', { sessionId, modeId: 'yolo' });
  await second.request('session/close', { sessionId });
  expect(await load(second, sessionId)).toMatchObject({ modes: { currentModeId: 'yolo' } });
  await second.close();

  // The session was left in yolo, but this process was started without -y. Yolo would ask less
  // than the process does, so default applies.
  const careful = await scene.connect();
  expect(await load(careful, sessionId)).toMatchObject({ modes: { currentModeId: 'default' } });
});

test('a conversation goes back to behind its summary, and to before it', async () => {
  const client = await takeAgent();
  const { server, home } = scene;
  const { sessionId } = await client.newSession(home.project);
  const say = async (prompt: string, text: string) => {
    server.addSteps({ text });
    await client.prompt(sessionId, prompt);
    const sent = server.requests.at(-1)?.bodyText ?? '';
    // Splitting at a phrase gives one piece more than there are matches: "a Tides b" makes two
    // pieces, so one match. The counts keep the order of this list.
    return ['setting up the context', 'Tides', 'Currents', 'Summed up', 'Waves'].map(
      words => sent.split(words).length - 1,
    );
  };
  const filler = Array.from({ length: 3_000 }, (_, index) => index).join(' ');
  await say(`Tides ${filler}`, 'High.');
  await say(`Currents ${filler}`, 'Warm.');
  await say(
    '/compress',
    `<state_snapshot>Summed up: ${'all is said. '.repeat(20)}</state_snapshot>`,
  );
  await say('Waves', 'Long.');
  const goBack = async (label: string) => {
    const method = 'tarn/status/session/rewind_snapshots';
    const { snapshots } = await client.request(method, { sessionId });
    // The first prompts end in a long filler, so a snapshot is found by how its text begins.
    const { promptId } = snapshots.find(({ text }: Frame) => text.startsWith(label));
    await client.request('rewindSession', { sessionId, promptId });
    return say('And now?', 'Fine.');
  };
  // Before "Waves" the model gets the opening context and the summary, but neither of the two
  // messages that the summary replaced.
  expect(await goBack('Waves')).toEqual([1, 0, 0, 1, 0]);
  // One step further back the summary is gone and "Tides" is there in its own words again.
  // "Currents" is missing, as the conversation now stops just before it.
  expect(await goBack('Currents')).toEqual([1, 1, 0, 0, 0]);
});

test('a trusted parent that vanishes leaves nothing at work behind', async () => {
  const { server, home } = scene;
  // Three sessions are caught in different states: one runs a command, one waits for an answer,
  // and one is being loaded.
  const client = await scene.connect({ isDaemon: true, answer: () => undefined });
  const [running, asking, starting] = await Promise.all(
    Array.from({ length: 3 }, () => client.newSession(home.project)),
  ).then(sessions => sessions.map(({ sessionId }) => sessionId));
  await client.request('session/set_mode', { sessionId: running, modeId: 'yolo' });
  // The shell writes down its own process number, so the test can look for it after the agent has
  // ended.
  server.addSteps(call('run_shell_command', { command: 'echo $$ > pid; sleep 60' }));
  client.prompt(running ?? '', 'Wait').catch(() => {});
  // The file also shows that the first step is used up. Only then is the next one added, so the
  // sessions cannot swap their steps.
  await expect.poll(() => existsSync(join(home.project, 'pid'))).toBe(true);
  server.addSteps(call('run_shell_command', { command: 'touch never' }));
  client.prompt(asking ?? '', 'Touch').catch(() => {});
  await client.waitFor(() =>
    client.frames.some(({ method }) => method === 'session/request_permission'),
  );
  await client.request('session/close', { sessionId: starting });
  // Neither this load nor the new session is awaited, so both are still under way when the pipes
  // close.
  load(client, starting ?? '').catch(() => {});
  client.newSession(home.project).catch(() => {});
  // No signal is sent. Closed pipes are all that the agent notices of its lost parent, and it has
  // to end by itself with code 0.
  client.child.stdout.destroy();
  client.child.stderr.destroy();
  client.child.stdin.destroy();
  expect(await client.ended).toMatchObject({ code: 0 });
  const pid = Number(readFileSync(join(home.project, 'pid'), 'utf8'));
  await expect.poll(() => isRunning(pid)).toBe(false);
  const files = readdirSync(home.home, { recursive: true, encoding: 'utf8' });
  expect(files.filter(name => /\.(?:lock|lease)$/.test(name))).toEqual([]);
  // Both turns need a recorded result, the one with the running command as well as the one whose
  // question was never answered.
  for (const id of [running, asking]) {
    const lines = readTranscript(id ?? '')
      .trimEnd()
      .split('\n');
    const kinds = lines.map(line => JSON.parse(line)).map(({ subtype }) => subtype);
    expect(kinds).toContain('turn_result');
  }
});
