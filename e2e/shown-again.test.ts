/** A recorded session is shown again as it was live, page by page, and so is what it has made. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { SERVE_STATUS_EXT_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import { SessionService } from '@tarn-code/core/sessions/store/sessionService';
import type { AcpTestClient, Frame } from '@tarn-code/testkit/acp/acpClient';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import { expect, test } from 'vitest';
import { useAcpScene } from './support/acpClients.ts';
import { call } from './support/steps.ts';

const scene = useAcpScene();

test('pages of a stored session tell what its client has seen', async () => {
  const { server, home } = scene;
  home.write(join(home.tarnHome, 'settings.json'), { tools: { recordArtifact: true } });
  const client = await scene.connect({
    isDaemon: true,
    env: { TARN_CODE_TOOL_RESULT_DIAGNOSTICS: '1' },
    // Refuses the one dangerous command and allows whatever else is asked, so the session also
    // holds a call that failed by the user's choice.
    answer: ({ toolCall }) =>
      JSON.stringify(toolCall).includes('rm -rf') ? 'cancel' : 'proceed_once',
  });
  const { sessionId } = await client.newSession(home.project);
  const [file_path, page] = ['a.ts', 'page.html'].map(name => join(home.project, name));
  home.write('a.ts', 'const a = 1;\n');
  const plan = (status: string) =>
    call('todo_write', { todos: [{ id: '1', content: 'Change it', status }] });
  // The prompt uses up these steps in order: a thought and a text with the first plan, a read, an
  // edit, a new page, the finished plan, and a reply in two pieces that `merge` has to join.
  server.addSteps(
    { thoughts: 'I plan first', text: 'A plan.', ...plan('in_progress') },
    call('read_file', { file_path }),
    call('edit', { file_path, old_string: '1', new_string: '2' }),
    call('write_file', { file_path: page, content: '<p>Hello</p>' }),
    plan('completed'),
    { text: ['It is ', 'changed.'] },
  );
  await client.prompt(sessionId, 'Change the file');
  // The second step answers the agent's own request, known by its prompt, and "High." ends the
  // agent's work. "They are high." closes the first of the two prompts below, and the last two
  // steps serve "Plan again".
  server.addSteps(
    call('agent', { description: 'Look at tides', prompt: 'Find the tides' }),
    { when: { lastMessage: 'Find the tides' }, ...call('read_file', { file_path }) },
    { text: 'High.' },
    { text: 'They are high.' },
    plan('completed'),
    { text: 'Done.' },
  );
  await client.prompt(sessionId, 'Ask an agent');
  await client.prompt(sessionId, 'Plan again');
  server.addSteps(call('run_shell_command', { command: 'rm -rf x' }));
  await client.prompt(sessionId, 'Tidy up');
  server.addSteps(call('run_shell_command', { command: 'touch begun; sleep 60' }));
  const turn = client.prompt(sessionId, 'Wait');
  // The file shows that the command is at work, so the cancel hits a running call and not one that
  // has yet to start.
  await expect.poll(() => existsSync(join(home.project, 'begun'))).toBe(true);
  await client.cancel(sessionId);
  await turn;

  const live = merge(client.updates(sessionId));
  // Read, edit, write and agent are completed; the refused `rm` and the cancelled wait have
  // failed. Plans carry no status here, and the agent's own read is left out by `merge`.
  expect(live.map(({ status }) => status).filter(Boolean)).toEqual([
    'completed',
    'completed',
    'completed',
    'completed',
    'failed',
    'failed',
  ]);
  expect(JSON.stringify(live)).toContain('"workspacePath":"page.html"');
  const pages = await readPages(client, sessionId, 3);
  // Shows that the session was really cut into many pages, so the comparison below covers texts
  // and calls that may be split between two of them. For that reason the pages are joined before
  // they are merged.
  expect(pages.length).toBeGreaterThan(10);
  expect(merge(pages.flat())).toEqual(live);

  // What becomes of a result on its way can be followed in the log, live and in a page.
  const log = join(home.tarnHome, 'debug', `${sessionId}.log`);
  // Splitting at the marker gives one part more than there are matches: three parts mean two
  // entries.
  const count = (stage: string) => home.read(log).split(`"stage":"${stage}"`).length - 1;
  // The expected number is read once, when this line starts, while the count of `acp_wire` is read
  // anew until it has caught up.
  await expect.poll(() => count('acp_wire')).toBe(count('acp_projection_output'));
  expect(count('acp_wire')).toBeGreaterThan(live.length);
});

/**
 * Follows `nextCursor` until an answer has none. The first request carries no cursor and so asks
 * for the beginning; at least one request is made, even for an empty session. The pages stay
 * apart, so a caller can count them or flatten them.
 */
