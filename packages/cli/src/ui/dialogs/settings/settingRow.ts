/*
 * Turns one setting into a row for the searchable list: its value in the chosen scope, a note on
 * other files that set it, and its description are joined, with empty parts left out.
 */
import type { LoadedSettings, SettingScope } from '../../../config/settings/settings.ts';
import { getDisplayValue, settingExistsInScope } from '../../../config/settings/settingValues.ts';
import { t } from '../../../i18n/translate.ts';
import type { SearchRow } from '../parts/searchRows.ts';
import { getScopeMessageForSetting } from './settingScopeNote.ts';
import type { SettingsListItem } from './settingsList.ts';

/** A setting with its value in one of the files. What the administrator has fixed can't be chosen. */
export function describeSettingRow(
  item: SettingsListItem,
  scope: SettingScope,
  settings: LoadedSettings,
): SearchRow<SettingsListItem> {
  const value = getDisplayValue(item.key, settings.forScope(scope).settings, new Set());
  const note = getScopeMessageForSetting(item.key, scope, settings);
  // Looks in the system file whichever scope is shown, so a fixed setting is disabled in each of
  // them. The reason shows the system value without a trailing asterisk.
  const isFixed = settingExistsInScope(item.key, settings.system.settings);
  return {
    key: item.key,
    value: item,
    label: item.label,
    keywords: [item.key],
    description: [value, note, item.description].filter(Boolean).join(' · '),
    ...(isFixed && {
      disabledReason: t('{{value}} · Fixed by your administrator', {
        value: getDisplayValue(item.key, settings.system.settings, new Set()).replace(/\*$/, ''),
      }),
    }),
  };
}
