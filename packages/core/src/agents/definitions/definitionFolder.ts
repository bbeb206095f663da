import { readdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { Storage } from '../../config/storage/storage.ts';
import { leadsOutOf } from '../../files/strayLinks.ts';
import type { MCPServerConfig } from '../../mcp/mcpServerConfig.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { readRegularText } from '../../utils/files/regularFile.ts';
import { parseSubagent } from './definitionFile.ts';
import type { SubagentConfig, SubagentLevel } from './subagentConfig.ts';

/** The agents of a project or of its user. One bad file costs only itself. */
export function readSubagentFolder(
  folder: string,
  level: SubagentLevel,
  warn: (file: string, text: string) => void = () => {},
  explainClosed: (file: string) => string | undefined = () => undefined,
): SubagentConfig[] {
  // `<project>/.tarn/agents`
  const projectRoot = level === 'project' ? dirname(dirname(folder)) : undefined;
  return listNames(folder)
    .filter(name => name.endsWith('.md'))
    .sort()
    .flatMap(name => {
      const file = join(folder, name);
      try {
        if (projectRoot && leadsOutOf(projectRoot, file)) {
          throw new Error('it is a link to a place outside of the project.');
        }
        const reason = explainClosed(file);
        if (reason !== undefined) throw new Error(reason);
        return [parseSubagent(readRegularText(file), file, level)];
      } catch (error) {
        warn(file, `The agent in ${file} is left out: ${getErrorMessage(error)}`);
        return [];
      }
    });
}

function listNames(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

/** The tool servers that the agents of a project would start, by the names under which they are approved. */
export function readProjectAgentServers(projectRoot: string): Record<string, MCPServerConfig> {
  const agents = readSubagentFolder(new Storage(projectRoot).getProjectAgentsDir(), 'project');
  const servers = agents.flatMap(({ name, mcpServers = {} }) =>
    Object.entries(mcpServers).map(([server, settings]) => [
      nameAgentServer(name, server),
      { ...settings, scope: 'project' },
    ]),
  );
  return Object.fromEntries(servers);
}

/** Two agents may call different servers by one name. */
export function nameAgentServer(agent: string, server: string): string {
  return `${agent}/${server}`;
}
