/**
 * A repository may be made so that commands that only look into it show files from elsewhere on the
 * computer: its work tree is the home folder of its user, or `packed-refs` is a link to a key, which
 * git quotes as a line that it does not understand.
 */
import { existsSync, lstatSync, readdirSync, realpathSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';
import { isSubpath } from '../utils/paths/paths.ts';
import type { GitSetting } from './gitConfigFile.ts';
import { type GitFolder, getCommonFolder, readTextIfPossible, resolveNamed } from './gitFolders.ts';

/** `isForeign` is a folder that nobody trusts. */
export function showsForeignFiles(
  folder: GitFolder,
  settings: readonly GitSetting[],
  isForeign = false,
): boolean {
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
  // By its links, a branch can be that of the repository whose objects are borrowed.
  const hasForeignBranch = () =>
    borrowsObjects(folder) && BRANCH_FOLDERS.some(hasLinkBelow(common));
  return (
    !isOwnRepository(folder, settings, isForeign) ||
    [...new Set([folder.path, common])].some(hasLinkOut) ||
    hasForeignBranch()
  );
}

/** Whether git also finds the objects of a repository that did not come with this one. */
export function borrowsObjects({ path, workTree }: GitFolder): boolean {
  const common = getCommonFolder(path);
  const own = [workTree, common].map(getPlace);
  const isForeign = (link: string) => {
    const target = getPlace(link);
    const isOwn = own.some(place => isSubpath(place, target));
    return existsSync(link) && !isOwn && !isSharedCheckout(getPlace(common), target);
  };
  return [...findStores(join(common, 'objects'))].some(store =>
    [store, ...listLinks(store), ...listLinks(join(store, 'pack'))].some(isForeign),
  );
}

const BRANCH_FOLDERS = ['refs', 'logs', 'worktrees'] as const;

function hasLinkBelow(gitFolder: string): (name: string) => boolean {
  return name => {
    const folder = join(gitFolder, name);
    if (!existsSync(folder)) return false;
    const entries = readdirSync(folder, { recursive: true, withFileTypes: true });
    return entries.some(entry => entry.isSymbolicLink());
  };
}

/** What was committed elsewhere is as foreign as any file. */
function isOwnRepository(
  { path, workTree }: GitFolder,
  settings: readonly GitSetting[],
  isForeign: boolean,
): boolean {
  const common = getCommonFolder(path);
  const isWorktree = common !== path;
  if (isWorktree && getPlace(common) !== getPlace(join(path, '../..'))) {
    // Folders that lie together came together.
    return isSubpath(getPlace(workTree), getPlace(common));
  }
  const entry = join(workTree, '.git');
  const isInPlace = path === workTree || lstatSync(entry, { throwIfNoEntry: false })?.isDirectory();
  if (isInPlace || settings.some(({ name }) => name === 'core.worktree')) return true;
  if (!isWorktree) {
    // Nothing in there says to which folder it belongs, and anybody can name it in a file.
    if (isForeign && !isSubpath(getPlace(workTree), getPlace(path))) return false;
    // A bare one belongs to no folder, unless it came along in there.
    const isBare = settings.some(
      it => it.name === 'core.bare' && !/^(?:false|no|off|0)$/i.test(it.value),
    );
    const isUsual = !isBare || isSubpath(getPlace(workTree), getPlace(path));
    return isUsual && basename(getPlace(path)) !== '.git';
  }
  const owner = resolveNamed(path, readTextIfPossible(join(path, 'gitdir'))?.trim() ?? '');
  // It may have been moved since.
  return !existsSync(owner) || getPlace(owner) === getPlace(entry);
}

function hasLinkOut(gitFolder: string): boolean {
  const top = getPlace(gitFolder);
  const worktrees = listNames(join(gitFolder, 'worktrees')).map(name => `worktrees/${name}`);
  const own = [...FOLDERS, ...worktrees].map(folder => join(gitFolder, folder));
  const stores = [...findStores(join(gitFolder, 'objects'))].map(store => join(store, 'info'));
  return [...own, ...stores, ...stores.map(info => join(info, 'commit-graphs'))].some(folder =>
    listLinks(folder).some(link => {
      const target = getPlace(link);
      return existsSync(link) && !isSubpath(top, target) && !isSharedCheckout(top, target);
    }),
  );
}

/** `repo` keeps what its many checkouts share in a folder above all of them. */
function isSharedCheckout(gitFolder: string, target: string): boolean {
  const [, root] = /^(.*)[\\/]\.repo[\\/]project/s.exec(target) ?? [];
  return root !== undefined && isSubpath(root, gitFolder);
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
