import { isAuthType } from '@tarn-code/core/models/authType';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { LIST_JOINS } from '../settings/mergeStrategies.ts';
import {
  deleteNestedPropertySafe,
  getNestedProperty,
  type SettingsRecord,
  setNestedPropertyForce,
} from '../settings/nestedSettings.ts';
import { DISABLE_FLAGS, V1_TO_V2_MIGRATION_MAP, V2_CONTAINER_KEYS } from './keyMap.ts';
import { migrateLegacyPermissions } from './permissionLists.ts';

export const SETTINGS_VERSION_KEY = '$version';
export const SETTINGS_VERSION = 4;

/** A file of the current version is left alone, whatever old keys the user put into it. */
export function needsMigration(settings: unknown): settings is SettingsRecord {
  return (
    isRecord(settings) &&
    settings[SETTINGS_VERSION_KEY] !== SETTINGS_VERSION &&
    CONVERGENCE_MIGRATIONS.some(migration => migration.shouldMigrate(settings))
  );
}

/** The settings in the current format. The input stays as it is. */
export function migrateSettings(settings: SettingsRecord): SettingsRecord {
  let migrated = structuredClone(settings);
  for (const migration of CONVERGENCE_MIGRATIONS) {
    if (migration.shouldMigrate(migrated)) migrated = migration.migrate(migrated);
  }
  return { ...migrated, [SETTINGS_VERSION_KEY]: SETTINGS_VERSION };
}

interface Migration {
  shouldMigrate(settings: SettingsRecord): boolean;
  /** May change the record that it is given. */
  migrate(settings: SettingsRecord): SettingsRecord;
}

/** In this order: later ones expect what the earlier ones make. */
const CONVERGENCE_MIGRATIONS: readonly Migration[] = [
  {
    shouldMigrate: settings => legacyKeysOf(settings).length > 0,
    migrate(settings) {
      for (const key of legacyKeysOf(settings)) {
        const value = settings[key];
        delete settings[key];
        moveTo(settings, V1_TO_V2_MIGRATION_MAP[key], value);
      }
      return settings;
    },
  },
  {
    shouldMigrate: settings => disableFlagsOf(settings).length > 0,
    migrate(settings) {
      for (const [oldKey, newKey, isDisabled] of disableFlagsOf(settings)) {
        deleteNestedPropertySafe(settings, oldKey);
        moveTo(settings, newKey, !isDisabled);
      }
      return settings;
    },
  },
  {
    shouldMigrate: settings => providersWithProtocolOf(settings).length > 0,
    migrate(settings) {
      const providers: SettingsRecord = { ...asRecord(settings['modelProviders']) };
      const protocols: SettingsRecord = { ...asRecord(settings['providerProtocol']) };
      for (const [provider, { protocol, models }] of providersWithProtocolOf(settings)) {
        providers[provider] = models;
        if (protocol !== undefined && !isAuthType(provider)) protocols[provider] ??= protocol;
      }
      return { ...settings, modelProviders: providers, providerProtocol: protocols };
    },
  },
  {
    // These lists say which tools exist. As permissions they would let the shell run unasked.
    shouldMigrate: settings => Array.isArray(getNestedProperty(settings, 'tools.core')),
    migrate(settings) {
      const core = getNestedProperty(settings, 'tools.core');
      deleteNestedPropertySafe(settings, 'tools.core');
      const present = settings['coreTools'];
      return {
        ...settings,
        coreTools:
          Array.isArray(core) && Array.isArray(present)
            ? LIST_JOINS.commonTools(present, core)
            : core,
      };
    },
  },
  {
    shouldMigrate: settings => migrateLegacyPermissions(settings) !== undefined,
    migrate: settings => migrateLegacyPermissions(settings) ?? settings,
  },
];

/** How a stored disable flag reads; people write them as texts, too. */
export type DisableValue =
  | { isPresent: boolean; isValid: false }
  | { isPresent: true; isValid: true; booleanValue: boolean };

export function normalizeDisableValue(value: unknown): DisableValue {
  if (value === undefined) return { isPresent: false, isValid: false };
  const word = typeof value === 'string' ? value.trim().toLowerCase() : value;
  if (word === true || word === 'true')
    return { isPresent: true, isValid: true, booleanValue: true };
  if (word === false || word === 'false') {
    return { isPresent: true, isValid: true, booleanValue: false };
  }
  return { isPresent: true, isValid: false };
}

/** Whether a top-level key is one of the old flat format. */
export function isLegacyKey(key: string, value: unknown): boolean {
  return (
    Object.hasOwn(V1_TO_V2_MIGRATION_MAP, key) &&
    V1_TO_V2_MIGRATION_MAP[key] !== key &&
    !(V2_CONTAINER_KEYS.has(key) && isRecord(value))
  );
}

function legacyKeysOf(settings: SettingsRecord): string[] {
  // In the order of the map, where values that become sections come first.
  return Object.keys(V1_TO_V2_MIGRATION_MAP).filter(
    key => Object.hasOwn(settings, key) && isLegacyKey(key, settings[key]),
  );
}

function disableFlagsOf(settings: SettingsRecord): Array<[string, string, boolean]> {
  return Object.entries(DISABLE_FLAGS).flatMap(([oldKey, newKey]) => {
    const flag = normalizeDisableValue(getNestedProperty(settings, oldKey));
    return flag.isValid ? [[oldKey, newKey, flag.booleanValue]] : [];
  });
}

function providersWithProtocolOf(settings: SettingsRecord) {
  return Object.entries(asRecord(settings['modelProviders'])).flatMap(([provider, entry]) =>
    isRecord(entry) && Array.isArray(entry['models'])
      ? [[provider, { protocol: entry['protocol'], models: entry['models'] }] as const]
      : [],
  );
}

/** A value that already stands in the new place was written later, so it stays. */
function moveTo(settings: SettingsRecord, newKey: string | undefined, value: unknown): void {
  if (newKey !== undefined && getNestedProperty(settings, newKey) === undefined) {
    setNestedPropertyForce(settings, newKey, value);
  }
}

function asRecord(value: unknown): SettingsRecord {
  return isRecord(value) ? value : {};
}
