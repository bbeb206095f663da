import { posix, win32 } from 'node:path';

/** The place of an entry below the root of its archive. Fails for one that lies elsewhere. */
export function resolveEntryPath(entryPath: string): string {
  const path = posix.normalize(entryPath).replace(/(?<!\/)\/+$/, '');
  const isOutside =
    entryPath === '' ||
    /[\0\\]/.test(entryPath) ||
    posix.isAbsolute(entryPath) ||
    win32.isAbsolute(entryPath) ||
    /^[a-z]:/i.test(entryPath) ||
    leavesRoot(path);
  if (isOutside) throw new Error(`The archive holds an entry outside of it: ${entryPath}`);
  return path;
}

/** The entry that a link leads to. Nothing for a link that has to be refused. */
export function resolveContainedSymlinkTarget(
  entryPath: string,
  linkTarget: string,
): string | undefined {
  if (linkTarget === '' || linkTarget.includes('\\')) return undefined;
  const entry = posix.normalize(entryPath);
  const isAbsolute = [entryPath, entry, linkTarget].some(
    path => posix.isAbsolute(path) || win32.isAbsolute(path),
  );
  if (isAbsolute || entry === '.' || leavesRoot(entry)) return undefined;
  const target = posix.join(posix.dirname(entry), linkTarget).replace(/(?<!\/)\/+$/, '');
  const isAround = target === entry || entry.startsWith(`${target}/`);
  return target === '.' || leavesRoot(target) || isAround ? undefined : target;
}

function leavesRoot(path: string): boolean {
  return path === '..' || path.startsWith('../');
}
