/*
 * Walks one host through the states a status snapshot can show: disabled, enabled without a
 * client, a reload with failed servers, and a reload that throws.
 */
import { expect, test } from 'vitest';
import {
  getLspStatusSnapshot,
  type LspHost,
  type LspReloadResult,
  reinitializeLsp,
} from './lspStatus.ts';

test('tells how the language servers are, also after a reload', async () => {
  let enabled = false;
  let client: ReturnType<LspHost['getLspClient']>;
  const host: LspHost = { isLspEnabled: () => enabled, getLspClient: () => client };
  expect(getLspStatusSnapshot(host)).toMatchObject({ enabled: false, servers: [] });
  enabled = true;
  expect(getLspStatusSnapshot(host).initializationError).toBe('LSP client is not initialized');
  let failure: Error | undefined;
  // This client has no `getStatusSnapshot`, which is why the snapshot below reports
  // `statusUnavailable`.
  client = {
    async reinitialize(): Promise<LspReloadResult> {
      if (failure) throw failure;
      return { reconcile: { failed: ['go', 'rust'] } };
    },
  };
  await reinitializeLsp(host);
  expect(getLspStatusSnapshot(host)).toMatchObject({
    statusUnavailable: true,
    initializationError: 'LSP reload partially failed: go, rust',
  });
  // The same client now rejects. The error must reach the caller and also replace the message of
  // the partial failure.
  failure = new Error('stopped');
  await expect(reinitializeLsp(host)).rejects.toThrow('stopped');
  expect(getLspStatusSnapshot(host).initializationError).toBe('stopped');
});
