import type { LoadedSettings, SettingScope } from '../../config/settings/settings.ts';
import { normalizeNames } from './higherDisabled.ts';

/** In which settings a skill is switched: those of a project that the user does not trust don't count. */
export function chooseSkillScope(
  settings: Pick<LoadedSettings, 'workspaceSettingsActive'>,
  isTrusted: boolean,
): SettingScope {
  return settings.workspaceSettingsActive && isTrusted ? 'Workspace' : 'User';
}

/** The list `skills.disabled` as it is afterwards. Names are the same in any letter case. */
export function switchSkills(
  disabled: readonly string[],
  names: readonly string[],
  isOn: boolean,
): string[] {
  const wanted = new Set(normalizeNames(names));
  const others = disabled.filter(name => !wanted.has(normalizeNames([name])[0] ?? ''));
  return isOn ? others : [...others, ...names];
}
