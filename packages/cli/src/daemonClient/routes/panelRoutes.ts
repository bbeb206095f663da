import { route } from './route.ts';

/** What stands beside a conversation: changed files and results. */
export const panelRoutes = {
  workspaceGitDiff: route('GET /workspace/git/diff'),
  workspaceGitDiffFile: route('GET /workspace/git/diff/file', (path: string, oldPath?: string) => ({
    query: { path, oldPath },
  })),
  sessionArtifacts: route('GET /session/:id/artifacts', (sessionId: string, clientId?: string) => ({
    params: [sessionId],
    clientId,
  })),
};
