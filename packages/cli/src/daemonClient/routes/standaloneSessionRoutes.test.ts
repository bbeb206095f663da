import { expect, test } from 'vitest';
import { createTestClient, refusal, type SentRequest } from '../testFetch.ts';
import { resolveRestoreTimeoutMs } from './restoreTimeout.ts';

const summary = {
  sessionId: 'abc',
  workspaceCwd: '/c',
  sourceType: 'standalone',
  context: { kind: 'standalone' },
};
const session = {
  ...summary,
  attached: false,
  projectlessOutputDirectory: '/out',
  workingDirectory: { state: 'ready' },
};

function createClient(create: object | Response | Error, lookup: object | Response | Error = {}) {
  return createTestClient(({ line }: SentRequest) => {
    if (line === 'GET /capabilities') return { features: ['standalone_sessions'] };
    return line.startsWith('POST') ? create : lookup;
  });
}

test('a session without a project gets an id in lower case', async () => {
  const { client, sent } = createClient(session);
  expect(await client.createStandaloneSession({ sessionId: 'ABC' })).toEqual(session);
  expect(sent.at(-1)?.body).toEqual({ sessionId: 'abc' });
});

test.each<[string, object | Response | Error, object | Response | Error, object]>([
  ['it exists', new TypeError('fetch failed'), summary, { state: 'existing', session: summary }],
  [
    'it is being made',
    refusal(504, 'x'),
    { sessionId: 'abc', state: 'creating' },
    { state: 'creating' },
  ],
  [
    'it does not exist',
    { ...session, sessionId: 'other' },
    refusal(404, 'standalone_session_not_found'),
    { state: 'absent' },
  ],
  [
    'nothing is known',
    refusal(503, 'standalone_creation_outcome_unknown'),
    refusal(500, 'x'),
    { state: 'unknown' },
  ],
])(
  'after a creation without a clear end the error says that %s',
  async (_name, create, lookup, recovery) => {
    const { client } = createClient(create, lookup);
    await expect(client.createStandaloneSession({ sessionId: 'abc' })).rejects.toMatchObject({
      name: 'DaemonStandaloneCreationOutcomeUnknownError',
      recovery,
    });
  },
);

test('a refusal passes, and nothing is looked up', async () => {
  const { client, sent } = createClient(refusal(409, 'standalone_session_conflict'));
  await expect(client.createStandaloneSession()).rejects.toMatchObject({ status: 409 });
  expect(sent.map(({ line }) => line)).toEqual(['GET /capabilities', 'POST /standalone/sessions']);
});

test.each<[object, string]>([
  [{ sessions: [], truncated: 'yes' }, 'expected truncated boolean'],
  [{}, 'expected sessions[]'],
  [{ sessions: [{ ...summary, sourceType: 'x' }] }, 'expected standalone sourceType'],
])('%j is no page of sessions', async (answer, detail) => {
  const { client } = createTestClient(() => answer);
  await expect(client.listStandaloneSessionsPage()).rejects.toMatchObject({
    name: 'DaemonStandaloneProtocolError',
    label: 'GET /standalone/sessions',
    detail,
  });
});

test('a session may take as long to come back as its daemon allows', async () => {
  const client = (limit?: unknown, fetchTimeoutMs?: number) =>
    createTestClient(() => ({ limits: { sessionRestoreTimeoutMs: limit } }), { fetchTimeoutMs })
      .client;
  const known = client(30_000);
  await known.capabilities();
  expect(resolveRestoreTimeoutMs(known)).toBe(40_000);
  expect(resolveRestoreTimeoutMs(known, 5)).toBe(5);
  expect(resolveRestoreTimeoutMs(known, 2 ** 31)).toBe(0);
  for (const limit of [0, -1, 1.5, '30', 2 ** 31]) {
    const other = client(limit);
    await other.capabilities();
    expect(resolveRestoreTimeoutMs(other)).toBe(130_000);
  }
  expect(resolveRestoreTimeoutMs(client(undefined, 7))).toBe(7);
  const { client: asked, sent } = createTestClient();
  await expect(asked.loadSession('s', { timeoutMs: 1.5 })).rejects.toThrow(
    'RestoreSessionRequest.timeoutMs must be a non-negative integer',
  );
  expect(sent).toEqual([]);
});
