import {
  getSystemDefaultsPath,
  getSystemSettingsPath,
  getUserSettingsPath,
} from '../settings/settingsPaths.ts';
import { getTrustedFoldersPath } from './trustedFolders.ts';
import {
  folderTrustSetting,
  type PolicyError,
  parseTrustedFolders,
  readJsonObject,
  semanticRevision,
  type TrustPolicyInputs,
  type TrustPolicySnapshot,
} from './trustPolicySnapshot.ts';

/** Reads the policy as it is on the disk now. What can't be read makes nothing trusted. */
export async function readTrustPolicy(): Promise<TrustPolicySnapshot> {
  const folderTrustEnabled = await readFolderTrustSetting();
  const path = getTrustedFoldersPath();
  const file = await readJsonObject(path, MAX_BYTES, true);
  const folders = parseTrustedFolders(file.value, path);
  const trustedFoldersError = file.error ?? folders.error;
  const inputs: TrustPolicyInputs = {
    folderTrustEnabled: folderTrustEnabled.value,
    trustedFolders: folders.config,
    ...(folderTrustEnabled.error && { settingsError: folderTrustEnabled.error }),
    ...(trustedFoldersError && { trustedFoldersError }),
  };
  return { ...inputs, revision: semanticRevision(inputs) };
}

/** The last file that says something counts. A project has no say in whether it is trusted. */
async function readFolderTrustSetting(): Promise<{ value: boolean; error?: PolicyError }> {
  let value = true;
  for (const path of [getSystemDefaultsPath(), getUserSettingsPath(), getSystemSettingsPath()]) {
    const file = await readJsonObject(path, MAX_BYTES, false);
    const setting = folderTrustSetting(file.value, path);
    const error = file.error ?? setting.error;
    if (error) return { value: true, error };
    value = setting.value ?? value;
  }
  return { value };
}

const MAX_BYTES = 4 * 1024 * 1024;
