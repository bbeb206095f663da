import { dirname, join, relative } from 'node:path';
import type { SessionValues } from '../config/values.ts';
import type { WorkspaceContext } from '../files/workspaceContext.ts';
import { findGitRoot } from '../git/gitFolders.ts';
import { isTooLongToJudge } from '../shell/commands/longLines.ts';
import { readEntryStatus, readFileStatus } from '../utils/files/fileStatus.ts';
import { formatDisplayPath, getRealPath, isSubpath, tildeifyPath } from '../utils/paths/paths.ts';
import { sanitizeLine } from '../utils/text/sanitizeText.ts';
import { isAutoModeProtectedWritePath, isProtectedByName } from './autoMode/protectedWrites.ts';
import { canonicalizePath } from './canonicalPaths.ts';
import { extractShellOperationsAcrossCommand } from './shellOperations/extract.ts';
import { expandWildcards } from './wildcardExpansion.ts';

/** For each path that seems to lie in the workspace, or is a link elsewhere, while it leads out. */
export function describeLinksOutside(
  config: Pick<SessionValues, 'getTargetDir'> & { getWorkspaceContext(): WorkspaceContext },
  paths: readonly string[],
): string[] {
  const workspace = config.getWorkspaceContext();
  const folder = config.getTargetDir();
  return paths
    .filter(path => !workspace.isPathWithinWorkspace(path))
    .filter(
      path =>
        readEntryStatus(path)?.isSymbolicLink() ||
        [folder, ...workspace.getDirectories()].some(root => isSubpath(root, path)),
    )
    .map(path => {
      const target = canonicalizePath(path);
      const where = target === undefined ? '' : `, to ${tildeifyPath(target)}`;
      return `${formatDisplayPath(path, folder)} leads out of the workspace${where}`;
    });
}

/**
 * A cloned project may bring a link `notes.txt` to `~/.bashrc` or to a hook of its own. Who reads `echo x > notes.txt`
 * sees nothing of that.
 */
export function describeLinkedWrites(command: string, directory: string): string[] {
  const top = findGitRoot(directory) ?? directory;
  const written = extractShellOperationsAcrossCommand(command, directory)
    .filter(({ virtualTool }) => virtualTool === 'write_file')
    .flatMap(operation => expandWildcards(operation) ?? [operation])
    .flatMap(({ filePath }) => filePath ?? [])
    // `cp a b` writes `b` or `b/a`.
    .filter(path => isSubpath(top, path) && !readFileStatus(dirname(path))?.isFile());
  const warnings = [...new Set(written)].flatMap(path => {
    const target = canonicalizePath(path);
    const isLinked = target !== join(getRealPath(top), relative(top, path));
    if (target === undefined || !isLinked) return [];
    const leadsOut = !isSubpath(getRealPath(top), target);
    const isHidden = isAutoModeProtectedWritePath(target) && !isProtectedByName(path);
    if (!leadsOut && !isHidden) return [];
    return sanitizeLine(`${formatDisplayPath(path, directory)} leads to ${tildeifyPath(target)}`);
  });
  const more = warnings.length - MAX_WARNINGS;
  return more > 0
    ? [...warnings.slice(0, MAX_WARNINGS), `${more} more written files lie behind links`]
    : warnings;
}

const MAX_WARNINGS = 5;

/** The folder of a command, and what it reads and writes there and elsewhere, as far as its words tell. */
export function listReachedPaths(command: string, directory: string): string[] {
  if (isTooLongToJudge(command)) return [directory];
  const operations = extractShellOperationsAcrossCommand(command, directory);
  return [directory, ...operations.flatMap(({ filePath }) => filePath ?? [])];
}
