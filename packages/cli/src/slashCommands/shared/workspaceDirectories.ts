// The folders that a session may work in beside its own. Both interfaces use these functions.
import { realpathSync, statSync } from 'node:fs';
import type { Config } from '@tarn-code/core/config/config';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { isSubpath } from '@tarn-code/core/utils/paths/paths';
import { removeListEntries } from '../../config/settings/removeListEntries.ts';
import type { LoadedSettings } from '../../config/settings/settings.ts';
import { keepIncludedFolder } from '../../config/trust/includedFolders.ts';
import { t } from '../../i18n/translate.ts';

/** An empty error: there is nothing to add, and nothing to say. */
export type DirectoryCheck = { resolved: string } | { error: string };

export function validateWorkspaceDirectory(
  text: string,
  currentDirectories: readonly string[],
  baseDirectory: string,
): DirectoryCheck {
  const typed = text.trim();
  if (!typed) return { error: '' };
  const path = Storage.resolvePath(typed, baseDirectory);
  const status = statSync(path, { throwIfNoEntry: false });
  if (!status) return { error: t('Directory does not exist.') };
  if (!status.isDirectory()) return { error: t('Path is not a directory.') };
  const resolved = getRealDirectory(path);
  if (currentDirectories.includes(resolved)) {
    return { error: t('This directory is already in the workspace.') };
  }
  const dir = currentDirectories.find(directory => isSubpath(directory, resolved));
  if (dir === undefined) return { resolved };
  return { error: t('Already covered by existing directory: {{dir}}', { dir }) };
}

function getRealDirectory(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    return path;
  }
}

/** The folder of the workspace that a text means, in whatever form it was typed. */
export function findExistingWorkspaceDirectory(
  text: string,
  directories: ReadonlySet<string>,
  baseDirectory: string,
): string | undefined {
  if (directories.has(text)) return text;
  const path = Storage.resolvePath(text, baseDirectory);
  return [path, getRealDirectory(path)].find(each => directories.has(each));
}

/** Counts at once. Says whether the project's settings keep it for the next session. */
export function addWorkspaceDirectory(
  config: Pick<Config, 'getWorkspaceContext' | 'getTargetDir'>,
  settings: LoadedSettings,
  directory: string,
): { isSaved: boolean } {
  const isSaved = settings.isTrusted && settings.workspaceSettingsActive;
  if (isSaved) {
    keepIncludedFolder(directory, config.getTargetDir(), true);
    // Only what the file itself has by now: the user's own folders mean nothing to others.
    const change = (present: unknown) => {
      const folders = Array.isArray(present) ? present : [];
      return folders.includes(directory) ? folders : [...folders, directory];
    };
    settings.changeEntry({ scope: 'Workspace', path: INCLUDED, change });
  }
  config.getWorkspaceContext().addDirectory(directory);
  return { isSaved };
}

/** False for a folder with which the session began. */
export function removeWorkspaceDirectory(
  config: Pick<Config, 'getWorkspaceContext' | 'getTargetDir'>,
  settings: LoadedSettings,
  directory: string,
): boolean {
  const workspace = config.getWorkspaceContext();
  if (workspace.isInitialDirectory(directory)) return false;
  const isMeant = (entry: unknown) =>
    typeof entry === 'string' &&
    getRealDirectory(Storage.resolvePath(entry, config.getTargetDir())) === directory;
  if (removeListEntries(settings, INCLUDED, isMeant)) {
    keepIncludedFolder(directory, config.getTargetDir(), false);
  }
  return workspace.removeDirectory(directory);
}

const INCLUDED = ['context', 'includeDirectories'];
