import { lstatSync, readlinkSync, realpathSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, sep } from 'node:path';
import { hasErrorCode } from '../utils/errors/errors.ts';

/**
 * The path without symbolic links, also when it doesn't exist yet. Unlike its namesake for plain
 * paths it makes no guess: nothing when a link leads in circles or a folder may not be read, and `..`
 * is taken as the system takes it. Names come in the letter case in which they are stored.
 */
export function canonicalizePath(path: string): string | undefined {
  // No file has such a path, and to go up from folder to folder would take long.
  if (path.length > LONGEST_PATH) return undefined;
  return resolveNearest(path, 0);
}

const LONGEST_PATH = 32_767;
const MAX_LINKS = 40;

function resolveNearest(path: string, links: number): string | undefined {
  let current = path;
  const missing: string[] = [];
  for (;;) {
    try {
      return join(realpathSync.native(current), ...missing);
    } catch (error) {
      if (!isMissing(error)) return undefined;
    }
    const target = readDanglingLink(current);
    if (target === UNREADABLE) return undefined;
    const parent = dirname(current);
    if (target !== undefined) {
      if (links >= MAX_LINKS) return undefined;
      const folder = resolveNearest(parent, links + 1);
      // Joined by hand: `..` behind a link means the folder above the link's target.
      const next = isAbsolute(target) ? target : folder && `${folder}${sep}${target}`;
      const resolved = next && resolveNearest(next, links + 1);
      return resolved ? join(resolved, ...missing) : undefined;
    }
    if (parent === current) return undefined;
    missing.unshift(basename(current));
    current = parent;
  }
}

const UNREADABLE = Symbol('unreadable');

function readDanglingLink(path: string): string | typeof UNREADABLE | undefined {
  try {
    return lstatSync(path).isSymbolicLink() ? readlinkSync(path) : undefined;
  } catch (error) {
    return isMissing(error) ? undefined : UNREADABLE;
  }
}

function isMissing(error: unknown): boolean {
  return hasErrorCode(error, 'ENOENT', 'ENOTDIR', 'ENAMETOOLONG');
}
