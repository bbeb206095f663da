import { route } from './route.ts';

/** What stands beside a conversation: changed files, results, and the door for a phone. */
export const panelRoutes = {
  workspaceGitDiff: route('GET /workspace/git/diff'),
  workspaceGitDiffFile: route('GET /workspace/git/diff/file', (path: string, oldPath?: string) => ({
    query: { path, oldPath },
  })),
  sessionArtifacts: route('GET /session/:id/artifacts', (sessionId: string, clientId?: string) => ({
    params: [sessionId],
    clientId,
  })),
  localControl: route('GET /local-control'),
  /** `target` is the path that the other device opens. */
  enableLocalControl: route(
    'POST /local-control',
    (request: { address?: string; target?: string } = {}) => ({ body: request }),
  ),
  disableLocalControl: route('DELETE /local-control'),
};
