/*
 * Starts scripted agents as real child processes and checks how `startAgentChild` deals with
 * broken output, late answers, large messages, failed starts and forced ends. Tests get their
 * agents from `start`, which also arranges that each is ended afterwards. What this process writes
 * to standard error is caught in `log`; tests read it to see that a failure is reported once, or
 * that nothing is reported.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { createFakeAgent, type FakeAgentBehaviour } from '@tarn-code/testkit/acp/fakeAcpAgent';
import { isRunning } from '@tarn-code/testkit/conditions/isRunning';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { type AgentChild, type AgentChildOptions, startAgentChild } from './agentChild.ts';

const testHome = useTestHome();
let log = '';

beforeEach(() => {
  log = '';
  vi.spyOn(process.stderr, 'write').mockImplementation(text => {
    log += text;
    return true;
  });
});
afterEach(() => vi.restoreAllMocks());

async function start(behaviour: FakeAgentBehaviour, options: Partial<AgentChildOptions> = {}) {
  const agent = await startAgentChild({
    ...createFakeAgent(behaviour),
    cwd: process.cwd(),
    env: process.env,
    ...options,
  });
  // Waiting for `exited` keeps a child from running on into the next test. A start that fails
  // doesn't get this far, and ends its own process.
  onTestFinished(async () => {
    agent.killSync();
    await agent.exited;
  });
  return agent;
}

async function openSession(agent: AgentChild): Promise<string> {
  return (await agent.request<{ sessionId: string }>('session/new', {})).sessionId;
}

const prompt = async (agent: AgentChild) =>
  agent.request('session/prompt', { sessionId: await openSession(agent) });

test.each([
  ['an endless line', 'endless line', /received frame exceeds 1000000 bytes/],
  [
    'a line without JSON',
    'no JSON',
    /"errorKind":"ndjson_parse_error","bytes":15,"sha256":"\w{64}"/,
  ],
  ['an answer without a request', 'unknown answer', /"errorKind":"ndjson_invalid_message"/],
  [
    'two requests with one id',
    'one id twice',
    /is ended: inbound_request:required=\d+:available=0:cap=268435456/,
  ],
] as const)('%s costs its agent, and no other one', async (_name, says, problem) => {
  const options = { limits: { maxFrameBytes: 1_000_000 } };
  // Both agents are children of this process at the same time, so the last check can show that the
  // failure of one leaves the other working.
  const [bad, good] = await Promise.all([start({ onPrompt: { says } }, options), start({})]);
  await expect(prompt(bad)).rejects.toMatchObject({
    name: 'BridgeChannelClosedError',
    message: expect.stringContaining('session/prompt'),
  });
  // The open request learns only that its channel closed; the cause is found here.
  expect((await bad.transportFailed).name).toMatch(/^NdJson/);
  await bad.exited;
  await expect(bad.request('session/new', {})).rejects.toThrow('The agent ended');
  expect(log).toMatch(problem);
  expect(log.match(/is ended:/g)).toHaveLength(1);
  expect(log).not.toContain('secret');
  expect(await prompt(good)).toMatchObject({ stopReason: 'end_turn' });
});

test('an answer that comes too late is taken in silence', async () => {
  const agent = await start({ newSession: { afterMs: 300 } });
  // The agent needs 300 ms and the wait ends after 100 ms, so the answer arrives when nobody
  // expects it.
  const late = agent.request('session/new', {}, { timeoutMs: 100, label: 'newSession' });
  await expect(late).rejects.toMatchObject({ name: 'BridgeTimeoutError', label: 'newSession' });
  expect(await openSession(agent)).toBe('session-2');
  // A late answer isn't taken for one without a request, which would end the agent as in the table
  // above.
  expect(log).toBe('');
});

test('many questions and a huge answer pass, and a message that is too large fails alone', async () => {
  const withdrawn: unknown[] = [];
  const agent = await start(
    { onPrompt: { questions: 200, answerBytes: 20_000_000 } },
    {
      limits: { maxFrameBytes: 30_000_000 },
      handlers: {
        'session/request_permission': async (_params, signal) => {
          signal.addEventListener('abort', () => withdrawn.push(signal.reason));
          // The pause keeps each question open for a while, so that many can be open together.
          await new Promise(resolve => setTimeout(resolve, 50));
          return { outcome: { outcome: 'cancelled' } };
        },
      },
    },
  );
  // The text alone has as many bytes as the limit allows, and the JSON around it pushes the frame
  // over. The prompt that follows uses the same agent, which shows that the connection has
  // survived.
  const tooLarge = agent.request('session/prompt', { text: 'x'.repeat(30_000_000) });
  await expect(tooLarge).rejects.toThrow('NDJSON sent frame exceeds 30000000 bytes');
  expect(await prompt(agent)).toMatchObject({
    _meta: { answered: 200, filler: expect.objectContaining({ length: 20_000_000 }) },
  });
  // The signal of a question that was answered must not be aborted afterwards.
  expect(withdrawn).toEqual([]);
});

test('updates come before the answer that follows them, and the last words of an agent count', async () => {
  const heard: string[] = [];
  const options = {
    onNotification: (_method: string, params: unknown) => {
      heard.push(JSON.stringify(params));
    },
  };
  const agent = await start({ onPrompt: { updates: { count: 5_000 } } }, options);
  await prompt(agent);
  // Checked right after the answer without any further wait, so an update delivered later would be
  // missed and fail the test.
  expect(heard).toHaveLength(5_000);
  const dying = await start({ updatesWithNewSession: 3, onPrompt: { dies: true } }, options);
  await expect(prompt(dying)).rejects.toThrow('The agent ended before it had answered');
  expect(await dying.exited).toEqual({ exitCode: 9, signalCode: null });
  // Both agents report to the same list: 5,000 updates from the first and 3 from the one that
  // died.
  expect(heard).toHaveLength(5_003);
  // An agent that exits by itself closes its pipes, too. `fail` waits for news of the exit and
  // then reports no broken transport.
  expect(log).toBe('');
});

test('an agent that ignores its end goes by force, with its helpers', async () => {
  const helper = join(testHome.project, 'pid');
  const agent = await start({ ignoresSigterm: true, helper });
  const pid = Number(readFileSync(helper, 'utf8'));
  expect(isRunning(pid)).toBe(true);
  agent.killSync();
  // The status is null because the signal ended the process; SIGTERM would have been ignored.
  expect(await agent.exited).toEqual({ exitCode: null, signalCode: 'SIGKILL' });
  // The helper was started by the agent, so this process gets no exit event for it and has to
  // poll.
  await expect.poll(() => isRunning(pid)).toBe(false);
});

test.each([
  ['a program that is gone', { entryScript: '/gone/index.js' }, 'MissingCliEntryError', '/gone/'],
  ['a folder that is gone', { cwd: '/gone' }, 'AgentStartError', 'run it in /gone: spawn'],
  ['a file in its place', { cwd: process.execPath }, 'AgentStartError', 'ENOTDIR'],
  [
    'an agent that gives up',
    createFakeAgent({ failsWith: 'No room for key=abc' }),
    'AgentStartError',
    'status 3\nNo room for key=[redacted]',
  ],
  ['a silent program', { initializeTimeoutMs: 1 }, 'AgentStartError', 'did not answer initialize'],
])('%s is told as the reason', async (_name, options, name, message) => {
  // The given options replace those of a working agent. For the agent that gives up, the message
  // joins its exit status and its last line on standard error, with the credential already masked.
  await expect(start({}, options)).rejects.toMatchObject({
    name,
    message: expect.stringContaining(message),
  });
});

test('an agent that has stopped is noticed once', async () => {
  const agent = await start({}, { livenessIntervalMs: 100 });
  // A stopped process keeps its pipes open and doesn't exit, so only unanswered pings can reveal
  // it.
  process.kill(agent.pid, 'SIGSTOP');
  const failure = await agent.transportFailed;
  expect(failure.message).toBe('ACP channel failed consecutive liveness probes');
  agent.killSync();
  await agent.exited;
  // Ending the agent after the failed probes must not add a second report.
  expect(log.match(/is ended:/g)).toHaveLength(1);
});
