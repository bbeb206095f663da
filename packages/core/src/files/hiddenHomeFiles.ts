import { homedir } from 'node:os';
import { join, relative, sep } from 'node:path';
import { getRealPath, isSubpath } from '../utils/paths/paths.ts';
import type { WorkspaceContext } from './workspaceContext.ts';

/**
 * Who works in his whole home folder does not mean `~/.ssh` and `~/.aws`: others' keys lie there, and
 * settings that start programs. What git leaves out there is neither.
 */
export function isHiddenInHome(workspace: WorkspaceContext, path: string): boolean {
  const home = getRealPath(homedir());
  const real = workspace.fullyResolvedPath(path);
  const [top = ''] = relative(home, real).split(sep);
  if (!/^\.(?!\.?$|tarn$|gitignore$)/.test(top)) return false;
  return !workspace
    .getDirectories()
    .some(folder => isSubpath(join(home, top), folder) && isSubpath(folder, real));
}

/** Whether what lies below a folder is partly hidden in that way. */
export function holdsHomeFolder(folder: string): boolean {
  return isSubpath(getRealPath(folder), getRealPath(homedir()));
}
