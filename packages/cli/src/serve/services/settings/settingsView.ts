import { type LoadedSettings, SettingScope } from '../../../config/settings/settings.ts';
import { WORKSPACE_RESTRICTED_SETTING_KEYS } from '../../../config/settingsSchema/keyLists.ts';
import { getSettingDefinition } from '../../../config/settingsSchema/settingsSchema.ts';
import { openWorkspaceSettings, type SettingsWorkspace } from './persistSettings.ts';
import { getAllowedKeys, readEffectiveValue, readPublicValue } from './settingsWrites.ts';

/** All that a page needs to draw the settings. */
export function readSettingsView(workspace: SettingsWorkspace): object {
  const settings = openWorkspaceSettings(workspace);
  return {
    v: 1,
    workspaceCwd: workspace.workspaceCwd,
    settings: [...getAllowedKeys()].flatMap(key => describeSetting(settings, key)),
  };
}

/** `user` and `workspace` are what the files say, and not what the references in them stand for. */
function describeSetting(settings: LoadedSettings, key: string): object[] {
  const definition = getSettingDefinition(key);
  if (!definition) return [];
  const { type, label, description, options, default: byDefault, requiresRestart } = definition;
  const hasWorkspaceScope =
    settings.isTrusted &&
    settings.workspaceSettingsActive &&
    !WORKSPACE_RESTRICTED_SETTING_KEYS.includes(key);
  const values = {
    default: byDefault,
    user: readPublicValue(settings, SettingScope.User, key),
    workspace: hasWorkspaceScope
      ? readPublicValue(settings, SettingScope.Workspace, key)
      : undefined,
    effective: readEffectiveValue(settings, key) ?? byDefault,
  };
  return [
    {
      key,
      type,
      label,
      description,
      ...(options && { options }),
      ...Object.fromEntries(Object.entries(values).filter(([, value]) => value !== undefined)),
      scopes: hasWorkspaceScope ? ['user', 'workspace'] : ['user'],
      requiresRestart: requiresRestart === true,
    },
  ];
}
