/*
 * Tries normalizeArtifact by itself, and the store against a real temporary folder with a
 * persistence that only collects payloads. The folder, the list of payloads and the failure switch
 * are renewed before each test. Stores made within one test share them, which lets the last test
 * hand the records of one store to a second one. Upserts are awaited one after another, so the
 * counts of events and snapshots are exact.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { normalizeArtifact } from './artifactNormalisation.ts';
import { SessionArtifactStore } from './sessionArtifactStore.ts';

let folder: string;
let saved: Array<{ kind: string; payload: Record<string, unknown> }>;
/**
 * Asked again at each write, so a test can make the disk fail and recover while the same store
 * goes on.
 */
let isFailing: (kind: string) => boolean;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarn-artifacts-'));
  saved = [];
  isFailing = () => false;
});
afterEach(() => rmSync(folder, { recursive: true }));

function createStore(): SessionArtifactStore {
  const record = (kind: string) => async (payload: object) => {
    // Collected before the failure is thrown, so `saved` also holds the tries that failed. The
    // snapshot test counts on that.
    saved.push({ kind, payload: { ...payload } });
    if (isFailing(kind)) throw new Error('no disk');
  };
  const persistence = { recordEvent: record('event'), recordSnapshot: record('snapshot') };
  return new SessionArtifactStore({
    sessionId: 's',
    workspaceCwd: folder,
    persistence,
    log: () => {},
  });
}

/**
 * The name goes into the address, so a different name is a different artifact. `more` comes last
 * and can replace any member, even the client.
 */
const link = (name: string, more: object = {}) => ({
  source: 'client' as const,
  clientId: 'a',
  title: name,
  url: `https://${name}.example/`,
  ...more,
});
const listIds = async (store: SessionArtifactStore) =>
  (await store.list()).artifacts.map(({ title }) => title);

// Messages are matched as substrings, so the beginning is enough. The order of checks shows too:
// the ftp address with a password must fail for its credentials, not for its protocol.
test.each([
  [{ workspacePath: ' ' }, 'workspacePath is required'],
  [{ workspacePath: 'a/..' }, 'workspacePath must stay inside the workspace'],
  [{ workspacePath: '../x' }, 'workspacePath must stay inside the workspace'],
  [{ workspacePath: '/x' }, 'workspacePath must be relative to the workspace'],
  [{ url: 'ftp://me:x@a.example' }, 'url must not include credentials'],
  [{ url: 'ftp://a.example' }, 'url must use http or https'],
  [{ url: 'https://a.example/#token=abc' }, 'url must not include secret-like components'],
  [{ managedId: 'a/b' }, 'managedId must be an opaque managed resource id'],
  [{ url: 'https://a.example', retention: 'pinned' }, 'pinned retention is not supported'],
  [{ url: 'https://a.example', title: 'a\nb' }, 'title contains control characters'],
  [{ url: 'https://a.example', metadata: { token: 'x' } }, 'metadata must not include'],
  [{}, 'artifact identity requires workspacePath, managedId, or url'],
])('%j is refused', (input, message) => {
  // A row's own title replaces 'x'; the others need a valid one so that the title is not what
  // fails.
  const given = { title: 'x', ...input };
  expect(() => normalizeArtifact(given, { isPublished: false })).toThrow(message);
});

test('one file is one artifact, whatever is told of it, and links lead to no other file', async () => {
  writeFileSync(join(folder, 'a.md'), 'one');
  const store = createStore();
  const file = { source: 'tool' as const, title: 'a.md', workspacePath: 'a.md' };
  // Both entries normalise to 'a.md'. The second comes from another tool that does not name things
  // on purpose, so 'Plan' stays, and the batch reports a single 'created'.
  const { changes } = await store.upsertMany([
    { ...file, toolName: 'record_artifact', title: 'Plan' },
    { ...file, toolName: 'write_file', workspacePath: './a.md' },
  ]);
  expect(changes).toMatchObject([{ action: 'created', artifact: { title: 'Plan' } }]);
  // Nothing that clients can see differs, so no change is reported.
  expect((await store.upsertMany([{ ...file, toolName: 'write_file' }])).changes).toEqual([]);
  const { warnings } = await store.upsertMany([{ ...file, workspacePath: '../../etc/passwd' }]);
  // Without `validationStrict` the refusal becomes a warning and the call succeeds.
  expect(warnings).toEqual(['workspacePath must stay inside the workspace']);
});

