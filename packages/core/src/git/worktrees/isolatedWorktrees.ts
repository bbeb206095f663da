/** An agent can work in a worktree of its own, so that the user's files stay as they are. */
import { existsSync } from 'node:fs';
import { mkdir, realpath } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { mayRunProjectCode } from '../../config/trustVerdict.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { BackgroundShellRegistry } from '../../shell/background/backgroundShellRegistry.ts';
import { withFileLock } from '../../utils/files/fileLock.ts';
import { createGitClient } from '../gitClient.ts';
import { registerAgentWorktree, unregisterAgentWorktree } from './agentWorktrees.ts';
import { GitWorktreeService } from './gitWorktreeService.ts';
import { findIgnoredWork, noteIgnoredFiles } from './ignoredFiles.ts';
import {
  addWorktree,
  findCheckout,
  getProjectRoot,
  prepareWorktreesFolder,
  type RemovableWorktree,
  removeUserWorktree,
  WorktreeError,
} from './projectWorktrees.ts';
import { countUnseenChanges, listInnerRepositories } from './unseenChanges.ts';
import { copyUncommittedState } from './worktreeBaseline.ts';
import { countUnmergedWorktreeCommits } from './worktreeLosses.ts';
import { addWorktreeSessionMarkerExclude, writeWorktreeSessionMarker } from './worktreeMarker.ts';
import {
  getUserWorktreePath,
  USER_WORKTREES_FOLDER,
  worktreeBranchForSlug,
} from './worktreeNames.ts';

interface IsolationHost {
  getSessionId(): string;
  getTargetDir(): string;
  isTrustedFolder(): boolean | undefined;
  getBackgroundShellRegistry(): Pick<BackgroundShellRegistry, 'findRunningIn'> | undefined;
}

export interface IsolatedWorktree extends RemovableWorktree {
  /** The folder in it that corresponds to the one in which the session works. */
  workingDirectory: string;
}

/**
 * It begins with what the user has not committed, too. Whoever goes on with his work finds the one that
 * he had.
 */
export async function createIsolatedWorktree(
  config: IsolationHost,
  slug: string,
): Promise<IsolatedWorktree> {
  const originalCwd = await realpath(config.getTargetDir());
  if (!mayRunProjectCode(config.isTrustedFolder())) {
    throw new WorktreeError(
      `A worktree is made only in a folder that the user trusts: ${originalCwd}`,
    );
  }
  const root = await findCheckout(originalCwd);
  const source = (await new GitWorktreeService(originalCwd).getRepoTopLevel()) ?? root;
  const worktreePath = getUserWorktreePath(root, slug);
  const worktreeBranch = worktreeBranchForSlug(slug);
  const workingDirectory = join(worktreePath, relative(await realpath(source), originalCwd));
  const worktree = { slug, worktreePath, worktreeBranch, originalCwd, workingDirectory };
  if (existsSync(worktreePath)) {
    registerAgentWorktree(config, worktreePath);
    return worktree;
  }
  await prepareWorktreesFolder(root);
  const git = createGitClient(source);
  // Several agents may begin at once, and git changes one list for all of them.
  await withFileLock(join(root, USER_WORKTREES_FOLDER, 'agents'), async () => {
    await addWorktree(git, {
      path: worktreePath,
      branch: worktreeBranch,
      pullRequest: null,
      remote: undefined,
    });
  });
  try {
    await writeWorktreeSessionMarker(worktreePath, config.getSessionId());
    await addWorktreeSessionMarkerExclude(worktreePath);
    await copyUncommittedState(source, worktreePath);
    await noteIgnoredFiles(worktreePath);
    await mkdir(workingDirectory, { recursive: true });
  } catch (error) {
    await removeUserWorktree(worktree);
    throw error;
  }
  registerAgentWorktree(config, worktreePath);
  return worktree;
}

/** Takes the worktree away when nothing was done in it. Answers whether it is still there. */
export async function closeIsolatedWorktree(
  config: IsolationHost,
  worktree: IsolatedWorktree,
): Promise<boolean> {
  const { worktreePath, originalCwd } = worktree;
  if (config.getBackgroundShellRegistry()?.findRunningIn(worktreePath)) return true;
  const service = new GitWorktreeService(originalCwd);
  // What git can't tell counts as a change.
  const diff = await service.getWorktreeDiff(worktreePath);
  if (diff !== '') return true;
  try {
    if ((await findIgnoredWork(worktreePath)).length > 0) return true;
    if ((await countUnseenChanges(worktreePath)) > 0) return true;
    if ((await listInnerRepositories(createGitClient(worktreePath))).length > 0) return true;
    // An agent may have committed its work, and then looked at an earlier commit.
    const root = getProjectRoot(worktree);
    if ((await countUnmergedWorktreeCommits(root, worktree.slug)) !== 0) return true;
    await removeUserWorktree(worktree);
    unregisterAgentWorktree(config, worktreePath);
    return false;
  } catch (error) {
    logger.warn(`The worktree ${worktreePath} could not be removed:`, error);
    return true;
  }
}

const logger = createDebugLogger('WORKTREES');
