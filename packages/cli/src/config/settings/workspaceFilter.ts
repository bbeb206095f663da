/*
 * Reduces a project's settings to what they may decide beside the system, system default and user
 * scopes. Three passes run in turn, each on the result of the one before: restricted keys go
 * first, then servers, models and headers that another scope defines, then values that are not
 * stricter than what already holds. The passes copy the records they change and leave their input
 * alone. Keys travel as pairs of section and last name, which are joined to a dotted path for
 * reading and split into steps for removal.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { WORKSPACE_RESTRICTED_SETTING_KEYS } from '../settingsSchema/keyLists.ts';
import { getFlattenedSchema, type Settings } from '../settingsSchema/settingsSchema.ts';
import { modelIdentity } from './mergeStrategies.ts';
import { getNestedProperty, type SettingsRecord } from './nestedSettings.ts';

/** A repository writes its own settings file, so this much of it counts at most. */
export function filterWorkspaceSettings(workspace: Settings, others: OtherScopes): Settings {
  return stripWorkspaceLoosenings(
    stripWorkspaceOverrides(stripWorkspaceRestrictedSettings(workspace), others),
    others,
  );
}

/** The settings of the scopes that a workspace must not loosen. */
export interface OtherScopes {
  /**
   * A value here settles a ranked key: the workspace's own is dropped, even a stricter one.
   */
  system: Settings;
  /**
   * Replaces the built-in default as the bar, even with a looser value.
   */
  systemDefaults: Settings;
  /**
   * Moves the bar when it is stricter than the system default, or when that is not set.
   */
  user: Settings;
}

export function stripWorkspaceRestrictedSettings(workspace: Settings): Settings {
  const remaining = stripSettingKeys(
    workspace,
    [...WORKSPACE_RESTRICTED_SETTING_KEYS, `model.generationConfig.${LOG_FOLDER}`].map(
      splitSettingKey,
    ),
  );
  if (!isRecord(remaining.modelProviders)) return remaining;
  // Models sit in lists under each provider, where a dotted key cannot reach them, so the folder
  // is removed from each one here. Values of an unexpected shape pass through unchanged.
  const providers = Object.entries(remaining.modelProviders).map(([provider, models]) => [
    provider,
    Array.isArray(models)
      ? models.map(it =>
          isRecord(it) ? withoutNestedKey(it, ['generationConfig'], LOG_FOLDER) : it,
        )
      : models,
  ]);
  return { ...remaining, modelProviders: Object.fromEntries(providers) };
}

/** Each model may have a folder of its own for what is captured of its conversations. */
const LOG_FOLDER = 'openAILoggingDir';

/**
 * The workspace may add a server, a model or a header, but not change one that another scope
 * defines: that would send the user's key to an address of the repository's choice.
 */
export function stripWorkspaceOverrides(workspace: Settings, others: OtherScopes): Settings {
  const scopes = Object.values(others);
  // Server names are compared exactly, header names in lower case, since HTTP does not distinguish
  // case in them.
  const definedServers = new Set(scopes.flatMap(scope => keysOf(scope.mcpServers)));
  const definedHeaders = new Set(scopes.flatMap(scope => headerNames(scope)));
  // A shallow copy: the sections below are replaced as a whole, never changed in place, because
  // they still belong to the caller's object.
  const result: SettingsRecord = { ...workspace };

  if (isRecord(workspace.mcpServers)) {
    result['mcpServers'] = withoutKeys(workspace.mcpServers, name => definedServers.has(name));
  }
  if (isRecord(workspace.modelProviders)) {
    result['modelProviders'] = withoutDefinedModels(workspace.modelProviders, scopes);
  }
  const generationConfig = workspace.model?.generationConfig;
  if (isRecord(generationConfig?.customHeaders)) {
    const customHeaders = withoutKeys(generationConfig.customHeaders, name =>
      definedHeaders.has(name.toLowerCase()),
    );
    // Both levels are spread again so that neighbours such as `model.name` survive the replaced
    // headers.
    result['model'] = {
      ...workspace.model,
      generationConfig: { ...generationConfig, customHeaders },
    };
  }
  return result;
}

export function stripWorkspaceLoosenings(workspace: Settings, others: OtherScopes): Settings {
  // A key that the workspace does not set has no verdict; the comparison with `false` keeps it off
  // the list.
  const dropped = TIGHTEN_ONLY_ENTRIES.filter(
    entry =>
      tightenOnlyVerdict(entry, workspace, others.system, others.systemDefaults, others.user)
        ?.kept === false,
  );
  return stripSettingKeys(workspace, dropped);
}

/** `section` may be a dotted path, or empty for a key at the top. */
export interface SectionKey {
  section: string;
  key: string;
}

/** A setting that a workspace may only make stricter. */
export interface TightenOnlyEntry extends SectionKey {
  /** Ranks a value; undefined stands for the built-in default. Higher is stricter. */
  strictness: (value: unknown) => number;
}

/**
 * 'same' is refused too, as the value would add no strictness. `against` names the scope whose
 * value was the bar.
 */
