import { setNestedPropertyForce } from '../../../config/settings/nestedSettings.ts';
import type { SettingScope } from '../../../config/settings/settings.ts';
import { saveModifiedSettings } from '../../../config/settings/settingValues.ts';
import { findExpectedKind } from '../../../config/settings/valueKinds.ts';
import { getSettingDefinition } from '../../../config/settingsSchema/settingsSchema.ts';
import { changeSettings } from '../../../config/watchers/changeSettings.ts';
import { t } from '../../../i18n/translate.ts';
import type { DialogProps } from '../parts/dialogTypes.ts';
import type { SettingsListItem } from './settingsList.ts';

/** Why a value can't be stored; nothing when it can. Null stands for a text that gives no value. */
export function findValueFault(
  { key, type }: SettingsListItem,
  value: unknown,
): string | undefined {
  const definition = getSettingDefinition(key);
  const isWrong = value === null || (definition && findExpectedKind(definition, value));
  if (!isWrong) return undefined;
  return type === 'number' ? t('Enter a number.') : t('This value can not be used here.');
}

/** Keeps the value in the file of the scope and has it count. Gives a sentence for the user. */
export async function saveSetting(
  session: DialogProps<'settings'>['session'],
  { key, label }: SettingsListItem,
  value: unknown,
  {
    value: scope,
    label: where,
  }: { value: Extract<SettingScope, 'User' | 'Workspace'>; label: string },
): Promise<string> {
  const pending = {};
  setNestedPropertyForce(pending, key, value);
  const { settings } = session.starting;
  await changeSettings(session.starting, session.settingsFrontEnd, {
    scope,
    keys: [key],
    save: () => saveModifiedSettings(new Set([key]), pending, settings, scope),
  });
  const text = t('{{setting}}: saved in {{where}}.', { setting: label, where });
  const needsRestart = getSettingDefinition(key)?.requiresRestart;
  return needsRestart ? `${text} ${t('It counts after a restart.')}` : text;
}
