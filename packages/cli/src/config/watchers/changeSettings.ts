import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage, hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import type { SettingScope } from '../settings/settings.ts';
import { isSoundSettingsFile } from '../settings/settingsWriter.ts';
import { applySettingsChange } from './settingsActions.ts';
import type { SettingsChangeEvent } from './settingsWatcher.ts';
import type { WatchedSession, WatcherFrontEnd } from './startWatchers.ts';

export interface SettingsChange {
  scope: Extract<SettingScope, 'User' | 'Workspace'>;
  /** The dotted keys that `save` writes. */
  keys: readonly string[];
  /** Fails when nothing could be saved. */
  save: () => void;
}

/** Saves what the user has chosen, and lets the running session follow, as it follows the files. */
export async function changeSettings(
  session: WatchedSession,
  frontEnd: WatcherFrontEnd,
  { scope, keys, save }: SettingsChange,
): Promise<void> {
  const { config, settings } = session;
  const { path, settings: before } = settings.forScope(scope);
  const previous = structuredClone(before);
  try {
    save();
  } catch (error) {
    logger.error('Settings were not saved:', error);
    throw new Error(describeFailedSave(path, error));
  }
  const event: SettingsChangeEvent = {
    scope,
    path,
    previous,
    changeType: 'modified',
    changedKeys: [...keys],
  };
  await applySettingsChange({ ...session, folder: config.getTargetDir() }, frontEnd, [event]);
}

/** What the user can do about it comes first: some dialogs have one row for it. */
function describeFailedSave(path: string, error: unknown): string {
  if (hasErrorCode(error, 'EACCES', 'EPERM', 'EROFS')) {
    return `Make ${path} and its folder writable first: nothing could be saved there.`;
  }
  if (hasErrorCode(error, 'ENOSPC', 'EDQUOT')) {
    return `Free some room on the disk first: ${path} could not be saved.`;
  }
  if (!isSoundSettingsFile(path)) {
    return `Correct the mistake in ${path} first: nothing was saved there.`;
  }
  return getErrorMessage(error);
}

const logger = createDebugLogger('SETTINGS');
