import { LoadedSettings, type SettingsFile } from './settings.ts';

/** Settings of nothing, for reading only: there is no file to write. */
export function createMinimalSettings(): LoadedSettings {
  const file: SettingsFile = { path: '', settings: {}, originalSettings: {}, rawJson: '{}' };
  return new LoadedSettings(file, file, file, file, false, new Set(), []);
}
