/*
 * Drives a leg against a fake host whose state the tests change by hand between calls. They follow
 * how a revision moves between deferred, applied, refused and ready, and count the calls of
 * `apply` to tell a real transfer from one that was not needed.
 */
import type { RuntimeLifecycleSnapshot } from '@tarn-code/acp-bridge/bridge/runtimeState';
import { expect, test } from 'vitest';
import { ReconciliationLeg } from './reconciliationLeg.ts';

function openLeg(apply: (applied: number) => Promise<void> = async () => {}) {
  const runtime: RuntimeLifecycleSnapshot = {
    state: 'idle',
    runtimeLive: true,
    runtimeEpoch: 1,
    activeWork: false,
  };
  // The leg gets this one object at each look, so a test that changes `runtime` changes what the
  // leg sees from then on.
  const host = { isDraining: false, isDisposed: false, getSnapshot: () => runtime };
  let applied = 0;
  const leg = new ReconciliationLeg(host, {
    apply: () => apply(++applied),
    settle: async () => {},
    nameFailure: () => 'refused',
  });
  return { leg, host, runtime, countApplied: () => applied };
}

test('without an agent a change waits for the next one, which reads it by itself', async () => {
  const { leg, runtime, countApplied } = openLeg();
  runtime.runtimeLive = false;
  expect(leg.reconcile()).toBe('deferred');
  expect(leg.status).toEqual({ state: 'not_started', revision: 1 });
  runtime.runtimeLive = true;
  await leg.prepare();
  expect(leg.status).toEqual({ state: 'ready', revision: 1, runtimeEpoch: 1 });
  expect(countApplied()).toBe(0);
  // Nothing is scheduled here. The stored result belongs to epoch 1, and the status is compared
  // with the live epoch whenever it is read.
  runtime.runtimeEpoch = 2;
  expect(leg.status.state).toBe('stale');
});

test('an agent that was just starting may have missed the change', async () => {
  const { leg, runtime, countApplied } = openLeg();
  Object.assign(runtime, { runtimeLive: false, state: 'starting' });
  leg.reconcile();
  runtime.runtimeLive = true;
  await leg.prepare();
  expect([countApplied(), leg.status.state]).toEqual([1, 'ready']);
});

test('of two quick changes only the second is applied, and its failure tried once more', async () => {
  const { leg, countApplied } = openLeg(async count => {
    if (count < 3) throw new Error('No.');
  });
  // Both calls return before any queued work begins. The work of revision 1 then finds revision 2
  // and skips itself, hence a single `apply`.
  expect([leg.reconcile(), leg.reconcile()]).toEqual(['reconciling', 'reconciling']);
  const error = { code: 'refused', message: 'No.' };
  await expect.poll(() => leg.status).toMatchObject({ state: 'error', revision: 2, error });
  expect(countApplied()).toBe(1);
  await leg.prepare();
  // The first `prepare` is the second try and fails as well, which marks revision 2 as refused.
  // This one therefore returns without a third try.
  await leg.prepare();
  expect([countApplied(), leg.status.state]).toEqual([2, 'error']);
  leg.reconcile();
  await expect.poll(() => leg.status).toMatchObject({ state: 'ready', revision: 3 });
});

test('a change during a removal that is called off is made up for, once', async () => {
  const { leg, host, countApplied } = openLeg();
  host.isDraining = true;
  expect(leg.reconcile()).toBe('deferred');
  host.isDraining = false;
  leg.resume();
  leg.resume();
  await expect.poll(() => leg.status.state).toBe('ready');
  expect(countApplied()).toBe(1);
});
