/*
 * Serves requests that concern a workspace and not one conversation: status documents, generating
 * an agent, reloading model providers and extensions, the language and the permission rules. For
 * status, a suitable Config is picked from the open sessions, with the agent's own as the last
 * resort. Changes to language and rules are written to the settings first and then applied to what
 * is running, so that a failed write leaves the running state as it was.
 */
import { resolve } from 'node:path';
import {
  SERVE_CONTROL_EXT_METHODS,
  SERVE_STATUS_EXT_METHODS,
  SET_PERMISSION_RULES_METHOD,
} from '@tarn-code/acp-bridge/protocol/extMethods';
import { subagentGenerator } from '@tarn-code/core/agents/definitions/subagentGenerator';
import type { Config } from '@tarn-code/core/config/config';
import type { PermissionRuleType } from '@tarn-code/core/config/valueTypes';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { SettingScope } from '../../config/settings/settings.ts';
import { getLanguageSettingsOptions } from '../../i18n/detectLanguage.ts';
import { setLanguageAsync } from '../../i18n/setLanguage.ts';
import { buildAcpPreflightCells } from '../status/preflight.ts';
import {
  buildWorkspaceProvidersStatus,
  buildWorkspaceSkillsStatus,
  buildWorkspaceToolsStatus,
} from '../status/workspaceDocuments.ts';
import type { TarnAgent } from '../tarnAgent.ts';
import {
  findSessionsWithSettings,
  refreshLiveExtensions,
  syncLivePermissionManagers,
} from '../upkeep/liveSessionUpkeep.ts';
import { admitWorkspaceText, withWorkspaceConfig } from '../upkeep/workspaceWorker.ts';
import type { ExtHandlers, ExtParams } from './extHandler.ts';
import { readChoice, readFolder, readRequiredString, readStringArray } from './requestFields.ts';
import { openSettings, readScope, SCOPES } from './settingsScopes.ts';

const {
  userLanguage,
  workspaceAgentGenerate,
  workspaceExtensionsRefresh,
  workspaceModelProvidersReload,
} = SERVE_CONTROL_EXT_METHODS;
const { workspaceTools, workspaceSkills, workspaceProviders, workspacePreflight } =
  SERVE_STATUS_EXT_METHODS;

