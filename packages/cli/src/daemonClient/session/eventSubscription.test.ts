import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { EventBus, type EventInput } from '@tarn-code/acp-bridge/events/eventBus';
import type { DaemonEventEnvelope } from '@tarn-code/acp-bridge/events/eventTypes';
import { afterEach, expect, test } from 'vitest';
import { formatSseFrame } from '../../serve/http/sseFrames.ts';
import { DaemonClient } from '../daemonClient.ts';
import { RestSseTransport } from '../transport/restSseTransport.ts';
import { DaemonSessionClient } from './daemonSessionClient.ts';

const endings: (() => void)[] = [];
afterEach(() => {
  for (const end of endings.splice(0)) end();
});

type Answer = (request: IncomingMessage, response: ServerResponse) => void;

/** A session of which only the events are real. `answer` takes all other requests. */
async function startSession(
  write: (response: ServerResponse, events: AsyncIterable<DaemonEventEnvelope>) => Promise<void>,
  answer: Answer = (_request, response) => refuse(response, 'session_not_found'),
) {
  const bus: { current?: EventBus | undefined } = {};
  bus.current = new EventBus();
  const streams = { opened: 0, open: 0 };
  const server = createServer(async (request, response) => {
    if (!request.url?.includes('/events')) return answer(request, response);
    streams.opened++;
    streams.open++;
    response.on('close', () => streams.open--);
    if (!bus.current) return refuse(response, 'session_not_found');
    const { 'last-event-id': id, 'x-tarn-event-epoch': epoch } = request.headers;
    const events = bus.current.subscribe({
      ...(id !== undefined && { lastEventId: Number(id) }),
      ...(epoch !== undefined && { epoch: String(epoch) }),
    });
    response.on('close', () => void events.return?.());
    response.writeHead(200, { 'X-Tarn-Event-Epoch': bus.current.epoch }).flushHeaders();
    await write(response, events);
  });
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  endings.push(() => {
    server.closeAllConnections();
    server.close();
  });
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const fetchPlainly = (url: string, request: RequestInit) => fetch(url, request);
  const transport = new RestSseTransport(baseUrl, () => ({}), fetchPlainly, 300);
  const client = new DaemonClient({ baseUrl, transport });
  const session = { sessionId: 's', workspaceCwd: '/p', attached: false };
  const createSessionClient = () =>
    new DaemonSessionClient({
      client,
      session,
      lastEventId: 0,
      eventEpoch: bus.current?.epoch,
    });
  const publish = (event: EventInput) => bus.current?.publish(event);
  return { bus, publish, streams, client, createSessionClient };
}

function refuse(response: ServerResponse, code: string): void {
  response.writeHead(404).end(JSON.stringify({ error: 'Refused', code }));
}

const writeAll = async (
  response: ServerResponse,
  events: AsyncIterable<DaemonEventEnvelope>,
): Promise<void> => {
  for await (const event of events) response.write(formatSseFrame(event));
};

test('a network that cuts, splits and swallows loses no event and doubles none', async () => {
  let connections = 0;
  const { bus, createSessionClient, streams } = await startSession(async (response, events) => {
    const connection = connections++;
    let left = 50_000 + 7_919 * (connection % 5);
    for await (const event of events) {
      const bytes = Buffer.from(formatSseFrame(event));
      // In the middle of characters, too.
      for (let start = 0; start < bytes.length; start += 61) {
        left -= 61;
        // Every third connection stays open, and nothing more comes.
        const isCut = left <= 0 && connection % 3 !== 2;
        response.write(bytes.subarray(start, start + 61), () => isCut && response.destroy());
        if (left <= 0) return;
      }
    }
  });
  for (let count = 1; count <= 2_000; count++)
    bus.current?.publish({ type: 'x', data: { count, text: 'ü€😀' } });
  const ids: (number | undefined)[] = [];
  for await (const { id, data } of createSessionClient().events()) {
    if (id === undefined) continue;
    expect(data).toEqual({ count: id, text: 'ü€😀' });
    ids.push(id);
    if (id === 2_000) break;
  }
  expect(ids).toEqual(ids.map((_id, index) => index + 1));
  expect(ids).toHaveLength(2_000);
  expect(streams.opened).toBeGreaterThan(4);
  await expect.poll(() => streams.open).toBe(0);
});

