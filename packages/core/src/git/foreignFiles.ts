/**
 * A repository may be made so that commands that only look into it show files from elsewhere on the
 * computer: its work tree is the home folder of its user, or `packed-refs` is a link to a key, which
 * git quotes as a line that it does not understand.
 */
import { existsSync, lstatSync, readdirSync, realpathSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { isSubpath } from '../utils/paths/paths.ts';
import type { GitSetting } from './gitConfigFile.ts';
import { type GitFolder, getCommonFolder, readTextIfPossible, resolveNamed } from './gitFolders.ts';

export function showsForeignFiles(folder: GitFolder, settings: readonly GitSetting[]): boolean {
  const top = getPlace(folder.workTree);
  const workTrees = settings.filter(({ name }) => name === 'core.worktree');
  if (workTrees.some(it => !isSubpath(top, getPlace(resolveNamed(folder.path, it.value))))) {
    return true;
  }
  // Git quotes what it does not understand in such a file.
  const quotes = ({ name, value }: GitSetting) =>
    /^(?:blame\.ignorerevsfile|core\.attributesfile)$/.test(name) &&
    (/^[~%:]/.test(value) || !isSubpath(top, getPlace(resolveNamed(top, value))));
  if (settings.some(quotes)) return true;
  const common = getCommonFolder(folder.path);
  return (
    !isOwnRepository(folder, common, workTrees.length > 0) ||
    [...new Set([folder.path, common])].some(hasLinkOut)
  );
}

/** What was committed elsewhere is as foreign as any file. */
function isOwnRepository(
  { path, workTree }: GitFolder,
  common: string,
  isNamedBySettings: boolean,
): boolean {
  const isWorktree = common !== path;
  if (isWorktree && getPlace(common) !== getPlace(join(path, '../..'))) {
    // Folders that lie together came together.
    return isSubpath(getPlace(workTree), getPlace(common));
  }
  const entry = join(workTree, '.git');
  const isInPlace = path === workTree || lstatSync(entry, { throwIfNoEntry: false })?.isDirectory();
  if (isInPlace || isNamedBySettings) return true;
  if (!isWorktree) return basename(getPlace(path)) !== '.git';
  const owner = resolveNamed(path, readTextIfPossible(join(path, 'gitdir'))?.trim() ?? '');
  // It may have been moved since.
  return !existsSync(owner) || getPlace(owner) === getPlace(entry);
}

/** Tools that share the folders of several checkouts link to files of a repository without one. */
function hasLinkOut(gitFolder: string): boolean {
  const top = getPlace(gitFolder);
  const worktrees = listNames(join(gitFolder, 'worktrees')).map(name => `worktrees/${name}`);
  const own = [...FOLDERS, ...worktrees].map(folder => join(gitFolder, folder));
  const stores = [...findStores(join(gitFolder, 'objects'))].map(store => join(store, 'info'));
  return [...own, ...stores, ...stores.map(info => join(info, 'commit-graphs'))].some(folder =>
    listLinks(folder).some(link => {
      const target = getPlace(link);
      const owner = dirname(target);
      const isShared = basename(owner) !== '.git' && existsSync(join(owner, 'objects'));
      return existsSync(link) && !isSubpath(top, target) && !isShared;
    }),
  );
}

const FOLDERS = [
  '',
  'info',
  'branches',
  'remotes',
  'rebase-merge',
  'rebase-apply',
  'sequencer',
] as const;

/** One folder of objects may name others, and these the next. */
function findStores(objects: string): Set<string> {
  const stores = new Set([objects]);
  // A set goes through what joins it on the way.
  for (const store of stores) {
    const alternates = readTextIfPossible(join(store, 'info/alternates')) ?? '';
    for (const line of alternates.split(/[\n\0]/)) {
      if (/^"|\uFFFD/.test(line) || stores.size > MAX_STORES) {
        throw new Error(`Only git knows what ${store} borrows.`);
      }
      if (line && !line.startsWith('#')) stores.add(resolve(getPlace(store), line));
    }
  }
  return stores;
}

const MAX_STORES = 50;

function listNames(folder: string): string[] {
  return existsSync(folder) ? readdirSync(folder) : [];
}

function listLinks(folder: string): string[] {
  if (!existsSync(folder)) return [];
  return readdirSync(folder, { withFileTypes: true })
    .filter(entry => entry.isSymbolicLink() && !NEVER_SHOWN.test(entry.name))
    .map(({ name }) => join(folder, name));
}

/** Many teams and users keep these elsewhere. */
const NEVER_SHOWN = /^(?:hooks|lfs|exclude)$/;

function getPlace(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return path;
  }
}
