import type { Config } from '@tarn-code/core/config/config';
import { loadCliConfig } from '../../config/cliConfig.ts';
import { loadSettings } from '../../config/settings/settingsLoader.ts';

/** Knows the servers of this folder as a session would. Nothing of a session is started. */
export async function loadCommandConfig(): Promise<Config> {
  const config = await loadCliConfig(loadSettings(), {});
  await config.startService('extensionManager');
  return config;
}