test('a client that was too slow goes on at once, and hears nothing of it', async () => {
  const evicted = { v: 1, type: 'client_evicted', data: { reason: 'queue_overflow' } };
  const { publish, createSessionClient, streams } = await startSession(async (response, events) => {
    if (streams.opened > 1) return writeAll(response, events);
    for await (const event of events) {
      response.write(formatSseFrame(event));
      if (event.id === 1) break;
    }
    response.end(`data: ${JSON.stringify(evicted)}\n\n`);
  });
  for (const type of ['a', 'b', 'c']) publish({ type });
  const types: string[] = [];
  for await (const { type } of createSessionClient().events()) {
    types.push(type);
    if (type === 'c') break;
  }
  expect(types).toEqual(['a', 'b', 'c']);
});

test('a subscription that its reader closes while it waits closes its connection', async () => {
  const { createSessionClient, streams } = await startSession(writeAll);
  const events = createSessionClient().events();
  expect((await events.next()).value?.type).toBe('replay_complete');
  const waiting = events.next();
  await events.return?.();
  expect(await waiting).toEqual({ done: true, value: undefined });
  await expect.poll(() => streams.open).toBe(0);
});

test('of three subscriptions only the one that has begun holds the place', async () => {
  const { createSessionClient } = await startSession(writeAll);
  const session = createSessionClient();
  const [first, second, third] = [session.events(), session.events(), session.events()];
  await first.next();
  await third.return?.();
  await expect(second.next()).rejects.toThrow('subscription active');
  await first.return?.();
  const fourth = session.events();
  expect((await fourth.next()).done).toBe(false);
  await fourth.return?.();
});

test('a session that the daemon has closed is opened again, and the caller learns of it', async () => {
  const requests: string[] = [];
  const { createSessionClient, publish, bus } = await startSession(
    writeAll,
    (request, response) => {
      requests.push(`${request.method} ${request.url}`);
      const opened = new EventBus();
      opened.publish({ type: 'before' });
      bus.current = opened;
      response.end(JSON.stringify({ sessionId: 's', lastEventId: 1, eventEpoch: opened.epoch }));
    },
  );
  const events = createSessionClient().events();
  bus.current = undefined;
  expect((await events.next()).value).toMatchObject({
    type: 'state_resync_required',
    data: { reason: 'session_restored', earliestAvailableId: 2 },
  });
  expect(requests).toEqual(['POST /session/s/resume']);
  expect((await events.next()).value?.type).toBe('replay_complete');
  publish({ type: 'session_closed', data: { reason: 'client' } });
  expect((await events.next()).value).toMatchObject({ id: 2, type: 'session_closed' });
  expect((await events.next()).done).toBe(true);
});

test('a session that is gone ends its events, and a daemon with other numbers is noticed', async () => {
  const gone = await startSession(writeAll);
  const events = gone.createSessionClient().events();
  gone.bus.current = undefined;
  expect((await events.next()).value).toMatchObject({
    type: 'session_closed',
    data: { reason: 'session_not_found' },
  });
  expect((await events.next()).done).toBe(true);

  const restarted = await startSession(writeAll);
  const session = restarted.createSessionClient();
  restarted.bus.current = new EventBus();
  restarted.bus.current.publish({ type: 'first' });
  const types: string[] = [];
  for await (const { type } of session.events({ lastEventId: 900 })) {
    types.push(type);
    if (type === 'first') break;
  }
  expect(types).toEqual(['state_resync_required', 'first']);
  expect(session.lastEventId).toBe(1);
});
