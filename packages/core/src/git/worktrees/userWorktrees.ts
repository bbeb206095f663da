/** A session can work on a branch of its own, in a worktree beside the user's checkout. */
import { existsSync, lstatSync } from 'node:fs';
import { join } from 'node:path';
import { mayRunProjectCode } from '../../config/trustVerdict.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import {
  changeWorkingDirectory,
  type MovableSession,
} from '../../sessions/lifecycle/changeFolder.ts';
import {
  clearWorktreeSession,
  readWorktreeSession,
  type WorktreeSession,
  writeWorktreeSession,
} from '../../sessions/sidecars/worktreeSession.ts';
import { getSidecarPath } from '../../sessions/store/sessionPaths.ts';
import { canonicalizeWorkspacePath } from '../../utils/paths/paths.ts';
import { createGitClient, type GitClient } from '../gitClient.ts';
import { findPullRequestRemote } from '../platforms/pullRequestRemotes.ts';
import { upsertSessionPr } from '../platforms/sessionPullRequests.ts';
import { isValidRefName } from '../refNames.ts';
import { getActiveWorktree, setActiveWorktree } from './activeWorktree.ts';
import { registerAgentWorktree, unregisterAgentWorktree } from './agentWorktrees.ts';
import { noteIgnoredFiles } from './ignoredFiles.ts';
import {
  addWorktree,
  findCheckout,
  isRecordOfProject,
  prepareWorktreesFolder,
  type RemovableWorktree,
  removeUserWorktree,
  WorktreeError,
} from './projectWorktrees.ts';
import { assertOwnerIsGone, claimWorktree } from './worktreeClaims.ts';
import { assertOnlyLosses, type WorktreeLosses } from './worktreeLosses.ts';
import {
  addWorktreeSessionMarkerExclude,
  readWorktreeSessionMarker,
  removeWorktreeSessionMarker,
  writeWorktreeSessionMarker,
} from './worktreeMarker.ts';
import {
  buildStartupWorktreeNotice,
  generateAutoSlug,
  getPullRequestSlug,
  getUserWorktreePath,
  isValidWorktreeSlug,
  parsePRReference,
  worktreeBranchForSlug,
} from './worktreeNames.ts';

/** A session that can go on in a worktree and come back. */
export type WorktreeHost = MovableSession;

export interface EnteredWorktree {
  worktree: WorktreeSession;
  /** It was there before. */
  wasReattached: boolean;
}

/** Takes a name, "#42" or the address of a pull request. An empty text has a name made up. */
export async function enterUserWorktree(
  config: WorktreeHost,
  request: string,
): Promise<EnteredWorktree> {
  const active = getActiveWorktree(config);
  if (active) {
    throw new WorktreeError(`The session works in the worktree "${active.slug}" already.`);
  }
  if (!mayRunProjectCode(config.isTrustedFolder())) {
    throw new WorktreeError(
      `A worktree is made only in a folder that you trust, because checking out files can run programs of the project: ${config.getTargetDir()}`,
    );
  }
  const originalCwd = config.getTargetDir();
  const root = await findCheckout(originalCwd);
  const pullRequest = parsePRReference(request);
  const slug =
    pullRequest === null ? request.trim() || generateAutoSlug() : getPullRequestSlug(pullRequest);
  const branch = worktreeBranchForSlug(slug);
  if (!isValidWorktreeSlug(slug) || !isValidRefName(branch)) {
    throw new WorktreeError(
      `"${slug}" can't be the name of a worktree: use up to 64 letters, digits, dots, dashes and underscores, without a dot or dash in front.`,
    );
  }
  const git = createGitClient(root);
  const path = getUserWorktreePath(root, slug);
  await prepareWorktreesFolder(root);

  return claimWorktree(config, path, async () => {
    const wasReattached = existsSync(path);
    const remote = pullRequest === null ? undefined : await findPullRequestRemote(root, request);
    if (wasReattached) await assertFree(config, git, path, branch);
    else await addWorktree(git, { path, branch, pullRequest, remote: remote?.name });
    await writeWorktreeSessionMarker(path, config.getSessionId());
    await addWorktreeSessionMarkerExclude(path);
    if (!wasReattached) await noteIgnoredFiles(path);
    const worktree: WorktreeSession = {
      slug,
      worktreePath: path,
      worktreeBranch: branch,
      originalCwd,
      workspaceCwd: config.storage.getProjectRoot(),
      originalBranch: await readGitAnswer(git, 'symbolic-ref', '--quiet', '--short', 'HEAD'),
      originalHeadCommit: await readGitAnswer(git, 'rev-parse', 'HEAD'),
    };
    await settleInWorktree(config, worktree);
    await writeWorktreeSession(getSidecar(config), worktree);
    if (pullRequest !== null && remote?.webUrl) {
      const url = `${remote.webUrl}/pull/${pullRequest}`;
      await keepPullRequest(config, { number: pullRequest, url });
    }
    return { worktree, wasReattached };
  });
}

