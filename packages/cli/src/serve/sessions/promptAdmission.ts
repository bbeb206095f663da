import { WorkspaceDrainingError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { hostedService } from '../services/hostedService.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';

/** All that clients send into a session passes here, whatever route it comes by. */
export function admitPrompt<Result>(
  runtime: WorkspaceRuntime,
  _sessionId: string,
  send: () => Result,
): Result {
  if (promptAdmission.peek(runtime)?.isClosed) {
    throw new WorkspaceDrainingError(runtime.workspaceCwd);
  }
  return send();
}

/** Closed while the workspace is about to be removed: what runs then may come to its end. */
export const promptAdmission = hostedService(
  'admission of prompts',
  (_runtime: WorkspaceRuntime) => ({ isClosed: false }),
);

export function countRunningPrompts({ bridge, workspaceCwd }: WorkspaceRuntime): number {
  return bridge.listWorkspaceSessions(workspaceCwd).filter(each => each.hasActivePrompt).length;
}
