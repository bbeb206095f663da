import { Storage } from '@tarn-code/core/config/storage/storage';
import type { Settings } from './settingsSchema/settingsSchema.ts';

/** Has sessions and logs lie where the settings want them, for the whole process. */
export function applyRuntimeFolder(settings: Settings, workingDir: string): void {
  const folder = settings.advanced?.runtimeOutputDir;
  if (folder) Storage.setRuntimeBaseDir(Storage.resolvePath(folder, workingDir));
}
