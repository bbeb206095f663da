/*
 * Checks the order and time limits of the exit routines, and that one Ctrl+C counts once although
 * it can arrive twice. Fake timers drive both the limits and the clock that ages signals.
 * Routines, handlers and noted signals are module state, so each test has to use up or take back
 * what it adds.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  receiveSignalFromParent,
  registerCleanup,
  registerSignalHandler,
  runExitCleanup,
} from './exitCleanup.ts';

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
  // The rejected routine has passed by now, but the hanging one holds back the oldest until its
  // 5,000 ms are over.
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
  // Two hanging routines use up the 10,000 ms; the other three start with a limit of zero, for
  // which the extra 10 ms leave room.
  await vi.advanceTimersByTimeAsync(10_010);
  await run;
  expect(calls).toBe(5);
});

test.each([
  ['that both have got', ['own', 'told'], 1],
  ['of which the parent tells late', ['own', 'pause', 'told'], 1],
  ['that only the parent has got', ['told'], 1],
  ['that came twice, told late', ['own', 'own', 'pause', 'told', 'told'], 2],
  ['that came once, and once to the parent alone', ['own', 'told', 'told'], 2],
])('acts once on each Ctrl+C %s', async (_, steps, times) => {
  // Returning true stops the clean-up and the signal that would end the test process.
  const act = vi.fn(() => true);
  const unregister = registerSignalHandler(act);
  for (const step of steps) {
    // Other test files of this process have left listeners, which would end it.
    if (step === 'own') process.listeners('SIGINT').at(-1)?.('SIGINT');
    else if (step === 'told') void receiveSignalFromParent('SIGINT');
    // 100 ms is how long a told signal waits before it looks for its own counterpart.
    await vi.advanceTimersByTimeAsync(step === 'pause' ? 3_000 : 100);
  }
  expect(act).toHaveBeenCalledTimes(times);
  unregister();
});
