/**
 * Paths that Windows sends to another computer or to a device. Merely looking at one can hand the
 * user's sign-in to a foreign server, so they are recognised before anything touches them.
 */
import { lstatSync, readlinkSync, realpathSync } from 'node:fs';
import path from 'node:path';

export function isRedirectorRoutedPath(
  target: string,
  platform: NodeJS.Platform = process.platform,
): boolean {
  const windowsPath = target.replaceAll('/', '\\').replace(/^\\\?\?\\/, '\\\\?\\');
  if (/\\Device\\Mup\\/i.test(windowsPath)) return true;
  const isPosixPath = platform !== 'win32' && !target.includes('\\') && target.startsWith('//');
  if (!isPosixPath && /^\\\\(?:[^\\?]+(?:\\|$)|\?\\UNC\\)/i.test(windowsPath)) return true;
  return /^\\\\\?\\(?![a-z]:\\)/i.test(windowsPath);
}

/** Whether something on the way to the path leads there. */
export function pathHasRedirectorHop(target: string): boolean {
  if (isRedirectorRoutedPath(target)) return true;
  const absolute = path.resolve(target);
  const { root } = path.parse(absolute);
  const rest = path.relative(root, absolute);
  if (!rest || rest.startsWith('..')) return symlinkChainHitsRedirector(absolute);
  let prefix = root;
  return rest.split(path.sep).some(segment => {
    prefix = path.join(prefix, segment);
    return isRedirectorRoutedPath(prefix) || symlinkChainHitsRedirector(prefix);
  });
}

export function symlinkChainHitsRedirector(target: string): boolean {
  let current = target;
  for (let hop = 0; hop < REDIRECTOR_HOP_LIMIT; hop++) {
    const link = readLink(current);
    if (link === undefined) return false;
    if (isRedirectorRoutedPath(link)) return true;
    current = path.isAbsolute(link) ? link : path.resolve(path.dirname(current), link);
    if (isRedirectorRoutedPath(current)) return true;
  }
  return false;
}

/** The path without links; of a missing file, that of its folder. Nothing when it must not be followed. */
export function tryResolveForContainment(target: string): string | undefined {
  const absolute = path.resolve(target);
  if (pathHasRedirectorHop(absolute)) return undefined;
  const real = tryRealPath(absolute);
  if (real) return real;
  const folder = path.dirname(absolute);
  const realFolder = pathHasRedirectorHop(folder) ? undefined : tryRealPath(folder);
  return realFolder && path.join(realFolder, path.basename(absolute));
}

function readLink(target: string): string | undefined {
  try {
    return lstatSync(target).isSymbolicLink() ? readlinkSync(target) : undefined;
  } catch {
    return undefined;
  }
}

function tryRealPath(target: string): string | undefined {
  try {
    return realpathSync.native(target);
  } catch {
    return undefined;
  }
}

const REDIRECTOR_HOP_LIMIT = 40;
