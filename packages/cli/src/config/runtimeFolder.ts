import { Storage } from '@tarn-code/core/config/storage/storage';
import { runtimeBaseContext } from '@tarn-code/core/runtime/asyncContexts';
import type { Settings } from './settingsSchema/settingsSchema.ts';

/** Has sessions and logs lie where the settings want them, for the whole process. */
export function applyRuntimeFolder(settings: Settings, workingDir: string): void {
  // The host of several sessions has said for each of them where its files lie.
  if (runtimeBaseContext.getStore()?.pinned) return;
  const folder = settings.advanced?.runtimeOutputDir;
  if (folder) Storage.setRuntimeBaseDir(Storage.resolvePath(folder, workingDir));
}

/** The same for what `run` does, and for no other session of this process. */
export function runInRuntimeFolder<Result>(
  settings: Settings,
  workingDir: string,
  run: () => Result,
): Result {
  const folder = process.env['TARN_RUNTIME_DIR'] || settings.advanced?.runtimeOutputDir;
  return Storage.runWithRuntimeBaseDir(folder, workingDir, run);
}
