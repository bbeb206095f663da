/** Several clients share the sessions of a workspace, over the built agent. */
import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { SessionArtifactStore } from '@tarn-code/acp-bridge/artifacts/sessionArtifactStore';
import { createBridgeFileSystemAdapter } from '@tarn-code/acp-bridge/client/fileSystemAdapter';
import { StandardFileSystemService } from '@tarn-code/core/files/fileSystemService';
import { readText } from '@tarn-code/core/utils/json/members';
import { isRunning } from '@tarn-code/testkit/conditions/isRunning';
import type { ModelRequest } from '@tarn-code/testkit/modelServer/scriptTypes';
import { expect, test } from 'vitest';
import { followSession, openBridge, type TestBridge } from './support/bridges.ts';
import { runTarn } from './support/runTarn.ts';
import { home, server, useModelAndHome } from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';

useModelAndHome({ git: false });

const shell = (command: string) => call('run_shell_command', { command });
const say = (text: string) => ({ prompt: [{ type: 'text', text }] });
/**
 * Without a session id the bridge makes a new session on each call. To join an existing one, a
 * test passes its id to spawnOrAttach itself.
 */
const openSession = async (bridge: TestBridge, clientId?: string) =>
  (await bridge.spawnOrAttach({ workspaceCwd: bridge.workspace, clientId })).sessionId;

test('two clients see the same: the words of the user, the question, one answer, one end', async () => {
  const bridge = openBridge();
  const sessionId = await openSession(bridge, 'a');
  await bridge.spawnOrAttach({ workspaceCwd: bridge.workspace, sessionId, clientId: 'b' });
  // The first client follows from now on, while the second asks for everything after event 0 and
  // so also gets what happened before it joined.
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
  // Casts the same vote each time it is called. The first settles the question and gives true; the
  // second finds it settled and gives false.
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
  // The second client may hold older events, so both lists are compared from the first event that
  // client a has. If that one had the id 3, events 1 and 2 of client b would be left out.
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
  // The sleep keeps p1 running while the other two wait behind it. There is no answer for p2,
  // because it must never reach the model.
  server.addSteps(shell('sleep 1'), { text: 'One.' }, { text: 'Three.' });
  // A rejected prompt becomes the name of its error, so the withdrawn one can be compared in the
  // same list as the two that finish.
  const turns = ['p1', 'p2', 'p3'].map(promptId =>
    bridge.sendPrompt(sessionId, say(promptId), undefined, { promptId }).catch(({ name }) => name),
  );
  await expect
    .poll(() => bridge.getPendingPrompts(sessionId, {}).map(({ state }) => state))
    .toEqual(['running', 'queued', 'queued']);
  // Sent again after a lost answer.
  const sendAgain = () => bridge.sendPrompt(sessionId, say('p3'), undefined, { promptId: 'p3' });
  // At this point p3 is still waiting. The same id is refused again at the end, after p3 has run,
  // so an id stays taken for good within the session.
  await expect(sendAgain()).rejects.toMatchObject({ code: 'prompt_id_in_use' });
  expect(bridge.removePendingPrompt(sessionId, 'p2')).toEqual({ removed: true });
  expect(await Promise.all(turns)).toMatchObject([
    { stopReason: 'end_turn' },
    'AbortError',
    { stopReason: 'end_turn' },
  ]);
  await expect.poll(() => client.find('turn_complete')).toHaveLength(3);
  // The order is that of the ends, not of the sending: p2 ends as soon as it is withdrawn, while
  // p1 is still asleep.
  expect(client.find('turn_complete').map(({ data }) => data)).toMatchObject([
    { promptId: 'p2', stopReason: 'cancelled', neverRan: true },
    { promptId: 'p1', stopReason: 'end_turn' },
    { promptId: 'p3', stopReason: 'end_turn' },
  ]);
  expect(server.requests.some(({ lastMessage }) => lastMessage.includes('p2'))).toBe(false);
  await expect(sendAgain()).rejects.toMatchObject({ code: 'prompt_id_in_use' });
});

