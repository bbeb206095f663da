/** `/config` with arguments: the list of all settings, what one of them is, and a new value for it. */
import { isDeepStrictEqual } from 'node:util';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { getNestedProperty } from '../../config/settings/nestedSettings.ts';
import { SettingScope } from '../../config/settings/settings.ts';
import { findExpectedKind } from '../../config/settings/valueKinds.ts';
import { findClosestKey } from '../../config/settingsSchema/closestKey.ts';
import { WORKSPACE_RESTRICTED_SETTING_KEYS } from '../../config/settingsSchema/keyLists.ts';
import type { SettingDefinition } from '../../config/settingsSchema/settingDefinition.ts';
import { changeSettings } from '../../config/watchers/changeSettings.ts';
import { t } from '../../i18n/translate.ts';
import { failWith, inform } from '../model/answers.ts';
import type { CommandAction, CommandContext, SlashCommandResult } from '../model/slashCommand.ts';
import { refuseScopeFlags } from '../shared/scopeFlags.ts';
import { refuseUnknownTheme } from '../shared/themeChoice.ts';
import { tokenizeArgs } from '../shared/tokenizeArgs.ts';
import { parseUiScopeFlags } from '../shared/uiScopeFlags.ts';
import {
  describeSetting,
  findSettable,
  findSettableKeys,
  listAllSettings,
} from './settingsListing.ts';

export const configArguments: CommandAction = async (context, args) => {
  const flags = parseUiScopeFlags(args);
  const [key, ...words] = tokenizeArgs(flags.remaining);
  if (!key || key === 'list') return listAllSettings(context);
  const definition = findSettable(key);
  if (!definition) return failWith(describeUnknownKey(key));
  if (words.length === 0) return showSetting(context, key, definition);
  const refusal = refuseScopeFlags(context, { ...flags, scopeOverride: flags.scope });
  if (refusal) return refusal;
  return changeSetting(context, key, definition, words.join(' '), flags.scope ?? 'User');
};

function describeUnknownKey(key: string): string {
  const closest = findClosestKey(
    key,
    findSettableKeys().map(each => each.key),
  );
  return closest
    ? t('There is no setting "{{key}}" to show here. Did you mean "{{closest}}"?', { key, closest })
    : t('There is no setting "{{key}}" to show here. /config list shows them all.', { key });
}

function showSetting(
  { services: { settings } }: CommandContext,
  key: string,
  definition: SettingDefinition,
): SlashCommandResult {
  const describe = (value: unknown) => describeSetting(key, definition, value);
  const inEffect = getNestedProperty(settings.merged, key) ?? definition.default;
  const scopes = Object.values(SettingScope).flatMap(scope => {
    const { path, settings: ofScope } = settings.forScope(scope);
    const value = getNestedProperty(ofScope, key);
    return value === undefined ? [] : `  ${scope}: ${describe(value)} (${path})`;
  });
  return inform(
    [
      `${key}: ${describe(inEffect)}`,
      ...(definition.options
        ? [`  ${t('Choices')}: ${definition.options.map(({ value }) => value).join(', ')}`]
        : []),
      ...(scopes.length > 0 ? scopes : [`  ${t('No settings file sets it.')}`]),
    ].join('\n'),
  );
}

async function changeSetting(
  { services: { config, settings }, ui }: CommandContext,
  key: string,
  definition: SettingDefinition,
  text: string,
  scope: 'Workspace' | 'User',
): Promise<SlashCommandResult> {
  const value = readValue(definition, text);
  if (value === undefined) return failWith(describeWrongValue(key, definition, text));
  if (scope === 'Workspace' && WORKSPACE_RESTRICTED_SETTING_KEYS.includes(key)) {
    return failWith(t('A project can not set "{{key}}". Use --global.', { key }));
  }
  const unknownTheme =
    key === 'ui.theme' ? await refuseUnknownTheme(settings.merged, text) : undefined;
  if (unknownTheme !== undefined) return failWith(unknownTheme);
  const save = () => settings.setValue(scope, key, value, undefined, { throwOnWriteFailure: true });
  try {
    if (config) {
      const frontEnd = {
        notify: (type: 'info' | 'warning', notice: string) =>
          ui.addItem({ type, text: notice }, Date.now()),
        reloadCommands: ui.reloadCommands,
      };
      await changeSettings({ config, settings, args: {} }, frontEnd, { scope, keys: [key], save });
    } else save();
  } catch (error) {
    return failWith(
      t('Failed to set "{{key}}": {{error}}', { key, error: getErrorMessage(error) }),
    );
  }
  const isInEffect = isDeepStrictEqual(getNestedProperty(settings.merged, key), value);
  return inform(
    [
      t('"{{key}}" is now {{value}}, saved in {{path}}', {
        key,
        value: describeSetting(key, definition, value),
        path: settings.forScope(scope).path,
      }),
      ...(isInEffect ? [] : [t('Another settings file decides here, so it has no effect.')]),
      ...(isInEffect && definition.requiresRestart ? [t('It counts from the next start on.')] : []),
    ].join('\n'),
  );
}

/** Nothing for what the setting can't be. */
function readValue(definition: SettingDefinition, text: string): unknown {
  const { type, options = [] } = definition;
  const value = read();
  return value === undefined || findExpectedKind(definition, value) ? undefined : value;

  function read(): unknown {
    switch (type) {
      case 'boolean':
        return text === 'true' ? true : text === 'false' ? false : undefined;
      case 'number':
        return text.trim() && Number.isFinite(Number(text)) ? Number(text) : undefined;
      case 'enum':
        return options.find(option => option.value === text)?.value;
      default:
        return text;
    }
  }
}

function describeWrongValue(
  key: string,
  { type, options, range }: SettingDefinition,
  value: string,
): string {
  const kinds = type === 'boolean' ? 'true, false' : type;
  const limits = range && (range[1] === undefined ? `≥ ${range[0]}` : `${range[0]} – ${range[1]}`);
  const choices = options?.map(option => option.value).join(', ') ?? limits ?? kinds;
  return t('"{{value}}" is no value for "{{key}}". It can be: {{choices}}', {
    value,
    key,
    choices,
  });
}
