/*
 * Runs the sliced retry wait under fake timers, so that waits of 25 seconds end at once, and
 * checks its heartbeats and its two ways of ending early.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { isAbortError } from '../errors/errors.ts';
import { delay, type RetryHeartbeat, sleepWithHeartbeat } from './retryWait.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const error = new Error('busy');

test('a long wait tells between its slices that it goes on, but not at its end', async () => {
  const heartbeats: RetryHeartbeat[] = [];
  const wait = sleepWithHeartbeat(25_000, {
    heartbeatInterval: 10_000,
    heartbeatFn: heartbeat => heartbeats.push(heartbeat),
    attempt: 2,
    error,
  });
  // The slices are 10,000, 10,000 and 5,000 ms, leaving 15,000, 5,000 and 0; nothing is told at 0.
  await vi.runAllTimersAsync();
  await wait;
  expect(heartbeats).toEqual([
    { attempt: 2, remainingMs: 15_000, error },
    { attempt: 2, remainingMs: 5_000, error },
  ]);
});

test('an abort ends the wait with a cancellation, a skip ends it as if the time were over', async () => {
  const abort = new AbortController();
  const skip = new AbortController();
  const context = { heartbeatInterval: 10_000, attempt: 1, error };
  const aborted = sleepWithHeartbeat(25_000, { ...context, signal: abort.signal });
  const skipped = sleepWithHeartbeat(25_000, { ...context, skipSignal: skip.signal });
  // Both waits have already run up to their first pause, so their listeners are in place when the
  // signals fire.
  abort.abort();
  skip.abort();
  const failure = await aborted.catch(reason => reason);
  expect(failure).toMatchObject({ message: 'Retry aborted by signal' });
  expect(isAbortError(failure)).toBe(true);
  await skipped;
  await expect(delay(5, abort.signal)).rejects.toThrow('Retry aborted by signal');
  // Ending early must clear the timers too; one left over would be counted here.
  expect(vi.getTimerCount()).toBe(0);
});
