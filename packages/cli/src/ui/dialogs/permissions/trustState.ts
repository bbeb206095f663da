// What the trust dialog starts from, and what a choice leads to. Both interfaces use these functions.
import { ApprovalMode } from '@tarn-code/core/config/approvalMode';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { updateSessionMcpServers } from '../../../config/mcpServers/sessionMcpServers.ts';
import type { Settings } from '../../../config/settingsSchema/settingsSchema.ts';
import { isWorkspaceTrusted, loadTrustedFolders } from '../../../config/trust/trustedFolders.ts';
import { TrustLevel } from '../../../config/trust/trustRules.ts';
import { applySettingsChange } from '../../../config/watchers/settingsActions.ts';
import { t } from '../../../i18n/translate.ts';
import type { InterfaceSession } from '../../conversation/interfaceSession.ts';

export interface TrustState {
  /** Stored for exactly this folder. */
  currentTrustLevel?: TrustLevel;
  isInheritedTrustFromParent: boolean;
  isInheritedTrustFromIde: boolean;
}

export function getInitialTrustState(settings: { merged: Settings }, cwd: string): TrustState {
  const currentTrustLevel = loadTrustedFolders().rules.find(({ path }) => path === cwd)?.trustLevel;
  const { isTrusted, source } = isWorkspaceTrusted(settings.merged, undefined, cwd);
  const isInherited =
    isTrusted === true && (!currentTrustLevel || currentTrustLevel === TrustLevel.DO_NOT_TRUST);
  return {
    ...(currentTrustLevel && { currentTrustLevel }),
    isInheritedTrustFromParent: isInherited && source === 'file',
    isInheritedTrustFromIde: isInherited && source === 'ide',
  };
}

/** Gives what the user has to know. A no counts at once, a yes for settings only from the next start. */
export async function changeTrust(
  session: Pick<InterfaceSession, 'starting' | 'settingsFrontEnd'>,
  level: TrustLevel,
): Promise<string> {
  const { config, settings } = session.starting;
  const folder = config.getTargetDir();
  const wasTrusted = config.isTrustedFolder() === true;
  const folders = loadTrustedFolders();
  if (level !== TrustLevel.DO_NOT_TRUST) {
    folders.setValue(folder, level);
    if (wasTrusted) return t('You trust this folder.');
    // Servers take their time, and may fail.
    const starts = [config.reinitializeLsp(), updateSessionMcpServers(config, settings)];
    for (const start of starts) {
      start.catch(error => session.settingsFrontEnd.notify('warning', getErrorMessage(error)));
    }
    return t(
      'You trust this folder. Its servers may start now, its settings and hooks count from the next start on. To go on with this session then: tarn --resume {{id}}',
      { id: config.getSessionId() },
    );
  }
  let problem = '';
  try {
    folders.setValue(folder, level);
  } catch (error) {
    folders.setValueInMemory(folder, level);
    problem = t('Only for this session, since it could not be saved: {{message}}', {
      message: getErrorMessage(error),
    });
  }
  await leaveProjectOut(session);
  return [t('You do not trust this folder. Nothing of it runs any more.'), problem]
    .filter(Boolean)
    .join('\n');
}

/** Everything that the project has brought into the running session goes. */
async function leaveProjectOut({
  starting,
  settingsFrontEnd,
}: Pick<InterfaceSession, 'starting' | 'settingsFrontEnd'>): Promise<void> {
  const { config, settings } = starting;
  config.setApprovalMode(ApprovalMode.DEFAULT);
  const { path, settings: previous } = settings.workspace;
  settings.withdrawTrust();
  const changedKeys = [...new Set([...Object.keys(previous), ...PROJECT_KEYS])];
  await applySettingsChange({ ...starting, folder: config.getTargetDir() }, settingsFrontEnd, [
    { scope: 'Workspace', path, changeType: 'modified', changedKeys, previous },
  ]);
  await settingsFrontEnd.reloadCommands?.();
  await config.reinitializeLsp();
}

/** Projects bring these in other files too. */
const PROJECT_KEYS = ['env', 'mcpServers', 'permissions', 'hooks'];
