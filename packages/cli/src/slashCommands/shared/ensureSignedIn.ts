import type { Config } from '@tarn-code/core/config/config';
import { requireAuthType } from '../../config/credentialCheck.ts';

/** Runs without a screen sign in when a prompt goes to the model, which may never happen there. */
export async function ensureSignedIn(config: Config): Promise<void> {
  if (!config.getContentGenerator()) await config.refreshAuth(requireAuthType(config), true);
}
