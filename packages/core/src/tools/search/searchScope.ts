/** Where the search tools may look, and what they may show of it. */

import { existsSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import path from 'node:path';
import type { Config } from '../../config/config.ts';
import {
  DEFAULT_FILE_FILTERING_OPTIONS,
  type FileFilteringOptions,
} from '../../files/fileDiscoveryService.ts';
import { isHiddenInHome } from '../../files/hiddenHomeFiles.ts';
import { hintAtNeighbours } from '../../files/missingFile.ts';
import { type FolderOwner, isInOwnFolder } from '../../files/ownFolders.ts';
import {
  findIgnoredEntries,
  isIgnoredByGit,
  type SearchedPlace,
} from '../../files/search/searchedFiles.ts';
import { validatePath } from '../../files/validatePath.ts';
import { judgeMemoryAccess } from '../../memory/store/memoryPaths.ts';
import { findReadDenial } from '../../permissions/deniedReads.ts';
import { createPauses } from '../../utils/async/pauses.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { getRealPath, isSubpath, makeRelative, resolvePath } from '../../utils/paths/paths.ts';
import { StructuredToolError } from '../base/toolBase.ts';
import { type PermissionDecision, ToolErrorType } from '../base/toolTypes.ts';

export type SearchConfig = FolderOwner &
  Pick<
    Config,
    | 'getApprovalMode'
    | 'getTargetDir'
    | 'getProjectRoot'
    | 'isManagedMemoryAvailable'
    | 'isTrustedFolder'
    | 'getWorkspaceContext'
    | 'getFileFilteringOptions'
    | 'getPermissionManager'
    | 'getTruncateToolOutputThreshold'
    | 'getFileReadCache'
    | 'getFileReadCacheDisabled'
  >;

/** Refuses what is not there before the user is asked about it. Null: the search may go on. */
export function findPathProblem(config: SearchConfig, given: string | undefined): string | null {
  if (!given) return null;
  const target = resolvePath(config.getTargetDir(), given);
  try {
    validatePath(config, target, { allowFiles: true, allowExternalPaths: true });
    return null;
  } catch (error) {
    const problem = getErrorMessage(error);
    // What lies in other places is told only to those who may look there.
    if (existsSync(target) || judgeLook(config, target) !== 'allow') return problem;
    const hint = /[*?{]/.test(given) ? ' `path` takes no wildcards.' : '';
    return `${problem}.${hint}${hintAtNeighbours(target, config.getTargetDir())}`;
  }
}

/** Looking around in the workspace and in the agent's own folders needs no question. */
export function judgeLook(config: SearchConfig, target: string): PermissionDecision {
  const workspace = config.getWorkspaceContext();
  const isOpen =
    (workspace.isPathWithinWorkspace(target) && !isHiddenInHome(workspace, target)) ||
    isInOwnFolder(config, target);
  return isOpen ? 'allow' : judgeMemoryAccess(config, target, 'read');
}

/** The workspace's folders, each file in one of them only. */
export function getWorkspaceFolders(config: SearchConfig): string[] {
  const targetDir = config.getTargetDir();
  const realTargetDir = getRealPath(targetDir);
  const folders = config.getWorkspaceContext().getDirectories();
  return folders
    .filter(folder => !folders.some(other => other !== folder && isSubpath(other, folder)))
    .map(folder => (folder === realTargetDir ? targetDir : folder));
}

export function completeFilteringOptions(config: SearchConfig): Required<FileFilteringOptions> {
  const { respectGitIgnore, respectTarnIgnore, customIgnoreFiles } =
    config.getFileFilteringOptions() ?? {};
  const defaults = DEFAULT_FILE_FILTERING_OPTIONS;
  return {
    respectGitIgnore: respectGitIgnore ?? defaults.respectGitIgnore,
    respectTarnIgnore: respectTarnIgnore ?? defaults.respectTarnIgnore,
    customIgnoreFiles: customIgnoreFiles ?? defaults.customIgnoreFiles,
  };
}

/** The first workspace folder that holds the path. */
export function findIgnoreRoot(config: SearchConfig, target: string): string | undefined {
  const resolved = path.resolve(target);
  // The session's folder may have been given by a link, and then the workspace has its real path.
  const folders = [...config.getWorkspaceContext().getDirectories(), config.getTargetDir()];
  return folders.find(folder => isSubpath(folder, resolved));
}

export async function describePlace(config: SearchConfig, target: string): Promise<SearchedPlace> {
  const status = await stat(target).catch(() => undefined);
  if (!status?.isDirectory() && !status?.isFile()) {
    const problem = status ? 'is neither a folder nor a regular file' : 'does not exist';
    throw new StructuredToolError(`${target} ${problem}.`, ToolErrorType.FILE_NOT_FOUND);
  }
  const place: SearchedPlace = {
    ...completeFilteringOptions(config),
    path: target,
    isFolder: status.isDirectory(),
    ignoreRoot: findIgnoreRoot(config, target),
  };
  return { ...place, respectGitIgnore: place.respectGitIgnore && !isIgnoredByGit(place) };
}

/**
 * Gives the first files, in their order, that no rule keeps from being read, and how many come
 * behind them.
 */
export async function takeReadableFiles(
  config: SearchConfig,
  files: readonly string[],
  limit = Number.POSITIVE_INFINITY,
): Promise<{ readable: string[]; left: number }> {
  const readable: string[] = [];
  const breathe = createPauses();
  for (const [index, filePath] of files.entries()) {
    if (readable.length >= limit) return { readable, left: files.length - index };
    if (!findReadDenial(config, filePath)) readable.push(filePath);
    await breathe();
  }
  return { readable, left: 0 };
}

/** For a search that found nothing: what was sought may lie where it did not look. */
export async function hintAtIgnored(
  config: SearchConfig,
  targets: readonly string[],
): Promise<string> {
  const places = await Promise.all(targets.map(target => describePlace(config, target)));
  const found = (await Promise.all(places.map(findIgnoredEntries))).flat();
  const { readable } = await takeReadableFiles(config, found);
  if (readable.length === 0) return '';
  const names = readable
    .slice(0, MAX_IGNORED_NAMES)
    .map(file => makeRelative(file, config.getTargetDir()) + (file.endsWith(path.sep) ? '/' : ''));
  const more = readable.length > names.length ? ', …' : '';
  return ` Ignored files were not searched (${names.join(', ')}${more}); name them in \`path\`.`;
}

const MAX_IGNORED_NAMES = 8;
