/**
 * An agent that was to build or test something leaves a worktree that holds no work but what git ignores. It
 * stays at first, because the build may be what the user wanted. Later, the same sources give it again.
 */
import { existsSync, lstatSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { createGitClient } from '../gitClient.ts';
import { findOldBuilds } from './ignoredFiles.ts';
import { holdsWork } from './isolatedWorktrees.ts';
import { findCheckout, removeUserWorktree } from './projectWorktrees.ts';
import { findBaseline } from './worktreeBaseline.ts';
import { readWorktreeSessionMarker } from './worktreeMarker.ts';
import {
  getUserWorktreePath,
  USER_WORKTREES_FOLDER,
  WORKTREE_SESSION_FILE,
  worktreeBranchForSlug,
} from './worktreeNames.ts';

/** Leaves those of sessions that run, and all in which anything was written since then. */
export async function removeAbandonedWorktrees(
  directory: string,
  runningSessionIds: ReadonlySet<string>,
  since: Date,
): Promise<void> {
  const root = await findCheckout(directory);
  for (const slug of await readdir(join(root, USER_WORKTREES_FOLDER)).catch(() => [])) {
    const worktreePath = getUserWorktreePath(root, slug);
    const worktree = {
      slug,
      worktreePath,
      worktreeBranch: worktreeBranchForSlug(slug),
      originalCwd: root,
    };
    try {
      const marker = join(worktreePath, WORKTREE_SESSION_FILE);
      if (!existsSync(marker) || lstatSync(marker).mtimeMs > since.getTime()) continue;
      const owner = await readWorktreeSessionMarker(worktreePath);
      if (owner === null || runningSessionIds.has(owner)) continue;
      // Only those of agents have one.
      if ((await findBaseline(createGitClient(worktreePath))) === undefined) continue;
      const builds = await findOldBuilds(worktreePath, since);
      if (await holdsWork(worktree, builds)) continue;
      await removeUserWorktree(worktree);
    } catch (error) {
      log.warn(`The worktree ${worktreePath} could not be tidied:`, error);
    }
  }
}

const log = createDebugLogger('WORKTREES');
