/*
 * Brings changed settings into a running session. applySettingsChange warns of new mistakes,
 * collects the changed keys from the events and runs the matching actions one after another in the
 * order of the table. An action reads the merged settings, writes the result onto the shared
 * config and then refreshes what was built from the old values, such as the permission manager,
 * the hooks or the system instruction. Later actions may rely on what earlier ones left on the
 * config, so the order of the table matters.
 */
import { isDeepStrictEqual } from 'node:util';
import type { Config } from '@tarn-code/core/config/config';
import { Storage } from '@tarn-code/core/config/storage/storage';
import type { PermissionRuleType } from '@tarn-code/core/config/valueTypes';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { sanitizeTerminalText } from '@tarn-code/core/utils/text/sanitizeText';
import { setLanguageAsync } from '../../i18n/setLanguage.ts';
import { t } from '../../i18n/translate.ts';
import { readPermissionRules } from '../cliConfig.ts';
import { reloadEnvironment } from '../environment/environmentFiles.ts';
import { closeProjectEnvironment } from '../environment/environmentKeys.ts';
import { updateSessionMcpServers } from '../mcpServers/sessionMcpServers.ts';
import { assertModelEntriesHaveIds } from '../modelEntryCheck.ts';
import { readHookDeclarations } from '../settings/hookDeclarations.ts';
import { initializeLlmOutputLanguage } from '../settings/outputLanguageFile.ts';
import { getWrongKindWarnings } from '../settings/settingsWarnings.ts';
import { readPlainParameters } from '../settingsParameters.ts';
import { findUnknownSideModels, updateSideModels } from '../sideModels.ts';
import { FOLLOWED_KEYS, updateFollowedValues } from './followedValues.ts';
import type { SettingsChangeEvent } from './settingsWatcher.ts';
import type { WatchedSession, WatcherFrontEnd } from './startWatchers.ts';

interface ChangedSession extends WatchedSession {
  /** From which paths in the settings count. */
  folder: string;
}

interface SettingsAction {
  /** A section stands for all of its members. */
  keys: readonly string[];
  /**
   * A returned promise is awaited before the next action starts, and its failure becomes a notice.
   * Work that is not returned has to report its own errors.
   */
  run(
    session: ChangedSession,
    frontEnd: WatcherFrontEnd,
    events: readonly SettingsChangeEvent[],
  ): unknown;
}

/**
 * What a running session does about changed settings. Everything else is read at its next use, or
 * needs a restart. The environment comes first, because other settings refer to it.
 */