test('what a user has removed comes back only by the same client on purpose, or by a tool', async () => {
  const store = createStore();
  const { changes } = await store.upsertMany([link('birds')]);
  await store.remove(changes[0]?.artifactId ?? '', { clientId: 'a' });
  const count = async (more: object) =>
    (await store.upsertMany([link('birds', more)])).changes.length;
  // In turn: the right client without an explicit retention, an explicit retention from another
  // client, and both conditions met. The first two calls leave the tombstone in place, so the
  // third still has something to overcome.
  expect(await count({})).toBe(0);
  expect(await count({ clientId: 'b', retention: 'restorable' })).toBe(0);
  expect(await count({ retention: 'restorable' })).toBe(1);
});

test('the oldest go first, but for those that a client keeps', async () => {
  const store = createStore();
  await store.upsertMany([link('kept', { clientRetained: true })]);
  // 1 + 5 * 40 = 201 artifacts, one more than the limit of 200. 'kept' is the oldest but retained,
  // so 'n0' goes and the list starts with 'kept', 'n1'.
  for (let n = 0; n < 5; n++) {
    const names = Array.from({ length: 40 }, (_, index) => `n${n * 40 + index}`);
    await store.upsertMany(names.map(name => link(name)));
  }
  const names = await listIds(store);
  expect(names).toHaveLength(200);
  expect(names.slice(0, 2)).toEqual(['kept', 'n1']);
});

test('a snapshot that always fails is tried once for each threshold, and none is written for each event', async () => {
  const store = createStore();
  isFailing = kind => kind === 'snapshot';
  const tries: number[] = [];
  // Snapshots are due after 20 events, and each failure doubles the wait up to eightfold: 20, then
  // 40, 80 and 160 more, which gives the tries at 20, 60, 140 and 300.
  for (let n = 1; n <= 20 + 40 + 80 + 160; n++) {
    const before = saved.filter(({ kind }) => kind === 'snapshot').length;
    // The new title makes each call a real change; an unchanged link would write no event and
    // would not count.
    await store.upsertMany([link('one', { title: `t${n}` })]);
    if (saved.filter(({ kind }) => kind === 'snapshot').length > before) tries.push(n);
  }
  expect(tries).toEqual([20, 60, 140, 300]);
});

test('without a transcript artifacts last as long as the session, and are saved when that is possible again', async () => {
  const store = createStore();
  // Events fail as well this time, so the artifact itself is downgraded, not merely the snapshot
  // put off.
  isFailing = () => true;
  const { changes, warnings } = await store.upsertMany([link('one')]);
  expect(changes[0]?.artifact).toMatchObject({
    retention: 'ephemeral',
    persistenceWarning: 'persistence_unavailable',
  });
  expect(warnings).toEqual(['artifact persistence unavailable; durable artifacts kept ephemeral']);
  isFailing = () => false;
  // The downgrade was nobody's explicit wish, so the default retention of this second call lifts
  // it again.
  const again = await store.upsertMany([link('one')]);
  expect(again.changes[0]?.artifact).toMatchObject({ retention: 'restorable' });

  // Another daemon goes on with it.
  const { payload = {} } = saved.at(-1) ?? {};
  const next = createStore();
  // An event carries its artifacts inside `changes`, whereas restore expects them in a list, so a
  // snapshot is put together from the last event.
  const artifacts = (payload['changes'] as Array<{ artifact: object }>).map(it => it.artifact);
  next.restore({ ...payload, artifacts }, ['one had an unsafe URL']);
  expect(await next.list()).toMatchObject({
    artifacts: [{ title: 'one' }],
    warnings: [expect.stringContaining('one had an unsafe URL')],
  });
});
