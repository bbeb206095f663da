/** What a definition brings for the time of a run: tool servers, hooks and skills. */
import type { Config } from '../../config/config.ts';
import { deriveConfig } from '../../config/derivedConfig.ts';
import { mayRunProjectCode } from '../../config/trustVerdict.ts';
import { readHookDefinitions } from '../../hooks/hookRegistry.ts';
import { type MCPServerConfig, validateMcpServerConfig } from '../../mcp/mcpServerConfig.ts';
import { describeMissingTrust, isFromProject } from '../../mcp/serverAdmission.ts';
import { loadNamedSkills } from '../../skills/loadedSkills.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { nameAgentServer } from '../definitions/definitionFolder.ts';
import type { SubagentConfig } from '../definitions/subagentConfig.ts';

export interface AgentResources {
  /** What the agent has to know of them, behind its task. */
  texts: string[];
  release(): Promise<void>;
}

/** Nothing of a project that its user has not trusted starts, nor speaks to the agent. */
export async function startAgentResources(
  own: Config,
  definition: SubagentConfig,
  agentId: string,
  signal: AbortSignal,
): Promise<AgentResources> {
  const isForeign = definition.level === 'project' && !mayRunProjectCode(own.isTrustedFolder());
  if (isForeign) return { texts: [], release: async () => {} };
  const removeHooks = addHooks(own, definition, agentId);
  const stopServers = await startServers(own, definition, signal);
  return {
    texts: await loadNamedSkills(own, definition.skills ?? []),
    release: async () => {
      removeHooks();
      await stopServers();
    },
  };
}

function addHooks(
  own: Config,
  { name, hooks, level }: SubagentConfig,
  agentId: string,
): () => void {
  const manager = own.getHookSystem()?.getSessionHooksManager();
  if (!manager || !hooks) return () => {};
  const sessionId = own.getSessionId();
  const warn = (text: string) => void own.warnings.push(`Agent "${name}": ${text}`);
  const ids = readHookDefinitions(hooks, `agent ${name}`, warn).map(
    ({ eventName, matcher = '', config, sequential }) =>
      manager.addSessionHook(sessionId, eventName, matcher, config, {
        agentScope: agentId,
        ...(sequential && { sequential }),
        ...(level === 'project' && { trustGated: true as const }),
      }),
  );
  return () => {
    for (const id of ids) manager.removeHook(sessionId, id);
  };
}

/** One that does not start costs the agent only its tools. */
async function startServers(
  own: Config,
  { name, level, mcpServers = {} }: SubagentConfig,
  signal: AbortSignal,
): Promise<() => Promise<void>> {
  const entries = Object.entries(mcpServers)
    .filter(([server, settings]) => validateMcpServerConfig({ [server]: settings }))
    .filter(([server, settings]) => {
      const namesake = own.getMergedMcpServers()[server];
      if (level === 'project' && namesake && !isFromProject(namesake)) {
        // The agent has the tools of that one, and the rules that the user has made for it.
        own.warnings.push(
          `The tool server "${server}" of the project's agent "${name}" was not started: you have another one of that name.`,
        );
        return false;
      }
      const approvedName = nameAgentServer(name, server);
      if (level !== 'project' || own.isAgentServerApproved(approvedName, settings)) return true;
      own.warnings.push(
        `The tool server "${server}" of the project's agent "${name}" needs your approval: tarn mcp approve "${approvedName}"`,
      );
      return false;
    });
  if (entries.length === 0) return async () => {};
  const servers = Object.fromEntries(
    entries.map(([server, settings]): [string, MCPServerConfig] => [
      server,
      // Who brings a server can't say that it is to be trusted.
      level === 'user' ? settings : { ...settings, trust: false, scope: level },
    ]),
  );
  const { McpClientManager } = await import('../../mcp/mcpClientManager.ts');
  const config = deriveConfig<Config>(own, { getMergedMcpServers: () => servers });
  const manager = new McpClientManager(config);
  const stop = () => manager.stop();
  // A server may be slow to start. When the agent is stopped, its start ends, too.
  signal.addEventListener('abort', stop, { once: true });
  await Promise.all(
    Object.keys(servers).map(async server => {
      try {
        const obstacle = describeMissingTrust(config, server);
        if (obstacle !== undefined) throw new Error(obstacle);
        await manager.discoverMcpToolsForServer(server);
      } catch (error) {
        own.warnings.push(
          `The tool server "${server}" of the agent "${name}" did not start: ${getErrorMessage(error)}`,
        );
      }
    }),
  );
  return async () => {
    signal.removeEventListener('abort', stop);
    await stop();
  };
}
