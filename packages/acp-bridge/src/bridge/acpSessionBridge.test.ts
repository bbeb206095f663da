/*
 * Runs the real bridge against agents scripted by the testkit and checks what clients and the
 * agent get to see. `openBridge` builds a bridge, records the requests that go to its agent in
 * `sent`, and hands out `open` to make a session and `follow` to collect its events. Events arrive
 * in the background, so tests poll for them, while `sent` can be read as soon as the awaited
 * operation is done.
 */
import { createFakeAgent, type FakeAgentBehaviour } from '@tarn-code/testkit/acp/fakeAcpAgent';
import { expect, onTestFinished, test } from 'vitest';
import type { DaemonEventEnvelope } from '../events/eventTypes.ts';
import { startAgentChild } from '../process/agentChild.ts';
import { createAcpSessionBridge } from './acpSessionBridge.ts';
import type { AcpSessionBridgeOptions } from './bridgeState.ts';

const workspaceCwd = process.cwd();

function openBridge(
  behaviour: FakeAgentBehaviour | (() => FakeAgentBehaviour),
  options: Partial<AcpSessionBridgeOptions> = {},
) {
  // Filled when a request leaves, before its answer, so a request that fails or is still open
  // counts too.
  const sent: [method: string, params: object][] = [];
  const bridge = createAcpSessionBridge({
    boundWorkspace: workspaceCwd,
    async startAgent(client) {
      // A function is asked anew at each start, so a test can count starts or let one agent fail
      // and the next one work.
      const program = createFakeAgent(typeof behaviour === 'function' ? behaviour() : behaviour);
      const options = { ...program, cwd: workspaceCwd, env: process.env, ...client };
      const child = await startAgentChild(options);
      // Taken and bound before the property is replaced; the wrapper would otherwise call itself
      // without end.
      const request = child.request.bind(child);
      child.request = (method, params, requestOptions) => {
        sent.push([method, params]);
        return request(method, params, requestOptions);
      };
      return child;
    },
    log: () => {},
    ...options,
  });
  // Registered while the test runs, so the agent is ended after a failed assertion as well.
  onTestFinished(() => bridge.killAllSync());
  const open = async () => (await bridge.spawnOrAttach({ workspaceCwd })).sessionId;
  const follow = (sessionId: string) => {
    const events: DaemonEventEnvelope[] = [];
    // Reading from 0 also brings events published before anyone subscribed, which a test that
    // follows only after `open` depends on.
    const subscription = bridge.subscribeEvents(sessionId, { lastEventId: 0 });
    void (async () => {
      // Not awaited: the array is returned empty and fills later. Events without an id are left
      // out.
      for await (const event of subscription) if (event.id) events.push(event);
    })();
    return events;
  };
  return { bridge, sent, open, follow };
}

const say = (text: string) => ({ prompt: [{ type: 'text', text }] });

test('what comes in one piece with the answer to a new session is not lost', async () => {
  const { open, follow } = openBridge({ updatesWithNewSession: 3 });
  const events = follow(await open());
  // The pattern also checks the order: 0 before 1 before 2. JSON text has no raw line breaks, so
  // `.*` can span the events.
  await expect.poll(() => JSON.stringify(events.map(({ data }) => data))).toMatch(/"0".*"1".*"2"/);
});

test('a stored session takes over the source that its client brings, and keeps it', async () => {
  const { bridge, sent } = openBridge({
    answers: { 'tarn/control/session/source': [{ persisted: true }] },
  });
  const load = (sourceType: string) =>
    bridge.restoreSession('load', { sessionId: 'stored', sourceType });
  expect(await load('web')).toMatchObject({ sourceType: 'web', sourcePersisted: true });
  // The session is live by now: 'chat' doesn't replace 'web', and since this load stores nothing,
  // the answer has no `sourcePersisted`.
  const again = await load('chat');
  expect(again.sourceType).toBe('web');
  expect(again).not.toHaveProperty('sourcePersisted');
  expect(sent.filter(([method]) => method === 'tarn/control/session/source')).toHaveLength(1);
});

test('a prompt whose sender gives up while it waits never ran, and has an end all the same', async () => {
  // The question keeps the first prompt running until it is answered, so the second one has to
  // wait behind it.
  const { bridge, open, follow, sent } = openBridge({ onPrompt: { questions: 1 } });
  const sessionId = await open();
  const events = follow(sessionId);
  const first = bridge.sendPrompt(sessionId, say('one'), undefined, { promptId: 'p1' });
  const controller = new AbortController();
  const second = bridge.sendPrompt(sessionId, say('two'), controller.signal, { promptId: 'p2' });
  controller.abort();
  await expect(second).rejects.toMatchObject({ name: 'AbortError' });
  const find = (type: string) => events.filter(event => event.type === type);
  await expect.poll(() => find('pending_prompt_completed')).toHaveLength(1);
  expect(find('pending_prompt_completed')[0]?.data).toMatchObject({
    promptId: 'p2',
    state: 'removed',
  });
  // Read at once, without polling: the turn's end must have been collected by the time the removal
  // is seen. One entry is expected because p1 is still held by its question.
  expect(find('turn_complete').map(({ data }) => data)).toMatchObject([
    { promptId: 'p2', stopReason: 'cancelled', neverRan: true },
  ]);
  await expect.poll(() => bridge.getSessionSummary(sessionId).pendingInteractions).toHaveLength(1);
  // The defaults satisfy the types; the poll above has already found one interaction.
  const [{ requestId = '' } = {}] = bridge.getSessionSummary(sessionId).pendingInteractions;
  // Cancelling the question lets the first prompt end; without it, `await first` would hang.
  bridge.respondToPermission(requestId, { outcome: { outcome: 'cancelled' } });
  await first;
  expect(sent.filter(([method]) => method === 'session/prompt')).toHaveLength(1);
});