export type TightenOnlyVerdict =
  | { kept: true }
  | { kept: false; reason: 'system-sets' | 'same' }
  | { kept: false; reason: 'looser'; against: 'default' | 'SystemDefaults' | 'User' };

/**
 * Computed once, on import. This works above `splitSettingKey` because function declarations are
 * hoisted; as a `const` arrow function it would not be initialised yet.
 */
export const TIGHTEN_ONLY_ENTRIES: readonly TightenOnlyEntry[] = Object.entries(
  getFlattenedSchema(),
).flatMap(([key, { strictness }]) => (strictness ? [{ ...splitSettingKey(key), strictness }] : []));

/** Undefined when the workspace does not set the key. */
export function tightenOnlyVerdict(
  entry: TightenOnlyEntry,
  workspace: Settings,
  system: Settings,
  systemDefaults: Settings,
  user: Settings,
): TightenOnlyVerdict | undefined {
  const read = (settings: Settings) => getNestedProperty(settings, joinSettingKey(entry));
  const value = read(workspace);
  if (value === undefined) return undefined;
  // Comes before the ranking, so strictness plays no part once the system scope has set the key.
  if (read(system) !== undefined) return { kept: false, reason: 'system-sets' };

  let baseline = entry.strictness(undefined);
  let against: 'default' | 'SystemDefaults' | 'User' = 'default';
  const scopes = [
    ['SystemDefaults', read(systemDefaults)],
    ['User', read(user)],
  ] as const;
  for (const [scope, set] of scopes) {
    if (set === undefined) continue;
    const strictness = entry.strictness(set);
    // The first scope with a value takes over from the built-in default whatever its rank; after
    // that only a stricter one does. With `yolo` as system default and `auto-edit` from the user,
    // the bar goes from the default to `yolo` and then up to `auto-edit`. On a tie the system
    // defaults remain the scope that is named.
    if (against === 'default' || strictness > baseline) {
      baseline = strictness;
      against = scope;
    }
  }

  const strictness = entry.strictness(value);
  if (strictness > baseline) return { kept: true };
  return strictness === baseline
    ? { kept: false, reason: 'same' }
    : { kept: false, reason: 'looser', against };
}

/** The record itself when it has none of the keys. */
export function stripSettingKeys(settings: Settings, keys: readonly SectionKey[]): Settings {
  // Each step works on the record that the last one returned. A key that is not there returns that
  // record untouched, so without a hit the caller gets its own object back.
  return keys.reduce<Settings>((record, { section, key }) => {
    // Splitting an empty string would give one empty step instead of none, and a key at the top
    // would not be found.
    const path = section === '' ? [] : section.split('.');
    return getNestedProperty(record, joinSettingKey({ section, key })) === undefined
      ? record
      : withoutNestedKey(record, path, key);
  }, settings);
}

export function joinSettingKey({ section, key }: SectionKey): string {
  return section === '' ? key : `${section}.${key}`;
}

function splitSettingKey(dotted: string): SectionKey {
  const dot = dotted.lastIndexOf('.');
  // For `proxy` the dot is at -1: `Math.max` makes the section empty, where a bare -1 would cut it
  // to `prox`, and the key starts at 0. `tools.approvalMode` gives `tools` and `approvalMode`.
  return { section: dotted.slice(0, Math.max(dot, 0)), key: dotted.slice(dot + 1) };
}

function withoutNestedKey(
  record: SettingsRecord,
  path: readonly string[],
  key: string,
): SettingsRecord {
  const [head, ...rest] = path;
  if (head === undefined) return withoutKeys(record, name => name === key);
  const inner = record[head];
  // Only the records along the path are copied; the others are shared with the input. A parent
  // that loses its last key stays as an empty object, and a step that leads to no object ends the
  // search without a change.
  return isRecord(inner) ? { ...record, [head]: withoutNestedKey(inner, rest, key) } : record;
}

function withoutKeys<T>(
  record: Readonly<Record<string, T>>,
  isDropped: (key: string) => boolean,
): Record<string, T> {
  return Object.fromEntries(Object.entries(record).filter(([key]) => !isDropped(key)));
}

function keysOf(value: unknown): string[] {
  // An absent or misshapen value counts as defining nothing.
  return isRecord(value) ? Object.keys(value) : [];
}

function headerNames(settings: Settings): string[] {
  return keysOf(settings.model?.generationConfig?.customHeaders).map(name => name.toLowerCase());
}

function withoutDefinedModels(
  providers: SettingsRecord,
  scopes: readonly Settings[],
): SettingsRecord {
  const remaining = Object.entries(providers).map(([provider, models]) => {
    if (!Array.isArray(models)) return [provider, models];
    const defined = new Set(
      scopes.flatMap(({ modelProviders }) => {
        // The name is looked up among the provider's own entries as one key, so a dot in it does
        // no harm. A model counts as defined only under the same provider.
        const known = new Map(Object.entries(modelProviders ?? {})).get(provider);
        return Array.isArray(known) ? known.map(modelIdentity) : [];
      }),
    );
    // A provider whose models are all defined elsewhere keeps its name with an empty list.
    return [provider, models.filter(model => !defined.has(modelIdentity(model)))];
  });
  return Object.fromEntries(remaining);
}
