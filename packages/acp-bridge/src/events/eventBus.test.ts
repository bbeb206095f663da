/*
 * Runs real buses in memory and checks what each reader is given and in which order. Publishing
 * hands an event to its subscribers synchronously, so a test sets how full a queue is by how much
 * it publishes before it reads, with no timers. Each new bus numbers from 1, so the expected ids
 * follow from the counts published. The helpers at the end reduce an event to its id and a frame
 * without one to its type, which lets one array state both content and order.
 */
import { expect, test } from 'vitest';
import { EventBus, getEventJson, type SubscribeOptions } from './eventBus.ts';

test('a client that comes back gets what it has missed, and then what is new, each event once', async () => {
  const bus = new EventBus();
  publish(bus, 5);
  const events = bus.subscribe({ lastEventId: 2, epoch: bus.epoch });
  const seen: unknown[] = [await take(events)];
  // The bus doesn't queue for a reader in replay, so 6 and 7 come from the ring alone; queued as
  // well, they would arrive twice. Event 8 comes after the replay and takes the queue.
  publish(bus, 2); // Published while the client still reads what it has missed.
  seen.push(...(await takeAll(events, 5)));
  publish(bus, 1);
  seen.push(await take(events));
  expect(seen).toEqual([3, 4, 5, 6, 7, 'replay_complete', 8]);
});

test('a client without a cursor gets only what is published from now on', async () => {
  const bus = new EventBus();
  publish(bus, 3);
  const events = bus.subscribe();
  // The read has to start before the publish: it leaves a waiting promise, which event 4 then
  // settles.
  const first = take(events);
  publish(bus, 1);
  expect(await first).toBe(4);
});

test.each<[string, (epoch: string) => SubscribeOptions, object]>([
  [
    'lost events',
    () => ({ lastEventId: 3 }),
    { reason: 'events_evicted', lastDeliveredId: 3, earliestAvailableId: 7 },
  ],
  [
    'the number of another bus',
    () => ({ lastEventId: 8, epoch: 'other' }),
    { reason: 'epoch_changed', lastDeliveredId: 8, earliestAvailableId: 7 },
  ],
  [
    'a number that was never given',
    epoch => ({ lastEventId: 90, epoch }),
    { reason: 'epoch_changed', lastDeliveredId: 90, earliestAvailableId: 7 },
  ],
])(
  '%s: the client learns that its view is old, and gets all there is',
  async (_, options, data) => {
    // A ring of 4 holds 7 to 10 after ten events. Cursor 3 would need 4, which is below 7; cursor
    // 90 is above 10. Cursor 8 would fit the ring, but the epoch is compared first.
    const bus = new EventBus(4);
    publish(bus, 10);
    const events = bus.subscribe(options(bus.epoch));
    expect((await events.next()).value).toMatchObject({ type: 'state_resync_required', data });
    expect(await takeAll(events, 5)).toEqual([7, 8, 9, 10, 'replay_complete']);
  },
);

test('a reader that never reads is warned, then given up; it can go on where it stopped', async () => {
  const bus = new EventBus();
  const slow = bus.subscribe({ maxQueued: 4 });
  const quick = bus.subscribe();
  publish(bus, 1);
  expect(await take(slow)).toBe(1);
  // Three waiting events reach the warning mark, 0.75 of 4, and the warning overtakes them.
  publish(bus, 3);
  expect((await slow.next()).value).toMatchObject({
    type: 'slow_client_warning',
    data: { queueSize: 3, maxQueued: 4, lastEventId: 4, threshold: 'frames' },
  });
  // Event 5 takes the fourth place and 6 finds none. Eviction empties the queue, so 2 to 5 are
  // dropped too and the last one given is 1.
  publish(bus, 2);
  expect(bus.subscriberCount).toBe(1);
  expect((await slow.next()).value).toMatchObject({
    type: 'client_evicted',
    data: { reason: 'queue_overflow', droppedAfter: 1 },
  });
  expect(await slow.next()).toEqual({ value: undefined, done: true });
  expect(await takeAll(quick, 6)).toEqual([1, 2, 3, 4, 5, 6]);
  expect(await takeAll(bus.subscribe({ lastEventId: 1 }), 6)).toEqual([
    2,
    3,
    4,
    5,
    6,
    'replay_complete',
  ]);
});

