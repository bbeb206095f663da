/** What a plug-in names must lie in its own folders, wherever links lead. */
import { realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import type { MCPServerConfig } from '../../mcp/mcpServerConfig.ts';
import { isWithinRoot } from '../../utils/paths/pathContainment.ts';
import { realpathNearestExistingAsync } from '../../utils/paths/symlinks.ts';

/** Both must exist. Gives the real path of the candidate. */
export async function resolveContainedExistingPath(
  root: string,
  candidate: string,
): Promise<string> {
  const [realRoot, realCandidate] = await Promise.all([realpath(root), realpath(candidate)]);
  if (isWithinRoot(realCandidate, realRoot)) return realCandidate;
  throw new Error(`Path "${candidate}" resolves outside plugin root "${root}".`);
}

/** Like the other, for a candidate that may still have to be made. */
export async function resolveContainedPotentialPath(
  root: string,
  candidate: string,
): Promise<string> {
  const realRoot = await realpath(root);
  const realCandidate = await realpathNearestExistingAsync(candidate);
  if (isWithinRoot(realCandidate, realRoot)) return realCandidate;
  throw new Error(`Path "${candidate}" resolves outside plugin root "${root}".`);
}

/** The plug-in may have changed since it was installed, so this is asked before each start. */
export async function validateAgentPluginStdioRuntimePaths({
  command,
  cwd,
  env = {},
}: MCPServerConfig): Promise<void> {
  const { PLUGIN_ROOT: root, PLUGIN_DATA: data } = env;
  if (!root || !data) throw new Error('Agent Plugins stdio server is missing runtime roots.');
  if (command && path.isAbsolute(command)) {
    const program = await resolveContainedExistingPath(root, command);
    if (!(await stat(program)).isFile()) {
      throw new Error('Agent Plugins stdio command must be a regular file.');
    }
  }
  if (!cwd) return;
  const folder = await resolveContainedExistingPath(root, cwd).catch(() =>
    resolveContainedExistingPath(data, cwd),
  );
  if (!(await stat(folder)).isDirectory()) {
    throw new Error('Agent Plugins stdio cwd must be a directory.');
  }
}
