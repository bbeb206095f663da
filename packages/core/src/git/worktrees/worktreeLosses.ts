/** What would be gone with a worktree. */
import { existsSync } from 'node:fs';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { createGitClient, type GitClient } from '../gitClient.ts';
import { findIgnoredWork } from './ignoredFiles.ts';
import { getProjectRoot, type RemovableWorktree, WorktreeError } from './projectWorktrees.ts';
import { countUnseenChanges } from './unseenChanges.ts';
import { findBaseline } from './worktreeBaseline.ts';
import { getUserWorktreePath, worktreeBranchForSlug } from './worktreeNames.ts';

export interface WorktreeLosses {
  /** Changes that are not committed. Nothing when git can't tell. */
  changes: number | undefined;
  /** Commits that stand nowhere else. */
  commits: number | undefined;
  /** Paths that git ignores and that no command brings back. */
  ignored: readonly string[] | undefined;
}

/** What would be gone with the session's worktree. */
export async function countWorktreeLosses(worktree: RemovableWorktree): Promise<WorktreeLosses> {
  const [changes, commits, ignored] = await Promise.all([
    countWorktreeChanges(worktree.worktreePath),
    countUnmergedWorktreeCommits(getProjectRoot(worktree), worktree.slug),
    findIgnoredWork(worktree.worktreePath).catch(() => undefined),
  ]);
  return { changes, commits, ignored };
}

export function hasLosses({ changes, commits, ignored }: WorktreeLosses): boolean {
  return changes !== 0 || commits !== 0 || ignored?.length !== 0;
}

/** "2 changes and 1 commit that is on no other branch" */
export function describeLosses({ changes, commits, ignored }: WorktreeLosses): string {
  const count = (number: number | undefined, one: string, many: string) =>
    number === undefined
      ? `an unknown number of ${many}`
      : `${number} ${number === 1 ? one : many}`;
  return [
    ...(changes === 0 ? [] : [count(changes, 'uncommitted change', 'uncommitted changes')]),
    ...(commits === 0
      ? []
      : [
          count(
            commits,
            'commit that is on no other branch',
            'commits that are on no other branch',
          ),
        ]),
    ...(ignored?.length === 0
      ? []
      : [
          `${count(ignored?.length, 'file that git ignores', 'files that git ignores')}${
            ignored ? ` (${nameIgnoredFiles(ignored)})` : ''
          }`,
        ]),
  ].join(' and ');
}

/** The first of them. */
export function nameIgnoredFiles(files: readonly string[]): string {
  const names = files.slice(0, MAX_NAMED_FILES).join(', ');
  return files.length > MAX_NAMED_FILES ? `${names}, …` : names;
}

const MAX_NAMED_FILES = 5;
const NONE: WorktreeLosses = { changes: 0, commits: 0, ignored: [] };

/** Work may go on while the user is asked, so only what he was told counts as accepted. */
export async function assertOnlyLosses(
  worktree: RemovableWorktree,
  accepted: WorktreeLosses = NONE,
): Promise<void> {
  const losses = await countWorktreeLosses(worktree);
  if (!hasLosses(losses) || describeLosses(losses) === describeLosses(accepted)) return;
  throw new WorktreeError(
    `The worktree "${worktree.slug}" was not removed: it has ${describeLosses(losses)}.`,
  );
}

/** Commits that stand on no other branch, here or at a remote. Nothing when git can't tell. */
export async function countUnmergedWorktreeCommits(
  root: string,
  slug: string,
): Promise<number | undefined> {
  try {
    const name = worktreeBranchForSlug(slug);
    const branch = `refs/heads/${name}`;
    const path = getUserWorktreePath(root, slug);
    const git = createGitClient(existsSync(path) ? path : root);
    // A commit may be checked out there that no branch has.
    const heads = existsSync(path) ? [branch, 'HEAD', ...(await listLeftHeads(git))] : [branch];
    // With it an agent has begun, on whatever the user had checked out.
    const baseline = existsSync(path) ? await findBaseline(git) : undefined;
    const others = ['--not', `--exclude=${name}`, '--branches', '--remotes', baseline ?? []].flat();
    const count = (await git.raw(['rev-list', '--count', ...heads, ...others])).trim();
    return /^\d+$/.test(count) ? Number(count) : undefined;
  } catch (error) {
    log.debug(`countUnmergedWorktreeCommits failed for slug ${slug}: ${getErrorMessage(error)}`);
    return undefined;
  }
}

/** Commits that were checked out without a branch, until something else was. Only git's log still has them. */
async function listLeftHeads(worktree: GitClient): Promise<string[]> {
  const command = ['log', '--walk-reflogs', '--format=%gs', 'HEAD', '--'];
  // The user may have switched that log off.
  const log = await worktree.raw(command).catch(() => '');
  const left = [...log.matchAll(/^checkout: moving from ([\da-f]{40,64}) to /gm)];
  return [...new Set(left.map(([, commit = '']) => commit))];
}

async function countWorktreeChanges(path: string): Promise<number | undefined> {
  try {
    const { staged, unstaged, conflicted, untracked } = await createGitClient(path).status();
    return staged + unstaged + conflicted + untracked + (await countUnseenChanges(path));
  } catch {
    return undefined;
  }
}

const log = createDebugLogger('WORKTREES');
