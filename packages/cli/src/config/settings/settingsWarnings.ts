/*
 * Builds the texts that tell people which of their settings have no effect and why. Some functions
 * look at a single file, given its settings and path, while others need the LoadedSettings,
 * because their answer depends on how the scopes relate. An empty list or undefined means that
 * there is nothing to tell. No settings are changed here, and the texts are returned for the
 * caller to show, except that unknown keys go to the debug log.
 */
import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { V1_TO_V2_MIGRATION_MAP } from '../migration/keyMap.ts';
import {
  isLegacyKey,
  SETTINGS_VERSION,
  SETTINGS_VERSION_KEY,
} from '../migration/migrateSettings.ts';
import { WORKSPACE_RESTRICTED_SETTING_KEYS } from '../settingsSchema/keyLists.ts';
import type { SettingDefinition } from '../settingsSchema/settingDefinition.ts';
import { getFlattenedSchema, getSettingsSchema } from '../settingsSchema/settingsSchema.ts';
import { findForeignFolders } from '../trust/includedFolders.ts';
import { getNestedProperty, type SettingsRecord } from './nestedSettings.ts';
import type { LoadedSettings } from './settings.ts';
import { getWorkspaceFolder } from './settingsPaths.ts';
import { findExpectedKind, isEntry } from './valueKinds.ts';
import {
  joinSettingKey,
  stripWorkspaceOverrides,
  TIGHTEN_ONLY_ENTRIES,
  type TightenOnlyVerdict,
  tightenOnlyVerdict,
} from './workspaceFilter.ts';

const logger = createDebugLogger('SETTINGS');

/** Old keys that a file of the current format still carries. Unknown ones go to the debug log. */
export function getSettingsFileKeyWarnings(settings: SettingsRecord, path: string): string[] {
  // Without a version number, or with one below the current, old keys are no mistake yet, so
  // nothing is reported.
  const version = settings[SETTINGS_VERSION_KEY];
  if (typeof version !== 'number' || version < SETTINGS_VERSION) return [];

  const legacyKeys = Object.keys(V1_TO_V2_MIGRATION_MAP).filter(
    key => Object.hasOwn(settings, key) && isLegacyKey(key, settings[key]),
  );
  // Legacy keys count as known here, since they get a warning of their own below and would
  // otherwise be reported twice.
  for (const key of Object.keys(settings)) {
    const isKnown =
      key === SETTINGS_VERSION_KEY ||
      legacyKeys.includes(key) ||
      Object.hasOwn(getSettingsSchema(), key);
    if (!isKnown) logger.warn(`Unknown setting '${key}' will be ignored in ${path}.`);
  }
  return legacyKeys.map(
    key =>
      `Warning: Legacy setting '${key}' will be ignored in ${path}. Please use '${V1_TO_V2_MIGRATION_MAP[key]}' instead.`,
  );
}

/** Values that don't count, because they are not of the kind that belongs there. */
export function getWrongKindWarnings(settings: SettingsRecord, path: string): string[] {
  // Sections are checked as well as the values in them, so a section that is null or a text is
  // named too.
  return listValues(settings).flatMap(({ key, definition, value }) => {
    // An old key is named for that already.
    if (isLegacyKey(key, value)) return [];
    const expected = findExpectedKind(definition, value);
    // Returning here keeps it to one warning per value: entries are looked at only once the value
    // as a whole has the right kind.
    if (expected !== undefined) {
      return [`Warning: '${key}' in ${path} will be ignored, because it is not ${expected}.`];
    }
    // Object() lets a bare value through where a list may also be a single text: 'A.md' is then
    // checked character by character, and each of them is a text. An empty list or map has no
    // entry that could fail.
    const isBroken =
      ['list', 'map'].includes(definition.type) &&
      !Object.values(Object(value)).every(entry => isEntry(definition, entry));
    return isBroken
      ? [`Warning: '${key}' in ${path} has entries of the wrong kind, which will be ignored.`]
      : [];
  });
}

interface SetValue {
  /**
   * The dotted path from the top of the file, such as 'permissions.deny'.
   */
  key: string;
  definition: SettingDefinition;
  value: unknown;
}

/** In the order of the table, of which most files set very little. */
function listValues(settings: unknown, table = getSettingsSchema(), prefix = ''): SetValue[] {
  // This also ends the recursion, because a list, a text or a number has no settings below it.
  if (!isRecord(settings)) return [];
  return Object.entries(table).flatMap(([name, definition]) => {
    const value = Object.hasOwn(settings, name) ? settings[name] : undefined;
    if (value === undefined) return [];
    const key = prefix + name;
    // A section comes before its contents: { permissions: { deny: ['a'] } } gives 'permissions'
    // and then 'permissions.deny'. Where a definition has no properties, the empty table stops the
    // descent, so names that people choose themselves, such as those of servers, are not taken for
    // settings.
    return [
      { key, definition, value },
      ...listValues(value, definition.properties ?? {}, `${key}.`),
    ];
  });
}

/** Where the user's files lie has to be known before this one is found. */
export function getMovedHomeWarnings(settings: SettingsRecord, path: string): string[] {
  return getNestedProperty(settings, 'env.TARN_HOME') === undefined
    ? []
    : [
        `Warning: 'env.TARN_HOME' in ${path} will be ignored, because it comes too late. Set it in the environment or in ~/.env.`,
      ];
}

