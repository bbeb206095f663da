import type { Config } from '@tarn-code/core/config/config';
import type { LspClient } from '@tarn-code/core/config/services';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';

/** The service behind the language servers, as far as its start needs it. */
export interface LanguageServers {
  discoverAndPrepare(): Promise<void>;
  start(): Promise<void>;
  getStatusSnapshot(): unknown;
  createClient(): LspClient;
}

export type LanguageServersFactory = (
  config: Config,
  options: { requireTrustedWorkspace: boolean },
) => LanguageServers | Promise<LanguageServers>;

/** A failure is recorded, and the session goes on without language servers. */
export async function startLanguageServers(
  config: Config,
  create: LanguageServersFactory,
): Promise<void> {
  const logStatus = (step: string, servers: LanguageServers) => {
    if (!config.getDebugMode()) return;
    debugLogger.debug(`Native LSP status after ${step}:`, servers.getStatusSnapshot());
  };
  try {
    // Always true: without the trust feature every folder counts as trusted anyway.
    const servers = await create(config, { requireTrustedWorkspace: true });
    await servers.discoverAndPrepare();
    logStatus('discovery', servers);
    await servers.start();
    logStatus('startup', servers);
    config.setLspClient(servers.createClient());
    config.setLspInitializationError(undefined);
  } catch (error) {
    config.setLspInitializationError(error instanceof Error ? error : String(error));
    debugLogger.warn('Failed to initialize native LSP service:', error);
  }
}

const debugLogger = createDebugLogger('LSP');
