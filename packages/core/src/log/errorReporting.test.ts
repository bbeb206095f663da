/*
 * Sends one oversized report with a credential in its error through the real log file, to check
 * shortening and masking together.
 */
import { readFileSync } from 'node:fs';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test, vi } from 'vitest';
import { Storage } from '../config/storage/storage.ts';
import { sessionIdContext } from '../runtime/asyncContexts.ts';
import { flushDebugLog } from './debugLogger.ts';
import { reportError } from './errorReporting.ts';

useTestHome();

test('a report shows what went wrong and the shape of its context, but no credentials', async () => {
  vi.stubEnv('TARN_DEBUG_LOG_FILE', undefined);
  const error = new Error('refused: Authorization: Bearer abcdefghijkl');
  // Nine texts of 5,000 characters make 45,000. The last five items stay, each text cut to about
  // 200, which leaves room for the stack below the limit of 5,000.
  const context = { contents: Array.from({ length: 9 }, () => ({ text: 'x'.repeat(5_000) })) };
  await sessionIdContext.run('s', () => reportError(error, 'Asking failed', context, 'chat'));
  await flushDebugLog();
  const log = readFileSync(Storage.getDebugLogPath('s'), 'utf8');
  expect(log).toContain('Asking failed [chat]');
  expect(log).toContain('(4 earlier items)');
  expect(log).not.toContain('abcdefghijkl');
  expect(log.length).toBeLessThan(5_000);
});
