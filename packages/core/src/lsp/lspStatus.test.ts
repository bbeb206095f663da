import { expect, test } from 'vitest';
import { Config } from '../config/config.ts';
import type { LspClient } from '../config/services.ts';

test('tells how the language servers are, also after a reload', async () => {
  const config = new Config();
  expect(config.getLspStatusSnapshot()).toMatchObject({ enabled: false, servers: [] });
  config.lspEnabled = true;
  expect(config.getLspStatusSnapshot().initializationError).toBe('LSP client is not initialized');
  let failure: Error | undefined;
  const client: LspClient = {
    getServerStatus: () => [],
    async reinitialize() {
      if (failure) throw failure;
      return { reconcile: { failed: ['go', 'rust'] } };
    },
  };
  config.setLspClient(client);
  await config.reinitializeLsp();
  expect(config.getLspStatusSnapshot()).toMatchObject({
    statusUnavailable: true,
    initializationError: 'LSP reload partially failed: go, rust',
  });
  failure = new Error('stopped');
  await expect(config.reinitializeLsp()).rejects.toThrow('stopped');
  expect(config.getLspStatusSnapshot().initializationError).toBe('stopped');
});
