import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import type { LoadedSettings } from '../config/settings/settings.ts';
import { loadSettings, recoveryWarning } from '../config/settings/settingsLoader.ts';

/** For commands that start no session, which would tell that a rule of the user is gone with a damaged file. */
export function loadCommandSettings(): LoadedSettings {
  const settings = loadSettings();
  if (settings.wasRecovered) writeStderrLine(recoveryWarning(settings));
  return settings;
}
