/*
 * Tests the daemon client against a fake fetch that records requests and gives prepared answers.
 * Tables cover the request line and body that a call produces, and how answers turn into values or
 * errors. Further tests cover tokens, streams, cancelling, capabilities, permission rules and
 * prompt slots. Where the list of sent requests is compared as a whole, a superfluous request
 * fails the test too.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { DaemonClient } from './daemonClient.ts';
import {
  DaemonHttpError,
  isSessionLevelNotFound,
  isSubagentSessionNotFound,
} from './daemonClientErrors.ts';
import { createTestClient, refusal } from './testFetch.ts';
import { requireWorkspaceCwd } from './transport/requests.ts';
import { WorkspaceDaemonClient } from './workspaceDaemonClient.ts';

// Without this, the token stubbed in one test would stay in the environment for those that follow.
afterEach(() => vi.unstubAllEnvs());

/**
 * A row gets both clients and uses the one it is about.
 */
type Call = (client: DaemonClient, workspace: WorkspaceDaemonClient) => Promise<unknown>;

/**
 * The rows pin down how values are written. Zero is kept (limit=0, entryIndex=0), true becomes 1,
 * a page size of 12.6 is rounded to 13 and NaN gives 50. A space is %20 in a path but + in a
 * query. A null atRecordId is sent as null, and an empty oldPath stays in the query.
 */
const calls: [line: string, Call, body?: unknown][] = [
  ['GET /workspace/git/log?limit=0&skip=0', client => client.workspaceGitLog(0, 0, '')],
  ['GET /workspace/git/log', client => client.workspaceGitLog()],
  ['POST /workspace/acp/preheat?timeoutMs=30000', client => client.workspaceAcpPreheat(30_000)],
  [
    'GET /workspace/agents/a%20b?scope=global',
    client => client.getWorkspaceAgent('a b', { scope: 'global' }),
  ],
  [
    'POST /workspace/memory/remember',
    client => client.rememberWorkspaceMemory('x'),
    { content: 'x', contextMode: 'workspace' },
  ],
  [
    'GET /workspace/%2Fa%2Fb/sessions?size=13',
    client => client.listWorkspaceSessionsPage('/a/b', { pageSize: 12.6 }),
  ],
  [
    'GET /workspace/p/sessions?size=50',
    client => client.listWorkspaceSessionsPage('p', { pageSize: Number.NaN }),
  ],
  [
    'POST /session/s/branch',
    client => client.branchSession('s', { atRecordId: null }),
    { atRecordId: null },
  ],
  ['POST /session/s/branch', client => client.branchSession('s'), {}],
  [
    'POST /sessions/archive',
    client => client.archiveSessionsData(['s'], { resolveConflicts: 'keep' }, 'c'),
    { sessionIds: ['s'], resolveConflicts: 'keep' },
  ],
  [
    'POST /session/s/tasks/t/cancel',
    client => client.sessionTaskMutation('s', 't', 'cancel', { kind: 'shell' }),
    { kind: 'shell' },
  ],
  ['POST /workspace/init', client => client.initWorkspace({ force: false }), {}],
  ['GET /workspace/trust?statusVersion=2', client => client.workspaceTrust({ statusVersion: 2 })],
  ['POST /workspaces', client => client.addWorkspace('/w', { persist: false }), { cwd: '/w' }],
  [
    'POST /session/s/config-option',
    client => client.setSessionConfigOption('s', 'a', 1, { persist: false }),
    { configId: 'a', value: 1, persist: false },
  ],
  [
    'POST /workspace/channels/c/restart',
    client => client.workspaceChannelAction('c', 'restart'),
    {},
  ],
  ['POST /workspace/mcp/a%2Fb/restart', client => client.manageMcpServer('a/b', 'restart'), {}],
  ['DELETE /workspaces/ws%201', (_client, workspace) => workspace.remove()],
  [
    'GET /workspaces/ws%201/git?cwd=%2Fa+b&wait=1',
    (_client, workspace) => workspace.workspaceGit({ cwd: '/a b', wait: true }),
  ],
  [
    'GET /workspaces/ws%201/git/diff/file?path=a&oldPath=',
    (_client, workspace) => workspace.workspaceGitDiffFile('a', ''),
  ],
  [
    'POST /workspaces/ws%201/mcp/m/restart?entryIndex=0',
    (_client, workspace) => workspace.restartMcpServer('m', { entryIndex: 0 }),
    {},
  ],
  [
    'GET /workspaces/ws%201/session/s/transcript?limit=50',
    (_client, workspace) => workspace.getSessionTranscriptPage('s', { limit: 50 }),
  ],
  [
    'PUT /workspaces/ws%201/channel',
    (_client, workspace) => workspace.setChannelWorkerSelection('all'),
    { selection: 'all' },
  ],
];

