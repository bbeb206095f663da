/*
 * Checks that a cancelled wait rejects at once and that its late value still reaches the clean-up.
 */
import { expect, test } from 'vitest';
import { raceStartupAbort } from './abortableWaits.ts';

test('what arrives after a cancel is cleaned up', async () => {
  const controller = new AbortController();
  let arrive = (_value: string) => {};
  const late = new Promise<string>(resolve => {
    arrive = resolve;
  });
  const cleaned: string[] = [];
  const race = raceStartupAbort(late, controller.signal, value => cleaned.push(value));
  controller.abort();
  await expect(race).rejects.toThrow('LSP server startup cancelled');
  // The rejection was awaited first, so the race already counts as over when the value arrives.
  arrive('connection');
  await expect.poll(() => cleaned).toEqual(['connection']);
});
