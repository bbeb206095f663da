import type { SessionValues } from '../config/values.ts';
import type { WorkspaceContext } from '../files/workspaceContext.ts';
import { readEntryStatus } from '../utils/files/fileStatus.ts';
import { formatDisplayPath, isSubpath, tildeifyPath } from '../utils/paths/paths.ts';
import { canonicalizePath } from './canonicalPaths.ts';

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
