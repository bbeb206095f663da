/*
 * Runs `TurnRunner` with a real config and conversation against a local model server that answers
 * from a script. A test queues the steps of the model, submits prompts through `start`, and then
 * checks the history, the screen state and the requests that the server received. Many checks
 * stand between `submit` and the wait for its promise, because the runner changes the screen at
 * once while engine and tools follow later. Commands and files are real too, so waits are polled
 * with a generous limit.
 */
import { appendFileSync } from 'node:fs';
import { ApprovalMode } from '@tarn-code/core/config/approvalMode';
import type { Config } from '@tarn-code/core/config/config';
import { Conversation } from '@tarn-code/core/engine/conversation/conversation';
import { ToolConfirmationOutcome } from '@tarn-code/core/tools/base/toolTypes';
import { useTestHome as provideTestHome } from '@tarn-code/testkit/homes/useTestHome';
import type { ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import {
  type ModelServer,
  startModelServer,
} from '@tarn-code/testkit/modelServer/startModelServer';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { loadCliConfig } from '../../config/cliConfig.ts';
import { loadSettings } from '../../config/settings/settingsLoader.ts';
import { HistoryStore } from '../history/historyStore.ts';
import { FRAME_MS } from './frameThrottle.ts';
import { ToolCallStore } from './toolCallStore.ts';
import { TurnRunner, type TurnRunnerOptions } from './turnRunner.ts';

/** Tools are loaded with their first call. */
const LOADING_TIME = 10_000;
const home = provideTestHome();
let server: ModelServer;
let config: Config;

// The server's variables and the working directory are set before settings and config are loaded,
// so that whatever is read there already sees them.
beforeEach(async () => {
  server = await startModelServer();
  Object.assign(process.env, server.env);
  process.chdir(home.project);
  config = await loadCliConfig(
    loadSettings(),
    {},
    {
      parameters: {
        interactive: true,
        approvalMode: ApprovalMode.DEFAULT,
        managedAutoMemoryEnabled: false,
      },
    },
  );
  await config.refreshAuth('openai', true);
  await config.initialize();
});

afterEach(async () => {
  // The config shuts down while the server still answers, and the process leaves the project
  // directory before the test is over.
  await config.shutdown();
  process.chdir('/');
  await server.close();
  // The server refuses, as providers do, a conversation that is not in order.
  expect(server.requests.flatMap(request => request.refusal ?? [])).toEqual([]);
});

/**
 * Has to be called inside a test, as `config` is made anew before each one. `options` is spread
 * last, so a test can replace any part of the runner's setup.
 */
function start(options: Partial<TurnRunnerOptions> = {}) {
  const history = new HistoryStore();
  const tools = new ToolCallStore();
  const conversation = new Conversation({ config, audience: 'user' });
  const { addItem } = history;
  const runner = new TurnRunner({ config, conversation, tools, addItem, ...options });
  const getState = runner.screen.state.get;
  const getTypes = () => history.items.get().map(({ type }) => type);
  // Passing `submittedPrompt` marks the text as typed by the user. Without it the runner would not
  // give a cancelled or refused prompt back to the input.
  const submit = (text: string) => runner.submitTurn(text, { submittedPrompt: text });
  const waitForCall = (status: string) =>
    vi.waitFor(() => {
      const call = tools.state.get().calls.find(it => it.status === status);
      // `waitFor` tries again as long as its callback throws, so this error is seen just when the
      // time runs out.
      if (!call) throw new Error(`No call is ${status}.`);
      return call;
    }, LOADING_TIME);
  return { history, tools, conversation, runner, getState, getTypes, submit, waitForCall };
}

const shell = (command: string): ModelStep => ({
  toolCalls: [{ name: 'run_shell_command', arguments: { command } }],
});

test('a prompt, a call that is approved, and the answer', async () => {
  server.addSteps({ text: 'I look.\n\nNow.', ...shell('touch made') }, { text: 'Done.' });
  const { history, runner, getState, getTypes, submit, waitForCall } = start();
  // Not awaited: an idle runner begins the turn within this call, so the next line can already see
  // it responding.
  const end = submit('go');
  expect(getState()).toMatchObject({ streamingState: 'responding' });
  const call = await waitForCall('awaiting_approval');
  expect(getState().pendingItems).toMatchObject([
    { type: 'tool_group', tools: [{ status: 'Confirming' }] },
  ]);
  // `waitForCall` takes any string, so the type still allows every status; this check narrows it
  // to the one that has `confirmationDetails`.
  if (call.status !== 'awaiting_approval') throw new Error('It does not wait.');
  await call.confirmationDetails.onConfirm(ToolConfirmationOutcome.ProceedOnce);
  await end;
  expect(getState()).toMatchObject({ streamingState: 'idle', pendingItems: [] });
  expect(history.items.get().at(-2)).toMatchObject({ tools: [{ status: 'Success' }] });
  // The answer may be split at its blank line, and the later pieces then have the type
  // `vururi_content`. How many there are does not matter here.
  expect(getTypes().filter(type => type !== 'vururi_content')).toEqual([
    'user',
    'vururi',
    'tool_group',
    'vururi',
  ]);
  expect(runner.isIdle()).toBe(true);
});

test('many quick calls are drawn a few times, and the result of each one is told', async () => {
  const names = Array.from({ length: 50 }, (_, index) => `${index}.txt`);
  for (const name of names) home.write(name, name);
  const calls = names.map(name => ({ name: 'read_file', arguments: { file_path: name } }));
  server.addSteps({ toolCalls: calls }, { text: 'Done.' });
  const { tools, submit } = start();
  // A set of call ids, so a result that is told twice counts once and a missing one shows in the
  // size.
  const told = new Set<string>();
  let drawings = 0;
  tools.state.subscribe(() => void drawings++);
  tools.follow(event => {
    // Output events carry no list of calls. In the others, a call has a `response` once its result
    // is there.
    if (event.type === 'call_output') return;
    for (const each of event.calls) if ('response' in each) told.add(each.request.callId);
  });
  const startedAt = performance.now();
  await submit('go');
  expect(told.size).toBe(50);
  // The limit grows with the time taken, so a slow machine does not fail the test: a run of ten
  // frames may have at most 14 drawings. One drawing per call would soon exceed it.
  expect(drawings).toBeLessThan((performance.now() - startedAt) / FRAME_MS + 5);
});

test('a session that can not be saved any more says how to go on, and keeps the prompt', async () => {
  server.addSteps({ text: 'ONE' });
  const restorePrompt = vi.fn();
  const { history, submit } = start({ restorePrompt });
  await submit('first');
  // A line that the session's own writer did not add makes the next save fail, so the second
  // prompt is refused before it reaches the model.
  appendFileSync(config.getTranscriptPath(), '{}\n');
  await submit('second');
  expect(history.items.get().at(-1)).toMatchObject({
    type: 'error',
    text: 'The session transcript changed outside its active writer.',
    hint: expect.stringContaining(`--resume ${config.getSessionId()}`),
  });
  expect(restorePrompt).toHaveBeenCalledWith('second');
  expect(server.requests).toHaveLength(1);
});

test('a cancel while a command runs ends everything, once', async () => {
  // The command does not end by itself, so the cancel has to stop it. The second step stays queued
  // for the prompt after the cancel.
  server.addSteps(shell('tail -f /dev/null'), { text: 'Hello again.' });
  const { history, runner, getState, getTypes, submit, waitForCall } = start();
  config.setApprovalMode(ApprovalMode.YOLO);
  const end = submit('go');
  await waitForCall('executing');
  expect(runner.cancelOngoingRequest()).toBe(true);
  // Checked before `end` is awaited: the screen must be idle while the command is still being
  // stopped.
  expect(getState().streamingState).toBe('idle');
  await end;
  // A single `info` item, since the handlers ignore events of a turn that is already marked as
  // cancelled.
  expect(getTypes()).toEqual(['user', 'tool_group', 'info']);
  expect(history.items.get()[1]).toMatchObject({ tools: [{ status: 'Canceled' }] });
  expect(server.requests).toHaveLength(1);
  // The model learns of it with the next prompt.
  await submit('and now?');
  // The cancelled call still has its `tool` message between the assistant's request and the new
  // prompt. A call without a result would put the conversation out of order.
  expect(server.requests[1]?.body.messages?.map(({ role }) => role).slice(-3)).toEqual([
    'assistant',
    'tool',
    'user',
  ]);
});

test('what a command has printed stays on the screen while it is silent', async () => {
  server.addSteps(shell('echo shown; tail -f /dev/null'));
  // The spy has to be in place before the command starts, or its timer would not be recorded. The
  // real timers keep running.
  const timers = vi.spyOn(globalThis, 'setInterval');
  const { runner, tools, submit, waitForCall } = start();
  config.setApprovalMode(ApprovalMode.YOLO);
  const end = submit('go');
  await waitForCall('executing');
  const getOutput = () => JSON.stringify([...(tools.state.get().outputs?.values() ?? [])]);
  await vi.waitFor(() => expect(getOutput()).toContain('shown'), LOADING_TIME);
  // The sign of life that is due every ten seconds.
  for (const [beat, delay] of timers.mock.calls) if (delay === 10_000) beat();
  // Drawings are throttled, so one that wrongly cleared the output would come a little later. The
  // pause gives it time to show.
  await new Promise(resolve => setTimeout(resolve, 200));
  expect(getOutput()).toContain('shown');
  timers.mockRestore();
  runner.cancelOngoingRequest();
  await end;
});

test('what waits reaches the model with the results of its tools, or opens the next turn', async () => {
  server.addSteps(shell('echo made'), { text: 'Done.' }, { text: 'I see.' });
  const { conversation, runner, submit, getTypes } = start();
  conversation.inbox.subscribe(runner.deliverNews);
  const accept = vi.fn();
  // `pop` hands the prompt out once and gives `undefined` from then on, so the source is empty
  // after the first take.
  const waiting = [{ parts: [{ text: 'in blue, please' }], accept, giveBack: () => {} }];
  conversation.inbox.addSource({ kind: 'prompt', take: () => waiting.pop() });
  const end = submit('go');
  // The turn has begun, so the runner is not idle and this news can't open a turn of its own yet.
  // Unlike the waiting prompt, it is not sent along with the tool results.
  conversation.inbox.add({ kind: 'shell', modelText: 'It has ended.', displayText: 'Ended' });
  await end;
  expect(server.requests[1]?.lastMessage).toContain('in blue, please');
  expect(server.requests[1]?.bodyText).not.toContain('It has ended.');
  expect(accept).toHaveBeenCalledOnce();
  // `end` covers just the submitted turn. The turn for the news is queued as that one finishes, so
  // it has to be waited for separately.
  await vi.waitFor(() => expect(getTypes().slice(-2)).toEqual(['notification', 'vururi']));
  expect(server.requests[2]?.lastMessage).toContain('It has ended.');
});

test('no turn begins while the conversation is changed', async () => {
  server.addSteps({ text: 'Known.' });
  const { conversation, runner, getTypes } = start();
  conversation.inbox.subscribe(runner.deliverNews);
  const change = runner.runBetweenTurns(async () => {
    conversation.inbox.add({ kind: 'shell', modelText: 'It has ended.', displayText: 'Ended' });
    // The running change counts as waiting work, so the runner is not idle. The second change is
    // rejected before it joins the queue; otherwise it would wait for the very change that awaits
    // it.
    await expect(runner.runBetweenTurns(async () => {})).rejects.toThrow('agent is not working');
    expect(getTypes()).toEqual([]);
  });
  await change;
  // The news added during the change is delivered once the change has ended, without another
  // notice from the inbox.
  await vi.waitFor(() => expect(getTypes()).toEqual(['notification', 'vururi']), LOADING_TIME);
});

test('a refused call ends the turn without another request', async () => {
  server.addSteps(shell('touch made'));
  const { getState, getTypes, submit, waitForCall } = start();
  const end = submit('go');
  const call = await waitForCall('awaiting_approval');
  if (call.status !== 'awaiting_approval') throw new Error('It does not wait.');
  await call.confirmationDetails.onConfirm(ToolConfirmationOutcome.Cancel);
  await end;
  // Neither an answer nor a note follows the group, and the single scripted step is all that the
  // server is asked for.
  expect(getTypes()).toEqual(['user', 'tool_group']);
  expect(getState().streamingState).toBe('idle');
  expect(server.requests).toHaveLength(1);
});

test('a prompt that is cancelled before its answer goes back into the input', async () => {
  server.addSteps({ ending: 'silence', text: '' }, { text: 'Hello.' });
  const restorePrompt = vi.fn();
  // Has to return a promise, because the runner attaches a `catch` to the result.
  const removeLastUserMessage = vi.fn(async () => {});
  const { getTypes, runner, submit } = start({
    restorePrompt,
    promptLog: { removeLastUserMessage },
  });
  const end = submit('kangaroo');
  // The cancel must hit a request that is under way, not a turn that has yet to send one.
  await vi.waitFor(() => expect(server.requests).toHaveLength(1));
  runner.cancelOngoingRequest();
  expect(restorePrompt).toHaveBeenCalledExactlyOnceWith('kangaroo');
  expect(removeLastUserMessage).toHaveBeenCalledOnce();
  // Typed before the engine has come to rest.
  const next = submit('second');
  await Promise.all([end, next]);
  // The first `user` item is missing because the prompt was still pending and could be taken back;
  // just the note about the cancel remains.
  expect(getTypes()).toEqual(['info', 'user', 'vururi']);
  expect(server.requests[1]?.bodyText).not.toContain('kangaroo');
  const records = await config.getChatRecordingService()?.readActiveTranscriptChain();
  const prompts = records
    ?.filter(({ type }) => type === 'user')
    .map(({ message }) => message?.parts);
  expect(prompts).toEqual([[expect.objectContaining({ text: 'second' })]]);
});

test('a failure during a countdown takes its place, and can be tried again', async () => {
  const refuse = (status: number, message: string): ModelStep => ({ status, error: { message } });
  // The first refusal leads to a countdown of one second and a new attempt, which the second
  // refusal ends for good.
  server.addSteps({ ...refuse(429, 'Slow down.'), headers: { 'retry-after': '1' } });
  server.addSteps(refuse(401, 'Your key is gone.'), { text: 'Hello.' });
  const { getState, getTypes, runner, submit } = start();
  const end = submit('go');
  await vi.waitFor(() =>
    expect(getState().pendingItems.map(({ type }) => type)).toEqual([
      'user',
      'error',
      'retry_countdown',
    ]),
  );
  await end;
  // The prompt is no longer pending, since the failure commits it to the history before the error
  // takes the place of the countdown.
  expect(getState().pendingItems).toEqual([
    expect.objectContaining({ type: 'error', text: expect.stringContaining('Your key is gone') }),
  ]);
  expect(getState()).toMatchObject({ streamingState: 'idle', canRetry: true });
  // No countdown is left to skip, so this sends the failed input again in a new turn.
  expect(runner.retryLastPrompt()).toBe(true);
  await vi.waitFor(() => expect(getTypes()).toEqual(['user', 'vururi']));
  // The retry must not add the prompt a second time, so both requests hold the same number of user
  // messages.
  expect(server.requests[2]?.body.messages?.filter(({ role }) => role === 'user')).toHaveLength(
    server.requests[1]?.body.messages?.filter(({ role }) => role === 'user').length ?? 0,
  );
});
