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

const LOADING_TIME = 10_000;
const home = provideTestHome();
let server: ModelServer;
let config: Config;

beforeEach(async () => {
  server = await startModelServer();
  Object.assign(process.env, server.env);
  process.chdir(home.project);
  await startSession();
});

afterEach(async () => {
  await config.shutdown();
  process.chdir('/');
  await server.close();
  expect(server.requests.flatMap(request => request.refusal ?? [])).toEqual([]);
});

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
  session.start.state.set({ phase: 'ready' });
  const restored: string[] = [];
  session.requests.listen(request => {
    if (request.type === 'restore_prompt') restored.push(request.text);
  });
  const { prompts: submitter, shell, history, turns } = session;
  const submit = (text: string, options?: SortOptions) =>
    submitter.submit(sortSubmission(text, options));
  const waitForRequests = (count: number) =>
    vi.waitFor(() => expect(server.requests).toHaveLength(count), LOADING_TIME);
  const getTypes = () => history.items.get().map(({ type }) => type);
  return { submit, submitter, shell, history, turns, restored, waitForRequests, getTypes };
}

const DONE: ModelStep = { text: 'Done.' };
const callShell = (command: string): ModelStep => ({
  toolCalls: [{ name: 'run_shell_command', arguments: { command } }],
});

test('the model knows what the user ran by himself, and takes it for no request', async () => {
  const { submit, getTypes, waitForRequests } = start();
  await submit('!printf o; printf k; exit 3');
  expect(getTypes()).toEqual(['user', 'tool_group']);
  expect(server.requests).toHaveLength(0);
  server.addSteps(DONE);
  await submit('what was that?');
  await waitForRequests(1);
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
  expect(submitter.state.get().pendingItem).toEqual(prompt);
  await sent;
  expect(submitter.state.get().pendingItem).toBeNull();
  expect(turns.screen.state.get().pendingItems).toContainEqual(expect.objectContaining(prompt));
  await waitForRequests(1);
});

test('cancelling a command ends what it has started', async () => {
  const { submit, submitter, history } = start();
  const end = submit('sleep 98765 & sleep 98765', { shellModeActive: true });
  await vi.waitFor(() => expect(submitter.cancel()).toBe(true));
  await end;
  expect(history.items.get().at(-1)).toMatchObject({ tools: [{ status: 'Canceled' }] });
  expect(submitter.cancel()).toBe(false);
});

test('a waiting prompt joins the running turn, one that was told to wait opens the next', async () => {
  home.write('notes.txt', 'NOTED');
  const { submit, submitter, waitForRequests, getTypes } = start();
  server.addSteps(callShell('sleep 1'), DONE, DONE);
  await submit('go');
  await waitForRequests(1);
  await submit('kiwi', { deferUntilIdle: true });
  await submit('and see @notes.txt');
  await submit('/tmp is full');
  expect(submitter.queue.state.get()).toHaveLength(3);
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
  await new Promise(resolve => setTimeout(resolve, 100));
  expect(submitter.queue.state.get()).toMatchObject([{ text: 'b' }]);
  await submit('c');
  await waitForRequests(2);
  expect(server.requests[1]!.lastMessage).toMatch(/b\n\nc/);
});

test('a prompt that comes back brings its pastes along', async () => {
  const { submit, submitter, waitForRequests, restored } = start();
  server.addSteps({ ending: 'silence' });
  await submit('see all 200 lines', { submittedPrompt: 'see [Pasted text #1]' });
  await waitForRequests(1);
  submitter.cancel();
  expect(restored).toEqual(['see all 200 lines']);
});
