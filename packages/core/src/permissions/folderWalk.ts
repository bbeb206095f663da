import { type Dirent, readdirSync } from 'node:fs';

/**
 * Whether something below a folder passes a test. Also true for a folder that can't be looked through
 * in a moment: it may hold anything.
 */
export function someBelow(top: string, test: (path: string, entry: Dirent) => boolean): boolean {
  const folders = [top];
  let count = 0;
  for (const folder of folders) {
    for (const entry of readEntries(folder)) {
      const path = `${folder}/${entry.name}`;
      if (test(path, entry) || ++count > MAX_ENTRIES) return true;
      // Installed packages are many and hold no secrets of the user.
      if (entry.isDirectory() && entry.name !== 'node_modules') folders.push(path);
    }
  }
  return false;
}

function readEntries(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}

const MAX_ENTRIES = 40_000;