test.each(calls)('%s', async (line, run, body) => {
  const { client, sent } = createTestClient();
  await run(client, new WorkspaceDaemonClient(client, 'ws 1'));
  // The list must hold exactly one request, while fields that a row doesn't name, such as headers,
  // are ignored.
  expect(sent).toMatchObject([{ line, body }]);
});

test('an address can’t be changed by what stands in it', async () => {
  const { client, sent } = createTestClient();
  // URL parsing resolves ".." as a step up, so the request would reach another route than the one
  // for a session.
  await expect(client.closeSession('..')).rejects.toThrow(`".." can't be part of an address`);
  await expect(client.closeSession('')).rejects.toThrow('id must not be empty');
  // An empty client id makes this call do nothing, without an error.
  await client.detachSession('s', '');
  expect(sent).toEqual([]);
});

test('the token goes into the header, and into nothing that may be shown', async () => {
  vi.stubEnv('TARN_SERVER_TOKEN', 'secret');
  const { client, sent } = createTestClient(() => refusal(401, 'unauthorized'));
  // The rejection is caught as a value, so that the error itself can be searched for the token.
  const error: unknown = await client.sessionStatus('s', 'me').catch(thrown => thrown);
  expect(sent[0]?.headers).toEqual({
    Authorization: 'Bearer secret',
    'X-Tarn-Client-Id': 'me',
  });
  // JSON covers the error's own enumerable fields but not its message, which is why the error is
  // also turned into a string.
  expect(`${JSON.stringify(error)} ${error} ${sent[0]?.line}`).not.toContain('secret');
  // The environment variable is still set here, so this shows that a token given as an option wins
  // over it.
  const own = createTestClient(undefined, { token: 'own' });
  await own.client.workspaceSkills();
  expect(own.sent[0]?.headers).toEqual({ Authorization: 'Bearer own' });
});

// A status of 200 is not enough: HTML or an empty body still rejects with that status. A redirect
// is reported as 302, and the Retry-After header arrives as the number 7. Rows name just the
// fields they care about.
test.each<[string, () => Response | Error, object]>([
  [
    'the page of a proxy',
    () => new Response('<html>', { status: 502, headers: { 'Content-Type': 'text/html' } }),
    { status: 502, message: 'GET /session/:id/status: answered with status 502 and text/html' },
  ],
  ['a page that pretends success', () => new Response('<html>'), { status: 200 }],
  ['nothing', () => new Response(''), { status: 200, label: 'GET /session/:id/status' }],
  [
    'a redirect',
    () => new Response(null, { status: 302, headers: { Location: 'http://evil' } }),
    { status: 302 },
  ],
  [
    'a wish to wait',
    () =>
      Response.json(
        { error: 'Later', code: 'busy' },
        { status: 429, headers: { 'Retry-After': '7' } },
      ),
    { status: 429, code: 'busy', retryAfterSeconds: 7 },
  ],
  ['no daemon', () => new TypeError('fetch failed'), { name: 'DaemonUnreachableError' }],
])('a clear error for %s', async (_name, answer, error) => {
  const { client } = createTestClient(answer);
  await expect(client.sessionStatus('s')).rejects.toMatchObject(error);
});

test('what a model writes for the user comes in pieces, up to the last one', async () => {
  // The 5 is no event and is passed over. The last entry comes after "done", where reading has
  // already stopped, so the types are text and done.
  const events = ['{"type":"text","text":"a"}', '5', '{"type":"done"}', '{"type":"text"}'];
  // One answer is used up by each read: a complete stream, one that ends before its terminal
  // event, and a failed connection.
  const answers = [
    new Response(events.map(event => `data: ${event}\n\n`).join('')),
    new Response(`data: ${events[0]}\n\n`),
    new TypeError('fetch failed'),
  ];
  const { client } = createTestClient(() => answers.shift() ?? {});
  const read = async () => {
    const types: string[] = [];
    for await (const { type } of client.generateWorkspaceAgentEvents('An agent')) types.push(type);
    return types;
  };
  expect(await read()).toEqual(['text', 'done']);
  await expect(read()).rejects.toThrow('Stream ended without terminal event');
  await expect(read()).rejects.toMatchObject({ name: 'DaemonUnreachableError' });
});

