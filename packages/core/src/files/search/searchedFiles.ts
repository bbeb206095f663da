import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import path from 'node:path';
import { findGitRoot } from '../../git/gitFolders.ts';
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
  /** Names symbolic links as well. They are never followed. */
  withLinks?: boolean;
  signal?: AbortSignal;
}

/** All files below a folder, in no order. What can't be read is left out. */
export async function findFiles(
  folder: string,
  { isIgnored, withLinks = false, signal }: FindFilesOptions,
): Promise<string[]> {
  const files: string[] = [];
  const folders = [folder];
  while (folders.length > 0) {
    signal?.throwIfAborted();
    const batch = folders.splice(-FOLDERS_AT_ONCE);
    for (const entry of (await Promise.all(batch.map(readFolder))).flat()) {
      if (entry.name === GIT_NAME) continue;
      const file = path.join(entry.parentPath, entry.name);
      if (entry.isDirectory()) {
        if (!isIgnored(file + path.sep)) folders.push(file);
      } else if (entry.isFile() || (withLinks && entry.isSymbolicLink())) {
        if (!isIgnored(file)) files.push(file);
      }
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
    for (const entry of await readFolder(folders[index]!)) {
      if (entry.name === GIT_NAME) continue;
      const file = path.join(entry.parentPath, entry.name) + (entry.isDirectory() ? path.sep : '');
      if (isIgnored(file)) {
        if (!isHidden(file)) ignored.push(file);
      } else if (entry.isDirectory()) folders.push(file);
    }
  }
  return ignored;
}

async function readFolder(folder: string): Promise<Dirent[]> {
  return await readdir(folder, { withFileTypes: true }).catch(() => []);
}

/** With more, judging what was found would hold up key presses. */
const FOLDERS_AT_ONCE = 16;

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
