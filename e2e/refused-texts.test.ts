/** A text that a hook of the user refuses reaches the model in no way, and the user is told why. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { AcpTestClient } from '@tarn-code/testkit/acp/acpClient';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { endAfterTest, home, openTarn, server, useModelAndHome } from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';
import { StreamDriver } from './support/streamDriver.ts';

useModelAndHome({ signedIn: true, git: false });

/**
 * The words after the colon are what the hook below writes to stderr. The tests count this whole
 * sentence, so each count shows both that a text was refused and that the reason of the hook came
 * through.
 */
const WHY = 'A hook did not let the prompt pass: No passwords.';
/** Runs until the file `go` is there. */
const work = call('run_shell_command', {
  command: 'touch started; while [ ! -e go ]; do sleep 0.1; done',
});
/**
 * The command in `work` makes this file before it waits. Whoever awaits this knows that the turn
 * is running, so what is sent next comes in the middle of it.
 */
const hasStarted = () => expect.poll(() => existsSync(join(home.project, 'started'))).toBe(true);

/**
 * grep reads what the hook gets on stdin and looks for the password in it. Exit code 2 refuses,
 * with stderr as the reason. The last `exit 0` is needed because grep ends with 1 when it finds
 * nothing.
 */
const command = 'grep -q hunter2 && { echo "No passwords." >&2; exit 2; }; exit 0';
const hooks = { UserPromptSubmit: [{ hooks: [{ type: 'command', command }] }] };

beforeEach(() => {
  home.write(join(home.tarnHome, 'settings.json'), { hooks });
  // A prompt that names this file has no password in its own words. It can be refused only if the
  // hook also sees what the file brings in.
  home.write('login.txt', 'The password is hunter2.');
});

afterEach(() => {
  // With no request at all the next check would hold for nothing, so each test has to let at least
  // one harmless prompt through.
  expect(server.requests.length).toBeGreaterThan(0);
  expect(server.requests.filter(({ bodyText }) => bodyText.includes('hunter2'))).toEqual([]);
});

test('in the terminal', async () => {
  home.write('.tarn/workflows/greet.js', 'return await agent(args);');
  const terminal = await openTarn(['-y']);
  // Splitting at the sentence gives one piece more than there are refusals: three pieces mean two.
  // The screen keeps the earlier ones, so the expected number rises through the whole test.
  const countRefusals = () => terminal.screen().lines.join('\n').split(WHY).length - 1;
  await terminal.type('log in with hunter2\n');
  await expect.poll(countRefusals).toBe(1);
  // It stands in the input again.
  await terminal.waitForText('* log in with hunter2');
  // The refused text is back in the input and would stand before the next one typed, so it is
  // cleared first.
  terminal.press('ctrl+c');
  await terminal.type('read @login.txt first\n');
  await expect.poll(countRefusals).toBe(2);
  terminal.press('ctrl+c');

  server.addSteps(work, DONE);
  await terminal.type('go\n');
  await hasStarted();
  for (const text of ['use hunter2', 'be quick']) {
    await terminal.type(`${text}\n`);
    // It waits below the turn, and not in the input.
    await terminal.waitForText(new RegExp(`^  ${text}`, 'm'));
  }
  // This ends the loop of the command, and with it the wait of both texts. The two prompts refused
  // before made no request, so index 0 is the request for `go`, and index 1 carries the result of
  // the command together with `be quick`.
  home.write('go', '');
  await terminal.waitForText('Done.');
  await expect.poll(countRefusals).toBe(3);
  expect(server.requests[1]?.lastMessage).toContain('be quick');

  terminal.press('ctrl+c');
  // Each of these commands takes words to the model on a way of its own, so each has to raise the
  // count by one.
  await terminal.type('/btw is it hunter2?\n');
  await expect.poll(countRefusals).toBe(4);
  await terminal.type('/goal hunter2 works\n');
  await expect.poll(countRefusals).toBe(5);
  await terminal.type('/compress keep hunter2\n');
  await expect.poll(countRefusals).toBe(6);
  await terminal.type('/greet hunter2\n');
  await expect.poll(countRefusals).toBe(7);
});

