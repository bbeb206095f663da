import { existsSync, readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { readEntryStatus } from '../utils/files/fileStatus.ts';
import { getRealPath, isSubpath } from '../utils/paths/paths.ts';
import {
  findFolderAbove,
  findGitRoot,
  getCommonFolder,
  resolveGitDirFromRoot,
} from './gitFolders.ts';

/**
 * The outermost repository that lies between a folder and one below it, and was cloned into the repository of the
 * first: the work of others. A folder that is no repository, such as `~/work`, stands for all that it holds.
 */
export function findInnerClone(folder: string, below: string): string | undefined {
  const own = findCheckout(folder);
  if (own === undefined || isOfHome(own)) return undefined;
  let clone: string | undefined;
  for (
    let root = findCheckout(below);
    root !== undefined && root !== own && isSubpath(own, root);
    root = findCheckout(dirname(root))
  ) {
    if (isClone(root)) clone = root;
  }
  return clone;
}

/**
 * The repositories that were cloned into the one of a folder and lie in it, however deep. Installed packages are many,
 * and looked after by others.
 */
export function listInnerClones(folder: string): string[] {
  const own = findCheckout(folder);
  if (own === undefined || isOfHome(own)) return [];
  const clones: string[] = [];
  const folders = [folder];
  for (const each of folders) {
    for (const name of listFolders(each)) {
      const path = join(each, name);
      if (isClone(path)) clones.push(path);
      else if (folders.length < MAX_FOLDERS) folders.push(path);
    }
  }
  return clones;
}

/** What lies near the top comes first. More would take longer than a glance. */
const MAX_FOLDERS = 3_000;
const LEFT_OUT: ReadonlySet<string> = new Set(['.git', '.tarn', '__pycache__', 'node_modules']);

function listFolders(folder: string): string[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
      .filter(entry => entry.isDirectory() && !LEFT_OUT.has(entry.name))
      .map(({ name }) => name);
  } catch {
    return [];
  }
}

/** Some keep their whole home folder in a repository. */
function isOfHome(root: string): boolean {
  return [homedir(), getRealPath(homedir())].includes(root);
}

/** The nearest folder at or above this one that is a repository, also one of another program than git. */
export function findCheckout(directory: string): string | undefined {
  return findFolderAbove(
    directory,
    folder => existsSync(join(folder, '.git')) || hasOtherStore(folder),
  );
}

/** Old versions of Subversion have a `.svn` in each folder, but a database in none. */
const OTHER_STORES = ['.hg', '.jj', '.sl', join('.svn', 'wc.db')];

function hasOtherStore(folder: string): boolean {
  return OTHER_STORES.some(name => existsSync(join(folder, name)));
}

/**
 * Submodules and worktrees belong to the repository around them, which holds what their `.git` names. That of a clone
 * made with `--separate-git-dir` leads elsewhere.
 */
export function isClone(root: string): boolean {
  // What such a repository brings may look like the `.git` of a submodule.
  if (hasOtherStore(root)) return true;
  const entry = join(root, '.git');
  const folder = resolveGitDirFromRoot(root);
  if (!folder || !readEntryStatus(join(folder, 'HEAD'))) return false;
  if (folder === entry) return true;
  const outer = findGitRoot(dirname(root));
  const outerFolder = outer && resolveGitDirFromRoot(outer);
  try {
    const store = getRealPath(getCommonFolder(folder));
    return !outerFolder || !isSubpath(getRealPath(getCommonFolder(outerFolder)), store);
  } catch {
    // Its files name a place that can't be one of git's own.
    return true;
  }
}
