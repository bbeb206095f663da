import type { PersistPermissionRule } from '@tarn-code/core/config/valueTypes';
import { type LoadedSettings, SettingScope } from './settings/settings.ts';
import { getWorkspaceSettingsPath, hasWorkspaceSettings } from './settings/settingsPaths.ts';
import { readSettingsFile } from './settings/settingsReader.ts';
import { saveSettings } from './settings/settingsWriter.ts';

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
    // Another session may have written a rule since this one read the file. Loading all of it here
    // would hide the other changes from the code that waits for them.
    const read = readSettingsFile(path);
    const present = read.kind === 'read' ? read.settings.permissions?.[type] : undefined;
    const rules = Array.isArray(present) ? present : [];
    if (rules.includes(rule)) return;
    const changed = [...rules, rule];
    if (path === loaded.path) {
      settings.setValue(scope, `permissions.${type}`, changed, undefined, {
        throwOnWriteFailure: true,
      });
    } else {
      const file = { path, settings: {}, originalSettings: {} };
      const options = { throwOnWriteFailure: true, migrate: true };
      saveSettings(file, { permissions: { [type]: changed } }, undefined, options);
    }
  };
}