async function readPages(client: AcpTestClient, sessionId: string, limit: number) {
  const pages: Frame[][] = [];
  let cursor: string | undefined;
  do {
    const page: Frame = await client.request(SERVE_STATUS_EXT_METHODS.sessionTranscript, {
      sessionId,
      cwd: scene.home.project,
      limit,
      ...(cursor && { cursor }),
    });
    pages.push(page['events'].map(({ data }: Frame) => data));
    cursor = page['nextCursor'];
  } while (cursor);
  return pages;
}

/**
 * What a client makes of its updates: texts as a whole, and each call as it stands at the end. It
 * knows itself what its user has typed; what an agent does inside of a call is not in the session.
 */
function merge(updates: readonly Frame[]): Frame[] {
  const items: Frame[] = [];
  const calls = new Map<string, Frame>();
  // `_meta` is taken out of the update, and just the five facts named below come back in. Other
  // entries there may differ between live and stored updates without failing the comparison.
  for (const { _meta: meta = {}, ...update } of updates) {
    const { sessionUpdate: kind, toolCallId, content } = update;
    // User messages match none of the three kinds and are dropped, as are updates made inside of
    // an agent's call.
    if (!/agent_|tool_call|plan/.test(kind) || meta.parentToolCallId) continue;
    const { toolName, provenance, artifacts, stats, tarnTodoPlan } = meta;
    const facts = { toolName, provenance, artifacts, stats, tarnTodoPlan };
    if (toolCallId) {
      // One object per call is put in the list at its first update and changed in place later. A
      // call that starts as pending and then completes thus keeps its early position but shows its
      // last status. The kind is set to `tool_call` each time, as a later update would otherwise
      // leave its own kind there, and `facts` is replaced as a whole by the newest.
      const known = calls.get(toolCallId) ?? {};
      if (!calls.has(toolCallId)) items.push(known);
      calls.set(toolCallId, Object.assign(known, update, { sessionUpdate: 'tool_call', facts }));
    } else if (kind === 'plan') {
      items.push({ ...update, facts });
    } else if (content.text) {
      const last = items.at(-1);
      // Neighbours of the same kind are joined, so "It is " and "changed." become one text however
      // they were cut. A call, a plan or another kind in between starts a new item.
      if (last && last['sessionUpdate'] === kind) last['text'] += content.text;
      else items.push({ sessionUpdate: kind, text: content.text });
    }
  }
  return items;
}

test('where history is lost, every way to read it says so', async () => {
  const { server, home } = scene;
  const client = await scene.connect();
  const { sessionId } = await client.newSession(home.project);
  server.addSteps({ text: 'One.' }, { text: 'Two.' });
  await client.prompt(sessionId, 'First');
  await client.prompt(sessionId, 'Second');
  await client.request('session/close', { sessionId });
  const store = new SessionService(home.project, { runtimeBaseDir: home.tarnHome });
  const file = store.transcriptReader.getSessionFilePath(sessionId);
  const kept = home.read(file).split('\n');
  // Each record names the one before it in `parentUuid`. Taking out the record that "Second"
  // points to breaks the chain there. The search text has a quote right before `uuid`, so it does
  // not match a `parentUuid`, and the line of "Second" itself stays.
  const prompt = JSON.parse(kept.find(line => line.includes('"Second"')) ?? '');
  home.write(file, kept.filter(line => !line.includes(`"uuid":"${prompt.parentUuid}"`)).join('\n'));

  const notice = expect.stringContaining('earlier messages are unavailable');
  const expected = ['First', 'One.', notice, 'Second', 'Two.'];
  const texts = (updates: Frame[]) => updates.flatMap(({ content }) => content?.text || []);
  // The second pass loads a session that the first has loaded already, and must tell the same.
  // `before` cuts off what earlier passes have sent.
  for (let count = 0; count < 2; count++) {
    const before = client.updates(sessionId).length;
    await client.request('session/load', { sessionId, cwd: home.project, mcpServers: [] });
    expect(texts(client.updates(sessionId).slice(before)).slice(0, 5)).toEqual(expected);
  }
  // Here nothing is cut off: the pages hold these five texts and no more, with the gap told once.
  const pages = await readPages(client, sessionId, 2);
  expect(texts(pages.flat())).toEqual(expected);
});

