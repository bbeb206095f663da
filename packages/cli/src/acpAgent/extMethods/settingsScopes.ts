/** Which settings file a client reads or changes. Live sessions follow the files by themselves. */
import { type LoadedSettings, SettingScope } from '../../config/settings/settings.ts';
import { loadSettings } from '../../config/settings/settingsLoader.ts';
import { invalidParams } from '../requestErrors.ts';
import type { ExtParams } from './extHandler.ts';
import { readChoice, readFolder } from './requestFields.ts';

export const SCOPES = { user: SettingScope.User, project: SettingScope.Workspace } as const;
export type ScopeName = keyof typeof SCOPES;

/** As the files are now: somebody may have written them since a session began. */
export function openSettings(params: ExtParams): LoadedSettings {
  return loadSettings(readFolder(params), { skipLoadEnvironment: true });
}

/** Fails for a project that may not set anything. */
export function readScope(params: ExtParams, settings: LoadedSettings): ScopeName {
  const scope = readChoice(params['scope'] ?? 'user', 'scope', ['user', 'project'] as const);
  if (scope === 'user') return scope;
  if (!settings.workspaceSettingsActive) {
    throw invalidParams('In the home folder, the settings of the project are those of the user');
  }
  if (!settings.isTrusted) throw invalidParams('The folder is not trusted, so it sets nothing');
  return scope;
}

/** With what the files say, and not what the variables in them stand for. */
export function readSources(
  settings: LoadedSettings,
): Array<{ scope: ScopeName; source: LoadedSettings['user']['originalSettings'] }> {
  const { user, workspace, isTrusted, workspaceSettingsActive } = settings;
  return [
    { scope: 'user', source: user.originalSettings },
    ...(isTrusted && workspaceSettingsActive
      ? [{ scope: 'project' as const, source: workspace.originalSettings }]
      : []),
  ];
}