test('a session under another name, and a prompt that is neither taken nor over', async () => {
  // The same answer serves both calls. For a load it names the wrong session; for a prompt it
  // neither accepts nor carries a stopReason, so the client rejects it as an unreadable answer.
  const { client } = createTestClient(() => ({ sessionId: 'other' }));
  await expect(client.loadSession('s')).rejects.toThrow(
    'Daemon returned session "other" instead of requested session "s".',
  );
  await expect(client.prompt('s', { prompt: [] })).rejects.toMatchObject({
    name: 'DaemonHttpError',
    label: 'POST /session/:id/prompt',
  });
});

test('a time-out ends a request with its body, and a cancelled one says so', async () => {
  const hang = (_request: unknown, signal: AbortSignal) =>
    new Promise<never>((_resolve, reject) => {
      // The promise settles on abort alone, so the test depends on the client passing on a signal
      // that both the time-out and the caller can trigger.
      signal.addEventListener('abort', () => reject(signal.reason));
    });
  const { client } = createTestClient(hang, { fetchTimeoutMs: 20 });
  await expect(client.workspaceSkills()).rejects.toThrow(
    'GET /workspace/skills: no answer within 20 ms',
  );
  const caller = new AbortController();
  const question = client.btwSession('s', 'why?', { signal: caller.signal });
  // The caller's reason is a bare string, yet the call must reject with an error named AbortError,
  // so that callers can recognise a cancellation by name.
  caller.abort('enough');
  await expect(question).rejects.toMatchObject({ name: 'AbortError' });
});

// The last column is either the returned value or, for a rejection, the status of the error. A 404
// means false for a vote and success for closing, but for deleting an agent it needs the code
// agent_not_found. A 204 to a vote and a 200 with an empty object to a deletion are both errors.
// The string 'true' doesn't count as removed, and the bytes 255 and 0 become '/wA=' in base64.
test.each<[string, Call, Response, unknown]>([
  ['a vote', client => client.respondToPermission('r', VOTE), refusal(404, 'x'), false],
  [
    'a vote',
    client => client.respondToPermission('r', VOTE),
    new Response(null, { status: 204 }),
    204,
  ],
  ['a closed session', client => client.closeSession('s'), refusal(404, 'x'), undefined],
  ['a closed session', client => client.closeSession('s'), refusal(500, 'x'), 500],
  [
    'an agent',
    client => client.deleteWorkspaceAgent('a'),
    refusal(404, 'agent_not_found'),
    undefined,
  ],
  ['an agent', client => client.deleteWorkspaceAgent('a'), refusal(404, 'x'), 404],
  ['an agent', client => client.deleteWorkspaceAgent('a'), Response.json({}), 200],
  [
    'an attachment',
    client => client.removeSessionAttachment('s', 'a'),
    Response.json({ removed: 'true' }),
    false,
  ],
  [
    'an attachment',
    client => client.readSessionAttachment('s', 'a'),
    new Response(new Uint8Array([255, 0])),
    { data: '/wA=', mimeType: 'application/octet-stream' },
  ],
  [
    'metadata',
    client => client.updateSessionMetadata('s', {}),
    Response.json({ displayName: 5, prs: [{ number: 0 }] }),
    {},
  ],
  [
    'an export',
    client => client.exportSession('s'),
    new Response('<p>', { headers: { 'Content-Disposition': 'attachment; FILENAME="a.html"' } }),
    { content: '<p>', filename: 'a.html', mimeType: 'text/plain;charset=UTF-8', format: 'html' },
  ],
])('what counts as an answer to %s', async (_name, run, response, expected) => {
  const { client } = createTestClient(() => response);
  // Rejections are turned into their status so that one comparison serves all rows. The check of
  // the class comes first, because another kind of error must not pass for an expected undefined.
  const outcome = await run(client, new WorkspaceDaemonClient(client, 'w')).catch(error => {
    expect(error).toBeInstanceOf(DaemonHttpError);
    return error.status;
  });
  expect(outcome).toEqual(expected);
});

