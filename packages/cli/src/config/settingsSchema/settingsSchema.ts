import { permissionSettings, securitySettings } from './sections/accessSettings.ts';
import { agentSettings } from './sections/agentSettings.ts';
import { contextSettings, memorySettings } from './sections/contextSettings.ts';
import { generalSettings } from './sections/generalSettings.ts';
import { hookSettings } from './sections/hookSettings.ts';
import { modelChoiceSettings, modelSettings } from './sections/modelSettings.ts';
import {
  advancedSettings,
  artifactSettings,
  experimentalSettings,
  messageRewriteSettings,
  otherSettings,
} from './sections/otherSettings.ts';
import {
  outboundCorrelationSettings,
  reviewSettings,
  telemetrySettings,
} from './sections/reportSettings.ts';
import { mcpSettings, toolAccessSettings, toolSettings } from './sections/toolSettings.ts';
import { uiSettings } from './sections/uiSettings.ts';
import type {
  DefaultOf,
  KeysOf,
  SettingDefinition,
  SettingsOf,
  SettingsTable,
} from './settingDefinition.ts';

/**
 * Every setting there is. Types, defaults, merging, warnings about unknown keys, the dialogs and
 * the daemon's routes all follow from this table.
 */
const SETTINGS_SCHEMA = {
  general: generalSettings,
  ui: uiSettings,
  model: modelSettings,
  ...modelChoiceSettings,
  tools: toolSettings,
  ...toolAccessSettings,
  permissions: permissionSettings,
  mcp: mcpSettings,
  hooks: hookSettings,
  security: securitySettings,
  context: contextSettings,
  memory: memorySettings,
  agents: agentSettings,
  telemetry: telemetrySettings,
  outboundCorrelation: outboundCorrelationSettings,
  review: reviewSettings,
  advanced: advancedSettings,
  artifact: artifactSettings,
  experimental: experimentalSettings,
  messageRewrite: messageRewriteSettings,
  ...otherSettings,
} as const satisfies SettingsTable;

/** What `LoadedSettings.merged` holds. Defaults are not filled in: see `getDefaultValue`. */
export type Settings = SettingsOf<typeof SETTINGS_SCHEMA>;
export type SettingKey = KeysOf<typeof SETTINGS_SCHEMA>;

export function getSettingsSchema(): SettingsTable {
  return SETTINGS_SCHEMA;
}

/** From dotted key to definition, every section before its members. */
export function flattenSchema(
  schema: SettingsTable,
  prefix = '',
  // Every start makes it, and V8 is slow at adding hundreds of keys to a usual object.
  flat: Record<string, SettingDefinition> = Object.create(null),
): Record<string, SettingDefinition> {
  for (const [name, definition] of Object.entries(schema)) {
    const key = prefix === '' ? name : `${prefix}.${name}`;
    flat[key] = { ...definition, key };
    if (definition.properties) flattenSchema(definition.properties, key, flat);
  }
  return flat;
}

export function getFlattenedSchema(): Readonly<Record<string, SettingDefinition>> {
  flattenedSchema ??= flattenSchema(SETTINGS_SCHEMA);
  return flattenedSchema;
}
let flattenedSchema: Readonly<Record<string, SettingDefinition>> | undefined;

export function getSettingDefinition(key: string): SettingDefinition | undefined {
  const schema = getFlattenedSchema();
  return Object.hasOwn(schema, key) ? schema[key] : undefined;
}

/** The value in effect when no scope sets the key. */
export function getDefaultValue<K extends SettingKey>(key: K): DefaultOf<typeof SETTINGS_SCHEMA, K>;
export function getDefaultValue(key: string): unknown;
export function getDefaultValue(key: string): unknown {
  return getSettingDefinition(key)?.default;
}
