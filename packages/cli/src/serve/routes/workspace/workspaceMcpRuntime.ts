import { EventEmitter, once } from 'node:events';
import { McpServerRestartFailedError, ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { WORKSPACE_EVENTS } from '@tarn-code/acp-bridge/events/eventTypes';
import { SERVE_CONTROL_EXT_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import { MCP_RESTART_SERVER_DEADLINE_MS } from '@tarn-code/acp-bridge/timeouts/mcpTimeouts';
import type { McpOAuthEvents } from '@tarn-code/core/mcp/oauth/authenticateServer';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import {
  assembleMcpServers,
  getDeclaredServers,
} from '../../../config/mcpServers/assembleMcpServers.ts';
import { hashMcpServerConfig } from '../../../config/mcpServers/configHash.ts';
import { loadGatedServers } from '../../../config/mcpServers/gatedServers.ts';
import { loadMcpApprovals } from '../../../config/mcpServers/mcpApprovals.ts';
import type { ServeDaemon } from '../../app/serveDaemon.ts';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { RequestError } from '../../http/requestParsing.ts';
import { openWorkspaceSettings } from '../../services/settings/persistSettings.ts';
import { reconcileMcpServers } from '../../services/settings/settingsChanges.ts';
import { assertServerName } from '../../services/settings/settingsWrites.ts';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import { onWorkspace, type WorkspaceCall } from '../onWorkspace.ts';
import { switchServer } from './workspaceMcpConfig.ts';

type Action = (daemon: ServeDaemon, call: WorkspaceCall, server: string) => Promise<object>;

/** What can be done with one tool server. A new action is a row. */
const ACTIONS: Readonly<Record<string, Action>> = {
  restart: restartServer,
  enable: (daemon, call) => switchServer(daemon, call, 'user', true),
  disable: (daemon, call) => switchServer(daemon, call, 'user', false),
  approve: approveServer,
  authenticate: authenticateServer,
  'clear-auth': clearSignIn,
};

/** Behind the control routes, whose names would else be taken for servers. */
export function registerWorkspaceMcpRuntimeRoutes(routes: ServeRoutes): void {
  const options = { needsTrust: true };
  onWorkspace(routes, 'get', '/mcp/:server/tools', options, ({ runtime, params }) =>
    runtime.bridge.getWorkspaceMcpToolsStatus(assertServerName(params['server'])),
  );
  onWorkspace(routes, 'get', '/mcp/:server/resources', options, ({ runtime, params }) =>
    runtime.bridge.getWorkspaceMcpResourcesStatus(assertServerName(params['server'])),
  );
  for (const path of ['/mcp/:server/:action', '/runtime/mcp/:server/:action']) {
    onWorkspace(routes, 'post', path, { ...options, isStrict: true }, async call => {
      const server = assertServerName(call.params['server']);
      const name = call.params['action'] ?? '';
      const run = Object.hasOwn(ACTIONS, name) ? ACTIONS[name] : undefined;
      if (!run) {
        const known = Object.keys(ACTIONS).join(', ');
        throw new RequestError(`The actions of a server are ${known}`, 'invalid_action');
      }
      const result = await run(routes.daemon, call, server);
      if (name !== 'restart') {
        publish(call, WORKSPACE_EVENTS.mcpServerManaged, { serverName: server, action: name });
      }
      return { serverName: server, action: name, ...result };
    });
  }
}

async function restartServer(
  _daemon: ServeDaemon,
  call: WorkspaceCall,
  serverName: string,
): Promise<object> {
  checkEntryIndex(call.request.query['entryIndex']);
  const { bridge, workspaceCwd: cwd } = call.runtime;
  const method = SERVE_CONTROL_EXT_METHODS.workspaceMcpRestart;
  const startedAt = performance.now();
  try {
    const params = { cwd, serverName };
    const options = { timeoutMs: MCP_RESTART_SERVER_DEADLINE_MS };
    const answer = await bridge.invokeWorkspaceCommand(method, params, options);
    call.assertOpen();
    const status = await readServerStatus(call.runtime, serverName);
    if (readMember(answer, 'restarted') !== true || status !== 'connected') {
      throw new McpServerRestartFailedError(serverName, status);
    }
    const durationMs = Math.round(performance.now() - startedAt);
    publish(call, WORKSPACE_EVENTS.mcpServerRestarted, { serverName, durationMs });
    return { restarted: true, durationMs };
  } catch (error) {
    const reason = getErrorMessage(error);
    publish(call, WORKSPACE_EVENTS.mcpServerRestartRefused, { serverName, reason });
    throw error;
  }
}

async function readServerStatus({ bridge }: WorkspaceRuntime, name: string): Promise<string> {
  const { servers } = await bridge.getWorkspaceMcpStatus();
  const server = (Array.isArray(servers) ? servers : []).find(
    each => readText(each, 'name') === name,
  );
  return readText(server, 'mcpStatus') ?? 'unknown';
}

/** The answer counts for the server as it is now. A client says which one it has shown. */
async function approveServer(
  daemon: ServeDaemon,
  { runtime, body }: WorkspaceCall,
  name: string,
): Promise<object> {
  const { workspaceCwd } = runtime;
  const servers = loadGatedServers(workspaceCwd);
  const server = Object.hasOwn(servers, name) ? servers[name] : undefined;
  if (!server) throw new UnknownServerError(name);
  const hash = hashMcpServerConfig(server);
  if (body['hash'] !== undefined && body['hash'] !== hash) {
    throw new ServeError(`The server ${name} is another one by now. Look at it again.`, {
      status: 409,
      code: 'mcp_server_changed',
      fields: { hash },
    });
  }
  loadMcpApprovals().setState(workspaceCwd, name, server, 'approved');
  return {
    approved: true,
    hash,
    reconciliation: reconcileMcpServers(daemon, runtime, 'workspace'),
  };
}

/** The page of the sign-in leads back to this machine, so it has to be opened here. */
async function authenticateServer(
  daemon: ServeDaemon,
  { runtime, fromLoopback }: WorkspaceCall,
  name: string,
): Promise<object> {
  if (!fromLoopback) {
    throw new ServeError('Sign in on the machine on which the daemon runs.', {
      status: 409,
      code: 'sign_in_on_host',
    });
  }
  const { authenticateMcpServer, OAUTH_AUTH_URL_EVENT, OAUTH_DISPLAY_MESSAGE_EVENT } = await import(
    '@tarn-code/core/mcp/oauth/authenticateServer'
  );
  const events = new EventEmitter<McpOAuthEvents>();
  const notes: string[] = [];
  events.on(OAUTH_DISPLAY_MESSAGE_EVENT, text => notes.push(text));
  const end = new AbortController();
  const shown = once(events, OAUTH_AUTH_URL_EVENT, { signal: end.signal });
  const signedIn = authenticateMcpServer(name, findServer(runtime, name), events, end.signal);
  const finished = signedIn.then(() => {
    reconcileMcpServers(daemon, runtime, 'user');
    return [];
  });
  finished.catch(error => {
    daemon.log.warn(`the sign-in to ${name} failed: ${getErrorMessage(error)}`);
    end.abort();
  });
  shown.catch(() => {});
  const [authUrl] = await Promise.race([shown, finished]);
  if (authUrl === undefined) return { authenticated: true };
  return { authenticated: false, authUrl, ...(notes.length > 0 && { note: notes.join('\n') }) };
}

async function clearSignIn(
  daemon: ServeDaemon,
  { runtime }: WorkspaceCall,
  name: string,
): Promise<object> {
  const { MCPOAuthTokenStorage } = await import('@tarn-code/core/mcp/oauth/mcpOAuthTokenStorage');
  await new MCPOAuthTokenStorage().deleteCredentials(name);
  return { reconciliation: reconcileMcpServers(daemon, runtime, 'user') };
}

function findServer(runtime: WorkspaceRuntime, name: string) {
  const settings = openWorkspaceSettings(runtime);
  const servers = assembleMcpServers(getDeclaredServers(settings), runtime.workspaceCwd);
  const server = Object.hasOwn(servers, name) ? servers[name] : undefined;
  if (!isRecord(server)) throw new UnknownServerError(name);
  return server;
}

/** A server has one connection here; the agent chooses which of its entries that is. */
function checkEntryIndex(given: unknown): void {
  if (given === undefined || given === '*') return;
  if (typeof given === 'string' && /^(?:0|[1-9]\d*)$/.test(given)) return;
  throw new RequestError(
    '`entryIndex` must be a non-negative integer or "*"',
    'invalid_entry_index',
  );
}

function publish({ runtime, clientId }: WorkspaceCall, type: string, data: object): void {
  runtime.bridge.publishWorkspaceEvent({ type, data, originatorClientId: clientId });
}

class UnknownServerError extends ServeError {
  override readonly name = 'UnknownServerError';

  constructor(name: string) {
    super(`There is no tool server ${JSON.stringify(name)} here`, {
      status: 404,
      code: 'mcp_server_not_found',
      fields: { name },
    });
  }
}
