// The rows of the settings dialog, and what becomes of a choice. Both interfaces use these functions.
import { TOGGLE_TYPES } from '../../../config/settings/settingValues.ts';
import {
  type DialogKeyOptions,
  getDialogSettingKeys,
} from '../../../config/settingsSchema/keyLists.ts';
import type { SettingDefinition } from '../../../config/settingsSchema/settingDefinition.ts';
import { getSettingDefinition } from '../../../config/settingsSchema/settingsSchema.ts';
import { t } from '../../../i18n/translate.ts';

export interface SettingsListItem {
  key: string;
  label: string;
  description?: string;
  type: SettingDefinition['type'];
}

export function buildSettingsListItems(options: DialogKeyOptions = {}): SettingsListItem[] {
  return getDialogSettingKeys(options).flatMap(key => {
    const definition = getSettingDefinition(key);
    if (!definition) return [];
    const { label, description, type } = definition;
    return {
      key,
      type,
      label: t(label) || label || key,
      ...(description && { description: t(description) || description }),
    };
  });
}

/** Nothing for a setting that is not switched but entered. */
export function nextToggleValue(
  definition: SettingDefinition | undefined,
  current: unknown,
): boolean | string | undefined {
  if (!definition || !TOGGLE_TYPES.has(definition.type)) return undefined;
  if (definition.type === 'boolean') return !(current ?? definition.default);
  const values = (definition.options ?? []).map(({ value }) => value);
  return values[values.indexOf(String(current ?? definition.default)) + 1] ?? values[0];
}

/** What to store for a text that was entered; null when it gives no value. */
export function parseEditCommit(
  key: string,
  type: SettingDefinition['type'],
  buffer: string,
): string | number | null {
  const trimmed = buffer.trim();
  if (type === 'number') {
    const number = Number(trimmed);
    // The settings file has no infinity.
    return trimmed !== '' && Number.isFinite(number) ? number : null;
  }
  if (key === 'general.outputLanguage') return trimmed || 'auto';
  return buffer;
}

/** All of them, then each section of the settings that has rows. */
export function getConfigTabOrder(items: readonly SettingsListItem[]): string[] {
  return ['all', ...new Set(items.map(({ key }) => getConfigTab(key)))];
}

export function getConfigTab(key: string): string {
  const dot = key.indexOf('.');
  // What stands beside the sections chooses models.
  return dot === -1 ? 'model' : key.slice(0, dot);
}

export function configTabLabel(tab: string): string {
  return tab === 'all' ? t('All') : t(getSettingDefinition(tab)?.label ?? tab);
}
