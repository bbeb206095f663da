import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { readEntryStatus } from '../utils/files/fileStatus.ts';
import { getRealPath, isSubpath } from '../utils/paths/paths.ts';
import { findGitRoot } from './gitFolders.ts';

/**
 * The outermost repository that lies between a folder and one below it, and was cloned into the repository of the
 * first: the work of others. A folder that is no repository, such as `~/work`, stands for all that it holds.
 */
export function findInnerClone(folder: string, below: string): string | undefined {
  const own = findGitRoot(folder);
  // Some keep their whole home folder in a repository.
  if (own === undefined || [homedir(), getRealPath(homedir())].includes(own)) return undefined;
  let clone: string | undefined;
  for (
    let root = findGitRoot(below);
    root !== undefined && root !== own && isSubpath(own, root);
    root = findGitRoot(dirname(root))
  ) {
    if (isClone(root)) clone = root;
  }
  return clone;
}

/** The `.git` of a submodule or a worktree is a file. */
export function isClone(root: string): boolean {
  return readEntryStatus(join(root, '.git/HEAD')) !== undefined;
}
