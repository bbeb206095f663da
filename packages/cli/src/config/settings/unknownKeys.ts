/**
 * Keys in the settings files that no setting has. Each front end tells the user once: most are mistyped, but another
 * version that he also uses may know them. A script that runs `tarn -p` reads no warnings, so what it was told counts
 * for it alone.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { atomicWriteJSON } from '@tarn-code/core/utils/files/atomicWrite';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { tildeifyPath } from '@tarn-code/core/utils/paths/paths';
import { makeVisibleLine } from '../../text/visibleText.ts';
import {
  isLegacyKey,
  SETTINGS_VERSION,
  SETTINGS_VERSION_KEY,
} from '../migration/migrateSettings.ts';
import { findClosestKey } from '../settingsSchema/closestKey.ts';
import type { SettingsTable } from '../settingsSchema/settingDefinition.ts';
import { getFlattenedSchema, getSettingsSchema } from '../settingsSchema/settingsSchema.ts';
import type { SettingsRecord } from './nestedSettings.ts';
import type { LoadedSettings } from './settings.ts';

/** Where the user reads what is wrong with his settings. */
export type WarningPlace = 'editor' | 'interface' | 'run';

/** What to tell the user there now. From then on he knows it. */
export function takeNewsOfUnknownKeys(settings: LoadedSettings, place: WarningPlace): string[] {
  const { user, workspace, isTrusted, workspaceSettingsActive } = settings;
  const files = [user, ...(isTrusted && workspaceSettingsActive ? [workspace] : [])];
  const toldAnywhere = readTold();
  const told = toldAnywhere[place];
  const unknown = files.map(({ path, originalSettings }) => ({
    path,
    keys: findUnknownKeys(originalSettings),
  }));
  const news = unknown.flatMap(({ path, keys }) => {
    const known = isRecord(told) ? told[path] : undefined;
    const fresh = keys.filter(key => !Array.isArray(known) || !known.includes(key));
    return describeUnknownKeys(fresh, path);
  });
  if (news.length > 0) {
    const now = Object.fromEntries(unknown.map(({ path, keys }) => [path, keys]));
    const here = { ...(isRecord(told) && told), ...now };
    atomicWriteJSON(getToldPath(), { ...toldAnywhere, [place]: here }).catch(error =>
      logger.debug('What was told about unknown settings could not be noted:', error),
    );
  }
  return news;
}

export function findUnknownKeys(settings: SettingsRecord): string[] {
  const version = settings[SETTINGS_VERSION_KEY];
  // A newer version has written the file, and has settings of its own.
  if (typeof version === 'number' && version > SETTINGS_VERSION) return [];
  const current = Object.entries(settings).filter(([key, value]) => !isLegacyKey(key, value));
  return collectUnknownKeys(Object.fromEntries(current), getSettingsSchema(), '');
}

function collectUnknownKeys(
  record: SettingsRecord,
  table: SettingsTable,
  section: string,
): string[] {
  return Object.entries(record).flatMap(([name, value]) => {
    // "$version", and the "$schema" that editors look for.
    if (name.startsWith('$')) return [];
    const definition = Object.hasOwn(table, name) ? table[name] : undefined;
    if (!definition) return [section + name];
    const { properties } = definition;
    return properties && isRecord(value)
      ? collectUnknownKeys(value, properties, `${section}${name}.`)
      : [];
  });
}

function describeUnknownKeys(keys: readonly string[], path: string): string[] {
  const file = tildeifyPath(path);
  const all = Object.keys(getFlattenedSchema());
  const found = keys.map(key => {
    return { name: `'${makeVisibleLine(key)}'`, closest: findClosestKey(key, all) };
  });
  const others = found.filter(({ closest }) => !closest).map(({ name }) => name);
  return [
    ...found.flatMap(({ name, closest }) =>
      closest ? [`Warning: ${name} in ${file} is not a setting. Did you mean '${closest}'?`] : [],
    ),
    ...(others.length > 0
      ? [`Warning: This version has no settings for ${others.join(', ')} in ${file}.`]
      : []),
  ];
}

function readTold(): Record<string, unknown> {
  try {
    const told: unknown = JSON.parse(readFileSync(getToldPath(), 'utf8'));
    return isRecord(told) ? told : {};
  } catch {
    // Nothing was told so far.
    return {};
  }
}

function getToldPath(): string {
  return join(Storage.getGlobalTarnDir(), 'unknown-settings.json');
}

const logger = createDebugLogger('SETTINGS');
