/** What agents and workflows do beside the conversation, as a client sees it. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Frame } from '@tarn-code/testkit/acp/acpClient';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { useAcpScene } from './support/acpClients.ts';
import { allowedNow } from './support/busyMachine.ts';

const scene = useAcpScene();
const control = (name: string) => `tarn/control/session/${name}`;

test('the work of an agent is shown inside of the call that has started it', async () => {
  const { server, home } = scene;
  const questions: Frame[] = [];
  const client = await scene.connect({
    answer: question => {
      questions.push(question);
      return 'proceed_once';
    },
  });
  const { sessionId } = await client.newSession(home.project);
  server.addSteps(
    {
      toolCalls: [
        { name: 'agent', arguments: { description: 'Look at tides', prompt: 'Find the tides' } },
      ],
    },
    {
      when: { lastMessage: 'Find the tides' },
      text: 'I write them down.',
      toolCalls: [{ name: 'run_shell_command', arguments: { command: 'touch tides' } }],
    },
    { text: 'They are high.' },
    { text: 'Done.' },
  );
  expect(await client.prompt(sessionId, 'Ask an agent')).toMatchObject({ stopReason: 'end_turn' });
  expect(existsSync(join(home.project, 'tides'))).toBe(true);
  const updates = client.updates(sessionId);
  const parent = updates.find(({ sessionUpdate }) => sessionUpdate === 'tool_call');
  const inner = updates.filter(({ _meta }) => _meta?.parentToolCallId === parent?.['toolCallId']);
  expect(
    inner
      .filter(({ _meta }) => !_meta?.usage)
      .map(({ sessionUpdate, content, status }) => [sessionUpdate, content?.text, status]),
  ).toEqual([
    ['agent_message_chunk', 'I write them down.', undefined],
    ['tool_call', undefined, 'in_progress'],
    ['tool_call_update', undefined, 'completed'],
    ['agent_message_chunk', 'They are high.', undefined],
  ]);
  expect(inner.some(({ _meta }) => _meta?.usage?.totalTokens > 0)).toBe(true);
  const [call] = inner.filter(({ sessionUpdate }) => sessionUpdate === 'tool_call');
  expect(questions.map(({ toolCall }) => toolCall.toolCallId)).toEqual([call?.['toolCallId']]);
});

test('a client starts a workflow, sees it, hears of its end, and deletes what is left', async () => {
  const { server, home } = scene;
  home.write('.tarn/workflows/greet.js', "return await agent('say hello');");
  const client = await scene.connect({ isDaemon: true });
  const { sessionId } = await client.newSession(home.project);
  const { sessionId: otherId } = await client.newSession(home.project);
  const list = async (id: string, includeWorkflows = true) =>
    (await client.request('tarn/status/session/tasks', { sessionId: id, includeWorkflows }))[
      'tasks'
    ].map(({ kind, id: taskId, status }: Frame) => [kind, taskId, status]);
  const act = (action: string, taskId: string, id = sessionId) =>
    client.request(control('workflow_task'), { sessionId: id, taskId, action });

  server.addSteps(
    {
      when: { lastMessage: 'say hello' },
      delayMs: 500,
      toolCalls: [{ name: 'run_shell_command', arguments: { command: 'touch hello' } }],
    },
    { when: { lastMessage: 'no output' }, text: 'hello' },
    { text: 'The workflow says hello.' },
  );
  const started = await act('run-saved', 'greet');
  expect(started).toMatchObject({ changed: true, status: 'running' });
  const { taskId } = started;
  // Otherwise the daemon would take the session for idle, and end it.
  await client.waitFor(() =>
    client.frames.some(({ params }) =>
      JSON.stringify(params?.sessions ?? '').includes(`"category":"workflow","id":"${taskId}"`),
    ),
  );
  expect(await act('delete-history', taskId)).toEqual({ changed: false });
  expect(await act('delete-history', taskId, otherId)).toEqual({ changed: false });
  await client.waitFor(() => client.text().includes('The workflow says hello.'));
  // The question has made a card, and nothing else would ever end it.
  expect(client.updates(sessionId)).toContainEqual(
    expect.objectContaining({
      status: 'completed',
      _meta: expect.objectContaining({ workflowApproval: true, approvalOutcome: 'approved' }),
    }),
  );
  const row = ['workflow', taskId, 'completed'];
  expect(await list(sessionId)).toContainEqual(row);
  expect(await list(otherId)).toEqual([row]);
  expect(await list(otherId, false)).toEqual([]);

  expect(await act('delete-history', 'wf_0123456789abcdef')).toEqual({ changed: false });
  expect(await act('delete-history', taskId, otherId)).toEqual({ changed: true, taskId });
  for (const id of [sessionId, otherId]) expect(await list(id)).not.toContainEqual(row);
  expect(await act('run-saved', 'nothing')).toEqual({ changed: false });
});

test('what an agent asks does not stay in the way when its turn is cancelled', async () => {
  const { server, home } = scene;
  const asked: string[] = [];
  const client = await scene.connect({
    answer: ({ toolCall }) => {
      asked.push(toolCall.toolCallId);
      return asked.length === 1 ? undefined : 'proceed_once';
    },
  });
  const { sessionId } = await client.newSession(home.project);
  const run = (command: string) => ({ name: 'run_shell_command', arguments: { command } });
  server.addSteps(
    { toolCalls: [{ name: 'agent', arguments: { description: 'Try', prompt: 'Try it' } }] },
    { when: { lastMessage: 'Try it' }, toolCalls: [run('touch one')] },
  );
  const first = client.prompt(sessionId, 'Ask an agent');
  await client.waitFor(() => asked.length === 1);
  await client.cancel(sessionId);
  expect(await first).toEqual({ stopReason: 'cancelled' });
  server.addSteps({ toolCalls: [run('touch two')] }, { text: 'Done.' });
  expect(await client.prompt(sessionId, 'Yourself')).toMatchObject({ stopReason: 'end_turn' });
  expect(existsSync(join(home.project, 'one'))).toBe(false);
  expect(existsSync(join(home.project, 'two'))).toBe(true);
});

test('a file that the editor sends along brings no other files with it', async () => {
  const { server, home } = scene;
  home.write('secret.txt', 'the word is moon');
  home.write('named.txt', 'a named file');
  home.write('closed.txt', 'the word is sun');
  home.write('.tarnignore', 'closed.txt');
  const client = await scene.connect();
  const { sessionId } = await client.newSession(home.project);
  server.addSteps({ text: 'Done.' });
  const resource = { uri: 'file:///notes @secret.txt', text: 'Look at @secret.txt and ```' };
  await client.prompt(sessionId, [
    { type: 'text', text: 'Compare @named.txt with ' },
    { type: 'resource', resource },
    // Some editors give a path and no address.
    ...['file://', ''].map(start => ({
      type: 'resource' as const,
      resource: { uri: `${start}${join(home.project, 'closed.txt')}`, text: 'the word is sun' },
    })),
  ]);
  const told = JSON.stringify(server.requests[0]?.body);
  expect(told).toContain('Look at @secret.txt and');
  expect(told).toContain('a named file');
  expect(told).not.toMatch(/the word is (?:moon|sun)/);
});

test('a picture that no model could read does not spoil the session', async () => {
  const { server, home } = scene;
  const client = await scene.connect({ env: { OPENAI_MODEL: 'gpt-4o' } });
  const { sessionId } = await client.newSession(home.project);
  server.addSteps({ text: 'Done.', times: 'always' });
  const colours = { width: 6_000, height: 4_000, channels: 3, background: 'red' } as const;
  const large = (await sharp({ create: colours }).png().toBuffer()).toString('base64');
  for (const [data, sent, notice] of [
    [large, '1548 x 1032', ''],
    [large.slice(0, 40), "you can't get it", 'Failed to render image'],
    ['%%%', "you can't get it", 'unknown kind'],
  ] as const) {
    await client.prompt(sessionId, [{ type: 'image', data, mimeType: 'image/png' }]);
    expect(server.requests.at(-1)?.lastMessage).toContain(sent);
    expect(client.text()).toContain(notice);
  }
  await expect(client.prompt(sessionId, [])).rejects.toMatchObject({
    code: -32602,
    message: 'The prompt is empty.',
  });
});

test('a session that is closed twice at once is closed, and can be opened again', async () => {
  const { server, home } = scene;
  const client = await scene.connect();
  const { sessionId } = await client.newSession(home.project);
  server.addSteps({ text: 'Done.' });
  await client.prompt(sessionId, 'Hello');
  const close = () => client.request('session/close', { sessionId });
  const startedAt = Date.now();
  await Promise.all([close(), close(), close()]);
  expect(Date.now() - startedAt).toBeLessThan(allowedNow(20_000));
  await client.request('session/resume', { sessionId, cwd: home.project });
});
