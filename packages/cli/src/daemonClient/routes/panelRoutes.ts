import { route } from './route.ts';

/** What stands beside a conversation. */
export const panelRoutes = {
  /** The session of the subagent that a call has started. */
  subagentSession: route(
    'GET /session/:id/subagents/:toolCallId',
    (sessionId: string, toolCallId: string) => ({ params: [sessionId, toolCallId] }),
  ),
  /** Those of the user, of the project, and what counts in the end. Secrets are hidden in all of them. */
  toolServers: route('GET /workspace/config/mcp/servers'),
  setToolServer: route(
    'PUT /workspace/config/mcp/servers/:name',
    (name: string, config: object) => ({ params: [name], body: { scope: 'user', config } }),
  ),
  removeToolServer: route(
    'DELETE /workspace/config/mcp/servers/:name',
    (name: string, scope: 'user' | 'workspace') => ({ params: [name], body: { scope } }),
  ),
  sessionArtifacts: route('GET /session/:id/artifacts', (sessionId: string, clientId?: string) => ({
    params: [sessionId],
    clientId,
  })),
};
