import { expect, test } from 'vitest';
import { stableSessionArtifactId } from './artifactId.ts';
import { foldArtifactRecords } from './foldRecords.ts';
import { createArtifactRemapper } from './forkRemap.ts';
import {
  getStringArray,
  isWorkspaceContentMetadataEntry,
  metadataBudgetBytes,
  normalizeContentRef,
  normalizeEventPayload,
  normalizeMetadata,
  WORKSPACE_CONTENT_SHA256_METADATA_KEY,
} from './payloads.ts';
import { hasRestoreUnsafeUrl, hasSecretLikeUrlFragment } from './restoreSafety.ts';

const HASH = 'a'.repeat(64);
const REF = {
  kind: 'managed_copy',
  contentId: 'c',
  sha256: HASH,
  sizeBytes: 1,
  createdAt: '2026-01-01T00:00:00Z',
};
const event = (...changes: unknown[]) => ({
  v: 1,
  sessionId: 's',
  sequence: 1,
  recordedAt: '2026-01-01T00:00:00Z',
  changes,
});
const file = (id: string, more: object = {}) => ({
  id,
  kind: 'file',
  storage: 'workspace',
  workspacePath: `${id}.txt`,
  ...more,
});
const record = (subtype: string, systemPayload: unknown) => ({ subtype, systemPayload });

test.each([
  ['x', 'skipped malformed event record'],
  [{ v: 2 }, 'skipped v2 event record (expected v1)'],
  [{ v: 1 }, 'skipped event record without changes array'],
  [{ v: 1, changes: [] }, 'skipped event record without sessionId'],
  [event(1), 'skipped malformed artifact change'],
  [event({ action: 'moved' }), 'skipped artifact change with invalid action'],
  [event({ action: 'removed' }), 'skipped artifact change without artifactId'],
  [
    event(...Array(203).fill({ action: 'removed', artifactId: 'a' })),
    'event change list truncated to 200',
  ],
])('a stored event with a fault says so once: %#', (payload, warning) => {
  const warnings: string[] = [];
  normalizeEventPayload(payload, warnings);
  expect(warnings).toEqual([warning]);
});

test('metadata keeps what may be shown, and is dropped whole when it is too much', () => {
  const warnings: string[] = [];
  const read = (value: unknown) => normalizeMetadata(value, warnings, 'a');
  const sha = { [WORKSPACE_CONTENT_SHA256_METADATA_KEY]: HASH };
  const mixed = JSON.parse('{"a":1,"b":{},"__proto__":1,"c":"<img onerror=x>","d":"\\u202ex"}');
  expect(read({ ...mixed, ...sha })).toEqual({ a: 1, ...sha });
  expect(read({ [WORKSPACE_CONTENT_SHA256_METADATA_KEY]: HASH.slice(1) })).toBeUndefined();
  const full = { ...sha, x: 'x'.repeat(4_096 - '{"x":""}'.length) };
  expect([metadataBudgetBytes(full), read(full)]).toEqual([4_096, full]);
  expect(metadataBudgetBytes(full, 'user')).toBeGreaterThan(4_096);
  expect([read({ x: `${full.x}x` }), warnings]).toEqual([
    undefined,
    ['skipped oversized metadata for artifact a'],
  ]);
  expect(isWorkspaceContentMetadataEntry('other', 1)).toBe(false);
});

test('references to contents and lists of ids', () => {
  expect(normalizeContentRef({ ...REF, more: 1 })).toEqual(REF);
  for (const fault of [{ sha256: HASH.toUpperCase() }, { sizeBytes: 1.5 }, { contentId: '../x' }]) {
    expect(normalizeContentRef({ ...REF, ...fault })).toBeUndefined();
  }
  expect(getStringArray({ ids: ['a', 1, 'b', 'c'] }, 'ids', 2)).toEqual(['b', 'c']);
  expect(getStringArray({ ids: [1] }, 'ids')).toBeUndefined();
});

test.each([
  ['https://a.org/path/file.html', false],
  ['https://a.org/9f86d081884c7d659a2feaa0c55ad015a3bf4f1b#top', false],
  ['https://a.org/usage?tokenCount=3#access-tokens', false],
  ['https://a.org/usage#access-token', false],
  ['https://user@a.org/', true],
  ['file:///etc/passwd', true],
  ['no address', true],
  ['https://a.org/?access_token=1', true],
  ['https://a.org/ghp_abcdefghijklmnopqrstuvwxyz012345', true],
  ['https://a.org/#%61ccess_token=x', true],
])('%s must not come back: %s', (url, isUnsafe) => {
  expect(hasRestoreUnsafeUrl(url)).toBe(isUnsafe);
  expect(hasSecretLikeUrlFragment('')).toBe(false);
});

test('the artifacts of a session are what all its records make of them', () => {
  const { snapshot, warnings } = foldArtifactRecords([
    record('session_artifact_event', event({ action: 'created', artifact: file('lost') })),
    record('session_artifact_snapshot', { ...event(), artifacts: [file('a'), file('b')] }),
    record('custom_title', {}),
    record(
      'session_artifact_event',
      event(
        { action: 'updated', artifact: file('a', { title: 'New', metadata: { api_key: 'x' } }) },
        { action: 'removed', artifactId: 'b', reason: 'explicit' },
        { action: 'created', artifact: file('c', { retention: 'ephemeral' }) },
      ),
    ),
  ]);
  expect(snapshot).toMatchObject({
    artifacts: [{ id: 'a', title: 'New' }],
    tombstonedIds: ['b'],
    stickyEphemeralIds: [],
    markerArtifacts: [{ id: 'b' }],
  });
  expect(snapshot?.artifacts[0]).not.toHaveProperty('metadata');
  expect(warnings).toEqual(['skipped unsafe metadata for artifact a']);
  expect(foldArtifactRecords([record('custom_title', {})])).toEqual({ warnings: [] });
});

test('a fork names its artifacts anew, the same way in all its records', () => {
  const remap = createArtifactRemapper('s', 'fork');
  const pinned = file('a', { retention: 'pinned', contentRef: REF, clientId: 'me' });
  const id = stableSessionArtifactId('fork', 'workspace:a.txt');
  expect(remap(event({ action: 'created', artifactId: 'a', artifact: pinned }))).toEqual({
    ...event(),
    sessionId: 'fork',
    changes: [
      {
        action: 'created',
        artifactId: id,
        artifact: { ...file(id), workspacePath: 'a.txt', retention: 'restorable' },
      },
    ],
  });
  expect(remap({ artifacts: [], tombstonedIds: ['a', 'unknown'] })).toMatchObject({
    tombstonedIds: [id, stableSessionArtifactId('fork', 'fork:s:unknown')],
  });
});
