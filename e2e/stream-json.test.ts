/*
 * Runs the program as another program would, with JSON lines or one JSON document as output, and
 * checks that every prompt gets its result whatever happens in between. Most tests use drive: they
 * queue the model's answers with addSteps, send prompts and control requests, and read lines until
 * the expected one comes. The queue is shared by all requests of a test, so its order has to match
 * the order in which the model is asked, except for steps with a "when". The others run the
 * program once and read its output as a whole.
 */
import { execFile, execFileSync, spawn } from 'node:child_process';
import { existsSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { WITH_WAITING_PARENT } from '@tarn-code/testkit/homes/createTestHome';
import { tarnProgram } from '@tarn-code/testkit/projectFolder';
import { expect, test } from 'vitest';
import { allowedNow } from './support/busyMachine.ts';
import { buildScript } from './support/runScript.ts';
import { runTarn, startPipedTarn } from './support/runTarn.ts';
import { endAfterTest, home, server, useModelAndHome } from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';
import { type Line, StreamDriver } from './support/streamDriver.ts';

useModelAndHome({ signedIn: true, git: false });

/**
 * A model answer that calls the shell. The call usually needs a further step behind it, because
 * the model is asked again with the outcome.
 */
const run = (command: string) => ({
  toolCalls: [{ name: 'run_shell_command', arguments: { command } }],
});
/**
 * The line with which the program asks whether a tool may run.
 */
const isQuestion = (line: Line) => line['request']?.subtype === 'can_use_tool';

/**
 * The process is told to end after the test even if an expectation fails, and is waited for.
 */
function drive(...programArguments: string[]): StreamDriver {
  const driver = new StreamDriver(home, programArguments);
  endAfterTest(() => {
    driver.child.kill('SIGTERM');
    return driver.ended;
  });
  return driver;
}

test('a program asks, refuses, approves, interrupts and switches the model', async () => {
  const tarn = drive();
  const { payload } = await tarn.ask('initialize');
  expect(payload.capabilities).toMatchObject({ can_set_model: true });

  // One step for the tool call and one for what the model says to the refusal, which is why two
  // turns are counted below.
  server.addSteps(run('touch refused'), DONE);
  tarn.prompt('one');
  const first = await tarn.next(isQuestion);
  expect(first['request']).toMatchObject({
    tool_name: 'run_shell_command',
    input: { command: 'touch refused' },
    blocked_path: null,
  });
  tarn.answer(first, { decision: 'deny', message: 'Not that.' });
  expect(await tarn.result()).toMatchObject({
    is_error: false,
    result: 'Done.',
    num_turns: 2,
    permission_denials: [{ tool_name: 'run_shell_command' }],
  });
  // The second request carries the outcome of the call, and with it the reason given by the user.
  expect(server.requests[1]!.lastMessage).toContain('Not that.');

  server.addSteps(run('touch asked'), DONE);
  tarn.prompt('two');
  const second = await tarn.next(isQuestion);
  // Approves the call but changes its input. The file "changed" must appear and "asked" must not.
  tarn.answer(second, { decision: 'allow', updatedInput: { command: 'touch changed' } });
  expect(await tarn.result()).toMatchObject({ is_error: false, permission_denials: [] });
  const files = ['refused', 'asked', 'changed'].map(name => existsSync(join(home.project, name)));
  expect(files).toEqual([false, false, true]);

  server.addSteps({ text: 'never', hold: 'never' });
  tarn.prompt('three');
  // Two requests for the first prompt, two for the second, and the fifth is the one that hangs.
  // Interrupting before it has arrived would test something else.
  await expect.poll(() => server.requests.length).toBe(5);
  expect(await tarn.ask('interrupt')).toMatchObject({ subtype: 'success' });
  expect(await tarn.result()).toMatchObject({
    is_error: true,
    error: { message: 'Operation cancelled.' },
  });

  // The interrupted prompt is taken up again without being sent a second time; the request below
  // still ends with "three".
  expect(await tarn.ask('continue_last_turn')).toMatchObject({
    payload: { accepted: true, interruption: 'interrupted_prompt' },
  });
  server.addSteps({ text: 'Gone on.' });
  expect(await tarn.result()).toMatchObject({ result: 'Gone on.' });
  expect(server.requests.at(-1)!.lastMessage).toContain('three');

  expect(await tarn.ask('set_model', { model: 'other-model' })).toMatchObject({
    payload: { subtype: 'set_model', model: 'other-model' },
  });
  server.addSteps(DONE);
  tarn.prompt('four');
  expect(await tarn.result()).toMatchObject({ is_error: false });
  expect(server.requests.at(-1)!.body.model).toBe('other-model');

  expect(await tarn.close()).toEqual({ code: 0, signal: null });
  // Prompts one to four make four results, and the continued turn makes the fifth.
  expect(tarn.lines.filter(({ type }) => type === 'result')).toHaveLength(5);
  // The four requests were initialize, interrupt, continue_last_turn and set_model. Each must be
  // answered once, in this order; lines without a response drop out.
  const answered = tarn.lines.flatMap(line => line['response']?.request_id ?? []);
  expect(answered).toEqual(['r1', 'r2', 'r3', 'r4']);
});

test('a mode that needs no answer answers the open question', async () => {
  const tarn = drive();
  await tarn.ask('initialize');
  server.addSteps(run('touch ran'), DONE);
  tarn.prompt('one');
  // The question is never answered here, so the turn can end only because the new mode settles it.
  await tarn.next(isQuestion);
  await tarn.ask('set_permission_mode', { mode: 'auto-edit' });
  await tarn.ask('set_permission_mode', { mode: 'yolo' });
  expect(await tarn.result()).toMatchObject({ is_error: false, permission_denials: [] });
  expect(existsSync(join(home.project, 'ran'))).toBe(true);
});

test('a turn that fails ends, and the session goes on, with what has ended in the background', async () => {
  // As often as a request is tried.
  server.addSteps({ status: 400, error: { message: 'Bad thing' } });
  server.addSteps(run('echo moss'), DONE);
  const tarn = drive('-y');
  // Both prompts are sent before any result is read. The failure of the first must not take the
  // second with it.
  tarn.prompt('one');
  tarn.prompt('two');
  const failed = await tarn.result();
  expect(failed).toMatchObject({ subtype: 'error_during_execution', is_error: true });
  expect(failed['error'].message).toContain('Bad thing');
  expect(await tarn.result()).toMatchObject({ subtype: 'success', result: 'Done.' });

  const command = { command: 'echo built; sleep 2', is_background: true };
  // The first two steps serve the third prompt, the last one the fourth.
  server.addSteps({ toolCalls: [{ name: 'run_shell_command', arguments: command }] }, DONE, DONE);
  tarn.prompt('three');
  await tarn.result();
  const folder = join(home.tarnHome, 'tmp');
  // Looks for the status file of the background command anywhere under tmp. The next prompt may be
  // sent only when the command has ended, since its request should bring the news.
  const hasEnded = () =>
    readdirSync(folder, { recursive: true, encoding: 'utf8' })
      .filter(name => name.endsWith('.status'))
      .some(name => home.read(join(folder, name)).includes('status: completed'));
  await expect.poll(hasEnded).toBe(true);
  tarn.prompt('four');
  await tarn.result();
  // Splitting at the tag gives two parts only if it occurs exactly once, so the end is told and
  // not repeated.
  expect(server.requests.at(-1)!.bodyText.split('<task-notification>')).toHaveLength(2);
  expect(await tarn.close()).toEqual({ code: 0, signal: null });

  // Another process resumes the session. Finding "moss" in its request shows that the turn after
  // the failure was saved.
  const id = tarn.lines[0]!['session_id'];
  server.addSteps(DONE);
  await runTarn(['-p', 'and now?', '--resume', id], { home });
  expect(server.requests.at(-1)!.bodyText).toContain('moss');
});

test('a rule that somebody writes into the settings counts in the running session', async () => {
  const settingsFile = join(home.tarnHome, 'settings.json');
  home.write(settingsFile, { permissions: { allow: ['Bash(touch *)'] } });
  const tarn = drive();
  // Plays a whole turn and tells whether its call was denied. It adds its own steps, so it can be
  // repeated as often as needed.
  const isRefused = async () => {
    server.addSteps(run('touch made'), DONE);
    tarn.prompt('go on');
    const { permission_denials: denials } = await tarn.result();
    return denials.length > 0;
  };
  expect(await isRefused()).toBe(false);
  home.write(settingsFile, { permissions: { deny: ['Bash(touch *)'] } });
  // The running session notices the changed file at some later moment, so turns are tried until
  // one is refused.
  await expect.poll(isRefused, { interval: 200 }).toBe(true);

  // A line that is no message ends the input, not the work.
  server.addSteps(DONE);
  tarn.prompt('go');
  // The program still finishes the open turn. That result comes first, then one that reports the
  // bad line, and only then does it end with code 1.
  tarn.child.stdin.write('no JSON\n');
  expect(await tarn.ended).toEqual({ code: 1, signal: null });
  expect(tarn.lines.filter(({ type }) => type === 'result').slice(-2)).toEqual([
    expect.objectContaining({ result: 'Done.' }),
    expect.objectContaining({
      error: { message: expect.stringContaining('Failed to parse stream-json line') },
    }),
  ]);
});

test('nobody who could approve: calls are refused at once, also when the input closes', async () => {
  const direct = drive();
  server.addSteps(run('touch a'), DONE);
  // Without "initialize" nobody has said that questions can be answered, and control requests are
  // turned down with a hint at it.
  const refusal = { subtype: 'error', error: expect.stringContaining('"initialize"') };
  expect(await direct.ask('set_model', { model: 'x' })).toMatchObject(refusal);
  direct.prompt('go');
  expect(await direct.ask('interrupt')).toMatchObject(refusal);
  // The call was denied without a question, and the turn came to a normal end with the denial
  // listed.
  expect(await direct.result()).toMatchObject({
    result: 'Done.',
    permission_denials: [{ tool_input: { command: 'touch a' } }],
  });

  const controlled = drive();
  await controlled.ask('initialize');
  server.addSteps(run('touch a'), DONE);
  controlled.prompt('go');
  await controlled.next(isQuestion);
  // Closing the input while the question is open means that no answer can come. The call counts as
  // refused and the turn still finishes.
  expect(await controlled.close()).toEqual({ code: 0, signal: null });
  expect(controlled.lines.at(-1)).toMatchObject({ result: 'Done.' });
  // Neither of the two sessions may have run the command.
  expect(existsSync(join(home.project, 'a'))).toBe(false);
});

test('what interrupted tools and agents have done is known, and nothing of them comes later', async () => {
  // The long sleep keeps the tool running until the interrupt.
  server.addSteps(run('echo moss; sleep 60'));
  const tarn = drive();
  await tarn.ask('initialize');
  await tarn.ask('set_permission_mode', { mode: 'yolo' });
  tarn.prompt('go');
  // Waits until the model's message with the tool call is out, so that the interrupt does not hit
  // the request before it.
  await tarn.next(line => line['message']?.stop_reason === 'tool_use');
  await tarn.ask('interrupt');
  const cancelled = await tarn.next(line => line['message']?.content[0]?.type === 'tool_result');
  expect(cancelled['message'].content[0].is_error).toBe(true);
  // A call that was cut off is an error but no denial.
  expect(await tarn.result()).toMatchObject({ is_error: true, permission_denials: [] });
  server.addSteps(DONE);
  expect((await tarn.ask('continue_last_turn'))['payload'].accepted).toBe(true);
  expect(await tarn.result()).toMatchObject({ result: 'Done.' });
  // To continue, the program sends the tool's outcome as the last message and adds no words of the
  // user.
  expect(server.requests.at(-1)!.body.messages!.at(-1)!.role).toBe('tool');

  // The first command ends and leaves output, the second never ends. The file "b" shows that the
  // second one is running.
  const commands = ['echo moss > a; cat a', 'touch b; tail -f /dev/null'];
  // Puts both calls into one model message. DONE is left for the prompt after the interrupt.
  server.addSteps({ toolCalls: commands.flatMap(command => run(command).toolCalls) }, DONE);
  tarn.prompt('go');
  await expect.poll(() => existsSync(join(home.project, 'b'))).toBe(true);
  await tarn.ask('interrupt');
  await tarn.result();
  tarn.prompt('and now?');
  await tarn.result();
  // The last four messages are the model's calls, one outcome for each, and the new prompt. The
  // finished command must keep its output although the turn was interrupted.
  const [, one, two, last] = server.requests.at(-1)!.body.messages!.slice(-4);
  expect(JSON.stringify(one)).toContain('moss');
  expect(JSON.stringify(two)).not.toContain('may or may not');
  expect(last).toMatchObject({ role: 'user', content: 'and now?' });

  // The step with "when" belongs to the agent, whose last message is its prompt; the other one
  // starts that agent.
  server.addSteps(
    { when: { lastMessage: 'sleep well' }, ...run('touch asleep; tail -f /dev/null') },
    call('agent', { description: 'x', prompt: 'sleep well' }),
  );
  tarn.prompt('go');
  // The file proves that the agent's own tool is running when the interrupt comes.
  await expect.poll(() => existsSync(join(home.project, 'asleep'))).toBe(true);
  await tarn.ask('interrupt');
  expect(await tarn.result()).toMatchObject({ error: { message: 'Operation cancelled.' } });
  await tarn.close();
  expect(tarn.lines.some(line => line['parent_tool_use_id'])).toBe(true);
  // After the result nothing of the interrupted agent may follow, not even while the session
  // closes.
  expect(tarn.lines.at(-1)).toMatchObject({ type: 'result' });
});

// The exit codes follow the shell's rule of 128 plus the signal's number: 128 + 2 for SIGINT and
// 128 + 15 for SIGTERM.
test.each([
  ['SIGINT', 130],
  ['SIGTERM', 143],
] as const)(
  '%s ends a run for one prompt, which still leaves its result',
  async (signal, status) => {
    Object.assign(home.env, WITH_WAITING_PARENT);
    server.addSteps({ text: 'never', hold: 'never' });
    const { process: tarn, ended } = startPipedTarn(['-p', 'hi', '-o', 'json'], { home });
    // The signal must hit a turn that is under way, so the test waits until the held request has
    // arrived.
    await expect.poll(() => server.requests.length).toBe(1);
    tarn.kill(signal);
    const { code, stdout } = await ended;
    expect(code).toBe(status);
    expect(JSON.parse(stdout).at(-1)).toMatchObject({ error: { message: 'Operation cancelled.' } });
  },
);

test.each(['json', 'stream-json'])(
  '%s has one result, however early the end comes',
  async format => {
    Object.assign(home.env, WITH_WAITING_PARENT);
    const options = ['-p', 'hi', '-o', format];
    const end = `process.kill(process.pid, 'SIGTERM')`;
    const moments = [
      // In the process that does the work, before any of the program is loaded.
      end,
      // As soon as it has something to do at its end.
      `const timer = setInterval(() => process.listenerCount('SIGTERM') && ${end}, 1)`,
    ];
    for (const moment of moments) {
      // The module is loaded into every Node.js process of the run, but the condition lets it act
      // only in the one that does the work.
      home.write('end.mjs', `if (process.env.TARN_CODE_NO_RELAUNCH) { ${moment}; }`);
      const env = { NODE_OPTIONS: `--import=${join(home.project, 'end.mjs')}` };
      expect(await readEnd(options, env)).toEqual([143, 'Operation cancelled.']);
    }
    // The third moment is during a start hook. The hook's shell sends the signal to its parent,
    // and the sleep keeps the hook unfinished while the program ends.
    const hooks = [{ type: 'command', command: 'kill $PPID; sleep 9' }];
    home.write(join(home.tarnHome, 'settings.json'), { hooks: { SessionStart: [{ hooks }] } });
    expect(await readEnd(options)).toEqual([143, 'Operation cancelled.']);
    // In all three cases the end came before the model was asked.
    expect(server.requests).toEqual([]);
  },
);

/** Fails unless there is exactly one result. */
async function readEnd(options: string[], env?: Record<string, string>) {
  const { code, stdout, stderr } = await runTarn(options, { home, env });
  const lines = stdout.split('\n').filter(Boolean);
  // In the json format the only line is an array, which flatMap spreads; in stream-json each line
  // is one object. Both become the same flat list.
  const results = lines.flatMap(line => JSON.parse(line)).filter(({ type }) => type === 'result');
  // The program's stderr is shown if the count is wrong.
  expect(results, stderr).toHaveLength(1);
  return [code, results[0].error?.message];
}

test('twenty prompts at once are answered in their order', async () => {
  const prompts = Array.from({ length: 20 }, (_, at) => `prompt ${at}.`);
  // Twenty answers and "last" make 21 steps, and the prompt on the command line makes 21 prompts.
  // The steps are used in order, so that first prompt gets "to prompt 0." and the twentieth of the
  // others gets "last".
  server.addSteps(...prompts.map(text => ({ text: `to ${text}` })));
  const tarn = drive('the first one');
  server.addSteps({ text: 'last' });
  for (const text of prompts) tarn.prompt(text);
  expect(await tarn.close()).toEqual({ code: 0, signal: null });
  const results = tarn.lines.filter(({ type }) => type === 'result').map(({ result }) => result);
  expect(results).toEqual([...prompts.map(text => `to ${text}`), 'last']);
  // Skips the request for the prompt on the command line. The full stop in each text keeps "prompt
  // 1." from matching "prompt 10.".
  expect(server.requests.slice(1).map(({ lastMessage }) => lastMessage)).toEqual(
    prompts.map(text => expect.stringContaining(text)),
  );
  // All the prompts belong to one session, which introduces itself only once.
  expect(tarn.lines.filter(({ subtype }) => subtype === 'init')).toHaveLength(1);
  // Listeners that pile up are reported here.
  expect(tarn.stderr).toBe('');
});

test('a session that can not start says so for each prompt', async () => {
  home.env['OPENAI_API_KEY'] = '';
  const tarn = drive();
  tarn.prompt('one');
  tarn.prompt('two');
  // Both prompts get a result of their own, and the set of size one shows that the reason is the
  // same.
  const messages = [await tarn.result(), await tarn.result()].map(({ error }) => error.message);
  expect(new Set(messages).size).toBe(1);
  // A session that could not start has an exit code of its own, unlike the 1 of a failed run.
  expect((await tarn.close()).code).toBe(78);
});

test('who is told to end ends the turn and keeps what was said', async () => {
  Object.assign(home.env, WITH_WAITING_PARENT);
  server.addSteps(DONE, { text: 'never', hold: 'never' });
  const tarn = drive();
  tarn.prompt('one');
  // The identifier is needed to resume the session after the process is gone.
  const { session_id: id } = await tarn.result();
  tarn.prompt('two');
  // One request for each prompt: the second one now hangs in the model.
  await expect.poll(() => server.requests.length).toBe(2);
  tarn.child.kill('SIGTERM');
  expect((await tarn.ended).code).toBe(143);
  expect(tarn.lines.at(-1)).toMatchObject({ error: { message: 'Operation cancelled.' } });
  // The resumed run sends the earlier conversation along, so "one" must be in its request.
  server.addSteps(DONE);
  expect(await runTarn(['-p', 'three', '--resume', id], { home })).toMatchObject({ code: 0 });
  expect(server.requests.at(-1)!.bodyText).toContain('one');
});

test('a crash in the middle of a turn still leaves its result', async () => {
  // The command first makes the file that triggers the crash and then keeps the turn open.
  server.addSteps(run('touch a; tail -f /dev/null'));
  home.write('crash.mjs', CRASH_WHEN_A_IS_THERE);
  Object.assign(home.env, {
    NODE_OPTIONS: `--import=${join(home.project, 'crash.mjs')}`,
    TARN_CODE_NO_RELAUNCH: '1',
  });
  const tarn = drive('-y');
  tarn.prompt('go');
  // The end comes by itself, without a signal from the test. The result must still be the last
  // line.
  expect((await tarn.ended).code).toBe(1);
  expect(tarn.lines.at(-1)).toMatchObject({ error: { message: 'Operation cancelled.' } });
  expect(tarn.stderr).toContain('Fatal: uncaught exception');
});

/**
 * Loaded into the program from outside. It looks for the file every 100 ms in the working folder,
 * and the timer is cleared before the throw so that the error comes once.
 */
const CRASH_WHEN_A_IS_THERE = `import { existsSync } from 'node:fs';
const timer = setInterval(() => {
  if (!existsSync('a')) return;
  clearInterval(timer);
  throw new Error('lost');
}, 100);`;

test('the work for a program that has died ends', async () => {
  // The second step is held back, which gives the test time to break the pipes between two
  // requests.
  server.addSteps(run('echo a'), { ...run('echo b'), hold: 'late' }, DONE);
  const tarn = drive('-y');
  tarn.prompt('go');
  await server.waitForRequest(2);
  const { stdin, stdout, stderr } = tarn.child;
  // With all three pipes gone, the program sees what it would see if the one that started it had
  // died.
  for (const pipe of [stdin, stdout, stderr]) pipe.destroy();
  server.release('late');
  await tarn.ended;
  // The DONE step stays unused: the outcome of "echo b" is not sent to a model for nobody.
  expect(server.requests).toHaveLength(2);
});

test('a run ends when its reader leaves', async () => {
  server.addSteps(run('echo a'), { ...run('echo b'), hold: 'late' }, DONE);
  const { process: child, ended } = startPipedTarn(['-yp', 'go', '-o', 'stream-json'], { home });
  await server.waitForRequest(2);
  // Only the output is closed here, as when a program at the end of a pipe stops reading.
  child.stdout.destroy();
  server.release('late');
  // It ends with the same code as after SIGINT.
  expect(await ended).toMatchObject({ code: 130 });
  expect(server.requests).toHaveLength(2);
});

test('the first line names the commands that /help lists', async () => {
  const run = (prompt: string) => runTarn(['-o', 'stream-json', '-p', prompt], { home });
  const lines = (await run('/help')).stdout
    .trim()
    .split('\n')
    .map(line => JSON.parse(line));
  expect(lines.map(({ type }) => type)).toEqual(['system', 'assistant', 'result']);
  // Takes the name after the slash at the start of a line, so "  /about ..." gives "about". Names
  // may contain colons and hyphens.
  const listed = [...lines[2].result.matchAll(/^\s*\/([\w:-]+)/gm)].map(([, name]) => name);
  // The list in the first line is expected in sorted order, whatever the order of the help text.
  expect(lines[0].slash_commands).toEqual(listed.sort());
  expect(lines[0].slash_commands).toContain('help');
});

test('the pieces of an answer, and one that was cut off', async () => {
  const tarn = drive('-y', '--include-partial-messages');
  // Thoughts, text and tool call are three blocks of one answer, and the text arrives in two
  // pieces.
  server.addSteps({ ...run('echo moss'), thoughts: 'Hm.', text: ['Let me', ' look.'] }, DONE);
  tarn.prompt('x');
  await tarn.result();
  // The first user line carries the tool's outcome. Everything before it belongs to the first
  // answer.
  const first = tarn.lines.slice(
    0,
    tarn.lines.findIndex(({ type }) => type === 'user'),
  );
  const count = (fits: (line: Line) => boolean) => first.filter(fits).length;
  // One line for each block, not for each piece; the pieces come as events between one start and
  // one stop.
  expect(count(({ type }) => type === 'assistant')).toBe(3);
  expect(count(({ event }) => event?.type === 'message_start')).toBe(1);
  expect(count(({ event }) => event?.type === 'message_stop')).toBe(1);

  // Remembers where the second turn begins in the list of lines.
  const { length } = tarn.lines;
  // The connection closes in the middle of this answer, after a tool call may already have been
  // seen.
  server.addSteps({ ...run('echo a'), text: 'Half', ending: 'close' }, run('echo b'), DONE);
  tarn.prompt('x');
  await tarn.result();
  const cut = tarn.lines.slice(length);
  expect(cut.some(({ subtype }) => subtype === 'retry')).toBe(true);
  const blocks = cut.flatMap(({ message }) => message?.content ?? []);
  const asked = blocks.flatMap(({ type, id }) => (type === 'tool_use' ? id : []));
  // Every call that was shown must have exactly one outcome, in the same order, or a reader would
  // wait for the missing one.
  expect(blocks.flatMap(block => block.tool_use_id ?? [])).toEqual(asked);
});

test('the document is whole, also when the run failed', async () => {
  server.addSteps(DONE);
  const good = await runTarn(['-p', 'hi', '-o', 'json'], { home });
  expect(JSON.parse(good.stdout).at(-1)).toMatchObject({
    is_error: false,
    result: 'Done.',
    usage: { input_tokens: expect.any(Number) },
    stats: { tools: { totalCalls: 0 } },
  });
  // The hook stores what it gets on its input in a file, which is read at the end.
  home.write(join(home.tarnHome, 'settings.json'), {
    hooks: { StopFailure: [{ hooks: [{ type: 'command', command: 'cat > failure' }] }] },
  });
  // The answer stays the same however often the request is tried.
  server.addSteps({ status: 401, error: { message: 'Wrong key' }, times: 'always' });
  const bad = await runTarn(['-p', 'hi', '-o', 'json'], { home });
  expect(bad.code).toBe(1);
  // The failure is told twice: the document on stdout ends with a result as usual, and stderr has
  // a JSON object with the message.
  expect(JSON.parse(bad.stdout).at(-1)).toMatchObject({ is_error: true });
  expect(JSON.parse(bad.stderr)).toMatchObject({
    error: { message: expect.stringContaining('Wrong key') },
  });
  expect(JSON.parse(home.read('failure'))).toMatchObject({ error: 'authentication_failed' });
});

test.each(['text', 'json', 'stream-json'])('a slow reader gets 3 MB as %s', async format => {
  // A text that repeats itself would be stopped.
  const text = Array.from({ length: 450_000 }, (_, at) => at).join(' ');
  server.addSteps({ text });
  // The reader sleeps for a second, so the pipe fills up long before the text is through. A
  // program that ended without waiting for its output would lose the rest.
  const command = '"$@" | (sleep 1; cat)';
  const program = [process.execPath, tarnProgram, '-p', 'hi', '-o', format];
  const { stdout } = await promisify(execFile)('sh', ['-c', command, 'sh', ...program], {
    cwd: home.project,
    env: home.env,
    maxBuffer: 100_000_000,
  });
  const messages = format === 'json' ? JSON.parse(stdout) : stdout.trimEnd().split('\n');
  // The last element is an object in json, a line still to be parsed in stream-json, and the text
  // itself in the text format.
  const last = format === 'stream-json' ? JSON.parse(messages.at(-1)) : messages.at(-1);
  // Compares to a boolean, so that a failure does not print two texts of 3 MB.
  expect((last.result ?? last) === text).toBe(true);
});

test('a run for one prompt tells of the command that it watches', async () => {
  const watch = call('monitor', { command: 'echo ready', description: 'server' });
  // The news of the command may lead to further turns, so the last step answers any number of
  // requests.
  server.addSteps(watch, { times: 'always', text: 'Done.' });
  const { stdout } = await runTarn(['-y', '-o', 'json', '-p', 'go'], { home });
  const lines: Line[] = JSON.parse(stdout);
  const news = lines.filter(({ subtype }) => subtype?.startsWith('task_'));
  // Lines with a status are named by it, the others by their subtype.
  expect(news.map(({ subtype, status }) => status ?? subtype)).toEqual(
    expect.arrayContaining(['task_started', 'completed']),
  );
  const [id] = lines.flatMap(({ message }) => message?.content[0]?.id ?? []);
  // All the news must point to the one call that started the command, so that a reader can put
  // them together.
  expect(news.every(line => line['tool_use_id'] === id)).toBe(true);
});

test('a program brings an agent of its own', async () => {
  const agent = { name: 'rhymer', description: 'Makes rhymes', systemPrompt: 'Answer in rhymes.' };
  const tarn = drive();
  // A prompt of one character is refused, and initialize may then be sent again with a better one.
  const refused = await tarn.ask('initialize', { agents: [{ ...agent, systemPrompt: 'x' }] });
  expect(refused['error']).toContain('System prompt must be at least 10 characters long');
  expect(await tarn.ask('initialize', { agents: [{ ...agent, tools: ['glob'] }] })).toMatchObject({
    subtype: 'success',
  });
  server.addSteps(
    { when: { lastMessage: 'about moss' }, text: 'Moss is boss.' },
    call('agent', { description: 'x', prompt: 'about moss', subagent_type: 'rhymer' }),
    DONE,
  );
  tarn.prompt('go');
  await tarn.result();
  expect(tarn.lines.find(({ subtype }) => subtype === 'init')?.['agents']).toContain('rhymer');
  // The first request is the main model's, the second the agent's. The agent sees only the one
  // tool it was given and has its own system text.
  const { tools, messages } = server.requests[1]!.body;
  expect(tools!.map(tool => tool.function?.name)).toEqual(['glob']);
  expect(JSON.stringify(messages![0])).toContain('Answer in rhymes.');

  // The end of one in the background is told at once, and not with the next prompt.
  server.addSteps(
    { when: { lastMessage: 'about rust' }, hold: 'later', text: 'Trust rust.' },
    call('agent', { description: 'x', prompt: 'about rust', run_in_background: true }),
    DONE,
  );
  tarn.prompt('another one');
  await tarn.result();
  server.release('later');
  // No prompt is sent after the release, so the line can only come by itself.
  const news = await tarn.next(({ subtype }) => subtype === 'task_notification');
  expect(news).toMatchObject({ status: 'completed', tool_use_id: expect.any(String) });
});

test('what agents say and do stands under the calls that started them', async () => {
  const read = (file: string) => ({ name: 'read_file', arguments: { file_path: file } });
  const agent = (prompt: string, more: object = {}) => ({
    name: 'agent',
    arguments: { description: prompt, prompt, ...more },
  });
  const there = join(home.project, 'a.txt');
  home.write('a.txt', 'moss');
  // Steps with "when" serve the agents, whichever asks first, and the four at the end serve the
  // main conversation in order. The first agent reads the file twice, is refused a shell command,
  // as nobody can approve it, and then reports. The second fails with status 400.
  server.addSteps(
    { when: { lastMessage: 'look there' }, text: 'I look.', toolCalls: [read(there), read(there)] },
    { when: { lastMessage: 'moss' }, ...run('touch refused') },
    { when: { lastMessage: 'needs the user' }, text: 'It says moss.' },
    { when: { lastMessage: 'fail now' }, status: 400, error: { message: 'Bad thing' } },
    { when: { lastMessage: 'work unseen' }, text: 'Seen nothing.' },
    { toolCalls: [agent('look there'), agent('fail now')] },
    { toolCalls: [agent('work unseen', { run_in_background: true })] },
    { text: 'It works.' },
    DONE,
  );
  const { stdout } = await runTarn(['-o', 'stream-json', '-p', 'go'], { home });
  const lines: Line[] = stdout
    .trimEnd()
    .split('\n')
    .map(line => JSON.parse(line));
  // The identifiers of the three agent calls in the order they were made: "look there", "fail now"
  // and "work unseen". Lines without a parent belong to the main conversation.
  const [first, second, third] = lines.flatMap(({ parent_tool_use_id: parent, message }) =>
    parent === null ? message.content.flatMap(({ id }: Line) => id ?? []) : [],
  );
  // Lists what stands under one call, or in the main conversation for null. Each block is reduced
  // to its text, the name of the tool or the outcome.
  const told = (parent: string | null) =>
    lines
      .filter(line => line['parent_tool_use_id'] === parent)
      .flatMap(({ message }) => message.content)
      .map(({ text, name, content }) => text ?? name ?? content);
  const refusal = expect.stringContaining("needs the user's approval");
  // Both reads appear with both outcomes, and the refusal stands under the agent's call as well.
  expect(told(first)).toEqual(
    ['I look.', 'read_file', 'read_file', 'moss', 'moss']
      .concat('run_shell_command', refusal)
      .concat('It says moss.'),
  );
  // Nothing of the agent in the background is shown under its call; the main conversation only
  // hears that it has completed.
  expect(told(third)).toEqual([]);
  expect(told(null)).toContain('Agent "work unseen" completed.');
  expect(lines.find(({ subtype }) => subtype === 'task_notification')).toMatchObject({
    tool_use_id: third,
    status: 'completed',
  });
  // The first result in the output is the failed agent's, well before the end of the run. A reader
  // must not take it for the last word.
  const failure = lines.findIndex(({ type }) => type === 'result');
  expect(lines[failure]).toMatchObject({ is_error: true, error: { message: '400 Bad thing' } });
  // The other agent goes on talking meanwhile.
  const next = lines.slice(failure).find(line => line['parent_tool_use_id'] === null);
  // The main model gets the failure as the outcome of the second call, and the run goes on.
  expect(next?.['message'].content).toMatchObject([{ tool_use_id: second, is_error: true }]);
  // The final result joins what was said before and after the news from the background. A call
  // refused to an agent is listed here too.
  expect(lines.at(-1)).toMatchObject({
    result: 'It works.\n\nDone.',
    permission_denials: [{ tool_input: { command: 'touch refused' } }],
  });
});

test('a side stream gets everything, and a reader that has stopped holds nobody up', async () => {
  const script = buildScript('e2e/support/sideStream.ts');
  const mirror = (target: string) =>
    promisify(execFile)(process.execPath, [script, target], { cwd: home.project, env: home.env });
  await mirror('side.jsonl');
  const lines = home.read('side.jsonl').trimEnd().split('\n');
  expect(lines.map(line => JSON.parse(line).subtype).at(-1)).toBe('session_end');
  // The mask leaves only the permission bits: the owner may read and write, others nothing.
  expect(statSync(join(home.project, 'side.jsonl')).mode & 0o777).toBe(0o600);

  const pipe = join(home.project, 'pipe');
  execFileSync('mkfifo', [pipe]);
  // Not awaited yet, because the pipe has no reader and the run must get on without one.
  const ended = mirror(pipe);
  // Nobody reads yet. Then somebody opens the pipe and does nothing with it.
  const reader = spawn('sh', ['-c', 'exec sleep 60 < pipe'], { cwd: home.project });
  // The script prints a number, which has to stay below a limit that allows for a busy machine.
  expect(Number((await ended).stdout)).toBeLessThan(allowedNow(20_000));
  reader.kill();
});
