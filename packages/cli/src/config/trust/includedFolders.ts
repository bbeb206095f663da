/**
 * A project may name further folders of its own as part of the workspace. What lies outside of the
 * project, such as the user's home folder, belongs to it only when the user has said so.
 */
import { realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { isSubpath } from '@tarn-code/core/utils/paths/paths';
import { findProjectRoot } from '../environment/environmentFiles.ts';
import type { Settings } from '../settingsSchema/settingsSchema.ts';
import { ProjectAnswers } from './projectAnswers.ts';

const answers = new ProjectAnswers('included-folders.json');

/** The folders that a project names and may not open, as they are written. */
export function findForeignFolders(ofProject: Settings, projectFolder: string): string[] {
  const folders = ofProject.context?.includeDirectories;
  if (!Array.isArray(folders)) return [];
  return folders.filter(
    folder =>
      typeof folder === 'string' && !isOpen(toRealPath(folder, projectFolder), projectFolder),
  );
}

export function withoutForeignFolders(ofProject: Settings, projectFolder: string): Settings {
  const foreign = findForeignFolders(ofProject, projectFolder);
  if (foreign.length === 0) return ofProject;
  const remaining = ofProject.context?.includeDirectories?.filter(it => !foreign.includes(it));
  return { ...ofProject, context: { ...ofProject.context, includeDirectories: remaining } };
}

/** The user himself has added the folder, or removed it. */
export function keepIncludedFolder(
  folder: string,
  projectFolder: string,
  isIncluded: boolean,
): void {
  const real = toRealPath(folder, projectFolder);
  if (isIncluded !== isOpen(real, projectFolder)) answers.keep(projectFolder, real, isIncluded);
}

function isOpen(folder: string, projectFolder: string): boolean {
  const root = toRealPath(findProjectRoot(projectFolder), projectFolder);
  // Some keep the files of their home folder in a repository.
  const isHome = isSubpath(root, toRealPath(homedir(), projectFolder));
  const own = isHome ? toRealPath(projectFolder, projectFolder) : root;
  return isSubpath(own, folder) || answers.get(projectFolder, folder) === true;
}

/** A project may bring a link to any place. */
function toRealPath(folder: string, base: string): string {
  const path = Storage.resolvePath(folder, base);
  try {
    return realpathSync.native(path);
  } catch {
    return path;
  }
}
