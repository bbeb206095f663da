import { WorkspaceDrainingError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { hostedService } from '../services/hostedService.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';

/** All that clients send into a session passes here, whatever route it comes by. */
export async function admitPrompt<Result>(
  runtime: WorkspaceRuntime,
  sessionId: string,
  send: () => Promise<Result>,
): Promise<Result> {
  if (promptAdmission.peek(runtime)?.isClosed) {
    throw new WorkspaceDrainingError(runtime.workspaceCwd);
  }
  const dispatcher = dispatchers.get(runtime);
  return dispatcher ? dispatcher.dispatchPrompt(sessionId, send) : send();
}

/** Closed while the workspace is about to be removed: what runs then may come to its end. */
export const promptAdmission = hostedService(
  'admission of prompts',
  (_runtime: WorkspaceRuntime) => ({ isClosed: false }),
);

export function countRunningPrompts({ bridge, workspaceCwd }: WorkspaceRuntime): number {
  return bridge.listWorkspaceSessions(workspaceCwd).filter(each => each.hasActivePrompt).length;
}

/** Sessions without a prompt whose agents still have a command or another agent in the background. */
export function countBackgroundWork({ bridge, workspaceCwd }: WorkspaceRuntime): number {
  return bridge
    .listWorkspaceSessions(workspaceCwd)
    .filter(each => !each.hasActivePrompt && each.activeWorkState === 'active').length;
}

/** Sends the prompts of a workspace itself, because something could happen to the session meanwhile. */
export interface PromptDispatcher {
  dispatchPrompt: <Result>(sessionId: string, send: () => Promise<Result>) => Promise<Result>;
}

export function setPromptDispatcher(runtime: WorkspaceRuntime, dispatcher: PromptDispatcher): void {
  dispatchers.set(runtime, dispatcher);
}

const dispatchers = new WeakMap<WorkspaceRuntime, PromptDispatcher>();
