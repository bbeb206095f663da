import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { loadGatedServers } from '../../../config/mcpServers/gatedServers.ts';
import { isServerApproved } from '../../../config/mcpServers/mcpApprovals.ts';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { callA2uiAction, findFromSettingsFile } from '../../browser/pages/a2uiActions.ts';
import { RequestError } from '../../http/requestParsing.ts';
import { onWorkspace } from '../onWorkspace.ts';

/** Starts a program that the project names: only where the user trusts it, and has approved that program. */
export function registerA2uiActionRoutes(routes: ServeRoutes): void {
  const options = { isStrict: true, needsTrust: true };
  onWorkspace(
    routes,
    'post',
    '/a2ui/action',
    options,
    async ({ runtime: { workspaceCwd }, body, assertOpen }) => {
      const given = body['arguments'] ?? {};
      if (!isRecord(given)) throw new RequestError('`arguments` must be an object');
      const server = findFromSettingsFile(workspaceCwd);
      if (!server) throw new A2uiError('The project has no A2UI server', 404, 'a2ui_unavailable');
      const { name, config } = server;
      const approved = loadGatedServers(workspaceCwd)[name];
      if (!approved || !isServerApproved(workspaceCwd, name, approved)) {
        const message = `The tool server ${name} waits for your approval`;
        throw new A2uiError(message, 403, 'mcp_server_not_approved');
      }
      const result = await callA2uiAction(config, given).catch(error => {
        throw new A2uiError(getErrorMessage(error), 502, 'a2ui_action_failed');
      });
      assertOpen();
      return result;
    },
  );
}

class A2uiError extends ServeError {
  override readonly name = 'A2uiError';

  constructor(message: string, status: number, code: string) {
    super(message, { status, code });
  }
}
