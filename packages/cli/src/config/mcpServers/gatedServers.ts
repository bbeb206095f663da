/*
 * Collects the servers a project brings along, from its declared servers and from its agents'
 * definitions, under their names. Servers of other origin are filtered out of the declared ones.
 */
import { readProjectAgentServers } from '@tarn-code/core/agents/definitions/definitionFolder';
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { isFromProject } from '@tarn-code/core/mcp/serverAdmission';
import { loadSettings } from '../settings/settingsLoader.ts';
import { assembleMcpServers, getDeclaredServers } from './assembleMcpServers.ts';

/** The servers of a folder that need an approval, and those of its agents. */
export function loadGatedServers(cwd: string): Record<string, MCPServerConfig> {
  const settings = loadSettings(cwd, { skipLoadEnvironment: true });
  const declared = Object.entries(assembleMcpServers(getDeclaredServers(settings), cwd));
  // The order decides on equal names: a declared server replaces that of an agent.
  return {
    ...readProjectAgentServers(cwd),
    ...Object.fromEntries(declared.filter(([, server]) => isFromProject(server))),
  };
}
