import { type LoadedSettings, SettingScope } from '../../../config/settings/settings.ts';
import { settingExistsInScope } from '../../../config/settings/settingValues.ts';

/** Tells at a setting which other files set it too. Empty when there are none. */
export function getScopeMessageForSetting(
  key: string,
  selected: SettingScope,
  settings: Pick<LoadedSettings, 'forScope'>,
): string {
  const isSetIn = (scope: SettingScope) =>
    settingExistsInScope(key, settings.forScope(scope).settings);
  const others = SCOPES.filter(scope => scope !== selected && isSetIn(scope));
  if (others.length === 0) return '';
  return `(${isSetIn(selected) ? 'Also modified' : 'Modified'} in ${others.join(', ')})`;
}

/** The nearest to the user first. */
const SCOPES: readonly SettingScope[] = [
  SettingScope.User,
  SettingScope.Workspace,
  SettingScope.System,
  SettingScope.SystemDefaults,
];
