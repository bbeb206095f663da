import { parseWorkspacePathEnv } from '@tarn-code/core/ide/connectionFiles';
import { isSubpath } from '@tarn-code/core/utils/paths/paths';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { validateAndCanonicalizeWorkspaceInput } from '../runner/startupChecks.ts';
import { normalizedScopePath } from '../workspaces/workspaceRegistrationId.ts';

/** A start in one of the folders that the editor has open serves the others, too. */
export function addIdeWorkspaces(workspaceCwd: string, editorFolders: string): string[] {
  const roots = parseWorkspacePathEnv(editorFolders).flatMap(root => {
    try {
      return [validateAndCanonicalizeWorkspaceInput(root)];
    } catch {
      // The editor may show folders that are gone.
      return [];
    }
  });
  return roots.includes(workspaceCwd)
    ? dropNestedWorkspacesPreservingPrimary([workspaceCwd, ...roots])
    : [workspaceCwd];
}

/** Of folders that lie in each other the outer one stays, except that the first one always does. */
export function dropNestedWorkspacesPreservingPrimary(paths: readonly string[]): string[] {
  const known = new Map(paths.map(path => [normalizedScopePath(path), path]));
  const [primary, ...others] = [...known.keys()];
  if (primary === undefined) return [];
  const apart = others.filter(each => !isSubpath(primary, each) && !isSubpath(each, primary));
  const kept = apart.filter(each => !apart.some(other => other !== each && isSubpath(other, each)));
  if (kept.length < others.length) {
    writeStderrLineSafe(
      'tarn serve: dropping nested IDE workspace roots (parent folders already cover children)',
    );
  }
  return [primary, ...kept].map(each => known.get(each) ?? each);
}
