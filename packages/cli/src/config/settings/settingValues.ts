/*
 * Looks up settings by dotted key, turns them into text for the dialogs and saves what was changed
 * there. Lookups go from the most specific record to the default, and the first value that is not
 * undefined wins. Saving compares each pending value with what would hold if the target scope were
 * empty, so that values making no difference stay out of the file. All writes of one save go to
 * `setValues` in a single call.
 */
import { isDeepStrictEqual } from 'node:util';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { t } from '../../i18n/translate.ts';
import type { SettingType } from '../settingsSchema/settingDefinition.ts';
import { getDefaultValue, getSettingDefinition } from '../settingsSchema/settingsSchema.ts';
import type { SettingsRecord } from './nestedSettings.ts';
import { isAutoOutputLanguage } from './outputLanguageFile.ts';
import { type LoadedSettings, SettingScope, type SettingsWrite } from './settings.ts';
import { mergeSettings } from './settingsMerge.ts';

/** A dialog switches these to the next value instead of opening an editor. */
export const TOGGLE_TYPES: ReadonlySet<SettingType> = new Set(['boolean', 'enum']);

/**
 * Walks one own property per step. An empty path, an empty segment, a missing key or a value in
 * the middle that is no record gives undefined; a null at the end is returned as it is.
 */
export function getNestedValue(record: SettingsRecord, path: readonly string[]): unknown {
  const [first, ...rest] = path;
  if (!first || !Object.hasOwn(record, first)) return undefined;
  const value = record[first];
  if (rest.length === 0) return value;
  return isRecord(value) ? getNestedValue(value, rest) : undefined;
}

/** Undefined for a key outside the table. */
export function getEffectiveValue(
  key: string,
  scopeSettings: SettingsRecord,
  mergedSettings: SettingsRecord,
): unknown {
  const definition = getSettingDefinition(key);
  if (!definition) return undefined;
  const path = key.split('.');
  return firstDefined(
    getNestedValue(scopeSettings, path),
    getNestedValue(mergedSettings, path),
    definition.default,
  );
}

/**
 * A key that is present but undefined counts as not set, while null, false and an empty string
 * count as set.
 */
export function settingExistsInScope(key: string, scopeSettings: SettingsRecord): boolean {
  return getNestedValue(scopeSettings, key.split('.')) !== undefined;
}

/** What a dialog shows; a star marks what is set, changed, or not the default. */
export function getDisplayValue(
  key: string,
  scopeSettings: SettingsRecord,
  modifiedKeys: ReadonlySet<string>,
  pendingSettings?: SettingsRecord,
): string {
  const path = key.split('.');
  const pending = pendingSettings && getNestedValue(pendingSettings, path);
  const defaultValue = getDefaultValue(key);
  // A pending change hides the scope's value. The merged settings are not asked, so a value from
  // another scope doesn't show here.
  const value = firstDefined(pending, getNestedValue(scopeSettings, path), defaultValue);
  // The first condition matters when a scope spells out the default: `vimMode: false` equals the
  // default and still gets its star.
  const isMarked =
    settingExistsInScope(key, scopeSettings) ||
    modifiedKeys.has(key) ||
    !isDeepStrictEqual(value, defaultValue);
  return describeValue(key, value) + (isMarked ? '*' : '');
}

/** Saves what a dialog changed, or fails. A pending record without a value removes the key. */
export function saveModifiedSettings(
  modifiedKeys: ReadonlySet<string>,
  pendingSettings: SettingsRecord,
  settings: LoadedSettings,
  scope: SettingScope,
): void {
  const writes = [...modifiedKeys].flatMap((key): SettingsWrite[] => {
    const path = key.split('.');
    const value = getNestedValue(pendingSettings, path);
    // A key that the scope already sets is always written, even with the value undefined, which
    // removes it.
    const isSet = settingExistsInScope(key, settings.forScope(scope).settings);
    // Another scope may have set the key: then even the default is a choice that has to be written.
    const otherwise = firstDefined(
      getNestedValue(mergedWithout(settings, scope), path),
      getDefaultValue(key),
    );
    // With true in the user file and false as the default, choosing false for the workspace
    // differs from true and is written. Without the user's entry it would equal the default and be
    // left out.
    const isChoice = value !== undefined && !isDeepStrictEqual(value, otherwise);
    return isSet || isChoice ? [{ scope, key, value }] : [];
  });
  // Without a difference `setValues` isn't called at all.
  if (writes.length > 0) settings.setValues(writes);
}

/** Null counts: some settings mean it. */
function firstDefined(...values: readonly unknown[]): unknown {
  return values.find(value => value !== undefined);
}

/**
 * The order counts: null is caught first, because the language check takes anything that is not a
 * string for automatic. Options with a label show it translated, and other values appear as JSON
 * or plain text.
 */
function describeValue(key: string, value: unknown): string {
  if (value === undefined || value === null) return t('(not set)');
  if (key === 'general.outputLanguage' && isAutoOutputLanguage(value)) {
    return t('Auto (follow user input)');
  }
  const option = getSettingDefinition(key)?.options?.find(option => option.value === value);
  if (option?.label) return t(option.label);
  return typeof value === 'object' ? JSON.stringify(value) : String(value);
}

/**
 * Merges the scopes as they would be if this one set nothing. The workspace takes part only while
 * its settings are active, as otherwise a value without effect would decide what gets written.
 */
function mergedWithout(settings: LoadedSettings, scope: SettingScope): SettingsRecord {
  const of = (other: SettingScope) => (other === scope ? {} : settings.forScope(other).settings);
  return mergeSettings(
    of(SettingScope.System),
    of(SettingScope.SystemDefaults),
    of(SettingScope.User),
    settings.workspaceSettingsActive ? of(SettingScope.Workspace) : {},
    settings.isTrusted,
  );
}
