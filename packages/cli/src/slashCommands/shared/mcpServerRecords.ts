/** The tool servers of a session as people see them. */
import type { Config } from '@tarn-code/core/config/config';
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import {
  getMCPDiscoveryState,
  getMCPServerLastError,
  getMCPServerStatus,
  MCPServerStatus,
  summarizeServerError,
} from '@tarn-code/core/mcp/mcpStatus';
import { mcpServerRequiresOAuth } from '@tarn-code/core/mcp/oauth/oauthRequirements';
import { describeSkippedConnectionReason } from '@tarn-code/core/mcp/serverAdmission';
import { isDiscoveredMcpTool } from '@tarn-code/core/tools/base/discoveredTools';
import { t } from '../../i18n/translate.ts';

export interface McpServerRecord {
  name: string;
  config: MCPServerConfig;
  /** Where it is configured: `user`, `project`, `workspace`, `system` or `extension`. */
  source: string;
  status: MCPServerStatus;
  isDisabled: boolean;
  awaitingApproval: boolean;
  /** Why no session connects it. */
  skipReason: string | undefined;
  lastError: string | undefined;
  toolCount: number;
  resourceCount: number;
  hasOAuthTokens: boolean;
  needsSignIn: boolean;
}

/**
 * The servers are described side by side, and the records keep the order of the merged settings.
 * One rejected description would reject the whole list.
 */
export async function collectMcpServers(config: Config): Promise<McpServerRecord[]> {
  const entries = Object.entries(config.getMergedMcpServers());
  return Promise.all(entries.map(([name, server]) => describeServer(config, name, server)));
}

async function describeServer(
  config: Config,
  name: string,
  server: MCPServerConfig,
): Promise<McpServerRecord> {
  const status = readStatus(config, name);
  const isConnected = status === 'connected';
  const hasOAuthTokens = await hasTokens(name, server);
  // Only servers that switch OAuth on explicitly count here. Those found to require it are covered
  // by mcpServerRequiresOAuth below.
  const wantsTokens = server.oauth?.enabled === true && !hasOAuthTokens;
  // An extension's name outranks the scope as source, and a server with neither is put down to the
  // user. Once connected, a server shows no last error and needs no sign-in, whatever was recorded
  // before.
  return {
    name,
    config: server,
    status,
    hasOAuthTokens,
    source: server.extensionName ? 'extension' : (server.scope ?? 'user'),
    isDisabled: config.isMcpServerDisabled(name),
    awaitingApproval: config.isMcpServerPendingApproval(name),
    skipReason: describeSkippedConnectionReason(config, name),
    lastError: isConnected ? undefined : getMCPServerLastError(name),
    toolCount: getMcpTools(config, name).length,
    resourceCount: config.getResourceRegistry()?.getResourcesByServer(name).length ?? 0,
    needsSignIn: !isConnected && (mcpServerRequiresOAuth.has(name) || wantsTokens),
  };
}

/**
 * Asks the session's own client manager first and falls back to the shared status. A server that
 * is disconnected without an error and isn't held back shows as connecting until discovery has
 * completed; after that, the plain status stands.
 */
function readStatus(config: Config, name: string): MCPServerStatus {
  const manager = config.getMcpClientManager();
  const status = manager?.getServerStatus(name) ?? getMCPServerStatus(name);
  // A recorded error means that a connection was tried, so such a server stays disconnected.
  const isUntried = status === MCPServerStatus.DISCONNECTED && !getMCPServerLastError(name);
  const isWanted = describeSkippedConnectionReason(config, name) === undefined;
  // At the start of a session its turn is still to come.
  const discovery = manager?.getDiscoveryState() ?? getMCPDiscoveryState();
  return isUntried && isWanted && discovery !== 'completed' ? MCPServerStatus.CONNECTING : status;
}

export function getMcpTools(config: Config, server: string) {
  const tools = config.getToolRegistry()?.getAllTools() ?? [];
  // The narrowing filter has to come first, since serverName is read from discovered tools.
  return tools.filter(isDiscoveredMcpTool).filter(tool => tool.serverName === server);
}

/** In a few words. */
export function describeMcpServerState(server: McpServerRecord): string {
  // The order matters, as several can hold at once and the first match is shown. Reasons why no
  // connection is attempted precede a needed sign-in, and that precedes the bare status. A
  // disabled server that also waits for approval reads `disabled`.
  const { toolCount, status } = server;
  if (server.isDisabled) return t('disabled');
  if (server.awaitingApproval) return t('waits for your approval');
  if (server.skipReason) return server.skipReason;
  if (server.needsSignIn) return t('needs a sign-in');
  if (status === 'connected') {
    return toolCount === 1
      ? t('connected, 1 tool')
      : t('connected, {{count}} tools', { count: String(toolCount) });
  }
  if (status === 'connecting') return t('connecting');
  // An empty or missing error leaves the plain `not connected` without a colon.
  const reason = server.lastError && summarizeServerError(server.lastError);
  return reason ? `${t('not connected')}: ${reason}` : t('not connected');
}

/** Asks the keychain, so only for servers that can have some. */
async function hasTokens(name: string, server: MCPServerConfig): Promise<boolean> {
  // A server with neither address is not reached over HTTP, so OAuth doesn't apply.
  if (!server.httpUrl && !server.url) return false;
  // Loaded on demand, so that listing servers without an address doesn't load the OAuth provider.
  const { mcpOAuthProvider } = await import('@tarn-code/core/mcp/oauth/oauthProvider');
  // A failed lookup counts as having no tokens, so one keychain error doesn't reject the list.
  return mcpOAuthProvider.hasToken(name, server).catch(() => false);
}
