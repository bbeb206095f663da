import { realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import path, { isAbsolute, join, normalize, parse, relative, resolve, sep } from 'node:path';
import { cutTextStart } from '../text/formatters.ts';
import { realpathNearestExisting } from './symlinks.ts';

/** Writes the home folder as `~`. */
export function tildeifyPath(target: string, home: string = getHomeFolder()): string {
  if (!home) return target;
  // `HOME` may end with a separator.
  const prefix = join(home, sep);
  const normalized = normalize(target);
  if (normalized + sep === prefix || normalized === prefix) return '~';
  return normalized.startsWith(prefix) ? `~${sep}${normalized.slice(prefix.length)}` : target;
}

/** Expands a leading `~`, followed by either kind of slash. `~name` stays as it is. */
export function expandTilde(target: string): string {
  const home = getHomeFolder();
  if (target === '~') return home;
  if (target === '~/' || target === '~\\') return home + sep;
  if (target.startsWith('~/')) return join(home, target.slice(2));
  if (target.startsWith('~\\')) return joinMixed(home, target.slice(2));
  return target;
}

/** Expands a leading `%userprofile%` in any case or `~`, on every platform. */
export function expandHomeDir(target: string): string {
  if (!target) return target;
  if (!target.toLowerCase().startsWith(USER_PROFILE)) return normalize(expandTilde(target));
  const rest = target.slice(USER_PROFILE.length);
  const home = getHomeFolder();
  return normalize(/^[\\/]/.test(rest) ? joinMixed(home, rest) : home + rest);
}

const USER_PROFILE = '%userprofile%';

/** The absolute path that a tool's parameter names. */
export function resolvePath(folder: string, target: string): string {
  return resolve(folder, expandTilde(target));
}

/** Relative to the root, "." for the root itself, absolute outside of it. */
export function makeRelative(target: string, root: string): string {
  const absolute = resolve(target);
  const base = resolve(root);
  return isSubpath(base, absolute) ? relative(base, absolute) || '.' : absolute;
}

/** How descriptions show a path: relative inside the folder, from `~` or the root outside. */
export function formatDisplayPath(target: string, folder: string): string {
  const shown = makeRelative(resolve(folder, target), folder);
  return isAbsolute(shown) ? tildeifyPath(shown) : shown;
}

/** Keeps the first folder, the file name and as many folders before it as there is room for. */
export function shortenPath(target: string, max = 80): string {
  if (target.length <= max) return target;
  const { root } = parse(target);
  const [first = '', ...others] = target.slice(root.length).split(sep);
  const start = `${root}${first}${sep}...`;
  let end = '';
  for (const name of others.reverse()) {
    if (start.length + end.length + sep.length + name.length > max) break;
    end = sep + name + end;
  }
  return end ? start + end : `...${cutTextStart(target, Math.max(0, max - 3))}`;
}

/** Puts a backslash before what would split or change a path in a prompt or a shell. */
export function escapePath(target: string): string {
  return target.replace(SPECIAL_CHARACTERS, (found, backslashes: string, character: string) =>
    isOdd(backslashes.length) ? found : `${backslashes}\\${character}`,
  );
}

export function unescapePath(target: string): string {
  return target.replace(SPECIAL_CHARACTERS, (found, backslashes: string, character: string) =>
    isOdd(backslashes.length) ? backslashes.slice(1) + character : found,
  );
}

const SPECIAL_CHARACTERS = /(?<!\\)(\\*)([ \t()[\]{};|*?$`'"#&<>!~])/g;

/** Whether the child is the parent or lies inside it. */
export function isSubpath(parent: string, child: string, rules: path.PlatformPath = path): boolean {
  const way = rules.relative(parent, child);
  return way !== '..' && !way.startsWith(`..${rules.sep}`) && !rules.isAbsolute(way);
}

/** As `isSubpath`, for paths without links left in them, by the platform's way to compare names. */
export function isResolvedPathWithinDirectory(child: string, parent: string): boolean {
  return isSubpath(foldCase(parent), foldCase(child));
}

/** The form of a path under which the platform finds the same file: names may ignore case. */
export function foldCase(target: string, platform: NodeJS.Platform = process.platform): string {
  return platform === 'win32' || platform === 'darwin' ? target.toLowerCase() : target;
}

/** The path without links, or as given when it can't be resolved. */
export function getRealPath(target: string): string {
  try {
    return realpathSync.native(target);
  } catch {
    return target;
  }
}

/** The one form in which workspace paths are compared and hashed. */
export function canonicalizeWorkspacePath(target: string): string {
  return realpathNearestExisting(target);
}

function joinMixed(home: string, rest: string): string {
  const joined = join(home, ...rest.split(/[\\/]+/));
  return /[\\/]$/.test(rest) ? joined + sep : joined;
}

function getHomeFolder(): string {
  try {
    return homedir();
  } catch {
    return '';
  }
}

function isOdd(count: number): boolean {
  return count % 2 === 1;
}