test('a feature is asked for before it is used', async () => {
  // The daemon offers the scope for forgetting but not the one for remembering, so the first call
  // goes through and the second is refused.
  const features = ['workspace_memory_forget_scope'];
  const { client, sent } = createTestClient(() => ({ features }));
  await client.forgetWorkspaceMemory('x', { scope: 'user' });
  await expect(client.rememberWorkspaceMemory('x', { scope: 'project' })).rejects.toMatchObject({
    capability: 'workspace_memory_remember_project_scope',
  });
  // The second call stops after asking for the capabilities, with no POST. That they are asked for
  // twice shows that the first answer isn't reused here.
  expect(sent.map(({ line }) => line)).toEqual([
    'GET /capabilities',
    'POST /workspace/memory/forget',
    'GET /capabilities',
  ]);
  // This check throws at once instead of rejecting, hence the wrapping function without an await.
  expect(() => requireWorkspaceCwd({ workspaceCwd: '' })).toThrow('newer daemon with a bug');
});

test('rules are written together with those that were read, and only when something changes', async () => {
  // The fake daemon gives this same answer each time, so no edit builds on the one before.
  const rules = { project: { rules: { allow: ['a', 'b', 'b'] } } };
  const { client, sent } = createTestClient(() => rules);
  // The rule is trimmed to 'a', which is already in the list, so nothing is written.
  await client.addWorkspacePermissionRule('project', 'allow', ' a ');
  // Removing 'b' takes out both copies and leaves ['a'], while known repeats the list as it was
  // read, duplicates included.
  await client.removeWorkspacePermissionRule('project', 'allow', 'b');
  // The answer has no deny list, which counts as an empty one.
  await client.addWorkspacePermissionRule('project', 'deny', 'c');
  // Requests without a body, such as the reads, drop out here, leaving the two writes.
  expect(sent.flatMap(({ body }) => body ?? [])).toEqual([
    { scope: 'project', ruleType: 'allow', rules: ['a'], known: ['a', 'b', 'b'] },
    { scope: 'project', ruleType: 'deny', rules: ['c'], known: [] },
  ]);
});

test('places for prompts are counted for each session', () => {
  const { client } = createTestClient(undefined, { maxPendingPromptsPerSession: 2 });
  const release = client.reservePromptSlot('s1');
  client.reservePromptSlot('s1');
  expect(() => client.reservePromptSlot('s1')).toThrow('Pending prompts full: "s1" (2/2)');
  // The first session is full at this point, which must not matter to another one.
  client.reservePromptSlot('s2');
  release();
  // Releasing again must have no effect. The count goes from 2 to 1, and the next reservation
  // fills it to 2, so the one after that throws. Were the second release counted, that one would
  // still find room.
  release();
  client.reservePromptSlot('s1');
  expect(() => client.reservePromptSlot('s1')).toThrow('(2/2)');
  const withLimit = (limit: number | null) =>
    createTestClient(undefined, { maxPendingPromptsPerSession: limit }).client;
  // Null lifts the limit, whereas a fraction is refused as soon as the client is made.
  expect(withLimit(null).maxPendingPromptsPerSession).toBe(Number.POSITIVE_INFINITY);
  expect(() => withLimit(2.5)).toThrow('bad maxPendingPromptsPerSession');
});

test('a missing session is that of a subagent when the answer names its call', () => {
  // A toolCallId of null is treated like an absent one, so the error concerns the session itself.
  const missing = (toolCallId: string | null) =>
    new DaemonHttpError(404, { code: 'session_not_found', toolCallId }, '');
  expect(isSessionLevelNotFound(missing(null))).toBe(true);
  expect(isSessionLevelNotFound(missing('t1'))).toBe(false);
  // Without an id, a missing subagent session matches whatever its call; with one, the ids must be
  // equal, so 't2' doesn't match 't1'.
  expect([undefined, 't1', 't2'].map(id => isSubagentSessionNotFound(missing('t1'), id))).toEqual([
    true,
    true,
    false,
  ]);
});

/**
 * The table above can use this constant although it is declared later, because its functions read
 * it when the tests run, after the module has been evaluated.
 */
const VOTE = { outcome: { outcome: 'cancelled' } } as const;
