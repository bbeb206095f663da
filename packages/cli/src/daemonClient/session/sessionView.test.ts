/*
 * Runs a SessionView against a fake daemon whose answers depend on the request line: a load gives
 * a snapshot, while a request that no branch names gets the event stream. Opening a view draws the
 * snapshot and starts following that stream in the background, so changes that come through it are
 * polled for, while those made by an awaited call are checked directly. The tests cover paging
 * back, waking, reloading and failed sends. They end by closing the view, which stops the
 * following.
 */
import { expect, test } from 'vitest';
import { createTestClient, refusal } from '../testFetch.ts';
import { SessionView } from './sessionView.ts';

/**
 * Replayed events carry an `id`, those of older pages go without. The record id is what the view
 * pages back from.
 */
const update = (text: string, recordId: string, id?: number) => ({
  v: 1,
  ...(id !== undefined && { id }),
  type: 'session_update',
  data: {
    update: {
      sessionUpdate: 'user_message_chunk',
      content: { type: 'text', text },
      _meta: { tarnTranscript: { sourceRecordIds: [recordId] } },
    },
  },
  _meta: { serverTimestamp: 0 },
});
/**
 * `historyHasMore` together with the record "r3" gives the view its starting point for older
 * pages.
 */
const loaded = {
  sessionId: 's',
  workspaceCwd: '/p',
  attached: false,
  compactedReplay: [update('3', 'r3', 3)],
  liveJournal: [],
  historyHasMore: true,
  lastEventId: 3,
  eventEpoch: 'e',
};
const texts = (blocks: SessionView['earlier']) =>
  blocks.map(block => ('text' in block ? block.text : ''));
const stream = (...events: object[]) =>
  new Response(events.map(event => `data: ${JSON.stringify(event)}\n\n`).join(''));

test('older pages are read back one by one, each once, and dropped at the end', async () => {
  const pages = [
    { events: [update('2', 'r2')], nextCursor: 'c' },
    { events: [update('0', 'r0'), update('1', 'r1')] },
  ];
  const { client, sent } = createTestClient(({ line }) => {
    if (line.endsWith('/load')) return loaded;
    if (line.includes('/transcript')) return pages.shift() ?? {};
    // A stream that never yields keeps the view following until it is closed.
    return new Response(new ReadableStream());
  });
  const view = await SessionView.open(client, 's');
  await view.loadEarlier();
  await view.loadEarlier();
  expect(view.hasEarlier).toBe(false);
  // Without a cursor this returns before any request, so the list of sent lines below stays at
  // two.
  await view.loadEarlier();
  expect([...texts(view.earlier), ...texts(view.blocks)]).toEqual(['0', '1', '2', '3']);
  // Each page is reduced in a state of its own, so block ids could repeat; the prefixes "earlier0"
  // and "earlier1" keep them apart.
  expect(new Set(view.earlier.map(({ id }) => id)).size).toBe(3);
  expect(sent.filter(({ line }) => line.includes('/transcript')).map(({ line }) => line)).toEqual([
    'GET /workspaces/%2Fp/session/s/transcript?direction=backward&beforeRecordId=r3',
    'GET /workspaces/%2Fp/session/s/transcript?cursor=c',
  ]);
  // The starting point is found again from the first block still held, "3", so the same pages can
  // be read once more.
  view.dropEarlier();
  expect([view.earlier, view.hasEarlier]).toEqual([[], true]);
  await view.close();
});

test.each([
  ['idle_timeout', 'asleep'],
  ['client', 'ended'],
])('a session that was closed by "%s" is %s', async (reason, connection) => {
  let loads = 0;
  const { client } = createTestClient(({ line }) => {
    if (line.endsWith('/load')) return { ...loaded, clientId: `${++loads}` };
    if (line.endsWith('/prompt')) return { promptId: 'p', lastEventId: 4 };
    if (line.endsWith('/detach')) return new Response(null, { status: 204 });
    // After waking, the stream has to stay open, or the same event would close the session again.
    if (loads > 1) return new Response(new ReadableStream());
    return stream({ v: 1, id: 4, type: 'session_closed', data: { reason } });
  });
  const view = await SessionView.open(client, 's');
  await expect.poll(() => view.connection).toBe(connection);
  expect(texts(view.blocks)).toEqual(['3']);
  await view.send('4');
  // Only a sleeping view loads again before it sends. The "4" is the view's own copy, since no
  // event tells it back.
  expect([loads, texts(view.blocks)]).toEqual([reason === 'client' ? 1 : 2, ['3', '4']]);
  await view.close();
});

test('a session that went back to before the view is loaded once, whatever comes meanwhile', async () => {
  let loads = 0;
  let finish = () => {};
  const { client } = createTestClient(async ({ line }) => {
    if (line.endsWith('/load')) {
      // Holds the second load open until `finish` is called, so that "late" arrives during the
      // reload.
      if (++loads > 1) await new Promise<void>(resolve => (finish = resolve));
      return { ...loaded, compactedReplay: [update(`load ${loads}`, `r${loads}`, 3)] };
    }
    if (loads > 1) return new Response(new ReadableStream());
    const data = { promptId: 'p', targetTurnIndex: 0 };
    const events = [{ v: 1, id: 4, type: 'session_rewound', data }, update('late', 'r9', 5)];
    return new Response(
      new ReadableStream({
        async start(controller) {
          for (const event of events) {
            controller.enqueue(new TextEncoder().encode(`data: ${JSON.stringify(event)}\n\n`));
            // Longer than the 16 ms in which the view gathers events, so the two are flushed apart
            // and the second flush meets a reload already running.
            await new Promise(resolve => setTimeout(resolve, 50));
          }
        },
      }),
    );
  });
  const view = await SessionView.open(client, 's');
  await expect.poll(() => texts(view.blocks)).toContain('late');
  finish();
  // The new snapshot replaces everything, "late" included.
  await expect.poll(() => texts(view.blocks)).toEqual(['load 2']);
  expect(loads).toBe(2);
  await view.close();
});

test('refused words leave the screen, unanswered ones wait in the prompt box', async () => {
  const answers = [refusal(400, 'bad'), new TypeError('fetch failed')];
  const { client } = createTestClient(({ line }) => {
    if (line.endsWith('/load')) return loaded;
    if (line.endsWith('/prompt')) return answers.shift() ?? {};
    return new Response(new ReadableStream());
  });
  const view = await SessionView.open(client, 's');
  await expect(view.send('a')).rejects.toMatchObject({ status: 400 });
  expect([texts(view.blocks), view.unanswered]).toEqual([['3'], []]);
  await expect(view.send('b')).rejects.toMatchObject({ name: 'DaemonUnreachableError' });
  // The id is random, so only the text is compared.
  expect([texts(view.blocks), view.unanswered]).toMatchObject([['3'], [{ text: 'b' }]]);
  await view.close();
});
