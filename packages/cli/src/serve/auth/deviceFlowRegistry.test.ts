/*
 * Drives a DeviceFlowRegistry through whole sign-ins, with a made-up provider and a clock that
 * stands still until a test moves it. `setUp` gives the registry, the provider's mocks and what
 * was published and recorded. A test starts a flow, moves the clock so that polls take the
 * prepared answers one by one, and then looks at the view, the events or the audit entries.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type DeviceFlowPoll, DeviceFlowRegistry } from './deviceFlowRegistry.ts';

// Has to be in place before `setUp`, because the registry starts its sweeping interval in the
// constructor.
beforeEach(() => void vi.useFakeTimers({ now: 1_000_000 }));
afterEach(() => void vi.useRealTimers());

/** A provider that answers as the test says, and all that the registry tells. */
function setUp(answers: Array<DeviceFlowPoll | Error> = []) {
  const published: string[] = [];
  const audit: Array<string | undefined> = [];
  const begin = vi.fn(async () => ({
    userCode: 'MOSS-FERN',
    verificationUri: 'https://sign-in.example',
    expiresAt: Date.now() + 60_000,
    intervalMs: 1_000,
    deviceCode: 'secret-code',
    pkceVerifier: 'secret-verifier',
  }));
  const poll = vi.fn(async () => {
    // Once the list is used up, the user simply hasn't confirmed yet, which is how a flow comes to
    // expire.
    const answer = answers.shift() ?? 'pending';
    if (answer instanceof Error) throw answer;
    return answer;
  });
  const registry = new DeviceFlowRegistry({
    providers: { p: { begin, poll } },
    publish: (kind, data) => published.push(`${kind} ${JSON.stringify(data)}`),
    record: ({ clientId, status, hint }) => audit.push([clientId, status, hint].join('|')),
  });
  const kinds = () => published.map(each => each.split(' ')[0]);
  return { registry, begin, poll, published, kinds, audit };
}

test('starts at the same time share one code, and only a new client is noted', async () => {
  const { registry, begin, audit } = setUp();
  const starts = await Promise.all(
    ['a', 'b', 'b', 'a', undefined].map(id => registry.start('p', id)),
  );
  expect(begin).toHaveBeenCalledTimes(1);
  expect(new Set(starts.map(({ view }) => view.deviceFlowId)).size).toBe(1);
  expect(starts.map(({ attached }) => attached)).toEqual([false, true, true, true, true]);
  // The second 'b' leaves no entry of its own, nor do the initiator 'a' and the client without an
  // id.
  expect(audit).toEqual([
    'a|started|',
    'b|started|take-over (per-provider singleton; original initiator=a)',
  ]);
});

test.each<[string, Array<DeviceFlowPoll | Error>, string, string[]]>([
  ['confirmed', ['pending', { store: async () => {} }], 'authorized', ['started', 'authorized']],
  [
    'a network that fails, and a provider that wants quiet',
    [new Error('ECONNRESET'), 'slow down', { store: async () => {} }],
    'authorized',
    ['started', 'throttled', 'authorized'],
  ],
  ['refused', [{ refused: 'access_denied' }], 'error', ['started', 'failed']],
  [
    'not stored',
    [{ store: () => Promise.reject(new Error('disk full')) }],
    'error',
    ['started', 'failed'],
  ],
  ['never confirmed', [], 'expired', ['started', 'failed']],
])('tells how it has ended: %s', async (_name, answers, status, expected) => {
  const { registry, kinds, published } = setUp(answers);
  const { deviceFlowId } = (await registry.start('p')).view;
  // Enough for the slowest row: without a confirmation the code runs out at 60 000. After a failed
  // poll at 1 000 and 'slow down' at 2 000 the wait is 6 000, so the third poll comes at 8 000.
  await vi.advanceTimersByTimeAsync(100_000);
  const view = registry.get(deviceFlowId);
  expect(view?.status).toBe(status);
  expect(view).not.toHaveProperty('userCode');
  expect(kinds()).toEqual(expected);
  // What is kept of it for a while holds no secret.
  expect(JSON.stringify([...Reflect.get(registry, 'byId').values()])).not.toContain('secret');
  expect(published.join()).not.toMatch(/secret|MOSS/);
  // Longer than the five minutes for which an ended flow is kept, with time for the next sweep.
  await vi.advanceTimersByTimeAsync(6 * 60_000);
  expect(registry.get(deviceFlowId)).toBeUndefined();
});

test('a cancel waits for credentials that are being stored, and tells the truth', async () => {
  let finish = () => {};
  const store = () => new Promise<void>(resolve => void (finish = resolve));
  const { registry, kinds } = setUp([{ store }]);
  const { deviceFlowId } = (await registry.start('p')).view;
  // The first poll is due now and calls `store`, which sets `finish`. The cancel below then meets
  // a store that is under way.
  await vi.advanceTimersByTimeAsync(1_000);
  const cancelled = registry.cancel(deviceFlowId);
  finish();
  expect(await cancelled).toMatchObject({ status: 'authorized' });
  expect(kinds()).toEqual(['started', 'authorized']);
});

test('what is confirmed after the end is not kept', async () => {
  const store = vi.fn(async () => {});
  const { registry, poll } = setUp();
  let confirm = (_answer: DeviceFlowPoll) => {};
  poll.mockImplementation(() => new Promise(resolve => void (confirm = resolve)));
  await registry.start('p');
  await vi.advanceTimersByTimeAsync(1_000);
  await registry.dispose();
  // The answer belongs to a poll that was asked before `dispose` but comes after it.
  confirm({ store });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(store).not.toHaveBeenCalled();
  expect(registry.listPending()).toEqual([]);
  expect(poll).toHaveBeenCalledTimes(1);
});
