/*
 * Moves provider records from the top level of the settings into one common section. Each old key
 * is looked up in the merged settings, the fields that the section lacks are copied, and the old
 * entry is removed from the files that hold it. The changes for all keys are collected first and
 * written in one call.
 */
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { resolveMetadataKey } from '@tarn-code/core/models/providerSetup/installPlan';
import {
  ALL_PROVIDERS,
  getProviderMetadata,
} from '@tarn-code/core/models/providerSetup/providerCatalogue';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { getNestedProperty } from '../../../config/settings/nestedSettings.ts';
import { getPersistScopeForModelSelection } from '../../../config/settings/persistScope.ts';
import type { LoadedSettings, SettingsWrite } from '../../../config/settings/settings.ts';

export const PROVIDER_METADATA_NS = 'providerMetadata';

/** From old key to new, for providers that were renamed. */
const LEGACY_KEY_MAP: Readonly<Record<string, string>> = {};

/** Once these records stood beside the sections. What is newer than they are stays as it is. */
export function migrateProviderMetadata(settings: LoadedSettings): void {
  const scope = getPersistScopeForModelSelection(settings);
  // A provider without a metadata key drops out here. The others are paired with themselves, since
  // only the place changes: openai becomes providerMetadata.openai.
  const ownKeys = ALL_PROVIDERS.flatMap(provider => resolveMetadataKey(provider) ?? []);
  const pairs = [...Object.entries(LEGACY_KEY_MAP), ...ownKeys.map(key => [key, key] as const)];
  const writes = pairs.flatMap(([oldKey, newKey]): SettingsWrite[] => {
    const old = getNestedProperty(settings.merged, oldKey);
    // A value that is no object is not such a record, and stays where it is.
    if (!isRecord(old)) return [];
    const present: Readonly<Record<string, unknown>> = { ...getProviderMetadata(settings, newKey) };
    const fields = Object.entries(old).filter(
      ([field, value]) => value !== undefined && present[field] === undefined,
    );
    // Left in any file, it would be found again at each start.
    const holders = (['User', 'Workspace'] as const).filter(
      each => getNestedProperty(settings.forScope(each).originalSettings, oldKey) !== undefined,
    );
    // An undefined value removes the key. The removals are listed even when no field is left to
    // copy, so an old record goes away also when newer answers cover it completely.
    return [
      ...fields.map(([field, value]) => ({
        scope,
        value,
        key: `${PROVIDER_METADATA_NS}.${newKey}.${field}`,
      })),
      ...holders.map(each => ({ scope: each, key: oldKey, value: undefined })),
    ];
  });
  // Without this, a start that finds no old records would still write the settings and log a
  // migration.
  if (writes.length === 0) return;
  settings.setValues(writes);
  logger.info('Migrated provider metadata to providerMetadata namespace.');
}

const logger = createDebugLogger('PROVIDER_SETUP');
