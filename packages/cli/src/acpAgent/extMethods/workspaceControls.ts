import {
  SERVE_CONTROL_EXT_METHODS,
  SERVE_STATUS_EXT_METHODS,
  SET_PERMISSION_RULES_METHOD,
} from '@tarn-code/acp-bridge/protocol/extMethods';
import { subagentGenerator } from '@tarn-code/core/agents/definitions/subagentGenerator';
import type { PermissionRuleType } from '@tarn-code/core/config/valueTypes';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { SettingScope } from '../../config/settings/settings.ts';
import { setLanguageAsync } from '../../i18n/translate.ts';
import { buildAcpPreflightCells } from '../status/preflight.ts';
import {
  buildWorkspaceProvidersStatus,
  buildWorkspaceSkillsStatus,
  buildWorkspaceToolsStatus,
} from '../status/workspaceDocuments.ts';
import type { TarnAgent } from '../tarnAgent.ts';
import { withWorkspaceConfig } from '../upkeep/workspaceWorker.ts';
import type { ExtHandlers, ExtParams } from './extHandler.ts';
import { readChoice, readFolder, readRequiredString, readStringArray } from './requestFields.ts';
import { openSettings, readScope, SCOPES } from './settingsScopes.ts';

const { userLanguage, workspaceAgentGenerate, workspaceModelProvidersReload } =
  SERVE_CONTROL_EXT_METHODS;
const { workspaceTools, workspaceSkills, workspaceProviders, workspacePreflight } =
  SERVE_STATUS_EXT_METHODS;

export const WORKSPACE_HANDLERS: ExtHandlers = {
  [workspaceTools]: async agent => buildWorkspaceToolsStatus(findConfig(agent)),
  [workspaceSkills]: async agent => buildWorkspaceSkillsStatus(findConfig(agent)),
  [workspaceProviders]: async agent => buildWorkspaceProvidersStatus(findConfig(agent)),
  [workspacePreflight]: agent => buildAcpPreflightCells(agent, findConfig(agent)),
  [workspaceAgentGenerate]: async (agent, params) => {
    const description = readRequiredString(params['description'], 'description');
    return withWorkspaceConfig(agent, readFolder(params), config =>
      subagentGenerator(description, config, agent.signal),
    );
  },
  async [workspaceModelProvidersReload](agent) {
    const outcomes = await Promise.allSettled(
      [...agent.sessions.values()].map(session => session.reloadModelProvidersFromDisk()),
    );
    const failures = outcomes.flatMap(it => (it.status === 'rejected' ? [it.reason] : []));
    for (const failure of failures) {
      logger.warn(`A session keeps its model providers: ${getErrorMessage(failure)}`);
    }
    return { configsFailed: failures.length };
  },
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
    const before = settings.merged.permissions?.[type] ?? [];
    settings.setValue(scope, `permissions.${type}`, rules, undefined, {
      throwOnWriteFailure: true,
    });
    syncLivePermissionManagers(agent, type, before, settings.merged.permissions?.[type] ?? []);
    return { rules: settings.merged.permissions?.[type] ?? [] };
  },
};

const PERMISSION_RULE_TYPES: readonly PermissionRuleType[] = ['allow', 'ask', 'deny'];

function syncLivePermissionManagers(
  { sessions }: TarnAgent,
  type: PermissionRuleType,
  before: readonly string[],
  after: readonly string[],
): void {
  for (const { config } of sessions.values()) {
    const manager = config.getPermissionManager();
    try {
      for (const rule of before) {
        if (!after.includes(rule)) manager?.removePersistentRule(rule, type);
      }
      for (const rule of after) {
        if (!before.includes(rule)) manager?.addPersistentRule(rule, type);
      }
    } catch (error) {
      logger.warn(`Failed to sync permission rules to a live session: ${getErrorMessage(error)}`);
    }
  }
}

/** That of the program's texts, and with `syncOutputLanguage` also that of the model's answers. */
export async function writeLanguage(params: ExtParams): Promise<void> {
  const language = readRequiredString(params['language'], 'language');
  const settings = openSettings(params);
  settings.setValues([
    { scope: SettingScope.User, key: 'general.language', value: language },
    ...(params['syncOutputLanguage'] === true
      ? [{ scope: SettingScope.User, key: 'general.outputLanguage', value: language }]
      : []),
  ]);
  await setLanguageAsync(language);
}

/** Sessions know more than the process, which has loaded nothing for itself. */
function findConfig(agent: TarnAgent) {
  return [...agent.sessions.values()][0]?.config ?? agent.workspaceMcp.config;
}

const logger = createDebugLogger('ACP');
