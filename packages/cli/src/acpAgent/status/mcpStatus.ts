/** The tool servers of a workspace or a session, for clients that list them. */
import type { Config } from '@tarn-code/core/config/config';
import { mcpTransportOf } from '@tarn-code/core/mcp/mcpConfigKeys';
import {
  getMCPServerLastError,
  getMCPServerStatus,
  MCPServerStatus,
  summarizeServerError,
} from '@tarn-code/core/mcp/mcpStatus';
import {
  collectMcpServers,
  getMcpTools,
  type McpServerRecord,
} from '../../slashCommands/shared/mcpServerRecords.ts';
import type { TarnAgent } from '../tarnAgent.ts';
import { describeWorkspace, type StatusError } from './statusDocument.ts';

/** `scope` says whether one session is meant, or whoever uses the servers of the workspace. */
export async function buildWorkspaceMcpStatus(
  agent: TarnAgent,
  config: Config,
  scope: 'workspace' | 'session',
): Promise<McpStatus> {
  const { workspaceMcp } = agent;
  const servers = await collectMcpServers(config);
  // Discovery runs for the workspace, so its failure is left out of a session's own document.
  const error = scope === 'workspace' ? workspaceMcp.discoveryError : undefined;
  const errors: StatusError[] = error ? [{ kind: 'mcp_discovery', status: 'error', error }] : [];
  const accounting = config.getMcpClientManager()?.getMcpClientAccounting();
  // `clientCount` and `errors` are missing, not zero or empty, when there is no client manager or
  // no discovery error.
  return {
    ...describeWorkspace(config),
    initialized: workspaceMcp.getDiscoveryState(config) !== 'not_started',
    discoveryState: workspaceMcp.getDiscoveryState(config),
    ...(accounting && { clientCount: accounting.total }),
    servers: servers.map(server => describeServer(agent, config, server, scope)),
    ...(errors.length > 0 && { errors }),
  };
}

interface McpStatus {
  v: number;
  workspaceCwd: string;
  initialized: boolean;
  discoveryState: string;
  servers: ServerStatus[];
  errors?: StatusError[];
}

/**
 * Open to further fields, because `describeServer` adds some of them only when they have a value.
 * The two that are named are there for each server.
 */
interface ServerStatus {
  name: string;
  mcpStatus: string;
  [field: string]: unknown;
}

function describeServer(
  agent: TarnAgent,
  config: Config,
  { name, config: server, ...record }: McpServerRecord,
  scope: 'workspace' | 'session',
): ServerStatus {
  const { status, source, isDisabled, skipReason, lastError } = record;
  // A session's document counts what that session itself has. A workspace's document may count
  // what any live session has.
  const mayAskSessions = scope === 'workspace';
  // `status` is the verdict and `mcpStatus` the bare state of the connection. An error counts only
  // while the server is not connected, and goes before `disabled`: a disabled server with a last
  // error shows as `error`, while a connected one with the same error shows as `ok`. The `error`
  // text is passed on in both cases.
  return {
    kind: 'mcp_server',
    name,
    source,
    transport: mcpTransportOf(server),
    status: lastError && status !== 'connected' ? 'error' : isDisabled ? 'disabled' : 'ok',
    mcpStatus: status,
    disabled: isDisabled,
    toolCount: findInSessions(agent, config, mayAskSessions, each => getMcpTools(each, name))
      .length,
    resourceCount: resolveServerMcpResources(agent, config, name, mayAskSessions).length,
    promptCount: resolveServerMcpPrompts(agent, config, name, mayAskSessions).length,
    ...(server.description && { description: server.description }),
    ...(record.needsSignIn && { needsSignIn: true }),
    ...(skipReason && { hint: skipReason }),
    ...(lastError && { error: lastError }),
  };
}

/** With shared connections, only the sessions that use a server may know what it has. */
export function resolveServerMcpResources(
  agent: TarnAgent,
  config: Config,
  name: string,
  mayAskSessions = true,
) {
  return findInSessions(agent, config, mayAskSessions, each =>
    each.getResourceRegistry()?.getResourcesByServer(name),
  );
}

export function resolveServerMcpPrompts(
  agent: TarnAgent,
  config: Config,
  name: string,
  mayAskSessions = true,
) {
  return findInSessions(agent, config, mayAskSessions, each =>
    each.getPromptRegistry()?.getPromptsByServer(name),
  );
}

/**
 * Returns the first list that isn't empty and merges nothing, so a server used by several sessions
 * has its items counted once. If the given config has 0 items, the first session 0 and the second
 * 3, the result is those 3.
 */
function findInSessions<Item>(
  { sessions }: TarnAgent,
  config: Config,
  mayAskSessions: boolean,
  list: (config: Config) => readonly Item[] | undefined,
): readonly Item[] {
  // The given config is asked before these. It may turn up again among the sessions, which does no
  // harm, since only an empty list lets the search go on.
  const others = mayAskSessions ? [...sessions.values()].map(session => session.config) : [];
  for (const each of [config, ...others]) {
    // A config without a registry gives undefined, which counts as empty.
    const items = list(each) ?? [];
    if (items.length > 0) return items;
  }
  // Empty may mean a server that offers nothing or one that nobody has connected to; callers can't
  // tell which from this.
  return [];
}

export function buildMcpToolsStatus(agent: TarnAgent, config: Config, serverName: string): object {
  // Sessions are asked here without regard to a scope, so the tools may come from another config
  // than the one that describes the workspace.
  const tools = findInSessions(agent, config, true, each => getMcpTools(each, serverName));
  return {
    ...describeOneServer(agent, config, serverName),
    tools: tools.map(({ name, serverToolName, description, schema }) => ({
      name,
      serverToolName,
      description,
      inputSchema: schema.parametersJsonSchema,
    })),
  };
}

export function buildMcpResourcesStatus(
  agent: TarnAgent,
  config: Config,
  serverName: string,
): object {
  // Leaves `mayAskSessions` at its default, so the sessions are asked as they are for tools.
  const resources = resolveServerMcpResources(agent, config, serverName);
  return { ...describeOneServer(agent, config, serverName), resources };
}

/**
 * The common head of the documents about a single server. An unknown name gives a document with an
 * error in it and doesn't throw.
 */
function describeOneServer(agent: TarnAgent, config: Config, serverName: string): object {
  const isKnown = agent.workspaceMcp.isKnown(serverName);
  // A server may be in the config before the workspace knows it. `Object.hasOwn` keeps inherited
  // names out: "toString" is no server.
  const isConfigured = isKnown || Object.hasOwn(config.getMergedMcpServers(), serverName);
  const error = isConfigured ? findFailure(serverName) : `There is no tool server "${serverName}"`;
  // Here `errors` is there even when empty, unlike in the document for all servers.
  const errors = error === undefined ? [] : [{ kind: 'mcp_server', status: 'error', error }];
  return {
    ...describeWorkspace(config),
    serverName,
    initialized: isKnown,
    acpChannelLive: true,
    errors,
  };
}

/** Why it is not connected. */
function findFailure(serverName: string): string | undefined {
  // A recorded error is no failure once the server is connected, so both are looked up before
  // either counts.
  const error = getMCPServerLastError(serverName);
  const isConnected = getMCPServerStatus(serverName) === MCPServerStatus.CONNECTED;
  return error === undefined || isConnected ? undefined : summarizeServerError(error);
}
