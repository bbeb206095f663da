import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { RequestError } from '../../http/requestParsing.ts';
import { runtimeCoordinator } from '../../workspaces/runtimeCoordinator.ts';
import { onWorkspace } from '../onWorkspace.ts';

/** Whether a workspace has an agent, and whether that one knows the newest skills and tool servers. */
export function registerWorkspaceRuntimeStatus(routes: ServeRoutes): void {
  const options = { needsTrust: true };
  onWorkspace(routes, 'get', '/runtime/status', options, ({ runtime }) =>
    runtimeCoordinator(runtime).status(),
  );
  onWorkspace(routes, 'post', '/runtime/ensure', options, ({ runtime, body }) => {
    if (Object.keys(body).length > 0) {
      throw new RequestError(
        'Workspace runtime ensure does not accept parameters',
        'workspace_runtime_ensure_takes_no_parameters',
      );
    }
    return runtimeCoordinator(runtime).ensure();
  });
}
