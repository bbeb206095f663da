/**
 * A cloned project must not bring in files from elsewhere: what it links from outside of itself is
 * not loaded. In the user's own folders links are followed.
 */
import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { TARN_DIR } from '../config/storage/homeFolder.ts';
import { findGitRoot } from '../git/gitFolders.ts';
import { isResolvedPathWithinDirectory, isSubpath } from '../utils/paths/paths.ts';
import { realpathNearestExisting } from '../utils/paths/symlinks.ts';

/** Also for a file that is still to be written, or a link to one. */
export function leadsOutOf(projectRoot: string, path: string): boolean {
  return !isResolvedPathWithinDirectory(
    realpathNearestExisting(path),
    realpathNearestExisting(projectRoot),
  );
}

/** Refuses what a cloned project would have written into the user's other files. */
export function assertIsInProject(folder: string, path: string): void {
  const root = findGitRoot(folder);
  // Some keep the files of their home folder in a repository.
  const isOfProject = root !== undefined && !isSubpath(root, homedir());
  if (!leadsOutOf(isOfProject ? root : folder, path)) return;
  throw new Error(`${path} is a link to a place outside of the project, so it is not changed.`);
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
