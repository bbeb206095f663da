import type { McpReloadOptions } from '@tarn-code/acp-bridge/bridge/workspace/workspaceOperations';
import { isValidServerName } from '@tarn-code/core/mcp/mcpServerConfig';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { type ParsedBody, RequestError } from '../../http/requestParsing.ts';
import { assertServerName } from '../../services/settings/settingsWrites.ts';
import { onWorkspace, type WorkspaceCall } from '../onWorkspace.ts';

/** Tool servers of the running agent: looked for, connected anew, and those that clients bring along. */
export function registerWorkspaceMcpControlRoutes(routes: ServeRoutes): void {
  const needsTrust = true;
  onWorkspace(
    routes,
    'post',
    '/mcp/initialize',
    { needsTrust },
    async ({ runtime, response, assertOpen }) => {
      const answer = await runtime.bridge.initializeWorkspaceMcp();
      assertOpen();
      response.status(202);
      return answer;
    },
  );
  for (const path of ['/mcp/reload', '/runtime/mcp/reload']) {
    const conflict = path.startsWith('/runtime')
      ? 'Reconnect options cannot be combined'
      : '`forceReconnectAll` and `forceReconnectWhich` cannot be used together';
    onWorkspace(
      routes,
      'post',
      path,
      { needsTrust },
      async ({ runtime, body, response, assertOpen }) => {
        const answer = await runtime.bridge.reloadWorkspaceMcp(parseReloadOptions(body, conflict));
        assertOpen();
        response.status(202);
        return answer;
      },
    );
  }
  // It starts any program that the caller names.
  onWorkspace(routes, 'post', '/mcp/servers', { needsTrust, isStrict: true }, async call => {
    const name = readNewServerName(call.body['name']);
    const { config } = call.body;
    if (!isRecord(config)) {
      throw new RequestError('`config` must be a non-null object', 'missing_required_field', {
        field: 'config',
      });
    }
    const clientId = requireClientId(call);
    const answer = await call.runtime.bridge.addRuntimeMcpServer(name, config, clientId);
    call.assertOpen();
    return answer;
  });
  onWorkspace(routes, 'delete', '/mcp/servers/:name', { needsTrust }, async call => {
    const name = readNewServerName(call.params['name']);
    const answer = await call.runtime.bridge.removeRuntimeMcpServer(name, requireClientId(call));
    call.assertOpen();
    return answer;
  });
}

function parseReloadOptions(
  { forceReconnectAll, forceReconnectWhich }: ParsedBody,
  conflictMessage: string,
): McpReloadOptions {
  if (forceReconnectAll !== undefined && typeof forceReconnectAll !== 'boolean') {
    throw new RequestError(
      '`forceReconnectAll` must be a boolean',
      'invalid_force_reconnect_all_flag',
    );
  }
  if (forceReconnectWhich !== undefined && !isNameList(forceReconnectWhich)) {
    throw new RequestError(
      '`forceReconnectWhich` must be an array of server names',
      'invalid_force_reconnect_which',
    );
  }
  if (forceReconnectAll && forceReconnectWhich) {
    throw new RequestError(conflictMessage, 'conflicting_force_reconnect_options');
  }
  return {
    ...(forceReconnectAll !== undefined && { forceReconnectAll }),
    ...(forceReconnectWhich && { forceReconnectWhich }),
  };
}

function isNameList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every(each => typeof each === 'string' && each !== '');
}

/** A server that is there already may have a name that a new one can't have. */
export function readNewServerName(value: unknown): string {
  const name = assertServerName(value);
  if (isValidServerName(name)) return name;
  throw new RequestError(
    'The name of a server has letters, digits, underscores and hyphens only',
    'invalid_server_name',
  );
}

function requireClientId({ clientId }: WorkspaceCall): string {
  if (clientId !== undefined) return clientId;
  throw new RequestError(
    '`X-Tarn-Client-Id` header is required for runtime MCP mutation',
    'missing_client_id',
  );
}
