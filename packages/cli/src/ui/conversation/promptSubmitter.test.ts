/*
 * Runs a whole interface session against a scripted model server and checks which submission
 * reaches the model, when, and in which request. A test lays out the answers with `addSteps`,
 * submits texts as the input would, and reads the requests, the history and the queue. The server,
 * the configuration and the project folder are shared through module variables and made anew for
 * each test. A test that needs hooks must shut the configuration down, write the settings and
 * start the session again before it calls `start`.
 */
import { existsSync } from 'node:fs';
import type { Config } from '@tarn-code/core/config/config';
import { useTestHome as provideTestHome } from '@tarn-code/testkit/homes/useTestHome';
import type { ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import {
  type ModelServer,
  startModelServer,
} from '@tarn-code/testkit/modelServer/startModelServer';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { loadCliConfig } from '../../config/cliConfig.ts';
import { loadSettings } from '../../config/settings/settingsLoader.ts';
import { type SortOptions, sortSubmission } from '../prompt/sortSubmission.ts';
import { InterfaceSession } from './interfaceSession.ts';
import { listRewindTurns, rewind, undoRestore, undoRewoundConversation } from './rewind.ts';

/**
 * `vi.waitFor` gives up after one second by default, which is too short where a request has to
 * wait for a tool or for modules to load.
 */
const LOADING_TIME = 10_000;
const home = provideTestHome();
let server: ModelServer;
let config: Config;

beforeEach(async () => {
  server = await startModelServer();
  // The environment has to be in place before the settings and the configuration are loaded.
  Object.assign(process.env, server.env);
  process.chdir(home.project);
  await startSession();
});

afterEach(async () => {
  await config.shutdown();
  process.chdir('/');
  await server.close();
  // A request that the server refused fails the test here, even if the test itself has not noticed
  // it.
  expect(server.requests.flatMap(request => request.refusal ?? [])).toEqual([]);
});

/**
 * Reads the settings afresh and replaces `config`, so a session made by `start` before this call
 * would still hold the old one.
 */
async function startSession(): Promise<void> {
  const parameters = {
    interactive: true,
    approvalMode: 'yolo',
    managedAutoMemoryEnabled: false,
  } as const;
  config = await loadCliConfig(loadSettings(), {}, { parameters });
  await config.refreshAuth('openai', true);
  await config.initialize();
}

function start() {
  const session = new InterfaceSession(
    { config, settings: loadSettings(), args: {} },
    { leave: () => {}, enter: () => {} },
  );
  // Until the session is ready the submitter is not free, and everything would merely queue up.
  session.start.state.set({ phase: 'ready' });
  const restored: string[] = [];
  const farewells: unknown[] = [];
  session.requests.listen(request => {
    if (request.type === 'restore_prompt') restored.push(request.text);
    else if (request.type === 'quit') farewells.push(...request.messages);
  });
  const { prompts: submitter, shell, history, turns } = session;
  const submit = (text: string, options?: SortOptions) =>
    submitter.submit(sortSubmission(text, options));
  // The count must match exactly: if one request too many is there already, this waits in vain and
  // fails.
  const waitForRequests = (count: number) =>
    vi.waitFor(() => expect(server.requests).toHaveLength(count), LOADING_TIME);
  const getTypes = () => history.items.get().map(({ type }) => type);
  return {
    session,
    submit,
    submitter,
    shell,
    history,
    turns,
    restored,
    farewells,
    waitForRequests,
    getTypes,
  };
}

const DONE: ModelStep = { text: 'Done.' };
const callShell = (command: string): ModelStep => ({
  toolCalls: [{ name: 'run_shell_command', arguments: { command } }],
});

test('the model knows what the user ran by himself, and takes it for no request', async () => {
  const { submit, getTypes, waitForRequests } = start();
  await submit('!printf o; printf k; exit 3');
  expect(getTypes()).toEqual(['user', 'tool_group']);
  // The shell line has run to its end, and that alone asks nothing of the model.
  expect(server.requests).toHaveLength(0);
  server.addSteps(DONE);
  await submit('what was that?');
  await waitForRequests(1);
  // The body is raw JSON, where a line break stands as a backslash and an n; hence the doubled
  // backslash in the pattern.
  expect(server.requests[0]!.bodyText).toMatch(
    /printf o; printf k[\s\S]*ok\\nThe command exited with code 3/,
  );
  expect(server.requests[0]!.bodyText).toContain('It is context, not a request.');
});

test('a prompt stays in sight on its way from the input to the model', async () => {
  const { submit, submitter, turns, waitForRequests } = start();
  server.addSteps(DONE);
  const prompt = { type: 'user', text: 'see @notes.txt' };
  const sent = submit(prompt.text);
  // This holds without any waiting, because `submit` runs up to the reading of the mentioned file
  // before it first yields.
  expect(submitter.state.get().pendingItem).toEqual(prompt);
  await sent;
  expect(submitter.state.get().pendingItem).toBeNull();
  // From here on the turn shows the prompt, so it must be there as soon as the submitter lets go
  // of it.
  expect(turns.screen.state.get().pendingItems).toContainEqual(expect.objectContaining(prompt));
  await waitForRequests(1);
});

test('cancelling a command ends what it has started', async () => {
  const { submit, submitter, history } = start();
  // 98765 seconds are more than 27 hours, so `end` can resolve in time just through the cancel.
  const end = submit('sleep 98765 & sleep 98765', { shellModeActive: true });
  await vi.waitFor(() => expect(submitter.cancel()).toBe(true));
  await end;
  expect(history.items.get().at(-1)).toMatchObject({ tools: [{ status: 'Canceled' }] });
  expect(submitter.cancel()).toBe(false);
});

test('a waiting prompt joins the running turn, one that was told to wait opens the next', async () => {
  home.write('notes.txt', 'NOTED');
  const { submit, submitter, waitForRequests, getTypes } = start();
  // The sleeping tool keeps the turn open for a second, in which the three prompts below pile up.
  // The second request carries its result and is the first chance to join.
  server.addSteps(callShell('sleep 1'), DONE, DONE);
  await submit('go');
  await waitForRequests(1);
  await submit('kiwi', { deferUntilIdle: true });
  await submit('and see @notes.txt');
  // It begins like a command but is none, and must still join the turn as a prompt.
  await submit('/tmp is full');
  expect(submitter.queue.state.get()).toHaveLength(3);
  // `isWorking` stands for work outside the model's turns, so a running turn leaves it false.
  expect(submitter.state.get().isWorking).toBe(false);
  await waitForRequests(3);
  const [, second, third] = server.requests;
  expect(second!.bodyText).toMatch(/and see @notes\.txt[\s\S]*NOTED/);
  expect(second!.bodyText).toContain('/tmp is full');
  expect(second!.bodyText).not.toContain('kiwi');
  expect(third!.lastMessage).toContain('kiwi');
  // A prompt is final when it is answered.
  await vi.waitFor(() => expect(getTypes().filter(type => type === 'user')).toHaveLength(4));
});

test('hooks judge what is typed while the agent works, too', async () => {
  await config.shutdown();
  // Exit code 2 refuses the prompt. The last `exit 0` is needed because a `grep` without a match
  // would otherwise end the hook with 1.
  const refuse = 'grep -q SECRET && { echo "no secrets" >&2; exit 2; }; exit 0';
  home.write(home.userFile, {
    hooks: { UserPromptSubmit: [{ hooks: [{ type: 'command', command: refuse }] }] },
  });
  await startSession();
  const { submit, waitForRequests, getTypes, restored } = start();
  server.addSteps(callShell('sleep 1'), DONE);
  await submit('go');
  await waitForRequests(1);
  await submit('my SECRET plan');
  await submit('be quick');
  await waitForRequests(2);
  expect(server.requests[1]!.bodyText).toContain('be quick');
  expect(server.requests[1]!.bodyText).not.toContain('SECRET');
  // A refused prompt is not lost: `settle` notes the reason in the history and hands the text back
  // to the input.
  expect(restored).toEqual(['my SECRET plan']);
  expect(getTypes()).toContain('user_prompt_submit_blocked');
});

test('after a cancel the waiting prompts stay until the user sends something', async () => {
  const { submit, submitter, waitForRequests, restored } = start();
  server.addSteps({ ending: 'silence' }, DONE);
  await submit('a [Pasted]', { submittedPrompt: 'a [Pasted]' });
  await waitForRequests(1);
  await submit('b');
  submitter.cancel();
  expect(restored).toEqual(['a [Pasted]']);
  // Gives the cancelled turn time to end, so that a prompt sent on by mistake would show up.
  await new Promise(resolve => setTimeout(resolve, 100));
  expect(submitter.queue.state.get()).toMatchObject([{ text: 'b' }]);
  await submit('c');
  await waitForRequests(2);
  // The new prompt goes to the end of the queue and lifts the hold, and both leave together as one
  // message.
  expect(server.requests[1]!.lastMessage).toMatch(/b\n\nc/);
});

test('what a cancel has held back goes out neither with a command nor with a turn that comes by itself', async () => {
  const { submit, submitter, turns, waitForRequests, history } = start();
  // The tool call gives the turn that comes by itself a second request, at which a waiting prompt
  // could join.
  server.addSteps({ ending: 'silence' }, callShell('true'), DONE);
  await submit('go');
  await waitForRequests(1);
  await submit('delete it all');
  submitter.cancel();
  await vi.waitFor(() => expect(turns.isIdle()).toBe(true));
  // While prompts are held back a command may pass them, and the `drain` behind it stops at the
  // hold.
  await submit('/about');
  expect(history.items.get().at(-1)?.type).toBe('about');
  // Goes straight to the turns, past the submitter, and therefore does not lift the hold.
  void turns.submitTurn('A schedule is due.', { submittedPrompt: 'A schedule is due.', items: [] });
  await waitForRequests(3);
  await vi.waitFor(() => expect(turns.isIdle()).toBe(true));
  expect(submitter.queue.state.get()).toMatchObject([{ text: 'delete it all' }]);
  // The last request repeats the conversation so far, so this covers the one before it, too.
  expect(server.requests.at(-1)!.bodyText).not.toContain('delete it all');
});

test('a cancel also holds back what was about to join the turn', async () => {
  await config.shutdown();
  // The hook stalls on this one prompt, and the file it touches tells when the judging has begun.
  const hook = { type: 'command', command: 'grep -q wait && touch judged && sleep 30; exit 0' };
  home.write(home.userFile, { hooks: { UserPromptSubmit: [{ hooks: [hook] }] } });
  await startSession();
  const { submit, submitter, turns, waitForRequests } = start();
  server.addSteps(callShell('sleep 1'));
  await submit('go');
  await waitForRequests(1);
  await submit('wait, delete it all');
  await vi.waitFor(() => expect(existsSync(`${home.project}/judged`)).toBe(true), LOADING_TIME);
  // The prompt has left the queue already, so just `areJoining` lets the cancel set the hold.
  submitter.cancel();
  await vi.waitFor(() => expect(turns.isIdle()).toBe(true));
  // `settle` puts the undecided prompt back a little after the turn has ended.
  await vi.waitFor(() => expect(submitter.queue.isEmpty).toBe(false));
  // As at the end of a turn that comes by itself.
  submitter.drain();
  expect(submitter.queue.state.get()).toMatchObject([{ text: 'wait, delete it all' }]);
});

test('what was typed behind a command waits for the answer to its dialog', async () => {
  const { submit, submitter, turns, waitForRequests } = start();
  server.addSteps({ text: 'ONE', hold: 'one' }, DONE);
  await submit('go');
  await waitForRequests(1);
  await submit('/rewind');
  await submit('now do it in another way');
  server.release('one');
  // The queue goes from two to one when `/rewind` leaves it. Its dialog then holds back the prompt
  // that was typed behind it.
  await vi.waitFor(() => expect(submitter.queue.state.get()).toHaveLength(1));
  await vi.waitFor(() => expect(submitter.state.get().isWorking).toBe(false));
  expect(turns.isIdle()).toBe(true);
  expect(submitter.queue.state.get()).toMatchObject([{ text: 'now do it in another way' }]);
  // Takes the place of the answer to the dialog.
  submitter.release();
  await waitForRequests(2);
});

test('a conversation does not go back while its agent works', async () => {
  const { session, submit, turns, waitForRequests, history } = start();
  server.addSteps(DONE, { text: 'ONE', hold: 'one' });
  await submit('first');
  await vi.waitFor(() => expect(turns.isIdle()).toBe(true), LOADING_TIME);
  const [first] = listRewindTurns(history);
  await submit('second');
  await waitForRequests(2);
  await expect(rewind(session, first!, 'both')).rejects.toThrow('agent is not working');
  await expect(undoRestore(session)).rejects.toThrow('agent is not working');
  server.release('one');
  await vi.waitFor(() => expect(turns.isIdle()).toBe(true));
  // The same turn that was refused above is accepted once the agent rests. Going back to the first
  // prompt removes that prompt as well, so no turn is left.
  await rewind(session, first!, 'both');
  expect(listRewindTurns(history)).toEqual([]);
});

test('a conversation also goes back to what is no longer on the screen', async () => {
  const { session, submit, turns, history } = start();
  server.addSteps(DONE, DONE, DONE);
  for (const text of ['first', 'second', 'third']) {
    await submit(text);
    await vi.waitFor(() => expect(turns.isIdle()).toBe(true), LOADING_TIME);
  }
  const all = history.items.get();
  const place = all.findIndex(item => item.type === 'user' && item.text === 'third');
  // Just the third turn stays on the screen; the older items are handed over separately, and the
  // list of turns must still include them.
  history.loadHistory(all.slice(place), all.slice(0, place));
  const listTexts = () => listRewindTurns(history).map(({ text }) => text);
  expect(listTexts()).toEqual(['first', 'second', 'third']);
  await rewind(session, listRewindTurns(history)[1]!, 'conversation');
  expect(listTexts()).toEqual(['first']);
  // Going back to the second prompt leaves the first one and its answer, two items, which now
  // return to the screen.
  expect(history.items.get()).toEqual(all.slice(0, 2));
  await undoRewoundConversation(session);
  expect(listTexts()).toEqual(['first', 'second', 'third']);
  expect(history.items.get()).toEqual(all.slice(place));
});

test('who leaves reads what ends with the session', async () => {
  const { submit, waitForRequests, farewells } = start();
  const command = { command: 'echo begun; sleep 30', is_background: true };
  server.addSteps({ toolCalls: [{ name: 'run_shell_command', arguments: command }] }, DONE);
  await submit('deploy');
  // The second request comes while the command still sleeps, since it runs in the background; so
  // it is alive when the user quits.
  await waitForRequests(2);
  await submit('/quit');
  expect(farewells).toMatchObject([{ type: 'warning', text: expect.stringContaining('sleep 30') }]);
});

test('a prompt that comes back brings its pastes along', async () => {
  const { submit, submitter, waitForRequests, restored } = start();
  server.addSteps({ ending: 'silence' });
  // The two texts differ, so the submitter remembers the long one under the short one and can give
  // it back after the cancel.
  await submit('see all 200 lines', { submittedPrompt: 'see [Pasted text #1]' });
  await waitForRequests(1);
  submitter.cancel();
  expect(restored).toEqual(['see all 200 lines']);
});
