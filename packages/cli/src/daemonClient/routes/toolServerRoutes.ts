import { MCP_RESTART_DEFAULT_TIMEOUT_MS } from '../transport/timeouts.ts';
import { type CallOptions, route } from './route.ts';

/** Programs and services that give the agent more tools. */
export const toolServerRoutes = {
  /** Those of the user, of the project, and what counts in the end. Secrets are hidden in all of them. */
  toolServers: route('GET /workspace/config/mcp/servers'),
  /** From the settings of the user or, asked of a workspace that is named, from those of the project. */
  removeToolServer: route('DELETE /workspace/config/mcp/servers/:name', (name: string) => ({
    params: [name],
  })),
  initializeWorkspaceMcp: route('POST /workspace/mcp/initialize', () => ({ body: {} })),
  workspaceMcpTools: route('GET /workspace/mcp/:server/tools', (serverName: string) => ({
    params: [serverName],
  })),
  manageMcpServer: route(
    'POST /workspace/mcp/:server/:action',
    (
      serverName: string,
      action: string,
      { clientId, timeoutMs, hash }: CallOptions & { hash?: string | undefined } = {},
    ) => ({
      params: [serverName, action],
      body: hash === undefined ? {} : { hash },
      clientId,
      timeoutMs: timeoutMs ?? MCP_RESTART_DEFAULT_TIMEOUT_MS,
    }),
  ),
};
