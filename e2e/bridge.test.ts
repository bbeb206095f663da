/** Several clients share the sessions of a workspace, over the built agent. */
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { readText } from '@tarn-code/core/utils/json/members';
import { expect, test } from 'vitest';
import { followSession, openBridge, type TestBridge } from './support/bridges.ts';
import { home, server, useModelAndHome } from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';

useModelAndHome();

const shell = (command: string) => call('run_shell_command', { command });
const say = (text: string) => ({ prompt: [{ type: 'text', text }] });
const openSession = async (bridge: TestBridge, clientId?: string) =>
  (await bridge.spawnOrAttach({ workspaceCwd: bridge.workspace, clientId })).sessionId;

test('two clients see the same: the words of the user, the question, one answer, one end', async () => {
  const bridge = openBridge();
  const sessionId = await openSession(bridge, 'a');
  await bridge.spawnOrAttach({ workspaceCwd: bridge.workspace, sessionId, clientId: 'b' });
  const [a, b] = [
    followSession(bridge, sessionId),
    followSession(bridge, sessionId, { lastEventId: 0 }),
  ];
  server.addSteps(shell('echo hi > made'), { text: 'It is there.' });
  const turn = bridge.sendPrompt(sessionId, say('Make it'), undefined, {
    clientId: 'a',
    promptId: 'p1',
  });

  await expect.poll(() => b.find('permission_request')).toHaveLength(1);
  const summary = bridge.getSessionSummary(sessionId);
  expect(summary).toMatchObject({ isWaitingForPermission: true });
  const [{ requestId = '', options = [] } = {}] = summary.pendingInteractions;
  const allow = options.find(option => readText(option, 'kind') === 'allow_once');
  const optionId = readText(allow, 'optionId');
  const vote = () =>
    bridge.respondToSessionPermission(
      sessionId,
      requestId,
      { outcome: { outcome: 'selected', optionId } },
      { clientId: 'b' },
    );
  expect([vote(), vote()]).toEqual([true, false]);
  expect((await turn).stopReason).toBe('end_turn');
  expect(existsSync(join(home.project, 'made'))).toBe(true);

  await expect.poll(() => a.find('turn_complete')).toHaveLength(1);
  await expect.poll(() => b.find('turn_complete')).toHaveLength(1);
  const since = a.events[0]?.id ?? 0;
  expect(b.events.filter(({ id = 0 }) => id >= since)).toEqual(a.events);
  expect(b.find('turn_complete')[0]).toMatchObject({ promptId: 'p1', originatorClientId: 'a' });
  expect(b.events.map(({ data }) => JSON.stringify(data)).join()).toContain('Make it');
  expect(await bridge.getSessionTurnStatus(sessionId, {}, 'p1')).toMatchObject({
    state: 'completed',
    resultText: 'It is there.',
  });
});

test('prompts run one after the other, and each has one end, also one that was withdrawn', async () => {
  const bridge = openBridge();
  const sessionId = await openSession(bridge);
  const client = followSession(bridge, sessionId);
  server.addSteps(shell('sleep 1'), { text: 'One.' }, { text: 'Three.' });
  const turns = ['p1', 'p2', 'p3'].map(promptId =>
    bridge.sendPrompt(sessionId, say(promptId), undefined, { promptId }).catch(({ name }) => name),
  );
  await expect
    .poll(() => bridge.getPendingPrompts(sessionId, {}).map(({ state }) => state))
    .toEqual(['running', 'queued', 'queued']);
  expect(bridge.removePendingPrompt(sessionId, 'p2')).toEqual({ removed: true });
  expect(await Promise.all(turns)).toMatchObject([
    { stopReason: 'end_turn' },
    'AbortError',
    { stopReason: 'end_turn' },
  ]);
  await expect.poll(() => client.find('turn_complete')).toHaveLength(3);
  expect(client.find('turn_complete').map(({ data }) => data)).toMatchObject([
    { promptId: 'p2', stopReason: 'cancelled', neverRan: true },
    { promptId: 'p1', stopReason: 'end_turn' },
    { promptId: 'p3', stopReason: 'end_turn' },
  ]);
  expect(server.requests.some(({ lastMessage }) => lastMessage.includes('p2'))).toBe(false);
});

test('an agent that dies ends its turns with a reason; the next session gets a new one', async () => {
  const bridge = openBridge();
  const sessionId = await openSession(bridge);
  const client = followSession(bridge, sessionId);
  server.addSteps(shell('sleep 600'));
  const turns = ['p1', 'p2'].map(promptId =>
    bridge.sendPrompt(sessionId, say(promptId), undefined, { promptId }).catch(({ code }) => code),
  );
  await expect.poll(() => client.events.length).toBeGreaterThan(1);
  process.kill(bridge.agentPid ?? 0, 'SIGKILL');
  await client.end;
  expect(client.find('turn_error').map(({ promptId }) => promptId)).toEqual(['p1', 'p2']);
  expect(client.events.at(-1)).toMatchObject({ type: 'session_died', data: { sessionId } });
  await Promise.all(turns);
  server.addSteps(DONE);
  const next = await openSession(bridge);
  expect(await bridge.sendPrompt(next, say('Again'))).toMatchObject({ stopReason: 'end_turn' });
});

test('ten first requests start one agent, and ask their questions at the same time', async () => {
  const bridge = openBridge();
  const ids = await Promise.all(Array.from({ length: 10 }, () => openSession(bridge)));
  expect(new Set(ids).size).toBe(10);
  const [first = '', second = ''] = ids;
  server.addSteps(shell('touch one'), shell('touch two'), DONE, DONE);
  const turns = [first, second].map(id => bridge.sendPrompt(id, say('Go')));
  const findQuestion = (id: string) => bridge.getSessionSummary(id).pendingInteractions[0];
  await expect
    .poll(() => [first, second].map(id => findQuestion(id) !== undefined))
    .toEqual([true, true]);
  for (const id of [second, first]) {
    const { requestId = '' } = findQuestion(id) ?? {};
    bridge.respondToPermission(requestId, { outcome: { outcome: 'cancelled' } });
  }
  await Promise.all(turns);
});

test('what is typed during a command reaches the model with its result, or becomes the next prompt', async () => {
  const bridge = openBridge();
  const sessionId = await openSession(bridge, 'a');
  const client = followSession(bridge, sessionId);
  server.addSteps(shell('sleep 1'), { text: 'Seen.' }, { text: 'And the last.' });
  const turn = bridge.sendPrompt(sessionId, say('Go'), undefined, { clientId: 'a' });
  await expect.poll(() => client.events.length).toBeGreaterThan(2);
  const messageId = randomUUID();
  const enqueue = () =>
    bridge.enqueueMidTurnMessage(sessionId, { text: 'Use tabs', messageId }, { clientId: 'a' });
  expect([enqueue(), enqueue()]).toEqual([
    { accepted: true, messageId, queued: true },
    { accepted: true, messageId, queued: true },
  ]);
  await turn;
  expect(server.requests[1]?.lastMessage).toContain('Use tabs');
  expect(client.find('mid_turn_message_injected')).toHaveLength(1);
  expect(enqueue()).toMatchObject({ queued: false });

  const late = { text: 'One more thing' };
  expect(bridge.enqueueMidTurnMessage(sessionId, late)).toMatchObject({ queued: false });
  await expect.poll(() => client.text).toContain('And the last.');
});