test('a long replay evicts nobody, one that is overtaken by the ring does', async () => {
  const bus = new EventBus(100);
  publish(bus, 50);
  const events = bus.subscribe({ lastEventId: 0, maxQueued: 4 });
  publish(bus, 50);
  expect(await takeAll(events, 20)).toHaveLength(20);
  // The ring now holds 31 to 130, while the replay needs 21 next.
  publish(bus, 30);
  expect((await events.next()).value).toMatchObject({
    type: 'client_evicted',
    data: { droppedAfter: 20 },
  });
});

test('an event that is larger than a queue reaches a reader that keeps up', async () => {
  const bus = new EventBus(8, 2, undefined, { maxQueuedBytes: 1_000, replayBudgetBytes: 1_000 });
  const events = bus.subscribe();
  // Over both byte limits, yet an empty queue accepts it and the ring keeps its newest event.
  bus.publish({ type: 'big', data: 'x'.repeat(5_000) });
  expect(await take(events)).toBe(1);
  expect(await take(bus.subscribe({ lastEventId: 0 }))).toBe(1);
});

test('the end of a bus: what waits is still given out, nothing new is taken', async () => {
  const bus = new EventBus();
  const [reader, idle] = [bus.subscribe(), bus.subscribe()];
  const waiting = idle.next();
  bus.publish({ type: 'session_died' });
  expect((await waiting).value).toMatchObject({ type: 'session_died' });
  // This read finds nothing and waits, so closing must settle it or it would hang.
  const last = idle.next();
  bus.close();
  expect((await last).done).toBe(true);
  expect(await take(reader)).toBe(1);
  expect((await reader.next()).done).toBe(true);
  expect(bus.publish({ type: 'late' })).toBeUndefined();
  expect(bus.seedReplayEvents([{ type: 'late' }])).toEqual([]);
  expect(bus.subscriberCount).toBe(0);
});

test('a subscription ends with its signal and gives its place back', async () => {
  const bus = new EventBus(8, 1);
  const abort = new AbortController();
  const events = bus.subscribe({ signal: abort.signal });
  expect(() => bus.subscribe()).toThrow('already has 1 open event streams');
  const waiting = events.next();
  abort.abort();
  expect((await waiting).done).toBe(true);
  expect(() => bus.subscribe()).not.toThrow();
});

test('events keep their own time, are written as JSON once, and survive a broken history', () => {
  const broken = () => {
    throw new Error('broken');
  };
  const errors: unknown[] = [];
  const engine = { ingest: broken, seedReplayEvents: broken };
  const bus = new EventBus(8, 8, engine, { onCompactionError: error => errors.push(error) });
  expect(bus.seedReplayEvents([{ type: 'a' }, { type: 'b' }]).map(event => event.id)).toEqual([
    1, 2,
  ]);
  const event = bus.publish({ type: 'c', _meta: { serverTimestamp: 7, more: 1 } });
  expect(event).toEqual({ id: 3, v: 1, type: 'c', _meta: { serverTimestamp: 7, more: 1 } });
  expect(event && getEventJson(event)).toBe(JSON.stringify(event));
  // JSON has no form for a bigint. The number is only used up after the text is made, so 3 stays
  // the last id and the engine isn't called a third time.
  expect(bus.publish({ type: 'd', data: 1n })).toBeUndefined();
  expect(bus.lastEventId).toBe(3);
  expect(errors).toHaveLength(2);
  const data = { a: [1] };
  // The given text is pasted in as it stands, so it must match the data; parsing the result shows
  // that it does.
  const shared = bus.publish({ type: 'e', data, dataJson: JSON.stringify(data) });
  expect(shared && JSON.parse(getEventJson(shared))).toEqual(shared);
});

function publish(bus: EventBus, count: number): void {
  for (let i = 0; i < count; i++) bus.publish({ type: 'step' });
}

type Events = ReturnType<EventBus['subscribe']>;

/** The number of the next event, or the type of a frame that has none. */
async function take(events: Events): Promise<number | string | undefined> {
  const { value } = await events.next();
  return value?.id ?? value?.type;
}

async function takeAll(events: Events, count: number): Promise<unknown[]> {
  const taken: unknown[] = [];
  // Reads one at a time; a count beyond what arrives on an open stream would wait until the test
  // times out.
  for (let i = 0; i < count; i++) taken.push(await take(events));
  return taken;
}
