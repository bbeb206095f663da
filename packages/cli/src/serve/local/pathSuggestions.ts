import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, isAbsolute, join, sep } from 'node:path';

/** The folders whose path begins so, for a user who types the path of a new workspace. */
export async function suggestFolders(prefix: string): Promise<string[]> {
  const path = prefix.replace(/^~(?=$|[\\/])/, homedir());
  // To look at a network path may take minutes, and tell the user's name to a stranger.
  if (!isAbsolute(path) || /^[\\/]{2}/.test(path)) return [];
  const isFolder = /[\\/]$/.test(path);
  const [folder, begun] = isFolder ? [path, ''] : [dirname(path), basename(path).toLowerCase()];
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries
    .filter(
      entry =>
        (entry.isDirectory() || entry.isSymbolicLink()) &&
        entry.name.toLowerCase().startsWith(begun) &&
        (begun.startsWith('.') || !entry.name.startsWith('.')),
    )
    .map(({ name }) => join(folder, name) + sep)
    .sort()
    .slice(0, MAX_SUGGESTIONS);
}

const MAX_SUGGESTIONS = 50;
