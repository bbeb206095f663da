import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { RequestError } from '../../http/requestParsing.ts';
import { onWorkspace } from '../onWorkspace.ts';

/** The pages of apps that belong to tools. Events about calls name them, and the web shell shows them. */
export function registerMcpApps(routes: ServeRoutes): void {
  onWorkspace(routes, 'get', '/mcp/:server/resource', { needsTrust: true }, call => {
    const uri = call.request.query['uri'];
    if (typeof uri !== 'string' || !uri.startsWith('ui://')) {
      throw new RequestError('`uri` must be the address of an app, such as ui://server/page');
    }
    return call.runtime.bridge.readWorkspaceMcpResource(call.params['server'] ?? '', uri);
  });
}
