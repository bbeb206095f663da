/**
 * All that lies below a folder. A link is an entry like any other. The recursive `readdir` of Node.js
 * follows links from some version on, and then lists what lies outside, or never ends.
 */
import { type Dirent, readdirSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';

export async function listFolderTree(root: string): Promise<Dirent[]> {
  const folders = [root];
  const found: Dirent[] = [];
  for (const folder of folders) {
    const entries = await readdir(folder, { withFileTypes: true });
    found.push(...entries);
    folders.push(...listFolders(folder, entries));
  }
  return found;
}

export function listFolderTreeSync(root: string): Dirent[] {
  const folders = [root];
  const found: Dirent[] = [];
  for (const folder of folders) {
    const entries = readdirSync(folder, { withFileTypes: true });
    found.push(...entries);
    folders.push(...listFolders(folder, entries));
  }
  return found;
}

function listFolders(folder: string, entries: readonly Dirent[]): string[] {
  return entries.filter(entry => entry.isDirectory()).map(({ name }) => join(folder, name));
}
