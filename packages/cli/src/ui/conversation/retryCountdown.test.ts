/*
 * Runs a 1500 ms delay on fake timers and checks the texts shown, in order.
 */
import { expect, test, vi } from 'vitest';
import { RetryCountdown, type RetryItems } from './retryCountdown.ts';

test('once the next attempt has begun, no time is counted any more', async () => {
  vi.useFakeTimers();
  const shown: Array<string | undefined> = [];
  const countdown = new RetryCountdown(({ countdown: item }: RetryItems) => shown.push(item?.text));
  countdown.start({ message: '', attempt: 1, maxRetries: 3, delayMs: 1500, skipDelay: () => {} });
  // Ticks at 3000 ms and later would add entries, so the exact list proves the interval ended at
  // 2000 ms.
  await vi.advanceTimersByTimeAsync(5_000);
  vi.useRealTimers();
  expect(shown).toEqual([
    'Retrying in 2 seconds… (attempt 1/3)',
    'Retrying in 1 seconds… (attempt 1/3)',
    'Trying again… (attempt 1/3)',
  ]);
});
