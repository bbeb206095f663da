import { expect, test } from 'vitest';
import { SessionGates } from '../session/sessionGates.ts';
import { beginSessionCloseAfterCurrentGate, waitForSessionDrain } from './sessionWaits.ts';

test('a wait ends in time, and tells the time that its caller knows', async () => {
  const never = new Promise(() => {});
  await expect(waitForSessionDrain(never, 20, 'close', 30_000)).rejects.toThrow(
    'Session close timed out after 30000ms',
  );
  expect(await waitForSessionDrain(Promise.resolve(7), 20, 'restore')).toBe(7);
});

test('of several who want to close a session, each gets it in turn', async () => {
  const gates = new SessionGates({ onChange: () => {}, onFree: () => {} });
  const release = gates.beginClose();
  await expect(beginSessionCloseAfterCurrentGate(gates, 0)).rejects.toThrow('after 0ms');
  const order: number[] = [];
  const waiters = [1, 2].map(async number => {
    const open = await beginSessionCloseAfterCurrentGate(gates, 1_000);
    order.push(number);
    expect(gates.beginCloseIfAvailable()).toBeUndefined();
    open();
  });
  release();
  await Promise.all(waiters);
  expect(order).toEqual([1, 2]);
  expect(gates.isClosing()).toBe(false);
});
