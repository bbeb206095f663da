import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { registerCleanup, runExitCleanup } from './exitCleanup.ts';

beforeEach(() => {
  vi.useFakeTimers();
});

afterEach(() => {
  vi.useRealTimers();
});

test('no routine keeps the others from running, and each runs once', async () => {
  const ran: string[] = [];
  registerCleanup(() => ran.push('oldest'));
  registerCleanup(() => new Promise(() => {}));
  registerCleanup(() => Promise.reject(new Error('broken')));
  registerCleanup(() => ran.push('removed'))();
  registerCleanup(() => ran.push('newest'));
  const runs = [runExitCleanup(), runExitCleanup()];
  await vi.advanceTimersByTimeAsync(4_999);
  expect(ran).toEqual(['newest']);
  await vi.advanceTimersByTimeAsync(1);
  await Promise.all(runs);
  await runExitCleanup();
  expect(ran).toEqual(['newest', 'oldest']);
});

test('all together take ten seconds at most', async () => {
  let calls = 0;
  for (let routine = 0; routine < 5; routine++) {
    registerCleanup(() => {
      calls += 1;
      return new Promise(() => {});
    });
  }
  const run = runExitCleanup();
  await vi.advanceTimersByTimeAsync(10_010);
  await run;
  expect(calls).toBe(5);
});
