/** Which worktree a call means that names only its slug. */
import { stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { GitWorktreeService } from '../../git/worktrees/gitWorktreeService.ts';
import {
  findEnclosingWorktree,
  getUserWorktreePath,
  worktreeBranchForSlug,
} from '../../git/worktrees/worktreeNames.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import {
  readWorktreeSession,
  type WorktreeSession,
} from '../../sessions/sidecars/worktreeSession.ts';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { canonicalizeWorkspacePath } from '../../utils/paths/paths.ts';

/**
 * Turns a bare slug into the path, branch and root of one worktree. The place computed from the
 * repository around the target folder comes first, then the worktree recorded in the session's
 * sidecar, then one that encloses the folder. When none of them is found on disk, the computed
 * place comes back all the same, so a result does not prove that the worktree exists.
 */
export interface ManagedWorktree {
  slug: string;
  path: string;
  branch: string;
  /** The repository beside whose files it lies. */
  root: string;
}

export async function resolveManagedWorktree(
  targetDir: string,
  slug: string,
  sidecarPath: string,
): Promise<ManagedWorktree> {
  const top = await new GitWorktreeService(targetDir).getRepoTopLevel();
  // The worktree in which the session works may have been deleted by hand.
  const root = top ?? findEnclosingWorktree(targetDir)?.root ?? targetDir;
  const path = getUserWorktreePath(root, slug);
  const expected = { slug, path, branch: worktreeBranchForSlug(slug), root };
  // Only a definite no moves on to the other candidates. A path that cannot be examined, for
  // example for lack of permission, gives undefined and is still taken as the expected one.
  if ((await isDirectory(path)) !== false) return expected;
  const own = await readOwnWorktree(sidecarPath, slug);
  if (own) {
    const { worktreePath, worktreeBranch } = own;
    return { slug, path: worktreePath, branch: worktreeBranch, root: getRoot(worktreePath) };
  }
  const enclosing = await resolveManagedWorktreeFromCwd(targetDir, slug);
  return enclosing ? { ...expected, ...enclosing } : expected;
}

/** The worktree of that name in which a folder lies. */
export async function resolveManagedWorktreeFromCwd(
  directory: string,
  slug: string,
): Promise<{ path: string; root: string } | undefined> {
  // Goes outwards from the innermost worktree, and the first with the slug decides: if its folder
  // is gone, no outer one of the same name is tried.
  for (let at = findEnclosingWorktree(directory); at; at = findEnclosingWorktree(at.root)) {
    if (at.slug !== slug) continue;
    return (await isDirectory(at.path)) ? { path: at.path, root: at.root } : undefined;
  }
  return undefined;
}

/** The session's own one, if it still is what the sidecar says. */
async function readOwnWorktree(
  sidecarPath: string,
  slug: string,
): Promise<WorktreeSession | undefined> {
  let sidecar: WorktreeSession | null;
  try {
    sidecar = await readWorktreeSession(sidecarPath);
  } catch (error) {
    log.warn(`exit_worktree: failed to read current WorktreeSession sidecar: ${error}`);
    return undefined;
  }
  if (sidecar?.slug !== slug) return undefined;
  const { worktreePath, originalCwd } = sidecar;
  const top = await new GitWorktreeService(originalCwd).getRepoTopLevel();
  const managed = getUserWorktreePath(top ?? originalCwd, slug);
  // A record counts only if its path is the one that the slug gives for the session's original
  // folder. Canonical forms let two spellings of one path match.
  if (canonicalizeWorkspacePath(managed) !== canonicalizeWorkspacePath(worktreePath)) {
    return undefined;
  }
  const isThere = await isDirectory(worktreePath, error =>
    log.warn(`exit_worktree: cannot stat sidecar worktree ${worktreePath}: ${error}`),
  );
  // Here an unknown outcome counts as absent, unlike for the expected path.
  return isThere ? sidecar : undefined;
}

/** Nothing when that can't be told. */
async function isDirectory(
  path: string,
  onFailure: (error: unknown) => void = () => {},
): Promise<boolean | undefined> {
  try {
    return (await stat(path)).isDirectory();
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT', 'ENOTDIR')) return false;
    onFailure(error);
    return undefined;
  }
}

/**
 * Goes up three levels, so `/r/a/b/s` gives `/r`; it relies on worktrees lying exactly that deep
 * below their root.
 */
function getRoot(worktreePath: string): string {
  return dirname(dirname(dirname(worktreePath)));
}

const log = createDebugLogger('WORKTREES');
