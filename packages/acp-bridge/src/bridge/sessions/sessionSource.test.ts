import { afterEach, expect, test, vi } from 'vitest';
import {
  applyRestoreSourceIfMissing,
  parseSessionSource,
  persistSessionSource,
  type SourcedSession,
} from './sessionSource.ts';

afterEach(() => vi.restoreAllMocks());

const TYPE = '`sourceType` must match';
const ID = '`sourceId` must be a non-empty string of at most 256 characters';

test.each([
  [undefined, undefined, {}],
  ['web-ui_2', undefined, { sourceType: 'web-ui_2' }],
  ['a'.repeat(64), 'x', { sourceType: 'a'.repeat(64), sourceId: 'x' }],
  ['a'.repeat(65), undefined, TYPE],
  ['Web', undefined, TYPE],
  ['web\n', undefined, TYPE],
  [undefined, 'x', TYPE],
  ['web', '', ID],
  ['web', 'a\tb', ID],
  ['web', '\u007f', ID],
  ['web', 'x'.repeat(257), ID],
])('%j and %j', (sourceType, sourceId, expected) => {
  const error = typeof expected === 'string' && { error: expect.stringContaining(expected) };
  expect(parseSessionSource(sourceType, sourceId)).toEqual(error || expected);
});

test('the agent keeps the source, or the caller learns that it does not', async () => {
  const write = vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  const request = vi.fn().mockResolvedValueOnce({ persisted: true }).mockResolvedValueOnce({});
  const channel = { child: { request } };
  const session: SourcedSession = { sessionId: 's1', sourceType: 'chat', channel };
  const keeping = { initTimeoutMs: 5, daemonOwnedStandaloneCreation: true };
  expect(await persistSessionSource(session, 's1', keeping)).toBe(true);
  expect(request).toHaveBeenCalledWith(
    'tarn/control/session/source',
    { sessionId: 's1', sourceType: 'chat', daemonOwnedStandaloneCreation: true },
    { timeoutMs: 5, label: 'sessionSource' },
  );
  expect(await persistSessionSource(session, 's1', keeping)).toBe(false);
  expect(write).not.toHaveBeenCalled();
  request.mockRejectedValueOnce(new Error('late'));
  expect(await persistSessionSource(session, 's1', keeping)).toBe(false);
  expect(write).toHaveBeenCalledWith(
    expect.stringContaining('source metadata for s1 was not persisted (late) — the source is'),
  );
});

test('a restored session takes over a source only when it has none', async () => {
  const request = vi.fn().mockResolvedValue({ persisted: true });
  const session: SourcedSession = { sessionId: 's1', channel: { child: { request } } };
  const keeping = { initTimeoutMs: 5, markSessionCatalogChanged: vi.fn() };
  expect(await applyRestoreSourceIfMissing(session, {}, keeping)).toBeUndefined();
  expect(await applyRestoreSourceIfMissing(session, { sourceType: 'chat' }, keeping)).toBe(true);
  expect(await applyRestoreSourceIfMissing(session, { sourceType: 'x' }, keeping)).toBeUndefined();
  expect(session.sourceType).toBe('chat');
  expect(request).toHaveBeenCalledOnce();
  expect(keeping.markSessionCatalogChanged).toHaveBeenCalledOnce();
});