test('no client can speak for another one, or name what the daemon does not keep', async () => {
  const { bridge, open, sent } = openBridge({});
  const sessionId = await open();
  // The client claims to be 'other' under the daemon's own key and adds a key of its own, which
  // must get through.
  const _meta = { 'tarn.daemon.invocation': { originatorClientId: 'other' }, own: 1 };
  await bridge.sendPrompt(sessionId, { ...say('hi'), _meta }, undefined, { promptId: 'p' });
  expect(sent.at(-1)?.[1]).toMatchObject({
    _meta: { own: 1, 'tarn.daemon.invocation': { sessionId, promptId: 'p' } },
  });
  // `toMatchObject` ignores surplus properties, so a forged id left beside the right ones is
  // caught by this search through everything sent.
  expect(JSON.stringify(sent)).not.toContain('other');
  // This bridge has no `attachments` service, so a reference to a stored file can't be resolved.
  const attached = { prompt: [{ type: 'image', attachmentId: 'a', mimeType: 'image/png' }] };
  await expect(bridge.sendPrompt(sessionId, attached)).rejects.toMatchObject({
    code: 'attachments_unavailable',
  });
});

test('a stored session is live once, however clients spell its id', async () => {
  const findRestorable = async (id: string) => id.toLowerCase();
  const { bridge, sent } = openBridge({}, { services: { findRestorable } });
  const load = async (sessionId: string) =>
    (await bridge.restoreSession('load', { sessionId })).sessionId;
  // Both loads overlap, so the second has to join the first although 'abc' and 'ABC' differ as
  // keys; `findRestorable` gives 'abc' for both. The load after them meets a session that is
  // already live.
  expect(await Promise.all(['abc', 'ABC'].map(load))).toEqual(['abc', 'abc']);
  expect(await load('Abc')).toBe('abc');
  expect(sent.filter(([method]) => method === 'session/load')).toHaveLength(1);
});

test('how a prompt has ended is known after its agent has died', async () => {
  const ended = { promptId: 'p', outcome: 'error', endedAt: 1, code: 'channel_closed' } as const;
  // The restored session has never run 'p' itself, so its end can come only from this ledger.
  const promptLedger = { noteInFlight() {}, noteTerminal() {}, recallEnded: () => [ended] };
  const { bridge } = openBridge({}, { services: { promptLedger } });
  await bridge.restoreSession('load', { sessionId: 'stored' });
  expect(await bridge.getSessionTurnStatus('stored', {}, 'p')).toMatchObject({
    state: 'error',
    error: { code: 'channel_closed' },
  });
});

test('a prompt that was cancelled at once never reaches the agent', async () => {
  const { bridge, open, sent } = openBridge({});
  const sessionId = await open();
  const turn = bridge.sendPrompt(sessionId, say('hi'));
  // Called in the same tick as `sendPrompt`, before the prompt has had a chance to go out.
  bridge.cancelSession(sessionId);
  await expect(turn).rejects.toMatchObject({ name: 'AbortError' });
  // Shows that the cancellation doesn't stick to the session; this is the one prompt counted
  // below.
  await bridge.sendPrompt(sessionId, say('again'));
  expect(sent.filter(([method]) => method === 'session/prompt')).toHaveLength(1);
});

test('prompts wait for a rewind, and none is lost to one', async () => {
  const rewinding = 'tarn/control/session/rewind';
  const { bridge, open, sent } = openBridge({
    answers: { [rewinding]: [{ rewound: false }, { rewound: false }] },
  });
  const sessionId = await open();
  const rewind = () => bridge.rewindSession(sessionId, { promptId: 'p', rewindFiles: false });
  // The three calls start in this order without waiting for each other, and the agent must get
  // them in the same order.
  await Promise.all([rewind(), rewind(), bridge.sendPrompt(sessionId, say('hi'))]);
  const methods = sent.map(([method]) => method);
  expect(methods.slice(-3)).toEqual([rewinding, rewinding, 'session/prompt']);
  const turn = bridge.sendPrompt(sessionId, say('again'));
  // The other way round nothing waits: a rewind during a turn is refused, and the turn goes on to
  // its end.
  await expect(rewind()).rejects.toMatchObject({ code: 'session_busy' });
  await turn;
});

test('ten requests for an agent that fails to start get its reason; the next one tries again', async () => {
  let starts = 0;
  const { open } = openBridge(() => (++starts === 1 ? { failsWith: 'no memory left' } : {}));
  // Ten calls in one tick share a single start, so `starts` stays at 1 and each gets the same
  // reason.
  const results = await Promise.allSettled(Array.from({ length: 10 }, open));
  for (const result of results) {
    expect(result).toMatchObject({
      status: 'rejected',
      reason: { message: expect.stringContaining('no memory left') },
    });
  }
  expect(starts).toBe(1);
  await open();
  expect(starts).toBe(2);
});

test('a workspace has so many places, also for sessions that are only being made', async () => {
  const { bridge, open } = openBridge({}, { limits: { maxSessions: 2 } });
  const results = await Promise.allSettled([open(), open(), open()]);
  // Refused calls become empty arrays and drop out, which leaves the ids of the opened sessions.
  const opened = results.flatMap(result => (result.status === 'fulfilled' ? result.value : []));
  expect(opened).toHaveLength(2);
  expect(results[2]).toMatchObject({ reason: { status: 429, code: 'session_limit' } });
  // Closing one of two sessions frees one place: the next `open` takes it, and the one after is
  // refused again.
  await bridge.closeSession(opened[0] ?? '');
  await open();
  await expect(open()).rejects.toMatchObject({ code: 'session_limit' });
});
