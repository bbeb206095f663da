/*
 * Drives a ControlDispatcher from outside and checks the JSON lines it writes to an in-memory
 * stream. Requests of the program go in through dispatch, and their answers are read back from the
 * stream. In the other direction, the dispatcher writes a request of its own, and the test answers
 * it through handleControlResponse with the request_id it has just read. Reading takes the lines
 * away, so each read sees only what was written since the last one. Config, stream, session signal
 * and dispatcher are made anew for each test.
 */
import { PassThrough } from 'node:stream';
import { Config } from '@tarn-code/core/config/config';
import type { WaitingToolCall } from '@tarn-code/core/engine/scheduler/toolCallRecords';
import type { ToolConfirmationPayload } from '@tarn-code/core/tools/base/toolTypes';
import { takeWritten } from '@tarn-code/testkit/conditions/takeWritten';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { LoadedSettings } from '../../config/settings/settings.ts';
import { StreamJsonOutputAdapter } from '../../programOutput/streamJsonOutputAdapter.ts';
import { ControlContext } from './controlContext.ts';
import { ControlDispatcher } from './controlDispatcher.ts';
import { normalizeMcpServerConfig } from './controllers/mcpServerDescription.ts';

let config: Config;
let output: PassThrough;
let session: AbortController;
let dispatcher: ControlDispatcher;

beforeEach(() => {
  config = new Config({ sessionId: 's' });
  output = new PassThrough();
  session = new AbortController();
  dispatcher = new ControlDispatcher(
    new ControlContext({
      config,
      streamJson: new StreamJsonOutputAdapter(config, { outputStream: output }),
      sessionId: 's',
      abortSignal: session.signal,
      getActiveTurnAbortSignal: () => undefined,
      settings: Object.create(LoadedSettings.prototype),
    }),
  );
});

// Real timers return here, so a test that fails while they are faked does not pass them on to the
// next.
afterEach(() => {
  session.abort();
  vi.useRealTimers();
});

const readLines = () =>
  takeWritten(output)
    .split('\n')
    .filter(Boolean)
    .map(line => JSON.parse(line));

/**
 * Takes the first unread line as the answer, so earlier output must have been read before. The
 * fixed id 'r' is enough because each request is awaited before another is sent.
 */
async function ask(subtype: string, fields: object = {}) {
  const request = { subtype, ...fields };
  await dispatcher.dispatch({ type: 'control_request', request_id: 'r', request });
  const [{ response }] = readLines();
  return response.payload ?? response.error;
}

// A string in the third column is the expected error, an object a part of the expected payload.
// Effort names are normalised, so 'Extra-High' becomes 'xhigh', while modes must match exactly:
// 'plan' passes and 'PLAN' is refused.
test.each([
  ['foo', {}, 'Unknown control request subtype: foo'],
  ['interrupt', {}, { subtype: 'interrupt' }],
  ['set_model', { model: '  ' }, 'Invalid model specified for set_model request'],
  ['set_effort', { effort: 'Extra-High' }, { subtype: 'set_effort', effort: 'xhigh' }],
  [
    'set_effort',
    { effort: 'turbo' },
    'Invalid effort value. Supported: low, medium, high, xhigh, max',
  ],
  ['set_permission_mode', { mode: 'plan' }, { status: 'updated', mode: 'plan' }],
  [
    'set_permission_mode',
    { mode: 'PLAN' },
    'Invalid permission mode: PLAN. Valid values are: plan, default, auto-edit, auto, yolo',
  ],
  ['can_use_tool', { tool_name: 'edit' }, { decision: 'deny' }],
])('%s %j', async (subtype, fields, answer) => {
  const given = await ask(subtype, fields);
  if (typeof answer === 'string') expect(given).toBe(answer);
  else expect(given).toMatchObject(answer);
});

test('a request is answered once, whether it is cancelled, too slow or finished later', async () => {
  vi.useFakeTimers();
  const finish: Array<() => void> = [];
  // Keeps the actions instead of running them, so both requests stay unfinished until the test
  // calls them.
  vi.spyOn(config, 'afterStart').mockImplementation(action => void finish.push(action));
  const request = { subtype: 'get_context_usage' };
  const asked = ['a', 'b'].map(id => dispatcher.dispatch({ request_id: id, request }));
  // Both requests must have reached their handler before one is cancelled; otherwise the late
  // finish further down would have nothing to run.
  await vi.waitFor(() => expect(finish).toHaveLength(2));
  // An id that nobody asked with must write nothing: the two lines expected below leave no room
  // for a third.
  dispatcher.handleCancel('unknown');
  dispatcher.handleCancel('a');
  // By now 'a' has its answer, so the passing minute may time out only 'b'.
  await vi.advanceTimersByTimeAsync(60_000);
  // Both handlers finish after their requests were answered, and neither may add a second answer.
  for (const end of finish) end();
  await Promise.all(asked);
  expect(readLines().map(({ response }) => [response.request_id, response.error])).toEqual([
    ['a', 'Request cancelled'],
    ['b', 'Request timed out'],
  ]);
  expect(dispatcher.getPendingIncomingRequestCount()).toBe(0);
});

