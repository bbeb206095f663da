/**
 * A cloned project must not bring in files from elsewhere: what it links from outside of itself is
 * not loaded. In the user's own folders links are followed.
 */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { TARN_DIR } from '../config/storage/homeFolder.ts';
import { getRealPath, isResolvedPathWithinDirectory } from '../utils/paths/paths.ts';

export function leadsOutOf(projectRoot: string, path: string): boolean {
  return !isResolvedPathWithinDirectory(getRealPath(path), getRealPath(projectRoot));
}

/** Links among the project's definitions that nobody follows. */
export async function findStrayLinks(projectRoot: string): Promise<string[]> {
  const found: string[] = [];
  for (const name of DEFINITION_FOLDERS) {
    const folder = join(projectRoot, TARN_DIR, name);
    if (leadsOutOf(projectRoot, folder)) {
      found.push(folder);
      continue;
    }
    const entries = await readdir(folder, { withFileTypes: true, recursive: true }).catch(() => []);
    for (const entry of entries) {
      const path = join(entry.parentPath, entry.name);
      if (entry.isSymbolicLink() && leadsOutOf(projectRoot, path)) found.push(path);
    }
  }
  return found;
}

const DEFINITION_FOLDERS = [
  'agents',
  'commands',
  'output-styles',
  'rules',
  'skills',
  'workflows',
] as const;
