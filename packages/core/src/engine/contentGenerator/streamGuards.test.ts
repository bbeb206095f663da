/*
 * Checks which value a stream guard ends up with, and that time the reader spends between two
 * reads is not charged to the stream's lifetime.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { resolveStreamGuardMs, StreamGuard } from './streamGuards.ts';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

test.each<[unknown, string, number, boolean]>([
  [0, '7', 0, false],
  [-1, '7', -1, false],
  [1.5, '7', 7, true],
  [2 ** 31, '', 1, true],
  [undefined, ' 007 ', 7, false],
  [undefined, '  ', 1, false],
  [undefined, '+7', 1, true],
  [undefined, '1e3', 1, true],
  [undefined, '2147483648', 1, true],
])('configured %s, environment "%s": %i', (configured, written, value, warns) => {
  // Stubbed in every row, so the first two show that a usable configured value wins over a valid
  // "7".
  vi.stubEnv('TARN_TEST_GUARD', written);
  const write = vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  expect(resolveStreamGuardMs(configured, 'x', 'TARN_TEST_GUARD', 1)).toBe(value);
  expect(write.mock.calls.length > 0).toBe(warns);
});

test('only waiting for the provider counts for the lifetime of a stream', async () => {
  vi.useFakeTimers();
  const sleep = (ms: number) => new Promise(resolve => setTimeout(resolve, ms));
  let fail: (reason: Error) => void = () => {};
  const never = new Promise((_resolve, reject) => {
    fail = reject;
  });
  // Rejects the pending read as a closed request would; the guard then has to replace "closed"
  // with its own error.
  const stop = vi.fn(() => fail(new Error('closed')));
  const guard = new StreamGuard({ idleMs: 0, maxLifetimeMs: 150 }, stop);
  const firstRead = guard.wait(() => sleep(50));
  await vi.advanceTimersByTimeAsync(50);
  await firstRead;
  await vi.advanceTimersByTimeAsync(200);
  // The expectation is attached before the clock moves, so the rejection finds a handler. The
  // first read used 50 of 150 ms and the 200 ms pause nothing, which leaves 100: still quiet after
  // 99, stopped at the next.
  const failure = expect(guard.wait(() => never)).rejects.toMatchObject({
    name: 'StreamLifetimeExceededError',
    maxLifetimeMs: 150,
  });
  await vi.advanceTimersByTimeAsync(99);
  expect(stop).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  await failure;
});
