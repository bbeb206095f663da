// What the trust dialog starts from, and what a choice leads to. Both interfaces use these functions.
import { ApprovalMode } from '@tarn-code/core/config/approvalMode';
import { takeInProject } from '@tarn-code/core/sessions/lifecycle/changeFolder';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { Settings } from '../../../config/settingsSchema/settingsSchema.ts';
import { isWorkspaceTrusted, loadTrustedFolders } from '../../../config/trust/trustedFolders.ts';
import { TrustLevel } from '../../../config/trust/trustRules.ts';
import { t } from '../../../i18n/translate.ts';
import type { InterfaceSession } from '../../conversation/interfaceSession.ts';

export interface TrustState {
  /** Stored for exactly this folder. */
  currentTrustLevel?: TrustLevel;
  isInheritedTrustFromParent: boolean;
  isInheritedTrustFromIde: boolean;
}

export function getInitialTrustState(settings: { merged: Settings }, cwd: string): TrustState {
  // Only a rule with exactly this path counts here. A rule for a parent folder shows up through
  // `isWorkspaceTrusted` instead.
  const currentTrustLevel = loadTrustedFolders().rules.find(({ path }) => path === cwd)?.trustLevel;
  const { isTrusted, source } = isWorkspaceTrusted(settings.merged, undefined, cwd);
  // Trust is inherited when the folder counts as trusted though its own rule is absent or says the
  // opposite. With no rule of its own and a result of `true` from `file`, only
  // `isInheritedTrustFromParent` is set.
  const isInherited =
    isTrusted === true && (!currentTrustLevel || currentTrustLevel === TrustLevel.DO_NOT_TRUST);
  return {
    ...(currentTrustLevel && { currentTrustLevel }),
    isInheritedTrustFromParent: isInherited && source === 'file',
    isInheritedTrustFromIde: isInherited && source === 'ide',
  };
}

/** Gives what the user has to know. */
export async function changeTrust(
  { starting, settingsFrontEnd }: Pick<InterfaceSession, 'starting' | 'settingsFrontEnd'>,
  level: TrustLevel,
): Promise<string> {
  const { config } = starting;
  const folder = config.getTargetDir();
  // Taken before the new rule is stored, so that it tells how the session has run until now.
  const wasTrusted = config.isTrustedFolder() === true;
  const folders = loadTrustedFolders();
  // The session comes to the project once more, and gets what counts now.
  const enterAnew = async () => {
    // The order matters: the system instruction is refreshed last, after the project and the
    // commands are up to date.
    await takeInProject(config, folder);
    await settingsFrontEnd.reloadCommands?.();
    await config.getLlmClient()?.refreshSystemInstruction();
  };
  if (level !== TrustLevel.DO_NOT_TRUST) {
    folders.setValue(folder, level);
    // A session that was trusted already has nothing to take in again. If saving throws, the error
    // goes to the caller and this step is not reached.
    if (!wasTrusted) await enterAnew();
    return t('You trust this folder.');
  }
  let problem = '';
  try {
    // Distrust has to take hold even when it can't be written, so a failed save falls back to a
    // rule in memory, and the answer gets a second line that says so.
    folders.setValue(folder, level);
  } catch (error) {
    folders.setValueInMemory(folder, level);
    problem = t('Only for this session, since it could not be saved: {{message}}', {
      message: getErrorMessage(error),
    });
  }
  // The approval mode goes back to the default before the project is entered again, so no looser
  // mode outlives the trust.
  config.setApprovalMode(ApprovalMode.DEFAULT);
  await enterAnew();
  return [t('You do not trust this folder. Nothing of it runs any more.'), problem]
    .filter(Boolean)
    .join('\n');
}
