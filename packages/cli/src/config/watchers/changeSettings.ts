import type { SettingScope } from '../settings/settings.ts';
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
  save();
  const event: SettingsChangeEvent = {
    scope,
    path,
    previous,
    changeType: 'modified',
    changedKeys: [...keys],
  };
  await applySettingsChange({ ...session, folder: config.getTargetDir() }, frontEnd, [event]);
}
