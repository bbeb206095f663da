import { FatalConfigError } from '@tarn-code/core/utils/errors/fatalErrors';
import type { LoadedSettings, SettingsFile } from './settings/settings.ts';

/** The catalogue refuses an entry without an id; only here is known in which file it stands. */
export function assertModelEntriesHaveIds(settings: LoadedSettings): void {
  const { system, systemDefaults, user, workspace, isTrusted, workspaceSettingsActive } = settings;
  const files = [systemDefaults, user, system];
  if (isTrusted && workspaceSettingsActive) files.push(workspace);
  for (const file of files) checkFile(file);
}

function checkFile({ path, settings }: SettingsFile): void {
  for (const [provider, models] of Object.entries(settings.modelProviders ?? {})) {
    if (!Array.isArray(models)) continue;
    const index = models.findIndex(model => !model?.id);
    if (index >= 0) {
      throw new FatalConfigError(`${path}: modelProviders.${provider}[${index}] has no "id".`);
    }
  }
}