test('an agent that dies ends its turns with a reason; the next session gets a new one', async () => {
  const bridge = openBridge();
  const sessionId = await openSession(bridge);
  const client = followSession(bridge, sessionId);
  // Far longer than the test takes, so the turn can end only through the death of the agent.
  server.addSteps(shell('sleep 600'));
  const turns = ['p1', 'p2'].map(promptId =>
    bridge.sendPrompt(sessionId, say(promptId), undefined, { promptId }).catch(({ code }) => code),
  );
  // Waits until the turn is under way. Killed before that, the agent would not leave a running
  // prompt behind.
  await expect.poll(() => client.events.length).toBeGreaterThan(1);
  process.kill(bridge.agentPid ?? 0, 'SIGKILL');
  await client.end;
  // The waiting prompt gets its error just like the running one, so no client waits for an end
  // that can not come.
  expect(client.find('turn_error').map(({ promptId }) => promptId)).toEqual(['p1', 'p2']);
  expect(client.events.at(-1)).toMatchObject({ type: 'session_died', data: { sessionId } });
  await Promise.all(turns);
  server.addSteps(DONE);
  // The bridge outlives its agent: the same object opens a session again and carries a turn
  // through.
  const next = await openSession(bridge);
  expect(await bridge.sendPrompt(next, say('Again'))).toMatchObject({ stopReason: 'end_turn' });
});

test('ten first requests start one agent, and ask their questions at the same time', async () => {
  const bridge = openBridge();
  // All ten are asked for before the first is answered, and each must still get a session of its
  // own.
  const ids = await Promise.all(Array.from({ length: 10 }, () => openSession(bridge)));
  expect(new Set(ids).size).toBe(10);
  const [first = '', second = ''] = ids;
  server.addSteps(shell('touch one'), shell('touch two'), DONE, DONE);
  const turns = [first, second].map(id => bridge.sendPrompt(id, say('Go')));
  const findQuestion = (id: string) => bridge.getSessionSummary(id).pendingInteractions[0];
  // Both questions have to be open at once. If one session had to wait for the other, its entry
  // would stay false and the poll would run out.
  await expect
    .poll(() => [first, second].map(id => findQuestion(id) !== undefined))
    .toEqual([true, true]);
  // Answered in reverse order and without naming a session, so the id of the request alone must
  // lead to the right question.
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
  // The message has to arrive while the command is still running, which is why the test first
  // waits for some events of the turn.
  await expect.poll(() => client.events.length).toBeGreaterThan(2);
  const messageId = randomUUID();
  // Sends the same message under the same id each time, as a client does that got no answer. Both
  // calls are accepted, but the message is injected once.
  const enqueue = () =>
    bridge.enqueueMidTurnMessage(sessionId, { text: 'Use tabs', messageId }, { clientId: 'a' });
  expect([enqueue(), enqueue()]).toEqual([
    { accepted: true, messageId, queued: true },
    { accepted: true, messageId, queued: true },
  ]);
  await turn;
  // The second request is the one that brings the result of the command to the model, and the
  // typed text travels with it.
  expect(server.requests[1]?.lastMessage).toContain('Use tabs');
  expect(client.find('mid_turn_message_injected')).toHaveLength(1);
  // The turn is over and the id is known, so the message is not queued a second time. The last
  // scripted answer stays free for the late message below.
  expect(enqueue()).toMatchObject({ queued: false });

  const late = { text: 'One more thing' };
  // Here "queued: false" comes with a message that is new. With no turn left to join, it starts
  // the next prompt, which the last answer proves.
  expect(bridge.enqueueMidTurnMessage(sessionId, late)).toMatchObject({ queued: false });
  await expect.poll(() => client.text).toContain('And the last.');
});

test('files go through the daemon and keep their form; what was made reaches its store', async () => {
  home.write(join(home.tarnHome, 'settings.json'), { tools: { recordArtifact: true } });
  const path = join(home.project, 'notes.txt');
  // The text starts with a byte order mark and has Windows line ends, two things that are easily
  // lost when a file is read as text and written back.
  const bytes = (second: string) => Buffer.from(`\ufeffone\r\n${second}\r\nthree\r\n`);
  writeFileSync(path, bytes('two'));
  const files = new StandardFileSystemService();
  const asked: string[] = [];
  // Stands in for the file access of the daemon. It notes the route of each request, leaves the
  // path as it is, and hands the meta data on with the text to the service that writes.
  const fileSystem = createBridgeFileSystemAdapter({
    forRequest: ({ route }) => ({
      resolve: async given => {
        asked.push(route);
        return given;
      },
      writeTextOverwrite: async (given, content, { meta } = {}) =>
        files.writeTextFile({ path: given, content, ...(meta && { _meta: meta }) }),
    }),
  });
  const bridge = openBridge({
    services: {
      fileSystem,
      artifacts: session => new SessionArtifactStore({ ...session, log: () => {} }),
    },
  });
  const { workspace: workspaceCwd } = bridge;
  // In this mode no call waits for a permission, so the test needs no one to answer.
  const { sessionId } = await bridge.spawnOrAttach({ workspaceCwd, approvalMode: 'yolo' });
  const client = followSession(bridge, sessionId);
  server.addSteps(
    call('read_file', { file_path: path }),
    call('edit', { file_path: path, old_string: 'two', new_string: 'zwei' }),
    call('write_file', { file_path: join(home.project, 'report.html'), content: '<p>' }),
    DONE,
  );
  await bridge.sendPrompt(sessionId, say('Translate the second line'));
  // Compared as bytes, so that a lost mark or a changed line end would show. Only the one word may
  // differ.
  expect(readFileSync(path)).toEqual(bytes('zwei'));
  // A set, because the number of requests does not matter. The read in the first step leaves no
  // route of its own here.
  expect(new Set(asked)).toEqual(new Set(['ACP fs/write_text_file']));
  // Two files were written, but only the new report counts as an artifact; the edited notes do
  // not.
  await expect.poll(() => client.find('artifact_changed')).toHaveLength(1);
  expect(await bridge.getSessionArtifacts(sessionId)).toMatchObject({
    artifacts: [{ source: 'tool', toolName: 'write_file', workspacePath: 'report.html' }],
  });
  // Clients learn of artifacts through the event of their own, not a second time inside the
  // session updates.
  expect(JSON.stringify(client.find('session_update'))).not.toContain('"artifacts"');
});

