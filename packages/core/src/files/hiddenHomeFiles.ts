import { homedir } from 'node:os';
import { join, relative, sep } from 'node:path';
import { TARN_DIR } from '../config/storage/homeFolder.ts';
import { getRealPath, isSubpath } from '../utils/paths/paths.ts';
import type { WorkspaceContext } from './workspaceContext.ts';

/**
 * Who works in his whole home folder does not mean `~/.ssh` and `~/.aws`: others' keys lie there, and
 * settings that start programs. What git leaves out there is neither.
 */
export function isHiddenInHome(workspace: WorkspaceContext, path: string): boolean {
  const home = getRealPath(homedir());
  const real = workspace.fullyResolvedPath(path);
  const [top = '', inside = ''] = relative(home, real).split(sep);
  if (!/^\.(?!\.?$|gitignore$)/.test(top)) return false;
  if (top === TARN_DIR && OPEN_IN_TARN_DIR.test(inside)) return false;
  return !workspace
    .getDirectories()
    .some(folder => isSubpath(join(home, top), folder) && isSubpath(folder, real));
}

/**
 * What people write there themselves, as in the `.tarn` of any project. Beside it lie the tokens of tool servers, chats
 * and the daemon, and all that was said in other sessions.
 */
const OPEN_IN_TARN_DIR =
  /^(?:agents|commands|hooks|rules|skills|workflows|settings\.json|[^.].*\.md)$/;

/** Whether what lies below a folder is partly hidden in that way. */
export function holdsHomeFolder(folder: string): boolean {
  return isSubpath(getRealPath(folder), getRealPath(homedir()));
}
