/** Gives sessions working trees and branches of their own, and takes them away again. */
import { existsSync, type Stats } from 'node:fs';
import { lstat, mkdir, mkdtemp, readdir, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { Storage } from '../../config/storage/storage.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage, hasErrorCode } from '../../utils/errors/errors.ts';
import { atomicWriteJSON } from '../../utils/files/atomicWrite.ts';
import { readText } from '../../utils/json/members.ts';
import { isWithinRoot } from '../../utils/paths/pathContainment.ts';
import { canonicalizeWorkspacePath } from '../../utils/paths/paths.ts';
import { assertSafePathSegment } from '../../utils/paths/safeSegment.ts';
import { DIFF_OPTIONS } from '../diffOptions.ts';
import { forEachNumstatEntry } from '../diffParser.ts';
import { createGitClient, type GitClient } from '../gitClient.ts';
import { findIgnoredWork, noteIgnoredFiles } from './ignoredFiles.ts';
import { findUnseenChanges, listInnerRepositories } from './unseenChanges.ts';
import { copyUncommittedState, findBaseline, withAllStaged } from './worktreeBaseline.ts';
import { USER_WORKTREES_FOLDER } from './worktreeNames.ts';
import { forgetWorktree } from './worktreeRemoval.ts';

export interface Worktree {
  /** The session's id, a slash, the name of the folder. */
  id: string;
  name: string;
  path: string;
  /** Empty when it can't be read. */
  branch: string;
  isActive: true;
  /** In milliseconds since 1970. */
  createdAt: number;
}

export type WorktreeOutcome = { success: true } | { success: false; error: string };
export type CreatedWorktree =
  { success: true; worktree: Worktree } | { success: false; error: string };

export interface SessionCleanup {
  success: boolean;
  removedWorktrees: string[];
  removedBranches: string[];
  errors: string[];
}

/**
 * Checking out runs the filters that the repository and its user have set up, so worktrees are made only
 * where the user trusts the folder. That is the caller's business.
 */
export class GitWorktreeService {
  private readonly sourcePath: string;
  private readonly customBaseDir: string | undefined;
  private readonly git: GitClient;

  constructor(sourcePath: string, customBaseDir?: string) {
    this.sourcePath = resolve(sourcePath);
    this.customBaseDir = customBaseDir;
    this.git = createGitClient(this.sourcePath);
  }

  static getBaseDir(customBaseDir?: string): string {
    return customBaseDir ? resolve(customBaseDir) : join(Storage.getGlobalTarnDir(), 'worktrees');
  }

  static getSessionDir(sessionId: string, customBaseDir?: string): string {
    assertSafePathSegment(sessionId);
    return join(GitWorktreeService.getBaseDir(customBaseDir), sessionId);
  }

  static getWorktreesDir(sessionId: string, customBaseDir?: string): string {
    return join(GitWorktreeService.getSessionDir(sessionId, customBaseDir), 'worktrees');
  }

  async getRepoTopLevel(): Promise<string | null> {
    try {
      return (await this.git.raw(['rev-parse', '--show-toplevel'])).replace(/\n$/, '') || null;
    } catch (error) {
      log.warn(`getRepoTopLevel failed at ${this.sourcePath}: ${getErrorMessage(error)}`);
      return null;
    }
  }

  // Worktrees of a session, outside of the project

  async createWorktree(
    sessionId: string,
    name: string,
    baseBranch?: string,
  ): Promise<CreatedWorktree> {
    try {
      const folder = GitWorktreeService.getWorktreesDir(sessionId, this.customBaseDir);
      await mkdir(folder, { recursive: true });
      const directoryName = sanitizeName(name);
      const path = join(folder, directoryName);
      if (existsSync(path)) {
        return { success: false, error: `Worktree already exists at ${path}` };
      }
      const base = baseBranch ?? (await this.getCurrentBranch());
      const branch = `${base}${getBranchEnding(sessionId, directoryName)}`;
      await this.keepRecord(sessionId);
      await this.git.raw(['worktree', 'add', '-b', branch, path, base]);
      await copyUncommittedState(this.sourcePath, path);
      await noteIgnoredFiles(path);
      const id = `${sessionId}/${directoryName}`;
      const worktree = { id, name, path, branch, isActive: true, createdAt: Date.now() } as const;
      return { success: true, worktree };
    } catch (error) {
      return {
        success: false,
        error: `Failed to create worktree for "${name}": ${describeGitError(error)}`,
      };
    }
  }

  async listWorktrees(sessionId: string): Promise<Worktree[]> {
    const folder = GitWorktreeService.getWorktreesDir(sessionId, this.customBaseDir);
    const entries = await readdir(folder, { withFileTypes: true }).catch(error => {
      if (hasErrorCode(error, 'ENOENT')) return [];
      throw error;
    });
    const folders = entries.filter(entry => entry.isDirectory());
    return Promise.all(
      folders.map(async ({ name }): Promise<Worktree> => {
        const path = join(folder, name);
        const git = createGitClient(path);
        const [branch, stats] = await Promise.all([
          git.raw(['rev-parse', '--abbrev-ref', 'HEAD']).catch(() => ''),
          stat(path).catch(() => undefined),
        ]);
        const createdAt = stats?.birthtimeMs ?? Date.now();
        return {
          id: `${sessionId}/${name}`,
          name,
          path,
          branch: branch.trim(),
          isActive: true,
          createdAt,
        };
      }),
    );
  }

  /** Never deletes anything but a linked worktree that lies where this service puts them. */
  async removeWorktree(worktreePath: string): Promise<WorktreeOutcome> {
    const path = resolve(worktreePath);
    try {
      await this.git.raw(['worktree', 'remove', path, '--force']);
      return { success: true };
    } catch (failure) {
      try {
        if (!(await this.mayDelete(path))) throw failure;
        await rm(path, { recursive: true, force: true });
        await forgetWorktree(this.sourcePath, path);
        return { success: true };
      } catch {
        return { success: false, error: `Failed to remove worktree: ${describeGitError(failure)}` };
      }
    }
  }

  /** Removes the session's worktrees and the branches that were made for them, except for one. */
  async cleanupSession(sessionId: string, keptPath?: string): Promise<SessionCleanup> {
    const result: SessionCleanup = {
      success: true,
      removedWorktrees: [],
      removedBranches: [],
      errors: [],
    };
    const worktrees = await this.listWorktrees(sessionId);
    for (const { name, path } of worktrees) {
      if (path === keptPath) continue;
      const removal = await this.removeWorktree(path);
      if (removal.success) result.removedWorktrees.push(name);
      else {
        result.success = false;
        result.errors.push(removal.error || `Failed to remove ${name}`);
      }
    }
    try {
      // What could not be removed stays, with all that is in it.
      const folder = GitWorktreeService.getSessionDir(sessionId, this.customBaseDir);
      if (result.success && !keptPath) await rm(folder, { recursive: true, force: true });
    } catch (error) {
      result.errors.push(`Failed to remove session directory: ${getErrorMessage(error)}`);
    }
    // Whoever worked there may have checked out a branch of the user.
    const own = worktrees.filter(
      ({ name, branch }) =>
        result.removedWorktrees.includes(name) && branch.endsWith(getBranchEnding(sessionId, name)),
    );
    for (const { branch } of own) {
      const isDeleted = await this.git.raw(['branch', '-D', '--', branch]).then(
        () => true,
        () => false,
      );
      if (isDeleted) result.removedBranches.push(branch);
    }
    return result;
  }

  /** What was changed there since the worktree was made, committed or not. */
  async getWorktreeDiff(worktreePath: string): Promise<string> {
    try {
      return await this.diff(worktreePath, ['--binary']);
    } catch (error) {
      return `Error getting diff: ${getErrorMessage(error)}`;
    }
  }

  /** The same in figures, with the names of the files as they are. Nothing when git can't tell. */
  async getWorktreeDiffSummary(
    worktreePath: string,
  ): Promise<{ files: string[]; additions: number; deletions: number } | undefined> {
    try {
      const output = await this.diff(worktreePath, ['--numstat', '-z', '--no-renames']);
      const summary = { files: [] as string[], additions: 0, deletions: 0 };
      forEachNumstatEntry(output, ({ path, added, removed }) => {
        summary.files.push(path);
        summary.additions += added;
        summary.deletions += removed;
      });
      return summary;
    } catch (error) {
      log.warn(`getWorktreeDiffSummary failed at ${worktreePath}: ${getErrorMessage(error)}`);
      return undefined;
    }
  }

  /** Brings the changes of a worktree into the source: all of them, or none. */
  async applyWorktreeChanges(worktreePath: string): Promise<WorktreeOutcome> {
    // Other users of the machine can't look into such a folder.
    const folder = await mkdtemp(join(tmpdir(), 'tarn-patch-'));
    const patch = join(folder, 'changes.patch');
    try {
      // Git writes the file itself, since not every text is UTF-8.
      await this.diff(worktreePath, ['--binary', '--full-index', `--output=${patch}`]);
      if ((await stat(patch)).size === 0) return { success: true };
      const top = (await this.getRepoTopLevel()) ?? this.sourcePath;
      await createGitClient(top).raw(['apply', '--whitespace=nowarn', patch]);
      return { success: true };
    } catch (error) {
      return { success: false, error: describeUnfitting(error) };
    } finally {
      await rm(folder, { recursive: true, force: true });
    }
  }

  /**
   * What of the work `applyWorktreeChanges` can't bring over: files that git ignores, and repositories within, of
   * which a patch names only the commit.
   */
  async findUnappliedWork(worktreePath: string): Promise<string[]> {
    const [ignored, unseen, inner, changed] = await Promise.all([
      findIgnoredWork(worktreePath),
      findUnseenChanges(worktreePath),
      listInnerRepositories(createGitClient(worktreePath)),
      this.diff(worktreePath, ['--raw', '--no-renames', '-z']),
    ]);
    // ":160000 160000 <id> <id> M", and then the path of the submodule.
    const moved = [...changed.matchAll(/:\d+ 160000 [^\0:]*\0([^\0]+)/g)].map(
      ([, path = '']) => path,
    );
    return [...new Set([...ignored, ...inner, ...unseen.map(({ path }) => path), ...moved])];
  }

  private async diff(worktreePath: string, options: readonly string[]): Promise<string> {
    const worktree = createGitClient(worktreePath);
    const base = (await findBaseline(worktree)) ?? (await this.getCurrentBranch());
    return withAllStaged(worktree, variables =>
      worktree.raw(['diff', ...DIFF_OPTIONS, ...options, '--cached', base, '--'], variables),
    );
  }

  private async getCurrentBranch(): Promise<string> {
    const branch = (await this.git.raw(['rev-parse', '--abbrev-ref', 'HEAD'])).trim();
    return branch === 'HEAD' ? (await this.git.raw(['rev-parse', 'HEAD'])).trim() : branch;
  }

  private async keepRecord(sessionId: string): Promise<void> {
    const folder = GitWorktreeService.getSessionDir(sessionId, this.customBaseDir);
    const file = join(folder, 'config.json');
    if (existsSync(file)) return;
    await atomicWriteJSON(file, { createdAt: Date.now(), sourceRepoPath: this.sourcePath });
  }

  private async mayDelete(path: string): Promise<boolean> {
    const top = await this.getRepoTopLevel();
    const places = [
      GitWorktreeService.getBaseDir(this.customBaseDir),
      join(this.sourcePath, USER_WORKTREES_FOLDER),
      ...(top ? [join(top, USER_WORKTREES_FOLDER)] : []),
    ].map(canonicalizeWorkspacePath);
    const realPath = join(canonicalizeWorkspacePath(dirname(path)), basename(path));
    const isInPlace = places.some(place => realPath !== place && isWithinRoot(realPath, place));
    const entry: Stats | undefined = await lstat(join(path, '.git')).catch(() => undefined);
    return isInPlace && (entry?.isFile() ?? false);
  }
}

/** By it the branches of this service are known. */
function getBranchEnding(sessionId: string, directoryName: string): string {
  return `-${sessionId.slice(0, 6)}-${directoryName}`;
}

/** A name of a folder and of a part of a branch. */
function sanitizeName(name: string): string {
  const kept = name
    .replace(/[^\w.-]+/g, '-')
    .replace(/\.{2,}/g, '.')
    .replace(/^[.-]+|[.-]+$|\.lock$/g, '');
  return kept.slice(0, 100) || 'worktree';
}

/** Git names each file that stands in the way. */
function describeUnfitting(error: unknown): string {
  const said = readText(error, 'stderr') ?? '';
  const files = [...said.matchAll(/^error: (?:patch failed: )?(.+?)(?::\d+)?(?:: .*)?$/gm)].map(
    ([, file]) => file,
  );
  if (files.length === 0) return describeGitError(error);
  return `These files have changed meanwhile, so nothing was applied: ${[...new Set(files)].join(', ')}`;
}

function describeGitError(error: unknown): string {
  return getErrorMessage(error) || 'Unknown error';
}

const log = createDebugLogger('WORKTREES');
