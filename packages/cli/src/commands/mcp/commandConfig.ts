import type { Config } from '@tarn-code/core/config/config';
import { loadCliConfig } from '../../config/cliConfig.ts';
import type { LoadedSettings } from '../../config/settings/settings.ts';
import { loadCommandSettings } from '../commandSettings.ts';

/** Knows the servers of this folder as a session would. Nothing of a session is started. */
export async function loadCommandConfig(
  settings: LoadedSettings = loadCommandSettings(),
): Promise<Config> {
  const config = await loadCliConfig(settings, {});
  await config.startService('extensionManager');
  return config;
}