const SETTINGS_ACTIONS: readonly SettingsAction[] = [
  {
    keys: ['env'],
    // The references are resolved after the environment is reloaded; the other way round they
    // would keep the old values.
    run: async ({ config, folder, settings }) => {
      reloadEnvironment(settings.merged, folder);
      settings.refreshReferences();
      await closeProjectEnvironment(config, settings.merged);
    },
  },
  {
    keys: ['mcpServers', 'mcp'],
    // Servers may take half a minute to connect, and the next change must not wait for them.
    run: ({ config, settings, folder }, frontEnd) => {
      // The promise is not returned, so the catch in applySettingsChange can't see it fail.
      updateSessionMcpServers(config, settings, folder).catch(error =>
        frontEnd.notify('warning', getErrorMessage(error)),
      );
    },
  },
  {
    keys: ['modelProviders', 'providerProtocol'],
    run: async ({ config, settings }, frontEnd) => {
      // Throws before anything is replaced, so an entry without an id leaves the models in use as
      // they are.
      assertModelEntriesHaveIds(settings);
      const { modelProviders, providerProtocol } = settings.merged;
      await config.reloadModelProvidersConfig(modelProviders, providerProtocol);
      await frontEnd.showModels?.();
    },
  },
  {
    keys: [
      'fastModel',
      'compactionModel',
      'visionModel',
      'voiceModel',
      'advisorModel',
      'imageGenerationModel',
    ],
    run: async ({ config, settings }, frontEnd) => {
      await updateSideModels(config, settings);
      // Looked up after the update, so that the warnings are about the new choice.
      for (const text of findUnknownSideModels(config)) frontEnd.notify('warning', text);
    },
  },
  {
    keys: ['general.outputStyle'],
    run: async ({ config, settings }) => {
      // The factory gets the config and no name, so the name has to be set before it is called.
      config.outputStyleName = readPlainParameters(settings.merged).outputStyleName ?? 'default';
      config.outputStyle = await config.factories.outputStyle?.(config, {});
      await config.getLlmClient()?.refreshSystemInstruction();
    },
  },
  {
    keys: FOLLOWED_KEYS,
    run: ({ config, settings }) => updateFollowedValues(config, settings.merged),
  },
  {
    keys: ['context.respectGitIgnore', 'context.respectTarnIgnore', 'context.customIgnoreFiles'],
    run: ({ config, settings }) => {
      config.fileFilteringOptions = readPlainParameters(settings.merged).fileFilteringOptions;
      // It is made anew with these at its next use.
      config.fileDiscoveryService = undefined;
    },
  },
  { keys: ['permissions', 'excludeTools', 'context.includeDirectories'], run: updatePermissions },
  { keys: ['hooks'], run: updateHooks },
  { keys: ['context.includeDirectories'], run: updateFolders },
  {
    keys: ['skills.disabled'],
    run: ({ config, settings }) => {
      // Without the setting the list becomes empty, so that no skill stays disabled from before.
      config.disabledSkillNames = settings.merged.skills?.disabled ?? [];
      return config.getSkillManager()?.notifyConfigChanged();
    },
  },
  {
    keys: ['general.outputLanguage'],
    run: ({ config, settings }) => {
      // Comes before the reload, which could otherwise pass on the old language.
      initializeLlmOutputLanguage(settings.merged.general?.outputLanguage, { force: true });
      // The model gets the language with the context files.
      return reloadContextFiles(config);
    },
  },
  {
    keys: ['context.fileNames', 'context.importFormat', 'context.ruleExcludes'],
    // These keys are among FOLLOWED_KEYS too. That action stands earlier in the table, so the new
    // names and excludes are on the config when the files are read again.
    run: ({ config }) => reloadContextFiles(config),
  },
  {
    keys: ['general.language'],
    // The commands are loaded after the language is set and before the redraw, so the screen shows
    // them in the new language.
    run: async ({ settings }, frontEnd) => {
      await setLanguageAsync(settings.merged.general?.language);
      await frontEnd.reloadCommands?.();
      frontEnd.redraw?.();
    },
  },
  { keys: ['ui'], run: (_session, frontEnd) => frontEnd.redraw?.() },
];

export function findSettingsActions(changed: readonly string[]): SettingsAction[] {
  // The dot keeps "mcpServers" from counting as a member of "mcp", while "ui.theme" does count for
  // "ui". It works in one direction only: a bare "context" would not select "context.fileNames",
  // so the events have to name the members.
  const covers = (key: string) => changed.some(each => each === key || each.startsWith(`${key}.`));
  // Filtering the table keeps its order whatever the order of the changes, and yields an action
  // once even if several of its keys have changed. One key can select several actions, as
  // "context.includeDirectories" does.
  return SETTINGS_ACTIONS.filter(({ keys }) => keys.some(covers));
}

/** One action that fails is shown, and does not keep the others from running. */
export async function applySettingsChange(
  session: ChangedSession,
  frontEnd: WatcherFrontEnd,
  events: readonly SettingsChangeEvent[],
): Promise<void> {
  // Told for every changed file, whether or not an action exists for the setting.
  for (const warning of findNewMistakes(session.settings, events)) {
    frontEnd.notify('warning', warning);
  }
  // The events of one call are taken together, so an action runs once for all of them.
  const changed = events.flatMap(event => event.changedKeys);
  for (const { keys, run } of findSettingsActions(changed)) {
    try {
      await run(session, frontEnd, events);
    } catch (error) {
      logger.warn(`Changed settings (${keys.join(', ')}) could not be applied:`, error);
      frontEnd.notify(
        'warning',
        t('The changed settings "{{keys}}" are not used yet: {{message}}', {
          keys: keys.join(', '),
          message: getErrorMessage(error),
        }),
      );
    }
  }
}

/** What was wrong before has been told before. */
function findNewMistakes(
  settings: WatchedSession['settings'],
  events: readonly SettingsChangeEvent[],
): string[] {
  // Both lists are about the same file, before and after the change, and are compared by their
  // wording. A warning whose text changes is therefore told again.
  return events.flatMap(({ scope, path, previous }) => {
    const known = getWrongKindWarnings(previous, path);
    const found = getWrongKindWarnings(settings.forScope(scope).settings, path);
    return found.filter(warning => !known.includes(warning)).map(sanitizeTerminalText);
  });
}

