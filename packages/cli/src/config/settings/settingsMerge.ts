import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import type { MergeStrategy, SettingsTable } from '../settingsSchema/settingDefinition.ts';
import { getSettingsSchema, type Settings } from '../settingsSchema/settingsSchema.ts';
import { joinModelProviders, LIST_JOINS } from './mergeStrategies.ts';
import type { SettingsRecord } from './nestedSettings.ts';
import { withoutWrongKinds } from './valueKinds.ts';
import { filterWorkspaceSettings } from './workspaceFilter.ts';

/** The view over all scopes. No input is changed. */
export function mergeSettings(
  system: Settings,
  systemDefaults: Settings,
  user: Settings,
  workspace: Settings,
  isTrusted: boolean,
): Settings {
  const allowedWorkspace = isTrusted
    ? tagMcpServerScope(
        filterWorkspaceSettings(workspace, { system, systemDefaults, user }),
        'workspace',
      )
    : {};
  const records = [systemDefaults, user, allowedWorkspace, tagMcpServerScope(system, 'system')];
  const schema = getSettingsSchema();
  return customDeepMerge(records.map(record => withoutWrongKinds(record, schema)));
}

/** The strategy that the table gives a path. What lies below a map has none of its own. */
export function getMergeStrategyForPath(path: readonly string[]): MergeStrategy | undefined {
  let level: SettingsTable | undefined = getSettingsSchema();
  let strategy: MergeStrategy | undefined;
  for (const key of path) {
    if (!level || !Object.hasOwn(level, key)) return undefined;
    strategy = level[key]?.mergeStrategy;
    level = level[key]?.properties;
  }
  return strategy;
}

/** Tells readers where a server comes from: some scopes rank above the project's own list. */
export function tagMcpServerScope(settings: Settings, scope: 'workspace' | 'system'): Settings {
  const servers = settings.mcpServers;
  if (!isRecord(servers) || Object.keys(servers).length === 0) return settings;
  const tagged = Object.entries(servers).map(([name, server]) => [
    name,
    isRecord(server) ? { ...server, scope } : server,
  ]);
  return { ...settings, mcpServers: Object.fromEntries(tagged) };
}

/** Later records take precedence. */
function customDeepMerge(records: readonly SettingsRecord[]): SettingsRecord {
  const merged: SettingsRecord = {};
  for (const record of records) mergeInto(merged, record, []);
  return merged;
}

function mergeInto(target: SettingsRecord, source: SettingsRecord, path: readonly string[]): void {
  for (const [key, value] of Object.entries(source)) {
    // A key without a value was removed in memory. The other name would set the prototype.
    if (value === undefined || key === '__proto__') continue;
    const present = Object.hasOwn(target, key) ? target[key] : undefined;
    target[key] = mergeValues(present, value, [...path, key]);
  }
}

function mergeValues(present: unknown, value: unknown, path: readonly string[]): unknown {
  const strategy = getMergeStrategyForPath(path);
  if (Array.isArray(value)) {
    const join = strategy && strategy !== 'models' ? LIST_JOINS[strategy] : undefined;
    return join && Array.isArray(present) ? join(present, value) : [...value];
  }
  if (!isRecord(value)) return value;

  const merged = isRecord(present) ? { ...present } : {};
  if (strategy === 'models') return joinModelProviders(merged, value);
  mergeInto(merged, value, path);
  return merged;
}
