/*
 * Works out where the settings files of the user, the workspace and the system lie, and whether a
 * workspace has a file of its own. The environment is read on each call, so a variable changed at
 * run time counts from the next call on.
 */
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { realpathNearestExisting } from '@tarn-code/core/utils/paths/symlinks';
import { arePathsEquivalent } from '../trust/pathComparison.ts';

export const SETTINGS_FILE_NAME = 'settings.json';

export function getUserSettingsPath(): string {
  return join(Storage.getGlobalTarnDir(), SETTINGS_FILE_NAME);
}

export function getWorkspaceSettingsPath(workspaceDir: string): string {
  return join(workspaceDir, '.tarn', SETTINGS_FILE_NAME);
}

/** The folder to which such a file belongs. */
export function getWorkspaceFolder(settingsPath: string): string {
  // Undoes getWorkspaceSettingsPath by climbing two levels: /p/.tarn/settings.json gives /p.
  return dirname(dirname(settingsPath));
}

/** False where that file would be the user's own: at home, with `TARN_HOME` in the project, behind a link. */
export function hasWorkspaceSettings(workspaceDir: string): boolean {
  // Either file may not exist yet, so links are followed as far as the path exists.
  const [ofProject, ofUser] = [getWorkspaceSettingsPath(workspaceDir), getUserSettingsPath()].map(
    realpathNearestExisting,
  );
  // Home is tested separately, because with `TARN_HOME` set elsewhere the two paths would differ
  // even there.
  return !arePathsEquivalent(workspaceDir, homedir()) && ofProject !== ofUser;
}

export function getSystemSettingsPath(): string {
  // With `||`, an empty variable counts as unset.
  return process.env['TARN_SYSTEM_SETTINGS_PATH'] || join(getSystemConfigDir(), SETTINGS_FILE_NAME);
}

export function getSystemDefaultsPath(): string {
  return (
    process.env['TARN_SYSTEM_DEFAULTS_PATH'] || join(getSystemConfigDir(), 'system-defaults.json')
  );
}

function getSystemConfigDir(): string {
  switch (process.platform) {
    case 'win32':
      return join(process.env['ProgramData'] || 'C:\\ProgramData', 'tarn');
    case 'darwin':
      return '/Library/Application Support/tarn';
    case 'android':
      return join(process.env['PREFIX'] || '/data/data/com.termux/files/usr', 'etc', 'tarn');
    default:
      return '/etc/tarn';
  }
}
