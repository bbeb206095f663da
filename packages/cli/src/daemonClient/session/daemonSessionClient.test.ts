/*
 * Drives `DaemonSessionClient` against a test client whose handler plays the daemon and whose
 * `sent` lists the requests. The tests cover where the events of a session begin, how a restored
 * session is split up, how a forgotten client or a closed session is recovered, and how
 * attachments are loaded and cached. Much is checked by the number and order of requests, since a
 * needless repetition wouldn't show in the results. The helpers for records, prompts, events and
 * references are shared, and a test changes only what matters to it.
 */
import type { DaemonEventEnvelope } from '@tarn-code/acp-bridge/events/eventTypes';
import { expect, test } from 'vitest';
import { createTestClient, refusal, type SentRequest } from '../testFetch.ts';
import { isSessionAttachmentReference } from './attachmentHydration.ts';
import { DaemonSessionClient } from './daemonSessionClient.ts';

/**
 * The client id 'me' matters: the daemon in the recovery test accepts only other ids, so the first
 * calls are refused.
 */
const RECORD = { sessionId: 's', workspaceCwd: '/p', attached: false, clientId: 'me' };
const say = (text: string) => ({ prompt: [{ type: 'text', text }] });
const event = (type: string, data: object): DaemonEventEnvelope => ({
  v: 1,
  type,
  data,
  _meta: { serverTimestamp: 0 },
});

// 0 asks for everything from the start. A session that was there before gives `undefined`, unless
// the request itself sets something, such as the approval mode, whose events the caller wants to
// see.
test.each([
  [{ attached: false }, {}, 0],
  [{ attached: true }, {}, undefined],
  [{ attached: true }, { approvalMode: 'yolo' }, 0],
])('of %j with %j the first event is that behind %s', async (answer, request, lastEventId) => {
  const { client } = createTestClient(() => ({ ...RECORD, ...answer }));
  const session = await DaemonSessionClient.createOrAttach(client, request);
  expect(session.lastEventId).toBe(lastEventId);
});

test('a loaded session keeps its record and its history apart', async () => {
  const replay = [event('x', {})];
  // This answer is incomplete on purpose. There is no `liveJournal`, so it becomes an empty list
  // and the snapshot doesn't count as complete; 'yes' isn't `true`, so `replayPartial` stays
  // false; and `sourceType` without a matching `context` still leads to the workspace strategy.
  const { client } = createTestClient(() => ({
    ...RECORD,
    compactedReplay: replay,
    partial: 'yes',
    lastEventId: 7,
    sourceType: 'standalone',
  }));
  const session = await DaemonSessionClient.load(client, 's');
  expect(session).toMatchObject({
    session: { ...RECORD, sourceType: 'standalone' },
    replaySnapshot: { compactedReplay: replay, liveJournal: [] },
    replaySnapshotComplete: false,
    replayPartial: false,
    lastEventId: 7,
    restoreStrategy: { kind: 'workspace', workspaceCwd: '/p' },
  });
  expect(session.session).not.toHaveProperty('compactedReplay');
});

test('a forgotten client joins again, once for all calls, and nothing is sent twice without need', async () => {
  // The one id that the daemon accepts. Assigning another makes it forget the client until the
  // next `/resume` hands out the new one.
  let clientId = 'new';
  const { client, sent } = createTestClient(({ line, headers }: SentRequest) => {
    if (line.endsWith('/resume')) return { ...RECORD, clientId };
    const isKnown = headers['X-Tarn-Client-Id'] === clientId;
    if (!isKnown) return refusal(400, 'invalid_client_id');
    return line.startsWith('DELETE')
      ? new Response(null, { status: 204 })
      : { promptId: 'p', lastEventId: 1 };
  });
  const session = new DaemonSessionClient({ client, session: RECORD });
  // All three leave with 'me' before any refusal is back, so they have to share one attempt to
  // join.
  await Promise.all([
    session.submitPrompt(say('a')),
    session.submitPrompt(say('b')),
    session.cancel(),
  ]);
  const lines = sent.map(({ line }) => line);
  expect(lines.filter(line => line.endsWith('/resume'))).toHaveLength(1);
  // Two refused prompts and their two repetitions.
  expect(lines.filter(line => line.endsWith('/prompt'))).toHaveLength(4);
  expect(session.clientId).toBe('new');
  clientId = 'newer';
  await session.close();
  expect(sent.at(-1)).toMatchObject({ line: 'DELETE /session/s' });

  clientId = 'unreachable';
  // A refusal for any other reason is passed on at once, hence the single request below.
  const refused = createTestClient(() => refusal(409, 'busy'));
  const other = new DaemonSessionClient({ client: refused.client, session: RECORD });
  await expect(other.submitPrompt(say('a'))).rejects.toMatchObject({ code: 'busy' });
  expect(refused.sent).toHaveLength(1);
});

