/*
 * Resolves symbolic links in two manners, each with a synchronous and an asynchronous form whose
 * steps must stay alike. The lenient one follows links at the last component, then climbs to the
 * nearest thing that exists, takes its real path and appends the missing names; on an error it
 * returns what it has reached. The strict one follows links in the same way but lets errors
 * through.
 */
import { existsSync, lstatSync, readlinkSync, realpathSync } from 'node:fs';
import { access, lstat, readlink, realpath } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { hasErrorCode } from '../errors/errors.ts';

/**
 * Also ends a loop of links: the lenient functions then return where they stand, the strict ones
 * throw.
 */
const MAX_LINKS = 40;

/** Follows the links at the last component of a path as far as they can be read. Never fails. */
export function resolveLeafSymlink(path: string): string {
  let current = resolve(path);
  for (let links = 0; links < MAX_LINKS; links++) {
    try {
      if (!lstatSync(current).isSymbolicLink()) return current;
      const target = readlinkSync(current);
      // A relative target counts from the folder where the link really lies. If `/link` leads to
      // `/real/inner`, then `/link/x` with the target `../y` means `/real/y`, not `/y`. An
      // absolute target replaces the folder altogether.
      current = resolve(realpathOr(dirname(current)), target);
    } catch {
      // A dangling link ends here as well, and `current` is then already its missing target.
      return current;
    }
  }
  return current;
}

export async function resolveLeafSymlinkAsync(path: string): Promise<string> {
  let current = resolve(path);
  for (let links = 0; links < MAX_LINKS; links++) {
    try {
      if (!(await lstat(current)).isSymbolicLink()) return current;
      const target = await readlink(current);
      current = resolve(await realpathOrAsync(dirname(current)), target);
    } catch {
      return current;
    }
  }
  return current;
}

/** The real path of what exists, with the missing rest as written. Never fails. */
export function realpathNearestExisting(path: string): string {
  const leaf = resolveLeafSymlink(path);
  const missing: string[] = [];
  let current = leaf;
  while (!existsSync(current)) {
    // The root is its own parent, so without this check a root that does not exist, such as an
    // absent Windows drive, would keep the loop running forever.
    if (dirname(current) === current) return leaf;
    // Names are found from the end, so each goes in front: for `/real/a/b` with only `/real`
    // there, `b` comes first, then `a` before it.
    missing.unshift(basename(current));
    current = dirname(current);
  }
  try {
    return join(realpathSync.native(current), ...missing);
  } catch {
    return leaf;
  }
}

export async function realpathNearestExistingAsync(path: string): Promise<string> {
  const leaf = await resolveLeafSymlinkAsync(path);
  const missing: string[] = [];
  let current = leaf;
  while (!(await exists(current))) {
    if (dirname(current) === current) return leaf;
    missing.unshift(basename(current));
    current = dirname(current);
  }
  try {
    return join(await realpath(current), ...missing);
  } catch {
    return leaf;
  }
}

/** The file that writing to a path would reach; it may not exist yet. Fails where writing would. */
export async function resolveSymlinkChain(path: string): Promise<string> {
  // Not made absolute: a path that is no link comes back exactly as given.
  let current = path;
  for (let links = 0; await isLink(current); links++) {
    // Reached when the path after 40 links is yet another link, so a chain of exactly 40 still
    // passes.
    if (links === MAX_LINKS) throw tooManyLinks(path);
    const target = await readlink(current);
    current = resolve(await realpath(dirname(current)), target);
  }
  return current;
}

export function resolveSymlinkChainSync(path: string): string {
  let current = path;
  for (let links = 0; isLinkSync(current); links++) {
    if (links === MAX_LINKS) throw tooManyLinks(path);
    const target = readlinkSync(current);
    current = resolve(realpathSync.native(dirname(current)), target);
  }
  return current;
}

/** False for what does not exist. */
export async function isLink(path: string): Promise<boolean> {
  try {
    return (await lstat(path)).isSymbolicLink();
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return false;
    throw error;
  }
}

function isLinkSync(path: string): boolean {
  // The option turns a missing path into `undefined` instead of an error. Other errors, such as a
  // missing permission, still throw, as in `isLink`.
  return lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ?? false;
}

function tooManyLinks(path: string): Error {
  const message = `ELOOP: too many levels of symbolic links, resolve '${path}'`;
  // Shaped like the platform's own file errors, so that callers who look at `code` can treat both
  // alike.
  return Object.assign(new Error(message), { code: 'ELOOP', path });
}

function realpathOr(folder: string): string {
  try {
    return realpathSync.native(folder);
  } catch {
    return folder;
  }
}

async function realpathOrAsync(folder: string): Promise<string> {
  return await realpath(folder).catch(() => folder);
}

async function exists(path: string): Promise<boolean> {
  return await access(path).then(
    () => true,
    () => false,
  );
}