test('from a program', async () => {
  const tarn = new StreamDriver(home, ['-y']);
  endAfterTest(() => {
    tarn.child.kill('SIGTERM');
    return tarn.ended;
  });
  const refusal = { is_error: true, error: { message: WHY } };
  tarn.prompt('log in with hunter2');
  expect(await tarn.result()).toMatchObject(refusal);
  tarn.prompt('read @login.txt');
  expect(await tarn.result()).toMatchObject(refusal);

  server.addSteps(work, DONE);
  tarn.prompt('go');
  await hasStarted();
  // It is sent while the command still runs, so the result of `go` comes first and the refusal
  // second.
  tarn.prompt('use hunter2');
  home.write('go', '');
  expect(await tarn.result()).toMatchObject({ result: 'Done.' });
  expect(await tarn.result()).toMatchObject(refusal);
});

test('in an editor', async () => {
  let typed: string[] = [];
  let whileTyping: () => unknown = () => {};
  const client = await AcpTestClient.start({
    home,
    programArguments: ['-y'],
    handlers: {
      'tarn/client/drain_queue': async () => {
        // It runs before the texts are taken, so a test can let something happen just as the agent
        // asks for them. `splice(0)` empties the list, so no text is handed over twice.
        await whileTyping();
        return { messages: typed.splice(0), hasQueuedPrompt: false };
      },
    },
  });
  endAfterTest(client.close.bind(client));
  const countRefusals = () => client.text().split(WHY).length - 1;
  const { sessionId } = await client.newSession(home.project);
  const uri = `file://${join(home.project, 'login.txt')}`;
  // The password comes once as plain text, once in a file that is merely linked, and once inside
  // the resource itself.
  for (const content of [
    [{ type: 'text', text: 'log in with hunter2' }],
    [{ type: 'resource_link', name: 'login.txt', uri }],
    [{ type: 'resource', resource: { uri: 'untitled:1', text: 'hunter2' } }],
  ] as const) {
    expect(await client.prompt(sessionId, [...content])).toEqual({ stopReason: 'refusal' });
  }
  expect(countRefusals()).toBe(3);

  // The agent fetches both between the shell call and the next request. The first raises the count
  // from 3 to 4, and the second goes along in the request at index 1.
  typed = ['use hunter2', 'be quick'];
  server.addSteps(call('run_shell_command', { command: 'echo one' }), DONE);
  await client.prompt(sessionId, 'go');
  expect(server.requests[1]?.lastMessage).toContain('be quick');
  expect(countRefusals()).toBe(4);

  // Also what comes while the user stops the agent is known from the next prompt on.
  typed = ['or hunter2', 'use spaces'];
  whileTyping = () => client.cancel(sessionId);
  // There is no `DONE` here, because the cancelled turn should ask for no further reply. It is
  // added for the prompt after it.
  server.addSteps(call('run_shell_command', { command: 'echo two' }));
  await client.prompt(sessionId, 'go');
  server.addSteps(DONE);
  await client.prompt(sessionId, 'What did I say?');
  // The text belongs to an earlier turn, so the whole body is searched and not the last message
  // alone.
  expect(server.requests.at(-1)?.bodyText).toContain('use spaces');
  expect(countRefusals()).toBe(5);
});

test('as work that a client starts beside the conversation, or without one', async () => {
  const memory = { enableManagedAutoMemory: true };
  // The settings are written anew as a whole, so the hooks have to be named again beside the
  // memory.
  home.write(join(home.tarnHome, 'settings.json'), { hooks, memory });
  const client = await AcpTestClient.start({ home, programArguments: ['-y'] });
  endAfterTest(client.close.bind(client));
  const refuse = (method: string, words: object) =>
    expect(client.request(`tarn/control/${method}`, words), method).rejects.toThrow(WHY);
  const cwd = home.project;
  const refuseWorkspaceTexts = async () => {
    await refuse('workspace/memory_remember', { cwd, content: 'The password is hunter2.' });
    await refuse('workspace/memory_forget', { cwd, query: 'hunter2' });
    await refuse('workspace/generate_agent', { cwd, description: 'Logs in with hunter2.' });
  };
  // No session is open yet, so this is the case without a conversation. The same three run again
  // once there is one.
  await refuseWorkspaceTexts();
  const { sessionId } = await client.newSession(cwd);
  await refuseWorkspaceTexts();
  await refuse('session/fork_agent', { sessionId, directive: 'Log in with hunter2.' });
  // The refused calls leave no request behind, and the check after each test wants one, so a
  // harmless prompt ends this one.
  server.addSteps(DONE);
  await client.prompt(sessionId, 'Go on');
});
