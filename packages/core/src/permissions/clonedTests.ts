import { existsSync } from 'node:fs';
import { join, relative } from 'node:path';
import { listInnerClones } from '../git/innerClones.ts';
import { readFileStatus } from '../utils/files/fileStatus.ts';
import { findSearchedPlaces } from './usualCalls.ts';

/**
 * A repository that was cloned into the project, whose code a test runner or a linter would find and run there. The
 * user's answer for the project says nothing of it, so he has to trust it by itself.
 */
export function findRunClone(
  command: string,
  folder: string,
  readTrust?: (folder: string) => boolean | undefined,
): string | undefined {
  const searched = findSearchedPlaces(command, folder);
  if (!searched) return undefined;
  const { places, endsAt, foundIn } = searched;
  const isSearched = (clone: string) =>
    foundIn?.test(relative(folder, clone).replaceAll('\\', '/')) ?? true;
  return places
    .flatMap(place => (isFolder(place) ? listInnerClones(place) : []))
    .filter(isSearched)
    .find(clone => !(endsAt && existsSync(join(clone, endsAt))) && readTrust?.(clone) !== true);
}

function isFolder(path: string): boolean {
  return readFileStatus(path)?.isDirectory() === true;
}
