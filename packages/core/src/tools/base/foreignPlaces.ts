import { isRecord } from '../../utils/json/isRecord.ts';
import { findForeignHost } from '../../utils/paths/networkShares.ts';
import { cutText } from '../../utils/text/formatters.ts';
import { ToolNames } from './toolNames.ts';

/**
 * What is wrong about a call that names a place where nobody may even look, or one that only a shell would find. To
 * find out whether a file on another computer is there would already tell that computer who the user is, and on the
 * way up through 30,000 folders that are not there nothing else would go on for minutes. So no question comes first.
 */
export function findForeignPlace(
  toolName: string,
  args: Record<string, unknown>,
  platform?: NodeJS.Platform,
): string | null {
  // The arguments for a server are for the server to read.
  if (toolName.startsWith('mcp__') || toolName === ToolNames.READ_MCP_RESOURCE) return null;
  for (const path of listPaths(toolName, args)) {
    if (path.split(/[\\/]/, MAX_FOLDERS + 1).length > MAX_FOLDERS) {
      return `No path has so many folders: ${cutText(path, 100)}`;
    }
    const [variable] = LEADING_VARIABLE.exec(path) ?? [];
    if (variable) {
      return `${variable} is not filled in here: ${cutText(path, 100)}. Write the path itself; ~ is the home folder. A folder of this name is ./${variable}`;
    }
    const host = findForeignHost(path, platform);
    if (host === undefined) continue;
    return `${path} lies on another computer, ${host}, at which Windows would sign the user in. Only the user can open it, by adding the folder to the workspace.`;
  }
  return null;
}

/** With names of two letters, the longest path of Linux holds fewer. */
const MAX_FOLDERS = 1_400;

/** `$HOME/a`, `${HOME}/a`, and not `$id/a`: the folders of some web pages are called so. */
const LEADING_VARIABLE = /^\$(?:[A-Z_]+|\{\w+\})(?=[\\/]|$)/;

function listPaths(toolName: string, args: Record<string, unknown>): string[] {
  return Object.entries(args).flatMap(([name, value]) => {
    if (isRecord(value)) return listPaths(toolName, value);
    const isPath = PATHS.has(name) || (name === 'pattern' && toolName === ToolNames.GLOB);
    return isPath && typeof value === 'string' ? [value] : [];
  });
}

const PATHS: ReadonlySet<string> = new Set([
  'directory',
  'file_path',
  'filePath',
  'notebook_path',
  'path',
  'scriptPath',
  'uri',
  'working_dir',
]);