export const WORKSPACE_HANDLERS: ExtHandlers = {
  [workspaceTools]: async (agent, params) => buildWorkspaceToolsStatus(findConfig(agent, params)),
  [workspaceSkills]: async (agent, params) => buildWorkspaceSkillsStatus(findConfig(agent, params)),
  [workspaceProviders]: async (agent, params) =>
    buildWorkspaceProvidersStatus(findConfig(agent, params)),
  [workspacePreflight]: async (agent, params) =>
    buildAcpPreflightCells(agent, findConfig(agent, params)),
  [workspaceAgentGenerate]: async (agent, params) => {
    // Read before a workspace config is asked for, so a request without a description fails early.
    const description = readRequiredString(params['description'], 'description');
    return withWorkspaceConfig(agent, readFolder(params), async config => {
      // The generator gets the text that comes back from here, not the description as sent. Both
      // steps share the agent's signal.
      const wish = await admitWorkspaceText(description, config, agent.signal);
      return subagentGenerator(wish, config, agent.signal);
    });
  },
  async [workspaceModelProvidersReload](agent) {
    // allSettled waits for every session, so one that fails doesn't keep the others from
    // reloading. With three sessions of which one rejects, the answer is { configsFailed: 1 }, and
    // the request itself succeeds.
    const outcomes = await Promise.allSettled(
      [...agent.sessions.values()].map(session =>
        session.run(() => session.reloadModelProvidersFromDisk()),
      ),
    );
    const failures = outcomes.flatMap(it => (it.status === 'rejected' ? [it.reason] : []));
    for (const failure of failures) {
      logger.warn(`A session keeps its model providers: ${getErrorMessage(failure)}`);
    }
    return { configsFailed: failures.length };
  },
  [workspaceExtensionsRefresh]: async ({ sessions }) => refreshLiveExtensions(sessions),
  [userLanguage]: async (_agent, params) => {
    await writeLanguage(params);
    return {};
  },
  /** Live sessions get them at once, and not only when they notice the file. */
  async [SET_PERMISSION_RULES_METHOD](agent, params) {
    const settings = openSettings(params);
    const scope = SCOPES[readScope(params, settings)];
    const type = readChoice(params['ruleType'], 'ruleType', PERMISSION_RULE_TYPES);
    const rules = readStringArray(params['rules'], 'rules');
    const known = readStringArray(params['known'], 'known');
    // Must be read before changeEntry: the live permission managers are given the rules from
    // before and after the change.
    const before = settings.merged.permissions?.[type] ?? [];
    // Without `known` the sent list replaces the present one. With it, the client says which rules
    // it had seen, and the two lists are merged.
    const change = (present: unknown) =>
      params['known'] === undefined ? rules : mergeRules(present, rules, known);
    settings.changeEntry({ scope, path: ['permissions', type], change });
    // These are the merged rules, not just the list written to the chosen scope. The client gets
    // them back as well, so the answer can differ from what it sent.
    const after = settings.merged.permissions?.[type] ?? [];
    // User settings concern every open session. For another scope, only the sessions that
    // findSessionsWithSettings picks out for these settings are told.
    const followers =
      scope === SettingScope.User
        ? agent.sessions.values()
        : findSessionsWithSettings(agent.sessions, settings);
    syncLivePermissionManagers(followers, type, before, after);
    return { rules: after };
  },
};

/** Of two clients that change a list at the same time, none takes back what the other has done. */
function mergeRules(present: unknown, rules: readonly string[], known: readonly string[]) {
  // Take known [a, b] and rules [a, c]. If the file now holds [a, b, x], the result is [a, c, x]:
  // b was removed by this client, and x was added by another. If it holds [b, x], another client
  // has removed a, and the result is [c, x]. A present value that is no array counts as empty.
  const now: unknown[] = Array.isArray(present) ? present : [];
  const ofOthers = now.filter(rule => ![...known, ...rules].some(each => each === rule));
  return [...rules.filter(rule => now.includes(rule) || !known.includes(rule)), ...ofOthers];
}

const PERMISSION_RULE_TYPES: readonly PermissionRuleType[] = ['allow', 'ask', 'deny'];

/** That of the program's texts, and with `syncOutputLanguage` also that of the model's answers. */
export async function writeLanguage(params: ExtParams): Promise<void> {
  const known = getLanguageSettingsOptions().map(({ value }) => value);
  const language = readChoice(params['language'], 'language', known);
  const settings = openSettings(params);
  // Written to the user scope, whatever scope the request may name. The running program switches
  // only afterwards, so an error here leaves its language alone.
  settings.setValues([
    { scope: SettingScope.User, key: 'general.language', value: language },
    ...(params['syncOutputLanguage'] === true
      ? [{ scope: SettingScope.User, key: 'general.outputLanguage', value: language }]
      : []),
  ]);
  await setLanguageAsync(language);
}

/** Sessions know more than the process, which has loaded nothing for itself. */
function findConfig(agent: TarnAgent, params: ExtParams): Config {
  // The first session whose target folder equals the requested one wins, then the first session of
  // all, and last the agent's own config. The answer may therefore come from the config of another
  // folder. `resolve` makes the path absolute and drops a trailing slash, since the comparison is
  // by exact text.
  const configs = Array.from(agent.sessions.values(), ({ config }) => config);
  const folder = resolve(readFolder(params));
  const ofFolder = configs.find(config => config.getTargetDir() === folder);
  return ofFolder ?? configs[0] ?? agent.workspaceMcp.config;
}

const logger = createDebugLogger('ACP');
