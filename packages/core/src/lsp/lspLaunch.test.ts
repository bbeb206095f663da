/*
 * Checks that connectSocketWithRetry keeps trying a refused socket, and that an abort ends the
 * wait long before the limit.
 */
import { expect, test } from 'vitest';
import { connectSocketWithRetry } from './lspLaunch.ts';

test('a socket is tried until the time is over or somebody stops it', async () => {
  let attempts = 0;
  const refuse = async () => {
    attempts += 1;
    throw new Error('refused');
  };
  await expect(connectSocketWithRetry(refuse, { port: 1 }, 1_000)).rejects.toThrow(
    /refused|connection timeout/,
  );
  // The pauses grow.
  expect(attempts).toBeGreaterThan(1);
  // Tries fall at about 0, 250 and 750 ms; the next pause outlasts the limit.
  expect(attempts).toBeLessThan(4);
  const stopped = connectSocketWithRetry(refuse, { port: 1 }, 9_000, AbortSignal.timeout(20));
  await expect(stopped).rejects.toThrow('LSP server startup cancelled');
});
