import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import type { SettingsRecord } from '../settings/nestedSettings.ts';

/** Moves the tool lists of old files to the permission rules. Undefined: nothing to move. */
export function migrateLegacyPermissions(settings: SettingsRecord): SettingsRecord | undefined {
  const tools = settings['tools'];
  if (!isRecord(tools) || !LEGACY_LISTS.some(([key]) => Array.isArray(tools[key]))) {
    return undefined;
  }
  const migratedTools = { ...tools };
  const permissions = isRecord(settings['permissions']) ? { ...settings['permissions'] } : {};
  for (const [legacyKey, rule] of LEGACY_LISTS) {
    const moved = tools[legacyKey];
    if (!Array.isArray(moved)) continue;
    const present = permissions[rule];
    permissions[rule] = [...new Set([...(Array.isArray(present) ? present : []), ...moved])];
    delete migratedTools[legacyKey];
  }
  return structuredClone({ ...settings, tools: migratedTools, permissions });
}

const LEGACY_LISTS = [
  ['allowed', 'allow'],
  ['exclude', 'deny'],
  ['core', 'allow'],
] as const;
