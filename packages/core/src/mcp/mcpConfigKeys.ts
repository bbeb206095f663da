/** What follows from a server's configuration alone. */
import { createHash } from 'node:crypto';
import { parse } from 'shell-quote';
import { createDebugLogger } from '../log/debugLogger.ts';
import type { MCPServerConfig } from './mcpServerConfig.ts';

export type McpTransportKind = 'sdk' | 'http' | 'sse' | 'websocket' | 'stdio' | 'unknown';

export function mcpTransportOf(config: MCPServerConfig): McpTransportKind {
  if (isSdkServer(config)) return 'sdk';
  if (typeof config.httpUrl === 'string') return 'http';
  if (typeof config.url === 'string') return 'sse';
  if (typeof config.tcp === 'string') return 'websocket';
  return typeof config.command === 'string' ? 'stdio' : 'unknown';
}

/** The program that drives the session hosts the server. */
export function isSdkServer({ type }: MCPServerConfig): boolean {
  return type === 'sdk';
}

function isRemote({ httpUrl, url, tcp }: MCPServerConfig): boolean {
  return Boolean(httpUrl || url || tcp);
}

/** How long connecting and listing may take. A local server may have to be installed first. */
export function discoveryTimeoutFor(config: MCPServerConfig): number {
  const { discoveryTimeoutMs } = config;
  if (discoveryTimeoutMs !== undefined && Number.isFinite(discoveryTimeoutMs)) {
    return Math.min(
      Math.max(discoveryTimeoutMs, MIN_DISCOVERY_TIMEOUT_MS),
      MAX_DISCOVERY_TIMEOUT_MS,
    );
  }
  return isRemote(config) ? 5_000 : 30_000;
}

export type McpVersionNegotiation =
  { mode: 'legacy' } | { mode: 'auto'; probe: { timeoutMs: number } };

/** A failed probe must leave time for the older handshake. */
export function mcpVersionNegotiationFor(config: MCPServerConfig): McpVersionNegotiation {
  const mayProbe =
    config.versionNegotiation === 'auto' &&
    !isSdkServer(config) &&
    Boolean(config.command) &&
    !isRemote(config);
  const timeoutMs = Math.min(
    MCP_VERSION_NEGOTIATION_PROBE_TIMEOUT_MS,
    discoveryTimeoutFor(config) - MCP_VERSION_NEGOTIATION_FALLBACK_HEADROOM_MS,
  );
  return mayProbe && timeoutMs > 0 ? { mode: 'auto', probe: { timeoutMs } } : { mode: 'legacy' };
}

/** Equal for two configurations that reach the same server in the same way. */
export function fingerprint(config: MCPServerConfig): string {
  const canonical = {
    transport: mcpTransportOf(config),
    command: config.command ?? null,
    args: config.args ?? [],
    cwd: config.cwd ?? null,
    env: sortEntries(config.env),
    url: config.url ?? null,
    httpUrl: config.httpUrl ?? null,
    tcp: config.tcp ?? null,
    headers: sortEntries(config.headers),
    timeout: config.timeout ?? null,
    automaticVersionNegotiation: config.versionNegotiation === 'auto',
    oauth: canonicalOAuth(config.oauth),
    authProviderType: config.authProviderType ?? null,
    targetAudience: config.targetAudience ?? null,
    targetServiceAccount: config.targetServiceAccount ?? null,
  };
  return createHash('sha256').update(JSON.stringify(canonical)).digest('hex').slice(0, 16);
}

export function canonicalOAuth(oauth: MCPServerConfig['oauth']): object | null {
  if (!oauth?.enabled) return null;
  return {
    enabled: true,
    clientId: oauth.clientId ?? null,
    clientSecret: oauth.clientSecret ?? null,
    scopes: oauth.scopes ? [...oauth.scopes].sort() : null,
    audiences: oauth.audiences ? [...oauth.audiences].sort() : null,
    authorizationUrl: oauth.authorizationUrl ?? null,
    tokenUrl: oauth.tokenUrl ?? null,
    redirectUri: oauth.redirectUri ?? null,
    tokenParamName: oauth.tokenParamName ?? null,
    registrationUrl: oauth.registrationUrl ?? null,
  };
}

/** Changes when a session has to register the tools of a shared server again. */
export function mcpSessionMetadataKey(config: MCPServerConfig): string {
  return JSON.stringify([
    config.trust ?? null,
    config.alwaysLoadTools === true,
    config.includeTools ? normaliseList(config.includeTools) : null,
    normaliseList(config.excludeTools ?? []),
  ]);
}

/** Order and repetitions make no difference to the filter. */
function normaliseList(names: readonly string[]): string[] {
  return [...new Set(names)].sort();
}

function sortEntries(record: Record<string, string> = {}): Array<[string, string]> {
  return Object.entries(record).sort(([one], [other]) => (one < other ? -1 : one > other ? 1 : 0));
}

/** Whether the configuration lets a tool through. */
export function isEnabled(
  tool: { name?: string },
  server: string,
  { includeTools, excludeTools }: MCPServerConfig,
): boolean {
  const { name } = tool;
  if (!name) {
    log.warn(
      `Discovered a function declaration without a name from MCP server '${server}'. Skipping.`,
    );
    return false;
  }
  if (excludeTools?.includes(name)) return false;
  return (
    !includeTools || includeTools.some(entry => entry === name || entry.startsWith(`${name}(`))
  );
}

/** Adds the server of a command line, and gives local servers without a folder of their own one. */
export function populateMcpServerCommand(
  servers: Readonly<Record<string, MCPServerConfig>>,
  commandLine: string | undefined,
  cwd?: string,
): Record<string, MCPServerConfig> {
  const all = { ...servers };
  if (commandLine) {
    const words = parse(commandLine, process.env);
    if (!words.every(word => typeof word === 'string')) {
      throw new Error(`failed to parse mcpServerCommand: ${commandLine}`);
    }
    const [command, ...args] = words;
    all['mcp'] = { ...(command ? { command } : {}), args, ...(cwd ? { cwd } : {}) };
  }
  if (!cwd) return all;
  return Object.fromEntries(
    Object.entries(all).map(([name, config]) => {
      const isLocal = config.command && !isRemote(config) && !isSdkServer(config);
      // A folder that a plug-in's server is given must be one of the plug-in's own.
      const needsFolder = isLocal && !config.cwd && !config.agentPluginV1;
      return [name, needsFolder ? { ...config, cwd } : config];
    }),
  );
}

const MIN_DISCOVERY_TIMEOUT_MS = 100;
const MAX_DISCOVERY_TIMEOUT_MS = 300_000;
const MCP_VERSION_NEGOTIATION_PROBE_TIMEOUT_MS = 5_000;
const MCP_VERSION_NEGOTIATION_FALLBACK_HEADROOM_MS = 5_000;

const log = createDebugLogger('MCP');
