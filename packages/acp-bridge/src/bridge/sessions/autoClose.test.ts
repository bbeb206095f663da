/*
 * Runs a bridge against a fake agent and checks when sessions end by themselves: after a prompt,
 * through the reaper, or with the last client. The shared `limits` cut the grace after a prompt to
 * 50 ms and switch the reaper off, so that only the test that sets its interval again has one.
 * Closes run in the background, which is why their outcomes are polled.
 */
import { createFakeAgent } from '@tarn-code/testkit/acp/fakeAcpAgent';
import { expect, test } from 'vitest';
import type { DaemonEventEnvelope } from '../../events/eventTypes.ts';
import { openTestBridge, testPrompt } from '../testBridge.ts';

const CLOSE = 'tarn/control/session/close';
const limits = { sessionPromptSettledCloseGraceMs: 50, sessionReapIntervalMs: 0 };

test('what nobody watches is closed after its prompt, and not while the agent has something to do', async () => {
  const { bridge, open, sent, count } = openTestBridge(
    createFakeAgent({ activeWork: { busyTimes: 1 } }),
    limits,
  );
  // The agent is busy for one close request, so the first session asked about is kept and the
  // second one goes.
  const [held, idle] = [await open(), await open()];
  await bridge.sendPrompt(held, testPrompt);
  await expect.poll(() => count(CLOSE)).toBe(1);
  expect(sent.at(-1)).toEqual([CLOSE, { sessionId: held, ifIdle: true }]);
  await bridge.sendPrompt(idle, testPrompt);
  await expect.poll(() => bridge.hasSession(idle)).toBe(false);
  // The refusal put off the next attempt by a minute, so `held` is still open and can take another
  // prompt.
  expect(bridge.hasSession(held)).toBe(true);
  expect(await bridge.sendPrompt(held, testPrompt)).toMatchObject({ stopReason: 'end_turn' });
});

test('a prompt that comes at the moment of the close waits, and either runs as a whole or not at all', async () => {
  const { bridge, open, count } = openTestBridge(
    createFakeAgent({ activeWork: { busyTimes: 1, closeAfterMs: 300 } }),
    limits,
  );
  const sessions = [await open(), await open()];
  const outcomes: string[] = [];
  for (const [index, sessionId] of sessions.entries()) {
    await bridge.sendPrompt(sessionId, testPrompt);
    await expect.poll(() => count(CLOSE)).toBe(index + 1);
    // Sent while the agent takes its 300 ms to answer the close, so this prompt has to wait for
    // the outcome.
    const late = bridge.sendPrompt(sessionId, testPrompt);
    outcomes.push(
      await late.then(
        () => 'ran',
        ({ code }) => code,
      ),
    );
  }
  // The first close is refused and the waiting prompt runs. The second goes through, and its
  // prompt finds no session.
  expect(outcomes).toEqual(['ran', 'session_not_found']);
  // Two first prompts and one late one reached the agent; the rejected one did not.
  expect(count('session/prompt')).toBe(3);
});

test('a viewer keeps a session; without one, a client that gives no sign of life does not', async () => {
  const { bridge, open } = openTestBridge(createFakeAgent({ activeWork: {} }), {
    ...limits,
    sessionReapIntervalMs: 50,
    sessionIdleTimeoutMs: 300,
  });
  // No prompt is sent here, so only the reaper can close these two, after 300 ms without a sign of
  // life.
  const [watched, left] = [await open('a'), await open('b')];
  const viewer = new AbortController();
  const events: DaemonEventEnvelope[] = [];
  const follow = async (options: object) => {
    for await (const event of bridge.subscribeEvents(watched, options)) events.push(event);
  };
  const seen = follow({ signal: viewer.signal });
  await expect.poll(() => bridge.hasSession(left)).toBe(false);
  // It was opened before `left`, so age alone would have ended it by now; the viewer is what keeps
  // it.
  expect(bridge.hasSession(watched)).toBe(true);
  viewer.abort();
  await seen;
  await expect.poll(() => bridge.hasSession(watched)).toBe(false);
});

test('the last client that leaves takes an idle session with it', async () => {
  const { bridge, open } = openTestBridge(createFakeAgent({}), limits);
  const sessionId = await open('a');
  bridge.detachClient(sessionId, 'a');
  await expect.poll(() => bridge.hasSession(sessionId)).toBe(false);
});

test('a client that can’t have the session as it wants leaves it to the one who has made it', async () => {
  const { bridge, open, count } = openTestBridge(createFakeAgent({}), limits);
  const sessionId = await open();
  const workspaceCwd = process.cwd();
  const request = { workspaceCwd, sessionId, clientId: 'b', modelServiceId: 'unknown' };
  await expect(bridge.spawnOrAttach(request)).rejects.toThrow('session/set_model');
  // The attach fails at the change of model. Client `b` must not stay registered, and backing out
  // must not close a session that another caller opened.
  expect(bridge.getSessionSummary(sessionId).clientCount).toBe(0);
  expect(count(CLOSE)).toBe(0);
  // It is counted no more: the session can be ended at once.
  expect(await bridge.killSession(sessionId, { requireZeroAttaches: true })).toBe(true);
});
