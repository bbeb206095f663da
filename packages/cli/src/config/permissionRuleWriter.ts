import type { PersistPermissionRule } from '@tarn-code/core/config/valueTypes';
import {
  type LoadedSettings,
  readEntry,
  SettingScope,
  toEntryUpdate,
} from './settings/settings.ts';
import { getWorkspaceSettingsPath, hasWorkspaceSettings } from './settings/settingsPaths.ts';
import { readSettingsFile } from './settings/settingsReader.ts';
import { saveChange } from './settings/settingsWriter.ts';

/**
 * Keeps the rule of an "always" answer in the user's settings or in those of the project, which is
 * another one when the session has moved.
 */
export function createPermissionRuleWriter(
  settings: LoadedSettings,
  getProjectFolder: () => string,
): PersistPermissionRule {
  return async (scopeName, type, rule) => {
    const scope = scopeName === 'user' ? SettingScope.User : SettingScope.Workspace;
    if (scope === 'Workspace' && !hasWorkspaceSettings(getProjectFolder())) {
      throw new Error('From this folder it would count for every project.');
    }
    const loaded = settings.forScope(scope);
    const path = scope === 'User' ? loaded.path : getWorkspaceSettingsPath(getProjectFolder());
    const read = readSettingsFile(path);
    if (read.kind === 'broken') throw new Error(`${path} can't be read: ${read.message}`);
    // Another session may have written a rule since this one read the file.
    const entry = ['permissions', type];
    const change = (present: unknown) => {
      const rules = Array.isArray(present) ? present : [];
      return rules.includes(rule) ? rules : [...rules, rule];
    };
    if (path === loaded.path) {
      settings.changeEntry({ scope, path: entry, change });
    } else {
      const file = { path, settings: {}, originalSettings: {} };
      const toUpdate = (current: unknown) =>
        toEntryUpdate(entry, change(readEntry(current, entry)));
      saveChange(file, toUpdate, { throwOnWriteFailure: true, migrate: true });
    }
  };
}
