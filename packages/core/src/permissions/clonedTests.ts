import { existsSync } from 'node:fs';
import { join, relative } from 'node:path';
import { listInnerClones } from '../git/innerClones.ts';
import { readFileStatus } from '../utils/files/fileStatus.ts';
import { findSearchedPlaces } from './usualCalls.ts';
import { isMember } from './workspaceMembers.ts';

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
  const { places, endsAt, foundIn, members } = searched;
  const isSearched = (clone: string) => {
    if (!foundIn && !members) return true;
    const path = relative(folder, clone).replaceAll('\\', '/');
    return (
      foundIn?.test(path) === true || (members !== undefined && isMember(path, folder, members))
    );
  };
  return places
    .flatMap(place => (isFolder(place) ? listInnerClones(place) : []))
    .filter(isSearched)
    .find(clone => !(endsAt && existsSync(join(clone, endsAt))) && readTrust?.(clone) !== true);
}

function isFolder(path: string): boolean {
  return readFileStatus(path)?.isDirectory() === true;
}
