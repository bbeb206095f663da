/** Editors on any machine, in the sessions of a daemon. */
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Frame } from '@tarn-code/testkit/acp/acpClient';
import { Changes } from '@tarn-code/testkit/conditions/changes';
import { expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { readEvents } from './support/daemon.ts';
import { connectEditor, type DaemonEditor, newSession } from './support/daemonEditors.ts';
import { takeDaemon } from './support/lastingPrograms.ts';
import { home, server, useModelAndHome } from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';

// Connects editors to a daemon and checks what holds when several share a session or when one
// leaves in the middle. The model's replies are queued with server.addSteps before the prompt that
// uses them, so they have to stand in the order of the model's requests. Editors collect updates
// and open questions, and the tests mostly wait for a state of these instead of sleeping. The
// daemon's own view comes from its HTTP routes, and the effect of a command from the project
// folder.
useModelAndHome();

/**
 * A reply from word0 to word299: since whole texts are compared, a piece that is missing, doubled
 * or out of order shows up.
 */
const WORDS = Array.from({ length: 300 }, (_word, index) => `word${index}`).join(' ');
const shell = (command: string) => call('run_shell_command', { command });

test.each(['socket', 'http'] as const)(
  'over %s: a second editor joins in the middle, answers the question, and both see the same',
  async transport => {
    const daemon = await takeDaemon();
    const editor = await connectEditor(daemon, transport);
    const sessionId = await newSession(editor);
    server.addSteps(shell(`echo hi > ${transport}`), { text: WORDS });
    const turn = editor.prompt(sessionId, 'Write it');
    // The question has to be open before the second editor joins. The first one was given no
    // answer function, so the turn depends on the other.
    await isAsked(editor, 1);
    const other = await connectEditor(daemon, transport, () => 'proceed_once');
    await other.request('session/load', { sessionId, cwd: home.project, mcpServers: [] });
    expect((await turn)['stopReason']).toBe('end_turn');
    // Nothing comes behind the answer.
    expect(editor.text()).toBe(WORDS);
    expect(existsSync(join(home.project, transport))).toBe(true);
    // The end of the turn was reported to the first editor; the second may still be receiving
    // words.
    await other.changes.until(() => other.text() === WORDS, { describe: other.text });
    // Editors show themselves what their user types.
    const spoken = ({ updates }: DaemonEditor) =>
      updates.flatMap(it =>
        it['sessionUpdate'] === 'user_message_chunk' ? it['content'].text : [],
      );
    // Whoever typed gets no echo, the other one gets the words. After the next prompt it is the
    // other way round.
    expect([spoken(editor), spoken(other)]).toEqual([[], ['Write it']]);

    server.addSteps(DONE);
    await other.prompt(sessionId, 'And now?');
    await editor.changes.until(() => editor.text().endsWith('Done.'), { describe: editor.text });
    expect([spoken(editor), spoken(other)]).toEqual([['And now?'], ['Write it']]);

    // A copy that its client never hears of is not left behind. One that it has heard of stays.
    const list = async () => (await other.request('session/list'))['sessions'];
    const { length } = await list();
    await other.request('session/fork', { sessionId });
    expect(await list()).toHaveLength(length + 1);
    if (transport === 'http') return;
    // The connection ends before an answer, so a rejection is swallowed. setImmediate gives the
    // request one round of the event loop to go out first.
    editor.request('session/fork', { sessionId }).catch(() => {});
    await new Promise(setImmediate);
    editor.end();
    let copies = 0;
    // Reads the session's events from the start, so both forks are counted. Without this wait the
    // list could have the right length just because the second copy wasn't made yet.
    await readEvents(daemon, sessionId, { 'Last-Event-ID': '0' }, ({ type }) => {
      if (type === 'session_branched') copies++;
      return copies === 2;
    });
    await expect.poll(list).toHaveLength(length + 1);
  },
);

/**
 * Waits for an exact number of open questions, so 0 waits until a question is gone again.
 */
const isAsked = ({ changes, questions }: DaemonEditor, count: number) =>
  changes.until(() => questions.length === count, { describe: () => `${questions.length}` });

test('the first answer counts, and an editor that leaves takes nothing along', async () => {
  const daemon = await takeDaemon();
  const [desk, sofa] = [await connectEditor(daemon, 'socket'), await connectEditor(daemon, 'http')];
  const sessionId = await newSession(desk);
  const path = `/session/${sessionId}`;
  await sofa.request('session/load', { sessionId, cwd: home.project, mcpServers: [] });
  // Votes over the daemon's routes, through neither editor: takes the first pending question and
  // sends the id of its allow_once option. Without a pending question the destructuring throws.
  const allow = async () => {
    const { body } = await daemon.call('GET', `${path}/status`);
    const [{ requestId, options }] = body['pendingInteractions'];
    const { optionId } = options.find(({ kind }: Frame) => kind === 'allow_once');
    const vote = { outcome: { outcome: 'selected', optionId } };
    expect((await daemon.call('POST', `${path}/permission/${requestId}`, vote)).status).toBe(200);
  };

  server.addSteps(shell('echo 1 > one'), DONE);
  const first = desk.prompt(sessionId, 'Write one');
  // Both must show the question first, or the wait for 0 below could be met by an editor that
  // hadn't been asked yet.
  await Promise.all([isAsked(desk, 1), isAsked(sofa, 1)]);
  await allow();
  await Promise.all([isAsked(desk, 0), isAsked(sofa, 0), first]);
  expect(existsSync(join(home.project, 'one'))).toBe(true);

  // Whoever is left allows what the other one was just looking at.
  server.addSteps(shell('echo 2 > two'), DONE);
  desk.prompt(sessionId, 'Write two').catch(() => {});
  await isAsked(sofa, 1);
  desk.end();
  const getStatus = async () => (await daemon.call('GET', `${path}/status`)).body;
  // The vote has to come after the daemon has noticed the departure, so the count is awaited
  // first.
  await expect.poll(getStatus).toMatchObject({ clientCount: 1 });
  await allow();
  await expect.poll(getStatus).toMatchObject({ hasActivePrompt: false });
  expect(existsSync(join(home.project, 'two'))).toBe(true);

  // An editor doesn't notice that its session was closed elsewhere.
  expect((await daemon.call('DELETE', path)).status).toBe(204);
  server.addSteps(shell('echo 3 > three'), DONE);
  sofa.prompt(sessionId, 'Write three').catch(() => {});
  await isAsked(sofa, 1);

  // Nobody is left who could answer: the question is over, and the command doesn't run.
  sofa.end();
  // A status body without this field counts as not working.
  const isWorking = async () => (await getStatus())['hasActivePrompt'] ?? false;
  await expect.poll(isWorking).toBe(false);
  expect(existsSync(join(home.project, 'three'))).toBe(false);
});

test('an editor hosts a tool server; when it leaves in the middle of a call, the turn goes on', async () => {
  const daemon = await takeDaemon();
  const socket = new WebSocket(`${daemon.url.replace('http', 'ws')}/acp`);
  await once(socket, 'open');
  const frames: Frame[] = [];
  const changes = new Changes();
  const send = (frame: object) => socket.send(JSON.stringify(frame));
  const ui = { ui: { resourceUri: APP, csp: { connectDomains: ['a.example'] } } };
  const answers: Record<string, object> = {
    initialize: {
      protocolVersion: '2025-06-18',
      capabilities: { tools: {}, resources: {} },
      serverInfo: { name: 'laptop', version: '1' },
    },
    'tools/list': { tools: [{ name: 'battery', inputSchema: { type: 'object' }, _meta: ui }] },
    'resources/list': { resources: [] },
    'resources/read': { contents: [{ uri: APP, text: '<p>A dial</p>' }] },
  };
  let isLeaving = false;
  socket.on('message', data => {
    const frame = JSON.parse(String(data));
    frames.push(frame);
    changes.changed();
    if (frame.type !== 'client_mcp/message') return;
    const { method, id } = frame.payload;
    const isCall = method === 'tools/call';
    // Cuts the connection while the call is unanswered. The reply below then goes nowhere, as ws
    // sends nothing on a closing socket.
    if (isCall && isLeaving) socket.terminate();
    const result = isCall ? { content: [{ type: 'text', text: '80 %' }] } : (answers[method] ?? {});
    // A notification has no id and gets no reply. Two ids go back: the payload's belongs to
    // JSON-RPC, the frame's to the envelope around it.
    if (id !== undefined) {
      const payload = { jsonrpc: '2.0', id, result };
      send({ type: 'client_mcp/message', id: frame.id, payload });
    }
  });
  // Searches from the first frame on, so a reply that came before the wait is found too.
  const waitFor = (isMeant: (frame: Frame) => boolean) =>
    changes.until(() => frames.find(isMeant), { describe: () => JSON.stringify(frames) });
  send({ jsonrpc: '2.0', id: 1, method: 'initialize', params: { protocolVersion: 1 } });
  await waitFor(({ id }) => id === 1);
  send({ type: 'client_mcp/register', server: 'laptop' });
  await waitFor(({ type, kind }) => type === 'client_mcp/ok' && kind === 'registered');
  // A name that is in use is refused, and the first registration goes on serving the calls below.
  send({ type: 'client_mcp/register', server: 'laptop' });
  await waitFor(({ code }) => code === 'server_name_taken');

  const editor = await connectEditor(daemon, 'socket', () => 'proceed_once');
  const sessionId = await newSession(editor);
  server.addSteps(call('mcp__laptop__battery'), DONE);
  await editor.prompt(sessionId, 'How full?');
  expect(JSON.stringify(server.requests.at(-1)?.body)).toContain('80 %');

  // A page may show the tool's own interface, where the model reads a text.
  expect(editor.updates.flatMap(({ rawOutput }) => rawOutput ?? [])).toContainEqual({
    type: 'mcp_app',
    fallbackText: '80 %',
    serverName: 'laptop',
    resourceUri: APP,
    csp: { connectDomains: ['a.example'] },
  });
  const app = await daemon.call('GET', `/workspace/mcp/laptop/resource?uri=${APP}`);
  expect(app.body).toMatchObject({ contents: [{ text: '<p>A dial</p>' }] });

  isLeaving = true;
  server.addSteps(call('mcp__laptop__battery'), { text: 'It has gone.' });
  expect(await editor.prompt(sessionId, 'And now?')).toMatchObject({ stopReason: 'end_turn' });
  // Looks at the last two messages alone, where the model learns what became of the call.
  expect(JSON.stringify(server.requests.at(-1)?.body.messages?.slice(-2))).toContain('that hosts');
  server.addSteps(DONE);
  await editor.prompt(sessionId, 'Which tools?');
  // Checks the offered tools and not the messages, since the earlier calls there still name
  // laptop.
  expect(JSON.stringify(server.requests.at(-1)?.body.tools)).not.toContain('laptop');
});

const APP = 'ui://laptop/battery';
