import { isRecord } from '../../utils/json/isRecord.ts';
import { findForeignHost } from '../../utils/paths/networkShares.ts';
import { ToolNames } from './toolNames.ts';

/**
 * What is wrong about a call that names a file on another computer. To find out whether it is there would
 * already tell that computer who the user is, so no question comes first.
 */
export function findForeignPlace(
  toolName: string,
  args: Record<string, unknown>,
  platform?: NodeJS.Platform,
): string | null {
  // The arguments for a server are for the server to read.
  if (toolName.startsWith('mcp__') || toolName === ToolNames.READ_MCP_RESOURCE) return null;
  for (const path of listPaths(toolName, args)) {
    const host = findForeignHost(path, platform);
    if (host === undefined) continue;
    return `${path} lies on another computer, ${host}, at which Windows would sign the user in. Only the user can open it, by adding the folder to the workspace.`;
  }
  return null;
}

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
