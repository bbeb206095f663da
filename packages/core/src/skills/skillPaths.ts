import { realpathSync } from 'node:fs';
import { realpath, stat } from 'node:fs/promises';
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { TARN_DIR } from '../config/storage/homeFolder.ts';
import { hasErrorCode } from '../utils/errors/errors.ts';
import { isWithinRoot } from '../utils/paths/pathContainment.ts';
import { isLink } from '../utils/paths/symlinks.ts';

/** The skills of a project: those that people write, and those that the agent writes itself. */
export function getProjectSkillsRoot(projectRoot: string): string {
  return join(projectRoot, TARN_DIR, 'skills');
}

/** Where the agent's own skills go once they have not been used for long. */
export function getArchivedSkillsRoot(projectRoot: string): string {
  return join(projectRoot, TARN_DIR, 'skills-archive');
}

/** Where new skills of the agent wait for the user's yes. */
export function getPendingSkillsRoot(projectRoot: string): string {
  return join(projectRoot, TARN_DIR, 'skills-pending');
}

export function isProjectSkillPath(path: string, projectRoot: string): boolean {
  return isWithinRoot(path, getProjectSkillsRoot(projectRoot));
}

/**
 * To be called before anything is written there unasked. The folder comes with the repository, which
 * may have put a link to another place into it. Fails when the write would leave the folder.
 */
export async function assertRealProjectSkillPath(
  targetPath: string,
  projectRoot: string,
): Promise<void> {
  const root = getProjectSkillsRoot(projectRoot);
  if (!isWithinRoot(targetPath, root)) {
    throw new Error(
      `Skills write blocked: "${targetPath}" is not in the project skills directory "${root}".`,
    );
  }
  const realRoot = await realpathIfPresent(root);
  if (realRoot === undefined) return;
  // The folder itself may be a link, too.
  if (!isWithinRoot(realRoot, await realpath(projectRoot))) throw createEscapeError(realRoot, root);
  for (let path = resolve(targetPath); ; path = dirname(path)) {
    const real = await realpathIfPresent(path);
    if (real !== undefined) {
      if (isWithinRoot(real, realRoot)) return;
      throw createEscapeError(real, realRoot);
    }
    if (await isLink(path)) {
      throw new Error(`Skills write blocked: dangling symlink detected at "${path}".`);
    }
    if (dirname(path) === path) return;
  }
}

/** With slashes. Nothing for a file outside of the project. */
export function resolveProjectRelativePath(
  filePath: string,
  projectRoot: string,
): string | undefined {
  const path = relative(projectRoot, resolve(projectRoot, filePath));
  if (path === '..' || path.startsWith(`..${sep}`) || isAbsolute(path)) return undefined;
  return path.replaceAll('\\', '/');
}

/** Under which names the project knows a file: a link has two. */
export function resolveSymlinkAwareRelativePaths(filePath: string, projectRoot: string): string[] {
  const path = resolveProjectRelativePath(filePath, projectRoot);
  if (path === undefined) return [];
  try {
    const absolute = resolve(projectRoot, filePath);
    const real = realpathSync.native(absolute);
    if (real === absolute) return [path];
    const realPath = resolveProjectRelativePath(real, realpathSync.native(projectRoot));
    return realPath === undefined || realPath === path ? [path] : [path, realPath];
  } catch {
    // A file that a tool has just deleted has no real path.
    return [path];
  }
}

export type SymlinkVerdict =
  { isValid: true; realPath: string } | { isValid: false; reason: 'invalid' | 'not-directory' };

/** Whether a link among the skills leads to a folder. */
export async function validateSymlinkTarget(path: string): Promise<SymlinkVerdict> {
  try {
    const realPath = await realpath(path);
    if (!(await stat(realPath)).isDirectory()) return { isValid: false, reason: 'not-directory' };
    return { isValid: true, realPath };
  } catch {
    return { isValid: false, reason: 'invalid' };
  }
}

function createEscapeError(real: string, root: string): Error {
  return new Error(
    `Skills write blocked: symlink traversal detected — resolved path "${real}" is outside the project skills directory "${root}".`,
  );
}

async function realpathIfPresent(path: string): Promise<string | undefined> {
  try {
    return await realpath(path);
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return undefined;
    throw error;
  }
}
