/**
 * Trees with the changes of others, which are only here to be looked at. A rule for `npm test` was given for
 * the user's own project.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { findGitRoot } from '../git/gitFolders.ts';
import { findCheckout, isClone } from '../git/innerClones.ts';
import {
  findForeignTree,
  findPullRequestWorktree,
  REVIEW_TMP_DIR,
  USER_WORKTREES_FOLDER,
} from '../git/worktrees/worktreeNames.ts';
import { getCommandRoot } from '../shell/commands/commandSplitting.ts';
import { isSubpath } from '../utils/paths/paths.ts';
import { canonicalizePath } from './canonicalPaths.ts';

/** Whether a path lies in such a tree, and not already the folder from which it is named. */
export function leadsToForeignTree(path: string, from: string): boolean {
  const tree = findForeignTree(canonicalizePath(path) ?? path);
  return tree !== undefined && tree !== findForeignTree(canonicalizePath(from) ?? from);
}

/**
 * The tree of a review in the checkout of a folder, or the worktree of a pull request that the user does not trust.
 * Test runners and linters look into all folders, hidden ones too, so `npm test` runs those tests as well.
 */
export function findReviewedTree(
  folder: string,
  readTrust?: (folder: string) => boolean | undefined,
): string | undefined {
  const root = findGitRoot(folder);
  if (root === undefined) return undefined;
  const isForeign = (tree: string) =>
    findPullRequestWorktree(tree) === undefined
      ? findForeignTree(tree) !== undefined
      : readTrust?.(tree) !== true;
  return [REVIEW_TMP_DIR, USER_WORKTREES_FOLDER]
    .flatMap(name => listBelow(join(root, name)))
    .find(isForeign);
}

function listBelow(folder: string): string[] {
  try {
    return readdirSync(folder).map(name => join(folder, name));
  } catch {
    return [];
  }
}

/**
 * Whether a folder of the project holds the work of others: an installed package, or a repository that was cloned into
 * it. Who allowed `npm test` or `make` meant his own.
 */
export function holdsOtherProject(path: string, project: string): boolean {
  const place = canonicalizePath(path) ?? path;
  const home = canonicalizePath(project) ?? project;
  if (!isSubpath(home, place)) return false;
  if (PACKAGES.test(place.slice(home.length).replaceAll('\\', '/'))) return true;
  const own = findCheckout(home);
  const root = findCheckout(place);
  if (own === undefined || root === undefined || root === own) return false;
  return isClone(root);
}

const PACKAGES =
  /\/(?:bower_components|node_modules(?!\/\.bin(?:\/|$))|site-packages|third_party|vendor)(?:\/|$)/;

/** Whether a command may start what it finds in the folders of the project. */
export function mayRunFoundCode(command: string): boolean {
  return !WORKS_ON_FILES.test(getCommandRoot(command) ?? '');
}

const WORKS_ON_FILES =
  /^(?:cd|chmod|cp|curl|echo|gh|git|gunzip|gzip|install|ln|mkdir|mv|printf|rm|rmdir|sed|tar|tee|touch|unzip|xz|yq)$/;
