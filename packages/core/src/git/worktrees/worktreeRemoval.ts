/** Removes worktrees that hold the code of strangers. Nothing is deleted through a symbolic link. */
import { existsSync, lstatSync, realpathSync } from 'node:fs';
import { readdir, readFile, rm, unlink } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { foldCase, getRealPath } from '../../utils/paths/paths.ts';
import { runStrictGit } from '../strictGit.ts';

export interface WorktreeRelease {
  /** The path was there. */
  existed: boolean;
  /** It was there, and is gone. */
  freed: boolean;
  /** Why it is still there. */
  reason?: string;
}

/** Removes the worktree of a review, and says whether it is gone. */
export async function releaseWorktree(
  path: string,
  repository: string = process.cwd(),
  timeoutMs?: number,
): Promise<WorktreeRelease> {
  const link = redirectedAncestor(dirname(path), repository);
  if (link !== undefined) {
    const reason = `refusing to release through a symlink: ${link} is a symlink, so the removal would land wherever it points`;
    return { existed: true, freed: false, reason };
  }
  const options = timeoutMs === undefined ? {} : { timeoutMs };
  const existed = isPresent(path);
  let failure: string | undefined;
  const noteFailure = (error: unknown) => {
    failure = getErrorMessage(error);
  };
  if (isSymbolicLink(path)) await unlink(path).catch(noteFailure);
  else if (existed) {
    const removal = ['worktree', 'remove', path, '--force'];
    await runStrictGit(repository, removal, options).catch(() => {});
    await rm(path, { recursive: true, force: true, maxRetries: 3 }).catch(noteFailure);
  }
  if (!isPresent(path)) await forgetWorktree(repository, path);
  if (!existed || !isPresent(path)) return { existed, freed: existed };
  return {
    existed,
    freed: false,
    reason: failure ?? 'the path is still there after `git worktree remove --force` and `rm -rf`',
  };
}

/** Removes a tree that can be made anew at any time, also when git holds it locked. */
export async function discardWorktree(repository: string, tree: string): Promise<void> {
  const isLink = isSymbolicLink(tree);
  const ownFolder = await adminDirOf(tree);
  if (!isLink) {
    const remove = (...force: string[]) =>
      runStrictGit(repository, ['worktree', 'remove', ...force, tree]);
    await remove('--force').catch(async () => {
      await runStrictGit(repository, ['worktree', 'unlock', tree]).catch(() => {});
      await remove('--force', '--force').catch(() => {});
    });
  }
  // A link goes as a link, and what it leads to stays.
  await (isLink ? unlink(tree) : rm(tree, { recursive: true, force: true, maxRetries: 3 }));
  await dropWorktreeRegistration(repository, tree, isLink ? undefined : ownFolder);
}

/** The first folder from here upwards, to the given one, that is a symbolic link. */
export function redirectedAncestor(
  directory: string,
  stop: string = process.cwd(),
): string | undefined {
  const last = resolve(stop);
  const realLast = getRealPath(last);
  try {
    for (let path = resolve(directory); ; path = dirname(path)) {
      if (lstatSync(path).isSymbolicLink()) return path;
      const isEnd = path === last || path === dirname(path);
      if (isEnd || realpathSync.native(path) === realLast) return undefined;
    }
  } catch {
    return undefined;
  }
}

/** The folder that the repository keeps for a tree, if each of the two names the other. */
async function adminDirOf(tree: string): Promise<string | undefined> {
  try {
    const text = await readFile(join(tree, '.git'), 'utf8');
    const named = /^gitdir: ([^\n]+)\n?$/.exec(text)?.[1];
    if (named === undefined) return undefined;
    const folder = resolve(tree, named);
    return isSamePath(await readNamedTree(folder), tree) ? folder : undefined;
  } catch {
    return undefined;
  }
}

/**
 * Takes a tree that is gone out of the repository's list. `git worktree prune` would do so with all that can't
 * be seen at the moment, such as those of another machine or disk, and all that is staged there would be lost.
 */
export function forgetWorktree(repository: string, tree: string): Promise<void> {
  return dropWorktreeRegistration(repository, tree, undefined);
}

async function dropWorktreeRegistration(
  repository: string,
  tree: string,
  ownFolder: string | undefined,
): Promise<void> {
  if (ownFolder !== undefined) {
    await rm(ownFolder, { recursive: true, force: true }).catch(() => {});
    return;
  }
  try {
    const query = ['rev-parse', '--path-format=absolute', '--git-common-dir'];
    const registrations = join((await runStrictGit(repository, query)).trim(), 'worktrees');
    for (const name of await readdir(registrations)) {
      const folder = join(registrations, name);
      const named = await readNamedTree(folder).catch(() => undefined);
      if (named === undefined || !isSamePath(named, tree) || existsSync(join(named, '.git')))
        continue;
      await rm(folder, { recursive: true, force: true }).catch(() => {});
    }
  } catch {
    // Without its list there is nothing to take the tree out of.
  }
}

async function readNamedTree(adminFolder: string): Promise<string> {
  const named = (await readFile(join(adminFolder, 'gitdir'), 'utf8')).trim();
  return dirname(resolve(adminFolder, named));
}

function isSamePath(one: string, other: string): boolean {
  return foldCase(getRealPath(one)) === foldCase(getRealPath(other));
}

function isPresent(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
}

function isSymbolicLink(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() === true;
}
