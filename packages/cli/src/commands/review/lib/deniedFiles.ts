/** What a review captures is read without a question, so the user's rules have to hold before that. */
import { loadSettings } from '../../../config/settings/settingsLoader.ts';

/** Gives the rule that closes a file, if there is one. Nobody is asked here, so one that wants a question does, too. */
export async function createDenialCheck(
  checkout: string,
): Promise<(file: string) => string | undefined> {
  const { merged } = loadSettings(checkout, { skipLoadEnvironment: true });
  const { deny = [], ask = [] } = merged.permissions ?? {};
  const permissionsDeny = [...deny, ...ask];
  if (permissionsDeny.length === 0) return () => undefined;
  // Most users have no such rules.
  const [{ Config }, { findReadDenial }, { PermissionManager }] = await Promise.all([
    import('@tarn-code/core/config/config'),
    import('@tarn-code/core/permissions/deniedReads'),
    import('@tarn-code/core/permissions/permissionManager'),
  ]);
  const config = new Config({ targetDir: checkout, permissionsDeny });
  config.permissionManager = new PermissionManager(config);
  return file => findReadDenial(config, file);
}
