/** All servers of a session but those of extensions. */
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import type { LoadedSettings } from '../settings/settings.ts';
import { loadProjectMcpServers } from './projectFile.ts';

type Servers = Record<string, MCPServerConfig>;

/** Later sources win: a project's file over the user's settings, and the command line over all. */
export function assembleMcpServers(
  settingsServers: Servers = {},
  cwd: string,
  cliServers: Servers = {},
): Servers {
  const project = loadProjectMcpServers(cwd);
  for (const error of project.errors) writeStderrLine(`Warning: ${sanitizeLine(error)}`);
  const entries = Object.entries(settingsServers);
  const ranksAboveProject = ({ scope }: MCPServerConfig) =>
    scope === 'workspace' || scope === 'system';
  return Object.fromEntries([
    ...entries.filter(([, server]) => !ranksAboveProject(server)),
    ...Object.entries(project.servers),
    ...entries.filter(([, server]) => ranksAboveProject(server)),
    ...Object.entries(cliServers),
  ]);
}

/**
 * The servers of the settings. Those of the project are given as its file has them: an approval is for
 * that, and must not end because the value of a variable has changed.
 */
export function getDeclaredServers({
  merged,
  workspace,
}: Pick<LoadedSettings, 'merged' | 'workspace'>): Servers {
  const written = workspace.originalSettings.mcpServers ?? {};
  return Object.fromEntries(
    Object.entries(merged.mcpServers ?? {}).map(([name, server]) => [
      name,
      server.scope === 'workspace' ? { ...written[name], scope: 'workspace' } : server,
    ]),
  );
}
