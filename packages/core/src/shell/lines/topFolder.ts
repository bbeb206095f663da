import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { findGitFolders, getCommonFolder, readTextIfPossible } from '../../git/gitFolders.ts';
import type { WorkingPlace } from './workingFolders.ts';

/**
 * `cd "$(git rev-parse --show-toplevel)"` mostly stays where it is: then this gives the folder for the word.
 * Git may refuse a repository and tell nothing. With an empty word in quotes `cd` stays there as well, but
 * without quotes it would go home, and any other folder would be a guess.
 */
export function fillTopFolder(word: string, { folders, isUnknown }: WorkingPlace): string {
  if (word !== '"$(git rev-parse --show-toplevel)"' || isUnknown || folders.length !== 1) {
    return word;
  }
  const [folder = ''] = folders;
  return /^[\w./@+-]+$/.test(folder) && isTopFolder(folder) ? folder : word;
}

/** False also where settings could say another one. */
function isTopFolder(folder: string): boolean {
  if (process.env['GIT_DIR'] || process.env['GIT_WORK_TREE']) return false;
  try {
    const [found, ...others] = findGitFolders(folder);
    if (others.length > 0 || found?.workTree !== folder || found.path === folder) return false;
    const settings = readTextIfPossible(join(getCommonFolder(found.path), 'config')) ?? '';
    return !/worktree|include/i.test(settings) && !existsSync(join(found.path, 'config.worktree'));
  } catch {
    return false;
  }
}
