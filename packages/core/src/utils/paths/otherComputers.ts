import { posix } from 'node:path';

/**
 * Whether a path leads from a folder to another computer. The first look at it connects, by a name that may hold
 * what was read before, and Windows even signs in there: that is enough to find the user's password.
 */
export function leadsToOtherComputer(path: string, folder: string): boolean {
  const computer = getComputer(path);
  // Where a project lies on such a one, its own files are as near as any.
  return computer !== undefined && computer !== getComputer(folder);
}

function getComputer(path: string): string | undefined {
  if (process.platform === 'win32') {
    return /^[\\/]{2}([^\\/\s][^\\/]*)/.exec(path)?.[1]?.toLowerCase();
  }
  // The system brings in each computer as soon as its name is used there.
  return /^\/+net\/([^/]+)/.exec(posix.normalize(path))?.[1];
}
