/** From the path that the model gives to the one under which all clients know the file. */
import { realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import type { Config } from '../../config/config.ts';
import { isNodeError } from '../../utils/errors/errors.ts';
import { isWithinRoot } from '../../utils/paths/pathContainment.ts';
import { ToolErrorType } from '../base/toolTypes.ts';
import {
  isRedirectorRoutedPath,
  pathHasRedirectorHop,
  tryResolveForContainment,
} from './redirectorPaths.ts';

export interface LocatedPath {
  ok: true;
  /** Relative to the bound workspace root, with `/`. */
  workspacePath: string;
  resolvedPath: string;
}

export interface LocatorFailure {
  ok: false;
  type: ToolErrorType;
  message: string;
}

type Candidate = { ok: true; path: string } | LocatorFailure;

/** What the locator has to know of a session. */
export type LocatingSession = Pick<Config, 'getTargetDir'> & Partial<Pick<Config, 'getStorage'>>;

/**
 * A session in a managed worktree records for the repository that the worktree belongs to, and one that
 * has gone on in a folder of its project for that project.
 */
export function resolveBoundWorkspaceRoot(targetDir: string, projectRoot = targetDir): string {
  const root = findRoot(targetDir);
  return isWithinRoot(root, projectRoot) ? path.resolve(projectRoot) : root;
}

function findRoot(targetDir: string): string {
  const folder = path.resolve(targetDir);
  const repository = WORKTREE_DIR_RE.exec(folder)?.[1];
  if (repository === undefined) return folder;
  if (repository === '') return path.parse(folder).root;
  return /^[a-z]:$/i.test(repository) ? repository + path.sep : repository;
}

/** Nothing for a file that is not strictly inside the root. */
export function toCanonicalWorkspaceArtifactPath(
  filePath: string,
  targetDir: string,
  projectRoot?: string,
): string | undefined {
  return toRelativePath(path.resolve(filePath), resolveBoundWorkspaceRoot(targetDir, projectRoot));
}

function toRelativePath(file: string, root: string): string | undefined {
  const way = path.relative(root, file);
  return way && isWithinRoot(file, root) ? way.replaceAll(path.sep, '/') : undefined;
}

export async function resolveWorkspaceArtifactLocator(
  rawPath: string,
  config: LocatingSession,
): Promise<LocatedPath | LocatorFailure> {
  const targetDir = await resolveFolder(config.getTargetDir());
  const projectRoot = await resolveFolder(config.getStorage?.().getProjectRoot() ?? targetDir);
  const boundRoot = await resolveFolder(resolveBoundWorkspaceRoot(targetDir, projectRoot));
  const locate = (keepsBackslashes: boolean) =>
    workspacePathCandidate(rawPath, targetDir, boundRoot, keepsBackslashes);

  const first = locate(true);
  if (!first.ok) return first;
  const found = await inspectWorkspaceCandidate(first.path, rawPath, boundRoot);
  if (found.ok || found.type !== ToolErrorType.FILE_NOT_FOUND) return found;
  if (process.platform === 'win32' || !rawPath.includes('\\')) return found;
  // No file has a backslash in its name, so the path was written the Windows way.
  const second = locate(false);
  if (!second.ok || second.path === first.path) return found;
  return inspectWorkspaceCandidate(second.path, rawPath, boundRoot);
}

export function classifyPathError(error: unknown): ToolErrorType {
  const code = isNodeError(error) ? error.code : undefined;
  if (code === 'ENOENT' || code === 'ENOTDIR') return ToolErrorType.FILE_NOT_FOUND;
  if (code === 'EACCES' || code === 'EPERM') return ToolErrorType.PERMISSION_DENIED;
  return ToolErrorType.EXECUTION_FAILED;
}

export function pathInspectFailure(
  error: unknown,
  candidate: string,
  rawPath: string,
  fallback: string,
): LocatorFailure {
  const type = classifyPathError(error);
  if (type === ToolErrorType.FILE_NOT_FOUND) {
    return createLocatorFailure(type, `file not found at "${candidate}".`);
  }
  if (type === ToolErrorType.PERMISSION_DENIED) {
    return createLocatorFailure(type, `permission denied for "${rawPath}".`);
  }
  return { ok: false, type, message: fallback };
}

function workspacePathCandidate(
  locator: string,
  targetDir: string,
  boundRoot: string,
  keepsBackslashes: boolean,
): Candidate {
  const isWindows = process.platform === 'win32';
  const isForeign = !isWindows && /^(?:[a-z]:[\\/]|\\)/i.test(locator);
  if (isRedirectorRoutedPath(locator) || isForeign) {
    return { ok: false, type: ToolErrorType.INVALID_TOOL_PARAMS, message: WORKSPACE_PATH_HINT };
  }
  if (path.isAbsolute(locator)) {
    const resolved = path.resolve(locator);
    const real = tryResolveForContainment(resolved);
    if (real && !isWithinRoot(real, boundRoot)) return failOutside(locator);
    return { ok: true, path: resolved };
  }
  const relative = keepsBackslashes && !isWindows ? locator : locator.replaceAll('\\', '/');
  return { ok: true, path: path.resolve(targetDir, relative) };
}

async function inspectWorkspaceCandidate(
  candidate: string,
  rawPath: string,
  boundRoot: string,
): Promise<LocatedPath | LocatorFailure> {
  if (pathHasRedirectorHop(candidate)) return failOutside(rawPath);
  const fallback = `Failed to record artifact: "${rawPath}" could not be examined.`;
  try {
    const resolvedPath = await realpath(candidate);
    if (!isWithinRoot(resolvedPath, boundRoot)) return failOutside(rawPath);
    const status = await stat(resolvedPath);
    const workspacePath = toRelativePath(resolvedPath, boundRoot);
    if (workspacePath && (status.isFile() || status.isDirectory())) {
      return { ok: true, workspacePath, resolvedPath };
    }
    return createLocatorFailure(
      ToolErrorType.INVALID_TOOL_PARAMS,
      workspacePath
        ? `"${rawPath}" is neither a file nor a folder.`
        : `"${rawPath}" is the whole workspace.`,
    );
  } catch (error) {
    return pathInspectFailure(error, candidate, rawPath, fallback);
  }
}

function failOutside(rawPath: string): LocatorFailure {
  return createLocatorFailure(
    ToolErrorType.PATH_NOT_IN_WORKSPACE,
    `"${rawPath}" is outside the workspace.`,
  );
}

function createLocatorFailure(type: ToolErrorType, reason: string): LocatorFailure {
  return {
    ok: false,
    type,
    message: `Failed to record artifact: ${reason}\n${WORKSPACE_PATH_HINT}`,
  };
}

async function resolveFolder(folder: string): Promise<string> {
  return realpath(folder).catch(() => path.resolve(folder));
}

export const WORKSPACE_PATH_HINT =
  'Give "path" as the path of an existing file or folder inside the workspace, relative to the working folder.';
const WORKTREE_DIR_RE = /^(.*?)[\\/]\.tarn[\\/]worktrees[\\/][^\\/]+(?:[\\/]|$)/;
