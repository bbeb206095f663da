import { route } from './route.ts';

/** What stands beside a conversation. */
export const panelRoutes = {
  /** The session of the subagent that a call has started. */
  subagentSession: route(
    'GET /session/:id/subagents/:toolCallId',
    (sessionId: string, toolCallId: string) => ({ params: [sessionId, toolCallId] }),
  ),
  /** In the settings of the user, and so in all projects. */
  setToolServer: route(
    'PUT /workspace/config/mcp/servers/:name',
    (name: string, config: object) => ({ params: [name], body: { scope: 'user', config } }),
  ),
  sessionArtifacts: route('GET /session/:id/artifacts', (sessionId: string, clientId?: string) => ({
    params: [sessionId],
    clientId,
  })),
};