export interface LeaveOptions {
  /** Deletes the worktree with its branch. Only without losses, unless these are accepted. */
  remove?: boolean;
  /** What the user was told, and has agreed to. */
  acceptedLosses?: WorktreeLosses | undefined;
}

/** Goes back to the user's checkout. */
export async function leaveUserWorktree(
  config: WorktreeHost,
  { remove = false, acceptedLosses }: LeaveOptions = {},
): Promise<WorktreeSession> {
  const worktree = getActiveWorktree(config);
  if (!worktree) throw new WorktreeError('The session does not work in a worktree.');
  const { slug, worktreePath, originalCwd } = worktree;
  if (remove) await assertOnlyLosses(worktree, acceptedLosses);
  await changeWorkingDirectory(config, originalCwd, { keepsProject: true });
  setActiveWorktree(config, undefined);
  unregisterAgentWorktree(config, worktreePath);
  await clearOwnSidecar(config, slug);
  if (remove) await removeUserWorktree(worktree);
  else await removeWorktreeSessionMarker(worktreePath);
  return worktree;
}

/** Removes a worktree in which this session does not work, and no other one either. */
export async function removeWorktreeOfOthers(
  config: WorktreeHost,
  worktree: RemovableWorktree,
  { acceptedLosses }: Pick<LeaveOptions, 'acceptedLosses'> = {},
): Promise<void> {
  const owner = await readWorktreeSessionMarker(worktree.worktreePath);
  await assertOwnerIsGone(config, owner, worktree.slug);
  await assertOnlyLosses(worktree, acceptedLosses);
  await removeUserWorktree(worktree);
}

/** The sidecar of a session says where it went on. What is left of that is checked here. */
async function restoreWorktreeContext(
  sidecarPath: string,
  directory: string,
): Promise<{ contextMessage?: string; worktree?: WorktreeSession; missing?: WorktreeSession }> {
  const worktree = await readWorktreeSession(sidecarPath);
  if (!worktree) return {};
  const { slug, worktreePath, worktreeBranch: branch } = worktree;
  const isThere = lstatSync(join(worktreePath, '.git'), { throwIfNoEntry: false })?.isFile();
  if (!isThere) return { missing: worktree };
  if (!(await isRecordOfProject(directory, worktree))) {
    throw new WorktreeError(`${worktreePath} is no worktree of ${directory}.`);
  }
  const contextMessage = buildStartupWorktreeNotice({
    slug,
    worktreePath,
    branch,
    wasReattached: true,
  });
  return { contextMessage, worktree };
}

/**
 * Takes a session to the worktree in which it begins or goes on. Called before its services start, so
 * that they see no other folder. Gives what the model is to know.
 */
export async function enterStartWorktree(
  config: WorktreeHost,
  request: string | undefined,
): Promise<string | undefined> {
  const sidecar = getSidecar(config);
  const earlier = await restoreWorktreeContext(sidecar, config.getTargetDir()).catch(error => {
    log.warn('The worktree of the session could not be restored:', error);
    return {} as Awaited<ReturnType<typeof restoreWorktreeContext>>;
  });
  if (request === undefined) {
    const { worktree, missing, contextMessage } = earlier;
    if (missing) {
      await clearWorktreeSession(sidecar);
      config.warnings.push(
        `The worktree "${missing.slug}" of this session is gone, so the session goes on in ${config.getTargetDir()}.`,
      );
    }
    if (!worktree) return undefined;
    const { worktreePath, slug } = worktree;
    try {
      await claimWorktree(config, worktreePath, async () => {
        const owner = await readWorktreeSessionMarker(worktreePath);
        await assertOwnerIsGone(config, owner, slug);
        await writeWorktreeSessionMarker(worktreePath, config.getSessionId());
      });
    } catch (error) {
      if (!(error instanceof WorktreeError)) throw error;
      config.warnings.push(`${error.message} This session goes on in ${config.getTargetDir()}.`);
      return undefined;
    }
    await settleInWorktree(config, worktree);
    return contextMessage;
  }
  const entered = await enterUserWorktree(config, request);
  const { slug, worktreePath, worktreeBranch: branch } = entered.worktree;
  const before = earlier.worktree?.slug;
  return buildStartupWorktreeNotice(
    { slug, worktreePath, branch, wasReattached: entered.wasReattached },
    before && before !== slug ? { overrodeResumedWorktree: true, overriddenSlug: before } : {},
  );
}