test('messages to a tool server of the program come back with its answer', async () => {
  await ask('initialize', {
    sdk_mcp_servers: ['echo'],
    mcp_servers: { bad: 1, web: { url: 'u' } },
  });
  // The entry 'bad' is dropped because 1 is no description, and the name 'echo' alone becomes a
  // server of type 'sdk'.
  expect(config.getMcpServers()).toEqual({ echo: { type: 'sdk' }, web: { url: 'u' } });
  const send = dispatcher.sdkMcpController.createSendSdkMcpMessage();
  // Not awaited yet: the promise settles only once the response below is handed in.
  const answer = send('echo', { id: 1 });
  const [{ request_id, request }] = readLines();
  expect(request).toEqual({ subtype: 'mcp_message', server_name: 'echo', message: { id: 1 } });
  const payload = { message: request.message };
  dispatcher.handleControlResponse({ response: { subtype: 'success', request_id, payload } });
  expect(await answer).toEqual({ id: 1 });

  // One message is under way when the input closes and another is sent afterwards; both must
  // reject rather than wait for an answer that cannot come.
  const late = send('echo', { id: 2 });
  dispatcher.markInputClosed();
  await expect(late).rejects.toThrow('Input closed');
  await expect(send('echo', { id: 3 })).rejects.toThrow('Input closed');
});

// The third column is what onConfirm gets beside 'proceed_once'. An array is no valid input, so it
// is left out and the payload is undefined. Answers are also passed on separately, but only for
// ask_user_question and only when they are an object: { a: 1 } is, ['a'] is not.
test.each<[string, unknown, ToolConfirmationPayload | undefined]>([
  ['edit', ['a'], undefined],
  ['edit', { answers: { a: 1 } }, { updatedInput: { answers: { a: 1 } } }],
  ['ask_user_question', { answers: ['a'] }, { updatedInput: { answers: ['a'] } }],
  [
    'ask_user_question',
    { answers: { a: 1 } },
    { updatedInput: { answers: { a: 1 } }, answers: { a: 1 } },
  ],
])('%s is allowed with %j', async (name, updatedInput, expected) => {
  const onConfirm = vi.fn(async () => {});
  const call = {
    status: 'awaiting_approval',
    request: { callId: 'c', name, args: {} },
    // As a hook has changed it.
    invocation: { params: { changed: true } },
    confirmationDetails: { type: 'info', title: '', prompt: 'Go?', onConfirm },
  } as unknown as WaitingToolCall;
  const update = dispatcher.permissionController.getToolCallUpdateCallback();
  // The same call comes twice in one update and once more in the next, yet only one request may be
  // written.
  update([call, call]);
  update([call]);
  const [{ request_id, request }, ...others] = readLines();
  expect(others).toEqual([]);
  // The program is shown the parameters of the invocation, not the empty args of the request.
  expect(request.input).toEqual({ changed: true });
  const payload = { decision: 'allow', updatedInput };
  dispatcher.handleControlResponse({ response: { subtype: 'success', request_id, payload } });
  await vi.waitFor(() => expect(onConfirm).toHaveBeenCalledWith('proceed_once', expected));
});

// Both proposals share callId 'c' and differ in parameters and onConfirm, so the call id alone
// cannot decide whether a request is still current.
test('a changed proposal is a new request, and only its answer counts', async () => {
  const ask = (changed: boolean, onConfirm: () => Promise<void>) =>
    ({
      status: 'awaiting_approval',
      request: { callId: 'c', name: 'edit', args: {} },
      invocation: { params: { changed } },
      confirmationDetails: { type: 'info', title: '', prompt: 'Go?', onConfirm },
    }) as unknown as WaitingToolCall;
  const [first, second] = [vi.fn(async () => {}), vi.fn(async () => {})];
  const update = dispatcher.permissionController.getToolCallUpdateCallback();
  update([ask(false, first)]);
  update([ask(true, second)]);
  const requests = readLines();
  expect(requests.map(({ request }) => request.input)).toEqual([
    { changed: false },
    { changed: true },
  ]);
  // The outdated request is answered first, so its answer arrives while the newer one is still
  // open.
  for (const { request_id } of requests) {
    const payload = { decision: 'allow' };
    dispatcher.handleControlResponse({ response: { subtype: 'success', request_id, payload } });
  }
  // Waiting for the second confirmation first gives a wrong call of the first, answered earlier,
  // time to show up before the next check.
  await vi.waitFor(() => expect(second).toHaveBeenCalledTimes(1));
  expect(first).not.toHaveBeenCalled();
});

test('a tool server keeps only what a program may say of it', () => {
  const description = {
    command: 'x',
    scope: 'user',
    type: 'sdk',
    authProviderType: 'magic',
    oauth: { clientId: 'a', other: 1 },
  };
  // Filtering reaches into nested objects too: oauth keeps clientId and loses the unknown member
  // 'other'.
  expect(normalizeMcpServerConfig('a', description)).toEqual({
    command: 'x',
    oauth: { clientId: 'a' },
  });
});
