import { useMemo, useRef } from 'preact/hooks';
import { WorkspaceDaemonClient } from '../../daemonClient/workspaceDaemonClient.ts';
import { useWatched } from '../parts/useWatched.ts';
import { useShell } from './shell.ts';

export interface Project {
  cwd: string;
  workspace: WorkspaceDaemonClient;
}

/** That of the open conversation, or the one in which it would begin. Nothing until it is known. */
export function useProject(): Project | undefined {
  const { link, conversation, workspaces } = useShell();
  const begunIn = useWatched(conversation, () => conversation.view?.workspaceCwd);
  const chosen = useWatched(workspaces, () => workspaces.chosen?.cwd);
  const isOpening = useWatched(
    conversation,
    () => conversation.sessionId !== undefined && conversation.failure === undefined,
  );
  // While another conversation opens, a terminal that is open stays as it is: most are of the same project.
  const last = useRef<string | undefined>(undefined);
  const cwd = begunIn ?? (isOpening ? last.current : chosen);
  last.current = cwd;
  const { client } = link;
  return useMemo(
    () =>
      cwd === undefined ? undefined : { cwd, workspace: new WorkspaceDaemonClient(client, cwd) },
    [client, cwd],
  );
}
