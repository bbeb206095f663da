/*
 * Checks with real timers that skipping fulfils a long delay and aborting rejects it with the
 * signal's own reason.
 */
import { expect, test } from 'vitest';
import { delay } from './skippableDelay.ts';

test('ends early when skipped, fails when cancelled', async () => {
  const skipped = delay(1_000_000);
  skipped.skip();
  await expect(skipped.promise).resolves.toBeUndefined();

  const controller = new AbortController();
  const cancelled = delay(1_000_000, controller.signal);
  controller.abort('enough');
  await expect(cancelled.promise).rejects.toBe('enough');
  // An aborted signal wins even when there is no time to wait.
  await expect(delay(0, controller.signal).promise).rejects.toBe('enough');
  await expect(delay(1).promise).resolves.toBeUndefined();
});