test('a prompt opens a session that the daemon has closed; other calls don’t', async () => {
  // Only `/resume` sets this, so a call that succeeds proves that the session was opened again
  // first.
  let isLive = false;
  const { client, sent } = createTestClient(({ line }) => {
    if (line.endsWith('/resume')) isLive = true;
    return isLive
      ? { ...RECORD, promptId: 'p', lastEventId: 1 }
      : refusal(404, 'session_not_found');
  });
  const session = new DaemonSessionClient({ client, session: RECORD });
  await expect(session.cancel()).rejects.toMatchObject({ status: 404 });
  expect(await session.submitPrompt(say('a'))).toMatchObject({ promptId: 'p' });
  expect(sent.map(({ line }) => line.split('/').at(-1))).toEqual([
    'cancel',
    'prompt',
    'resume',
    'prompt',
  ]);
  // The signal is checked before anything is sent, so the count stays at the four requests from
  // above.
  const cancelled = session.submitPrompt(say('b'), AbortSignal.abort(new Error('enough')));
  await expect(cancelled).rejects.toThrow('enough');
  expect(sent).toHaveLength(4);
});

const picture = (attachmentId: string, size = 1) => ({
  type: 'image',
  attachmentId,
  mimeType: 'image/png',
  size,
});
/**
 * A size of 0 is allowed for a resource, though not for an image, as the table at the end shows.
 * Without a `uri`, one is made from the id.
 */
const file = { type: 'resource', attachmentId: 'f', mimeType: 'text/plain', size: 0 };

test('references become files, four are read at a time, and a missing one is a line of text', async () => {
  let reading = 0;
  let most = 0;
  const { client, sent } = createTestClient(async ({ line }) => {
    // Counted before the wait, so `most` holds the highest number of reads that were open at once.
    most = Math.max(most, ++reading);
    await new Promise(resolve => setTimeout(resolve, 2));
    reading--;
    return line.endsWith('/gone')
      ? refusal(404, 'attachment_not_found')
      : new Response('a', { headers: { 'Content-Type': 'image/png' } });
  });
  const session = new DaemonSessionClient({ client, session: RECORD });
  // Together with `file` these are eight blocks but seven ids, since '1' comes twice. That makes
  // seven requests, and six loaded pictures.
  const content = ['1', '2', '3', '4', '5', '1', 'gone'].map(id => picture(id));
  const update = event('session_update', { update: { content: [...content, file] } });
  const { data } = await session.hydrateEvent(update);
  // 'YQ==' is the letter 'a' in Base64. The type is that of the answer, which is why the resource
  // below turns from `text/plain` into `image/png`.
  const loaded = { type: 'image', data: 'YQ==', mimeType: 'image/png' };
  expect(data).toEqual({
    update: {
      content: [
        ...Array(6).fill(loaded),
        { type: 'text', text: '[The attachment is no longer available]' },
        {
          type: 'resource',
          resource: { uri: 'attachment:f', mimeType: 'image/png', blob: 'YQ==' },
        },
      ],
    },
  });
  expect(most).toBe(4);
  expect(sent).toHaveLength(7);

  // A failed connection is no 404, so the text leaves open whether the file still exists. The
  // content is a single block directly in `data` here, and it stays a single block.
  const offline = createTestClient(() => new TypeError('fetch failed'));
  const lost = new DaemonSessionClient({ client: offline.client, session: RECORD });
  expect((await lost.hydrateEvent(event('session_update', { content: file }))).data).toEqual({
    content: { type: 'text', text: "[The attachment can't be read at the moment]" },
  });

  const plain = event('session_update', { update: { content: { type: 'text', text: 'x' } } });
  // `toBe` asks for the very same object, not an equal copy.
  expect(await session.hydrateEvent(plain)).toBe(plain);
  const injected = event('mid_turn_message_injected', { items: [{ content: [picture('1')] }, 5] });
  expect((await session.hydrateEvent(injected)).data).toEqual({
    items: [{ content: [loaded] }, 5],
  });
});

test('the files that were used longest ago leave first', async () => {
  const { client, sent } = createTestClient(() => new Response('a'));
  const session = new DaemonSessionClient({ client, session: RECORD });
  // Two files of 12 MiB fit into the 32 MiB of the cache, a third doesn't.
  const show = (id: string) =>
    session.hydrateEvent(event('session_update', { content: picture(id, 12 * 1024 * 1024) }));
  // The second '1' comes from the cache and makes '2' the oldest, so '3' pushes out '2'. The next
  // '1' is still cached, and the last '2' must be read again: 1, 2, 3, 2. Each step is awaited to
  // keep that order.
  for (const id of ['1', '2', '1', '3', '1', '2']) await show(id);
  expect(sent.map(({ line }) => line.at(-1)).join('')).toBe('1232');
});

// Each refused row differs from an accepted one in a single point: the size, the MIME type, or
// being wrapped in a list.
test.each([
  [picture('a'), true],
  [picture('a', 0), false],
  [{ ...picture('a'), mimeType: 'text/plain' }, false],
  [file, true],
  [{ ...file, size: -1 }, false],
  [[file], false],
])('%j is a reference: %s', (value, expected) => {
  expect(isSessionAttachmentReference(value)).toBe(expected);
});
