import { Storage } from '@tarn-code/core/config/storage/storage';
import { runInRuntimeFolder } from '../../config/runtimeFolder.ts';
import { loadSettings } from '../../config/settings/settingsLoader.ts';
import type { Settings } from '../../config/settingsSchema/settingsSchema.ts';

/** Where the sessions of a workspace lie. The agent goes by the same rule, or neither finds what the other writes. */
export function getServeRuntimeBaseDir(workspaceCwd: string, isTrusted: boolean): string {
  return runInRuntimeFolder(readSettings(workspaceCwd, isTrusted), workspaceCwd, () =>
    Storage.getRuntimeBaseDir(),
  );
}

/** A file that is broken at the moment must not keep a project from being served. */
function readSettings(workspaceCwd: string, isTrusted: boolean): Settings {
  try {
    return loadSettings(workspaceCwd, {
      skipLoadEnvironment: true,
      skipWorkspaceSettings: !isTrusted,
      workspaceTrusted: isTrusted,
    }).merged;
  } catch {
    return isTrusted ? readSettings(workspaceCwd, false) : {};
  }
}