async function reloadContextFiles(config: Config): Promise<void> {
  // The instruction is refreshed last, so that it can take in the newly read files.
  await config.refreshHierarchicalMemory();
  await config.getLlmClient()?.refreshSystemInstruction();
}

/**
 * Sets the new rules on the config, then brings the manager in line with them, type by type. If
 * "ls" was configured, "always" was an answer and the file now allows only "new", then "new" is
 * added and the other two are removed.
 */
async function updatePermissions({ config, settings, args }: WatchedSession): Promise<void> {
  // Has to be read before the assignment below, because getRules looks at the config and would
  // return the new rules afterwards.
  const before = getRules();
  const { autoModeSettings = {} } = readPlainParameters(settings.merged);
  // The arguments of the start are read in again, so their rules count as wanted and are not
  // removed.
  const rules = readPermissionRules(settings.merged, args, config.getTargetDir());
  Object.assign(config, rules, { autoModeSettings });
  const manager = config.getPermissionManager();
  if (!manager) return;

  // The answers "always" were added to the manager alone.
  const known = manager.listRules().filter(({ scope }) => scope === 'user');
  for (const [type, rules] of Object.entries(getRules())) {
    if (!isRuleType(type)) continue;
    const inForce = known.filter(each => each.type === type).map(({ rule }) => rule.raw);
    for (const rule of rules) if (!inForce.includes(rule)) manager.addPersistentRule(rule, type);
    // Covers rules that came from the settings as well as those known to the manager alone; the
    // set keeps a rule that is in both from being removed twice.
    for (const rule of new Set([...before[type], ...inForce])) {
      if (!rules.includes(rule)) manager.removePersistentRule(rule, type);
    }
  }
  const { deny, ask } = getRules();
  // A change of the allow rules alone ends here. The comparison heeds the order, so the same deny
  // rules in another order count as a change.
  if (isDeepStrictEqual([deny, ask], [before.deny, before.ask])) return;
  await closeProjectEnvironment(config, settings.merged);
  // Their texts may be links to files that are closed now.
  await config.getSkillManager()?.notifyConfigChanged();
  await config.getSubagentManager()?.refreshCache();

  function getRules(): Record<PermissionRuleType, readonly string[]> {
    return {
      allow: config.getPermissionsAllow(),
      ask: config.getPermissionsAsk(),
      deny: config.getPermissionsDeny(),
    };
  }
}

/**
 * Object.entries gives its keys as plain strings, and this check narrows them so that they can
 * index the rules.
 */
function isRuleType(type: string): type is PermissionRuleType {
  return ['allow', 'ask', 'deny'].includes(type);
}

async function updateHooks({ config, settings }: WatchedSession): Promise<void> {
  const { disableAllHooks, allowedHttpHookUrls, allowPrivateNetworkHooks } = readPlainParameters(
    settings.merged,
  );
  // Set in every mode. A setting that was taken out goes back to false, or to an empty list.
  config.disableAllHooks = disableAllHooks ?? false;
  config.allowedHttpHookUrls = allowedHttpHookUrls ?? [];
  config.allowPrivateNetworkHooks = allowPrivateNetworkHooks ?? false;
  // These modes run none, whatever the settings say.
  if (!config.getBareMode() && !config.isSafeMode()) {
    Object.assign(config, readHookDeclarations(settings));
  }
  // Comes last, so that the reload finds the switches and the declarations already on the config.
  await config.getHookSystem()?.reload();
}

/** Folders that the user has added in another way stay. */
function updateFolders(
  { config, folder: base, settings }: ChangedSession,
  _frontEnd: WatcherFrontEnd,
  events: readonly SettingsChangeEvent[],
): void {
  const workspace = config.getWorkspaceContext();
  const wanted = settings.merged.context?.includeDirectories ?? [];
  // These are the earlier settings of the changed files alone, while the wanted ones are merged. A
  // folder dropped from one file but still listed in another therefore stays.
  const before = events.flatMap(({ previous }) => previous.context?.includeDirectories ?? []);
  const resolve = (folder: string) => Storage.resolvePath(folder, base);
  for (const folder of before) {
    // Compared as written in the settings, not as resolved paths. If "one" becomes "./one", the
    // folder is removed here and added again below, which is why the removals come first.
    if (!wanted.includes(folder)) workspace.removeDirectory(resolve(folder));
  }
  for (const folder of wanted) workspace.addDirectory(resolve(folder));
}

/**
 * May stand below the functions that use it, because they read it only when called, after the
 * module has been evaluated.
 */
const logger = createDebugLogger('WATCHERS');
