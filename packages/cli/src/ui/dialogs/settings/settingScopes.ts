/*
 * Answers two questions about scopes: which file's status line is in effect, and which files may
 * be offered for saving.
 */
import { type LoadedSettings, SettingScope } from '../../../config/settings/settings.ts';
import { t } from '../../../i18n/translate.ts';

export interface ScopeItem {
  label: string;
  value: SettingScope;
}

/** Whose status line counts. */
export function getEffectiveStatusLineScope(
  settings: Pick<LoadedSettings, 'isTrusted' | 'forScope'>,
): SettingScope {
  const holds = (scope: SettingScope) =>
    settings.forScope(scope).settings.ui?.statusLine !== undefined;
  // System is asked first, so it wins over the others. A workspace value counts only in a trusted
  // folder; User is the fallback even when nobody sets one.
  if (holds(SettingScope.System)) return SettingScope.System;
  return settings.isTrusted && holds(SettingScope.Workspace)
    ? SettingScope.Workspace
    : SettingScope.User;
}

/** Where a user may save a setting so that it counts. */
export function getScopeItems(
  settings: Pick<LoadedSettings, 'isTrusted' | 'workspaceSettingsActive'>,
): ScopeItem[] {
  const hasWorkspace = settings.isTrusted && settings.workspaceSettingsActive;
  return [
    { label: t('User Settings'), value: SettingScope.User },
    ...(hasWorkspace ? [{ label: t('Workspace Settings'), value: SettingScope.Workspace }] : []),
  ];
}
