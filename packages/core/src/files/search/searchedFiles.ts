import { type Dirent, readdirSync } from 'node:fs';
import path from 'node:path';
import { findGitRoot } from '../../git/gitFolders.ts';
import { createPauses } from '../../utils/async/pauses.ts';
import { FileDiscoveryService, type FileFilteringOptions } from '../fileDiscoveryService.ts';
import type { IsIgnored } from '../ignoreRules.ts';

/** One place to look in. It is plain data, so that a worker can be told. */
export interface SearchedPlace extends Required<FileFilteringOptions> {
  /** A folder or a file. */
  path: string;
  isFolder: boolean;
  /** The workspace folder whose ignore files count; none outside of the workspace. */
  ignoreRoot: string | undefined;
}

export interface FindFilesOptions {
  isIgnored: IsIgnored;
  /** Asked first, because rules cost more. */
  isWanted?: (file: string) => boolean;
  /** Names symbolic links as well. They are never followed. */
  withLinks?: boolean;
  signal?: AbortSignal;
}

/** All files below a folder, in no order. What can't be read is left out. */
export async function findFiles(
  folder: string,
  { isIgnored, isWanted = () => true, withLinks = false, signal }: FindFilesOptions,
): Promise<string[]> {
  const files: string[] = [];
  const folders = [folder];
  const breathe = createPauses();
  for (let current = folders.pop(); current !== undefined; current = folders.pop()) {
    signal?.throwIfAborted();
    const start = current.endsWith(path.sep) ? current : current + path.sep;
    for (const entry of readFolder(current)) {
      if (entry.name === GIT_NAME) continue;
      const file = start + entry.name;
      if (entry.isDirectory()) {
        if (!isIgnored(file + path.sep)) folders.push(file);
      } else if (entry.isFile() || (withLinks && entry.isSymbolicLink())) {
        if (isWanted(file) && !isIgnored(file)) files.push(file);
      }
      const pause = breathe();
      if (pause) await pause;
      signal?.throwIfAborted();
    }
  }
  return files;
}

/**
 * What Git ignores below a place, from the top down, folders with a separator at their end. Only so
 * many folders are looked into: this is for a hint.
 */
export async function findIgnoredEntries(place: SearchedPlace): Promise<string[]> {
  if (!place.isFolder || !place.respectGitIgnore) return [];
  const isIgnored = createIgnoreCheck(place);
  // Who hides files from the agent doesn't want them named.
  const isHidden = createIgnoreCheck({ ...place, respectGitIgnore: false });
  const ignored: string[] = [];
  const folders = [place.path];
  for (let index = 0; index < Math.min(folders.length, MAX_HINT_FOLDERS); index++) {
    for (const entry of readFolder(folders[index]!)) {
      if (entry.name === GIT_NAME) continue;
      const file = path.join(entry.parentPath, entry.name) + (entry.isDirectory() ? path.sep : '');
      if (isIgnored(file)) {
        if (!isHidden(file)) ignored.push(file);
      } else if (entry.isDirectory()) folders.push(file);
    }
  }
  return ignored;
}

/** Five times as fast as asking for each folder and waiting for it. */
function readFolder(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}

const MAX_HINT_FOLDERS = 200;

/** A linked worktree has a file of this name. */
const GIT_NAME = '.git';

/** The service must be that of the place's `ignoreRoot`. */
export function createIgnoreCheck(
  place: SearchedPlace,
  service: FileDiscoveryService = new FileDiscoveryService(place.ignoreRoot ?? place.path, place),
): IsIgnored {
  return service.look({
    respectGitIgnore: place.respectGitIgnore,
    respectTarnIgnore: place.respectTarnIgnore && place.ignoreRoot !== undefined,
  });
}

/** A user who names an ignored folder, such as a library's, wants to see what is in it. */
export function isIgnoredByGit({ path: target, isFolder, ignoreRoot }: SearchedPlace): boolean {
  // Outside of the workspace only the rules of a repository reach further than their own folder.
  const root = ignoreRoot ?? findGitRoot(path.dirname(target));
  if (root === undefined) return false;
  const service = new FileDiscoveryService(root);
  const file = isFolder ? target + path.sep : target;
  return service.shouldIgnoreFile(file, { respectTarnIgnore: false });
}
