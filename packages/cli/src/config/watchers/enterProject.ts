import { areToolsInUse } from '@tarn-code/core/agents/background/backgroundWork';
import type { Config } from '@tarn-code/core/config/config';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { mayRunProjectCode } from '@tarn-code/core/config/trustVerdict';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { bindServersToFolder } from '@tarn-code/core/mcp/mcpRefresh';
import { withdrawProjectSkills } from '@tarn-code/core/skills/skillSideEffects';
import { t } from '../../i18n/translate.ts';
import { describeWaitingServers } from '../mcpServers/waitingServers.ts';
import type { Settings } from '../settingsSchema/settingsSchema.ts';
import { applySettingsChange } from './settingsActions.ts';
import { collectChangedKeys, type SettingsChangeEvent } from './settingsWatcher.ts';
import type { WatchedSession, WatcherFrontEnd } from './startWatchers.ts';

/**
 * A session that goes on in another project leaves behind what the last one has brought: its settings,
 * rules, hooks, variables and servers. It gets those of the new one, as if it had been started there.
 */
export async function enterProject(
  session: WatchedSession,
  frontEnd: WatcherFrontEnd,
  from: string,
): Promise<void> {
  const { config, settings } = session;
  const folder = config.getTargetDir();
  const before = settings.merged;
  const { settings: last } = settings.workspace;
  keepRestrictionsForAgents(config, settings.isTrusted ? last : {});
  withdrawProjectSkills(config);
  bindServersToFolder(config, from);

  const isTrusted = mayRunProjectCode(config.isTrustedFolder());
  // From here on its trust decides about the hooks.
  config.settingsDir = folder;
  const isRead = settings.enterWorkspace(folder, isTrusted);
  const { path } = settings.workspace;
  if (!isRead && isTrusted) {
    frontEnd.notify('warning', t('{{path}} is ignored, because it can not be read.', { path }));
  }
  const apply = (changedKeys: string[], previous: Settings) => {
    const event: SettingsChangeEvent = {
      scope: 'Workspace',
      path,
      changeType: 'modified',
      changedKeys,
      previous,
    };
    return applySettingsChange({ ...session, folder }, frontEnd, [event]);
  };
  const { settings: own } = settings.workspace;
  const changed = collectChangedKeys(before, settings.merged).filter(
    key => !/^mcp|^context\.includeDirectories/.test(key),
  );
  // What is wrong in a file that does not count is not worth a word.
  await apply([...changed, ...PROJECT_KEYS], isTrusted ? {} : own);
  // What the user has added in another way stays.
  const workspace = config.getWorkspaceContext();
  for (const each of getIncludedFolders(before, from)) workspace.removeDirectory(each);
  for (const each of getIncludedFolders(settings.merged, folder)) workspace.addDirectory(each);
  // Servers may take long to start, and the user can go on without them.
  apply(['mcpServers'], own)
    .then(() => {
      if (frontEnd.askAboutServers) return frontEnd.askAboutServers();
      const waiting = describeWaitingServers(config);
      if (waiting) frontEnd.notify('warning', waiting);
    })
    .catch(error => logger.warn('The tool servers of the new project are missing:', error));
}

/** Projects bring these in other files too. */
const PROJECT_KEYS = ['env', 'permissions', 'hooks'];

function getIncludedFolders({ context }: Settings, base: string): string[] {
  return (context?.includeDirectories ?? []).map(it => Storage.resolvePath(it, base));
}

/** Agents stay where they began, and what the project forbids them holds until the session ends. */
function keepRestrictionsForAgents(config: Config, { permissions }: Settings): void {
  // A command asks no more once it runs.
  if (!areToolsInUse(config)) return;
  const manager = config.getPermissionManager();
  for (const type of ['deny', 'ask'] as const) {
    for (const rule of permissions?.[type] ?? []) manager?.addSessionRule(rule, type);
  }
}

const logger = createDebugLogger('WATCHERS');
