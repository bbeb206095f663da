import { accessSync, constants } from 'node:fs';
import type { PermissionOption } from '@agentclientprotocol/sdk';
import type { Config } from '@tarn-code/core/config/config';
import { worksForChat } from '@tarn-code/core/sessions/worksForChat';
import { ToolConfirmationOutcome } from '@tarn-code/core/tools/base/toolTypes';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import type { LoadedSettings } from '../../config/settings/settings.ts';
import { hasWorkspaceSettings } from '../../config/settings/settingsPaths.ts';

/** In which settings the rule of an "always" answer can be kept. */
export interface PermissionPersistencePolicy {
  allowProjectPersistence: boolean;
  allowUserPersistence: boolean;
}

export function findPersistencePolicy(session: {
  config: Pick<Config, 'getTargetDir' | 'getSessionSourceType'>;
  settings: Pick<LoadedSettings, 'user'>;
  managedConversation: object | undefined;
}): PermissionPersistencePolicy {
  const { config, settings, managedConversation } = session;
  return {
    // A folder that the daemon has made for one conversation is no project.
    allowProjectPersistence: !managedConversation && hasWorkspaceSettings(config.getTargetDir()),
    // What a chat allows must not reach into the other projects of the machine's owner.
    allowUserPersistence: !worksForChat(config) && isWritable(settings.user.path),
  };
}

export function filterPermissionPersistenceOptions(
  options: readonly PermissionOption[],
  { allowProjectPersistence, allowUserPersistence }: PermissionPersistencePolicy,
): PermissionOption[] {
  const { ProceedAlwaysProject, ProceedAlwaysUser } = ToolConfirmationOutcome;
  return options.filter(({ optionId }) => {
    if (optionId === ProceedAlwaysProject) return allowProjectPersistence;
    return optionId !== ProceedAlwaysUser || allowUserPersistence;
  });
}

/** Some have their settings made by another program, and can't change them by hand. */
function isWritable(path: string): boolean {
  try {
    accessSync(path, constants.W_OK);
    return true;
  } catch (error) {
    return hasErrorCode(error, 'ENOENT');
  }
}
