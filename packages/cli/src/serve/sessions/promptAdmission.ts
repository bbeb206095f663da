import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';

/** All that clients send into a session passes here, whatever route it comes by. */
export function admitPrompt<Result>(
  _runtime: WorkspaceRuntime,
  _sessionId: string,
  send: () => Result,
): Result {
  return send();
}
