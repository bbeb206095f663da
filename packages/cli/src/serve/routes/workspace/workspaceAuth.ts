import { AgentRequestError } from '@tarn-code/acp-bridge/errors/agentRequestError';
import { SETTINGS_EXT_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { buildAuthProviderCatalog, parseAuthProviderBaseUrl } from '../../auth/authProviders.ts';
import { RequestError } from '../../http/requestParsing.ts';
import { reloadProviders } from '../../services/settings/settingsChanges.ts';
import { onWorkspace } from '../onWorkspace.ts';

/** Connecting a model: it is the first thing that a new user does, so it needs no trust in a project. */
export function registerWorkspaceAuthRoutes(routes: ServeRoutes): void {
  const { daemon } = routes;
  const forms = 'primary';
  onWorkspace(routes, 'get', '/auth/providers', { forms }, ({ runtime }) =>
    buildAuthProviderCatalog(runtime),
  );
  onWorkspace(
    routes,
    'post',
    '/auth/provider',
    { forms, isStrict: true },
    async ({ runtime, body, fromLoopback, assertOpen }) => {
      const { baseUrl: given, ...inputs } = body;
      const isPrivateAllowed = fromLoopback || daemon.options.allowPrivateProviders;
      const baseUrl = await parseAuthProviderBaseUrl(given, isPrivateAllowed);
      assertOpen();
      const { bridge, workspaceCwd: cwd } = runtime;
      await bridge.preheat();
      const method = SETTINGS_EXT_METHODS.providersConnect;
      const params = { ...inputs, ...(baseUrl !== undefined && { baseUrl }), cwd };
      try {
        const answer = await bridge.invokeWorkspaceCommand(method, params, {
          timeoutMs: CONNECT_MS,
        });
        assertOpen();
        return { ...answer, reload: await reloadProviders(daemon, runtime, 'user') };
      } catch (error) {
        // The provider has refused the key, or an input is missing. Nothing was stored.
        if (!(error instanceof AgentRequestError)) throw error;
        throw new RequestError(error.message, 'provider_refused');
      }
    },
  );
}

const CONNECT_MS = 60_000;
