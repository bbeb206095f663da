/*
 * Maps read-only routes below a session to the matching getters of its bridge and returns what
 * they give unchanged. All go through `read`, so the same guard stands before each, and none hands
 * the caller's context to the bridge.
 */
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { onSession } from './onSession.ts';

/** What a client shows about a session beside its conversation. The agent writes these documents. */
export function registerSessionDocuments(routes: ServeRoutes): void {
  const { read } = onSession(routes);
  read('/context', ({ runtime, sessionId }) => runtime.bridge.getSessionContextStatus(sessionId));
  // Only the exact text `true` asks for details; `1` or a missing value gives `false`.
  read('/context-usage', ({ runtime, sessionId, request }) =>
    runtime.bridge.getSessionContextUsage(sessionId, {
      detail: request.query['detail'] === 'true',
    }),
  );
  read('/supported-commands', ({ runtime, sessionId }) =>
    runtime.bridge.getSessionSupportedCommands(sessionId),
  );
  read('/lsp', ({ runtime, sessionId }) => runtime.bridge.getSessionLspStatus(sessionId));
  read('/stats', ({ runtime, sessionId }) => runtime.bridge.getSessionStats(sessionId));
  read('/agents', ({ runtime, sessionId }) => runtime.bridge.getSessionAgents(sessionId));
  read('/hooks', ({ runtime, sessionId }) => runtime.bridge.getSessionHooks(sessionId));
}
