import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';

/** All that clients send into a session passes here, whatever route it comes by. */
export async function admitPrompt<Result>(
  runtime: WorkspaceRuntime,
  sessionId: string,
  send: () => Promise<Result>,
): Promise<Result> {
  const dispatcher = dispatchers.get(runtime);
  return dispatcher ? dispatcher.dispatchPrompt(sessionId, send) : send();
}

/** Sends the prompts of a workspace itself, because something could happen to the session meanwhile. */
export interface PromptDispatcher {
  dispatchPrompt: <Result>(sessionId: string, send: () => Promise<Result>) => Promise<Result>;
}

export function setPromptDispatcher(runtime: WorkspaceRuntime, dispatcher: PromptDispatcher): void {
  dispatchers.set(runtime, dispatcher);
}

const dispatchers = new WeakMap<WorkspaceRuntime, PromptDispatcher>();
