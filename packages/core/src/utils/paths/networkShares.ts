/**
 * On Windows it is enough to look whether `\\host\share\file` is there, and the system signs the user in at
 * that host. So a path of the model must be judged before anything looks at it.
 */
import { homedir } from 'node:os';

/** The user has opened a folder there himself. */
export function noteOpenedFolder(folder: string): void {
  const host = readHost(folder);
  if (host) openedHosts.add(host);
}

const openedHosts = new Set<string>();

/** The other computer to which a path leads; nothing for one where the user works already. */
export function findForeignHost(
  path: string,
  platform: NodeJS.Platform = process.platform,
): string | undefined {
  if (platform !== 'win32') return undefined;
  const host = readHost(path);
  return host === undefined || openedHosts.has(host) || host === readHost(homedir())
    ? undefined
    : host;
}

function readHost(path: string): string | undefined {
  // `\\?\C:\a` and `\\.\C:\a` are on this computer, but `\\?\UNC\host\share` is not.
  if (/^[\\/]{2}[?.][\\/]+[a-z]:/i.test(path)) return undefined;
  return HOST.exec(path)?.[1]?.toLowerCase();
}

const HOST = /^(?:[\\/]{2}(?:[?.][\\/]+(?:UNC[\\/]+)?)?|file:[\\/]{2}(?!localhost[\\/]))([^\\/]+)/i;