// The test depends on prlimit, a tool of Linux.
test.skipIf(process.platform !== 'linux')(
  'clients that join later learn that the rest is not saved, and what may be said next',
  async () => {
    home.write(join(home.tarnHome, 'settings.json'), { ui: { promptSuggestions: true } });
    const bridge = openBridge();
    const sessionId = await openSession(bridge);
    const client = followSession(bridge, sessionId);
    // Tells the request for a suggestion from the turn itself, so each gets its own scripted
    // answer whichever comes first.
    const isGuess = ({ lastMessage }: ModelRequest) =>
      lastMessage.includes('will most likely type next');
    const suggestion = 'now run the tests';
    server.addSteps(DONE, { text: JSON.stringify({ suggestion }), when: isGuess });
    await bridge.sendPrompt(sessionId, say('One'), undefined, { promptId: 'p1' });
    await expect
      .poll(() => client.find('followup_suggestion').map(({ data }) => data))
      .toEqual([{ sessionId, suggestion, promptId: 'p1' }]);

    // Lowers the limit for the size of files of the running agent to 16384 bytes. Only the soft
    // limit is set, and only for this process.
    execFileSync('prlimit', ['--pid', String(bridge.agentPid), '--fsize=16384:']);
    // The numbers 0 to 3999 have 10 + 180 + 2700 + 12000 = 14890 digits, and 3999 spaces make it
    // 18889 characters. That is more than the limit, so this answer alone can not be saved whole.
    const long = Array.from({ length: 4_000 }, (_, at) => at).join(' ');
    server.addSteps({ text: long }, { text: '{}', when: isGuess });
    await bridge.sendPrompt(sessionId, say('Two'));
    await expect.poll(() => client.find('session_recording_degraded')).toHaveLength(1);
    // This client joins after the event was sent. It learns of the unsaved rest from the snapshot,
    // which has to be the first thing it gets.
    const late = followSession(bridge, sessionId, { snapshot: true });
    await expect.poll(() => late.find('session_snapshot')).toHaveLength(1);
    expect(late.events[0]?.data).toMatchObject({ recordingDegraded: true });
  },
);

test('a bridge that ends in the middle of a turn leaves a conversation that goes on', async () => {
  const bridge = openBridge();
  const sessionId = await openSession(bridge);
  server.addSteps(shell('sleep 600'));
  // The shutdown may reject this prompt. Its end is of no interest here, and an unhandled
  // rejection would fail the run.
  const turn = bridge.sendPrompt(sessionId, say('Remember the word plover')).catch(() => {});
  await expect.poll(() => server.requests.length).toBe(1);
  // Read before the shutdown, so that the check below does not depend on what the bridge still
  // knows afterwards.
  const { agentPid = 0 } = bridge;
  await bridge.shutdown();
  await turn;
  expect(isRunning(agentPid)).toBe(false);
  await expect(openSession(bridge)).rejects.toMatchObject({ code: 'workspace_draining' });

  server.addSteps(DONE);
  // Resumes the session in a process of its own, without the bridge, so it can rely only on what
  // was saved before the end.
  const { code } = await runTarn(['-p', 'Which word?', '--resume', sessionId], {
    home,
    env: server.env,
  });
  expect(code).toBe(0);
  // The new prompt does not contain the word, so it must come from the turn that was cut off.
  expect(server.requests.at(-1)?.bodyText).toContain('plover');
});