/**
 * For a window that goes on with another session. A new one takes over the worktree; one that was saved
 * has its own, or none. The session that is left can be resumed where it was.
 */
export async function handOverWorktree(
  config: WorktreeHost,
  origin: 'new' | 'resumed',
): Promise<string | undefined> {
  const active = getActiveWorktree(config);
  const own = origin === 'resumed' ? await readWorktreeSession(getSidecar(config)) : active;
  if (active && own?.worktreePath === active.worktreePath) {
    await writeWorktreeSessionMarker(active.worktreePath, config.getSessionId());
    await writeWorktreeSession(getSidecar(config), active);
    return undefined;
  }
  if (active) {
    await changeWorkingDirectory(config, active.originalCwd, { keepsProject: true });
    setActiveWorktree(config, undefined);
    unregisterAgentWorktree(config, active.worktreePath);
    await removeWorktreeSessionMarker(active.worktreePath);
  }
  return enterStartWorktree(config, undefined);
}

/** A folder that is there is entered only as what it was made for, and never beside another session. */
async function assertFree(
  config: WorktreeHost,
  git: GitClient,
  path: string,
  branch: string,
): Promise<void> {
  const list = await git.raw(['worktree', 'list', '--porcelain']);
  const place = canonicalizeWorkspacePath(path);
  const entry = list
    .split('\n\n')
    .map(block => block.split('\n'))
    .find(([first = '']) => canonicalizeWorkspacePath(first.replace(/^worktree /, '')) === place);
  if (!entry?.includes(`branch refs/heads/${branch}`)) {
    throw new WorktreeError(`${path} is there already, but ${describeOther(entry, branch)}`);
  }
  const owner = await readWorktreeSessionMarker(path);
  await assertOwnerIsGone(config, owner, branch.replace(/^worktree-/, ''));
}

/** What a folder is, by its lines in git's list of worktrees, when it is not the one of `branch`. */
function describeOther(entry: readonly string[] | undefined, branch: string): string {
  if (!entry) return 'is no worktree.';
  const found = entry.find(line => line.startsWith('branch '))?.replace('branch refs/heads/', '');
  return found
    ? `has the branch ${found} instead of ${branch}.`
    : `has no branch checked out. To put it right, run there: git switch ${branch}`;
}

/** The session belongs to the pull request in whose worktree it works. */
async function keepPullRequest(
  config: WorktreeHost,
  pullRequest: { number: number; url: string },
): Promise<void> {
  const sidecar = getSidecarPath(config.storage, 'pr', config.getSessionId());
  try {
    await upsertSessionPr(sidecar, { ...pullRequest, source: 'worktree' });
  } catch (error) {
    log.warn('A pull request could not be kept with the session:', error);
  }
}

async function settleInWorktree(config: WorktreeHost, worktree: WorktreeSession): Promise<void> {
  await changeWorkingDirectory(config, worktree.worktreePath, { keepsProject: true });
  registerAgentWorktree(config, worktree.worktreePath);
  setActiveWorktree(config, worktree);
}

/** Another worktree may have been entered meanwhile, in another window. */
async function clearOwnSidecar(config: WorktreeHost, slug: string): Promise<void> {
  try {
    const sidecar = getSidecar(config);
    if ((await readWorktreeSession(sidecar))?.slug === slug) await clearWorktreeSession(sidecar);
  } catch (error) {
    log.warn(`exit_worktree: failed to clear WorktreeSession sidecar: ${error}`);
  }
}

function getSidecar(config: WorktreeHost): string {
  return getSidecarPath(config.storage, 'worktree', config.getSessionId());
}

/** Empty when git has no answer. */
async function readGitAnswer(git: GitClient, ...gitArguments: string[]): Promise<string> {
  return (await git.raw(gitArguments).catch(() => '')).trim();
}

const log = createDebugLogger('WORKTREES');
