/*
 * Builds a tool server config from what the driving program sent, member by member from fixed
 * lists of names. The provider type and the OAuth settings are read on their own, and the whole is
 * then validated. A server that fails is logged and left out, without an error for the caller.
 */
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import {
  type MCPServerConfig,
  type McpAuthProviderType,
  type McpOAuthSettings,
  validateMcpServerConfig,
} from '@tarn-code/core/mcp/mcpServerConfig';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';

/** A tool server as the driving program describes it; nothing when that is no description. */
export function normalizeMcpServerConfig(
  name: string,
  description: unknown,
): MCPServerConfig | undefined {
  const taken = isRecord(description) && {
    ...pick(description, SERVER_MEMBERS),
    authProviderType: normalizeAuthProviderType(description['authProviderType']),
    oauth: normalizeOAuthConfig(description['oauth']),
  };
  // The validator takes servers by name, so the single one is wrapped for it and read back out
  // with its checked type.
  const servers = { [name]: taken };
  if (taken && validateMcpServerConfig(servers)) return servers[name];
  log.warn(`[SystemController] Ignoring invalid MCP server config for '${name}'`);
  return undefined;
}

/**
 * A missing, null or empty type is passed over quietly. An unknown one is logged, and the
 * validator then sees the same as for a missing one.
 */
export function normalizeAuthProviderType(value: unknown): McpAuthProviderType | undefined {
  if (value === undefined || value === null || value === '') return undefined;
  const type = AUTH_PROVIDER_TYPES.find(each => each === value);
  if (!type) log.warn(`[SystemController] Unsupported authProviderType '${value}', skipping`);
  return type;
}

export function normalizeOAuthConfig(value: unknown): McpOAuthSettings | undefined {
  return isRecord(value) ? pick(value, OAUTH_MEMBERS) : undefined;
}

/**
 * Drops undefined members but keeps null, false and 0: { url: undefined, trust: false } gives {
 * trust: false }.
 */
function pick(source: Record<string, unknown>, names: readonly string[]): Record<string, unknown> {
  return Object.fromEntries(
    names.flatMap(name => (source[name] === undefined ? [] : [[name, source[name]]])),
  );
}

/**
 * There is no 'type' here, so a description can't declare itself an 'sdk' server; those are named
 * in sdk_mcp_servers.
 */
const SERVER_MEMBERS = [
  'command',
  'args',
  'env',
  'cwd',
  'url',
  'httpUrl',
  'headers',
  'tcp',
  'timeout',
  'trust',
  'description',
  'includeTools',
  'excludeTools',
  'extensionName',
  'targetAudience',
  'targetServiceAccount',
  'versionNegotiation',
] as const;

const OAUTH_MEMBERS = [
  'enabled',
  'clientId',
  'clientSecret',
  'authorizationUrl',
  'tokenUrl',
  'scopes',
  'audiences',
  'redirectUri',
  'tokenParamName',
  'registrationUrl',
] as const;

const AUTH_PROVIDER_TYPES: readonly McpAuthProviderType[] = [
  'dynamic_discovery',
  'google_credentials',
  'service_account_impersonation',
];

const log = createDebugLogger('STREAM_JSON');