test('what was typed comes back once, whatever has become of it', async () => {
  const { server, home } = scene;
  // The model is sent "Say hello to Ann now.", but the history has to show `/greet Ann`, as it was
  // typed.
  home.write('.tarn/commands/greet.md', 'Say hello to {{args}} now.');
  const texts = (updates: Frame[]) => updates.flatMap(({ content }) => content?.text || []);
  const terminal = startTarn([], { home });
  await terminal.waitForText('Type a prompt');
  server.addSteps({ text: 'Hello Ann.' });
  await terminal.type('/greet Ann\r');
  await terminal.waitForText('Hello Ann.');
  await terminal.type('/export md out\r');
  await terminal.waitForText('was exported');
  await terminal.type('/quit\r');
  // The program must be gone before another client reads what it has recorded.
  await terminal.exit();

  const client = await scene.connect();
  const { sessions } = await client.request('session/list', { cwd: home.project });
  const sessionId: string = sessions[0].sessionId;
  await client.request('session/load', { sessionId, cwd: home.project, mcpServers: [] });
  const exported = expect.stringContaining('was exported');
  const expected = ['/greet Ann', 'Hello Ann.', '/export md out', exported];
  // The whole list is compared, so the expanded text of the command or a second copy of a line
  // would fail.
  expect(texts(client.updates(sessionId))).toEqual(expected);
  await client.prompt(sessionId, '/export md out');
  // Taken after the export, so that its live updates do not count. What is left is the replay
  // alone: the four earlier texts and the two new ones.
  const before = client.updates(sessionId).length;
  await client.request('session/load', { sessionId, cwd: home.project, mcpServers: [] });
  expect(texts(client.updates(sessionId).slice(before))).toEqual([
    ...expected,
    '/export md out',
    exported,
  ]);
});

test('a fork has the artifacts of the session too', async () => {
  const { server, home } = scene;
  const client = await scene.connect();
  const { sessionId } = await client.newSession(home.project);
  server.addSteps({ text: 'Hello.' });
  await client.prompt(sessionId, 'Hi');
  const file = { id: 'a', kind: 'file', storage: 'workspace', workspacePath: 'a.txt' };
  const recordedAt = '2026-01-01T00:00:00Z';
  const contentRef = {
    kind: 'managed_copy',
    contentId: 'c',
    sha256: 'a'.repeat(64),
    sizeBytes: 1,
    createdAt: recordedAt,
  };
  // Three changes in one event: `a` is made, pinned and with a stored copy, while `b` is made and
  // removed again. The resumed fork should thus have one artifact and one tombstone.
  await client.request('tarn/control/session/persist_artifacts', {
    sessionId,
    kind: 'event',
    payload: {
      v: 1,
      sessionId,
      sequence: 1,
      recordedAt,
      changes: [
        { action: 'created', artifact: { ...file, retention: 'pinned', contentRef } },
        { action: 'created', artifact: { ...file, id: 'b', workspacePath: 'b.txt' } },
        { action: 'removed', artifactId: 'b', reason: 'explicit' },
      ],
    },
  });
  const store = new SessionService(home.project, { runtimeBaseDir: home.tarnHome });
  // The fork is made from the files by this process, not by the running client, so the event above
  // must have been answered first.
  const copy = await store.forkSession(sessionId);
  const answer = await client.request('session/resume', {
    sessionId: copy.sessionId,
    cwd: home.project,
  });
  const { artifacts, tombstonedIds } = answer['artifactSnapshot'];
  // The fork keeps the path but not the id, the pin or the reference to the stored copy.
  expect(artifacts).toMatchObject([{ workspacePath: 'a.txt', retention: 'restorable' }]);
  expect(artifacts[0].id).not.toBe('a');
  expect(artifacts[0]).not.toHaveProperty('contentRef');
  expect(tombstonedIds).toHaveLength(1);
});
