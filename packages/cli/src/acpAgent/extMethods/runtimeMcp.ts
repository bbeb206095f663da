/** Tool servers that a client adds while the agent runs, and those that it hosts itself. */
import { RequestError } from '@agentclientprotocol/sdk';
import { SERVE_CONTROL_EXT_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import { CLIENT_MCP_CONFIG_FLAG } from '@tarn-code/acp-bridge/protocol/metaKeys';
import { BudgetExhaustedError } from '@tarn-code/core/mcp/mcpBudget';
import type { McpClientManager } from '@tarn-code/core/mcp/mcpClientManager';
import { isValidServerName, type MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import {
  InvalidMcpConfigError,
  McpServerSpawnFailedError,
  type RuntimeAddResult,
} from '@tarn-code/core/mcp/runtimeServers';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember } from '@tarn-code/core/utils/json/members';
import type { AcpClient } from '../acpClient.ts';
import { invalidParams } from '../requestErrors.ts';
import type { ExtHandlers, ExtParams } from './extHandler.ts';

const { workspaceMcpRuntimeAdd, workspaceMcpRuntimeRemove, clientMcpMessage } =
  SERVE_CONTROL_EXT_METHODS;

export const RUNTIME_MCP_HANDLERS: ExtHandlers = {
  async [workspaceMcpRuntimeAdd](agent, params) {
    const request = readRuntimeMcpAddRequest(params);
    const add = (manager: McpClientManager) => addRuntimeMcpServer(manager, request);
    const { sessionId } = params;
    return typeof sessionId === 'string'
      ? agent.workspaceMcp.addSessionServer(sessionId, add)
      : agent.workspaceMcp.addRuntimeServer(request, add);
  },
  async [workspaceMcpRuntimeRemove](agent, params) {
    const { name, runtimeClientId } = readRuntimeMcpRequest(params);
    return agent.workspaceMcp.removeRuntimeServer(name, runtimeClientId);
  },
};

export interface RuntimeMcpRequest {
  name: string;
  /** For whom the server is there. */
  runtimeClientId: string;
}

export interface RuntimeMcpAddRequest extends RuntimeMcpRequest {
  config: MCPServerConfig;
}

export function readRuntimeMcpRequest({ name, originatorClientId }: ExtParams): RuntimeMcpRequest {
  if (typeof name !== 'string' || !name) throw invalidParams('Invalid or missing name');
  if (!isValidServerName(name)) {
    throw invalidParams(
      'Server name must be ≤256 chars, alphanumeric + underscore/hyphen, and not a reserved JS property name',
    );
  }
  const isNamed = typeof originatorClientId === 'string' && originatorClientId;
  return { name, runtimeClientId: isNamed ? originatorClientId : 'daemon' };
}

/** Only the user may trust a server, and what it starts with is not the client's to choose. */
export function readRuntimeMcpAddRequest(params: ExtParams): RuntimeMcpAddRequest {
  const request = readRuntimeMcpRequest(params);
  const { config } = params;
  if (!isRecord(config)) throw invalidParams('Invalid or missing config');
  const allowed = Object.entries(config).filter(([key]) => !FOREIGN_FIELDS.has(key));
  const isHostedByClient = config[CLIENT_MCP_CONFIG_FLAG] === true;
  return {
    ...request,
    config: { ...Object.fromEntries(allowed), ...(isHostedByClient && { type: 'sdk' }) },
  };
}

const FOREIGN_FIELDS: ReadonlySet<string> = new Set([
  'trust',
  'authProviderType',
  'includeTools',
  'excludeTools',
  'cwd',
  'env',
  'oauth',
  'headers',
  'type',
  CLIENT_MCP_CONFIG_FLAG,
]);

/** Clients tell the failures of a server apart by their kind. */
export async function addRuntimeMcpServer(
  manager: Pick<McpClientManager, 'addRuntimeMcpServer'>,
  { name, config, runtimeClientId }: RuntimeMcpAddRequest,
): Promise<RuntimeAddResult> {
  try {
    return await manager.addRuntimeMcpServer(name, config, runtimeClientId);
  } catch (error) {
    if (error instanceof BudgetExhaustedError) throw toServerError(error);
    if (error instanceof McpServerSpawnFailedError) throw toServerError(error, error.details);
    if (error instanceof InvalidMcpConfigError)
      throw toServerError(error, { reason: error.reason });
    throw error;
  }
}

function toServerError(
  { code, message, serverName }: Error & { code: string; serverName: string },
  details: object = {},
): RequestError {
  return new RequestError(MCP_SERVER_ERROR, message, { ...details, errorKind: code, serverName });
}

const MCP_SERVER_ERROR = -32099;

/** Has the client hand a message to a server that it hosts. Gives what the server has answered. */
export async function deliverClientMcpMessage(
  client: AcpClient | undefined,
  server: string,
  payload: unknown,
  sessionId?: string,
): Promise<unknown> {
  if (!client) throw new Error(`client MCP server '${server}' has no ACP connection yet`);
  const answer = await client.request(clientMcpMessage, {
    server,
    payload,
    ...(sessionId !== undefined && { sessionId }),
  });
  const reply = readMember(answer, 'payload');
  if (reply === undefined || reply === null) {
    throw new Error(`client_mcp/message returned no payload for server '${server}'`);
  }
  return reply;
}