export function getModelProvidersOverrideWarnings(settings: LoadedSettings): string[] {
  if (!settings.isTrusted) return [];
  // The originals are what the file says, before references are replaced. They are typed as
  // unknown because a file may hold anything under this key.
  const ofWorkspace: unknown = settings.workspace.originalSettings.modelProviders;
  const ofUser: unknown = settings.user.originalSettings.modelProviders;
  const isEmpty = isRecord(ofWorkspace) && Object.keys(ofWorkspace).length === 0;
  const hasProviders = isRecord(ofUser) && Object.keys(ofUser).length > 0;
  // Both must hold: the workspace writes {} and the user has at least one provider. A workspace
  // without the key, or with a provider in it, gives no warning.
  if (!isEmpty || !hasProviders) return [];
  return [
    `Warning: '${settings.workspace.path}' defines an empty 'modelProviders' object. This has no effect with current merge behavior, but may indicate a configuration error. If REPLACE semantics are introduced for 'modelProviders' in the future, this would override user-level model providers in '${settings.user.path}'.`,
  ];
}

/** What a trusted workspace sets although it may not. */
export function getDroppedWorkspaceValueWarnings(settings: LoadedSettings): string[] {
  // An untrusted or inactive workspace adds nothing to the merged settings, so naming single
  // values would only be noise.
  if (!settings.isTrusted || !settings.workspaceSettingsActive) return [];
  const workspace = settings.workspace.settings;
  const others = {
    system: settings.system.settings,
    systemDefaults: settings.systemDefaults.settings,
    user: settings.user.settings,
  };
  const warn = (key: string, reason: string) =>
    `Warning: '${key}' in ${settings.workspace.path} will be ignored, because ${reason}.`;

  // Sections are left out, so that a warning names the exact setting and not the whole group
  // around it. A key counts as set with any value other than undefined, false included.
  const restricted = WORKSPACE_RESTRICTED_SETTING_KEYS.filter(
    key =>
      getFlattenedSchema()[key]?.properties === undefined &&
      getNestedProperty(workspace, key) !== undefined,
  ).map(key => warn(key, 'a workspace may not set it'));

  // Each of these settings is compared with what the other scopes say. Entries without a verdict,
  // or with one that describeVerdict has no words for, are passed over silently.
  const loosened = TIGHTEN_ONLY_ENTRIES.flatMap(entry => {
    const verdict = tightenOnlyVerdict(
      entry,
      workspace,
      others.system,
      others.systemDefaults,
      others.user,
    );
    const reason = verdict && describeVerdict(verdict);
    return reason === undefined ? [] : [warn(joinSettingKey(entry), reason)];
  });

  // The rule for servers is not repeated here: the overrides are stripped, and the names that are
  // gone are reported. If the workspace has 'a' and 'b' and only 'b' remains, the warning is about
  // 'mcpServers.a'.
  const remaining = stripWorkspaceOverrides(workspace, others).mcpServers ?? {};
  const overridden = Object.keys(workspace.mcpServers ?? {})
    .filter(name => !Object.hasOwn(remaining, name))
    .map(name => warn(`mcpServers.${name}`, 'other settings define that server already'));

  // Folders are judged from the project folder, which lies two levels above the settings file.
  const foreign = findForeignFolders(workspace, getWorkspaceFolder(settings.workspace.path)).map(
    folder =>
      `Warning: the folder '${folder}' in ${settings.workspace.path} will be ignored, because it lies outside of the project. To work in it, enter "/directory add ${folder}".`,
  );
  return [...restricted, ...loosened, ...overridden, ...foreign];
}

/**
 * Turns a verdict into the second half of a warning, or into undefined where the user need not
 * hear of it. The order of the checks matters to the types as well: only a 'looser' verdict is
 * sure to say what it was compared with.
 */
function describeVerdict(verdict: TightenOnlyVerdict): string | undefined {
  if (verdict.kept) return undefined;
  if (verdict.reason === 'system-sets') return 'the system settings fix it';
  // The same value changes nothing, so there is nothing to tell.
  if (verdict.reason !== 'looser') return undefined;
  return `a workspace may only make it stricter than ${STRICTER_SOURCE[verdict.against]}`;
}
/**
 * The keys are the possible values of `against` in a verdict, so a new one there needs its wording
 * here.
 */
const STRICTER_SOURCE = {
  default: 'the default',
  SystemDefaults: 'the system defaults',
  User: 'your own settings',
} as const;

/** The per-user folder was moved to a place without settings, while the old place has some. */
export function detectTarnHomeRedirectWithoutMigration(
  userSettingsPath: string,
): string | undefined {
  // This check has to come first, because getDefaultTarnDir relies on the variable being set.
  if (!process.env['TARN_HOME']) return undefined;
  const activeDir = Storage.getGlobalTarnDir();
  const defaultDir = getDefaultTarnDir();
  // Nothing is reported if both paths name the same folder, if the new place already has settings,
  // or if the old one has none to leave behind. resolve evens out spellings, so that '/h/.tarn/'
  // equals '/h/.tarn'.
  if (
    resolve(activeDir) === resolve(defaultDir) ||
    existsSync(userSettingsPath) ||
    !existsSync(join(defaultDir, 'settings.json'))
  ) {
    return undefined;
  }
  return `TARN_HOME points to "${activeDir}" but no settings.json was found there. Existing config remains at "${defaultDir}" — OAuth tokens, settings, memory, extensions, and skills are not auto-migrated. Copy them manually if you want them to apply at the new location.`;
}

/**
 * Asks Storage for the folder it would use without `TARN_HOME`, by taking the variable away for
 * the length of one call. Call it only while the variable is set: process.env turns values into
 * text, so restoring undefined would leave the word 'undefined' as the folder.
 */
function getDefaultTarnDir(): string {
  const moved = process.env['TARN_HOME'];
  try {
    delete process.env['TARN_HOME'];
    return Storage.getGlobalTarnDir();
  } finally {
    // Runs even if Storage throws, so that later lookups still find the folder the user chose.
    // Nothing is awaited in between, so no other code on this thread sees the gap.
    process.env['TARN_HOME'] = moved;
  }
}
