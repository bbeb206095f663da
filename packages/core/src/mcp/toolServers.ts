import { keepForWindow } from '../config/sessionState.ts';
import type { ExtensionManager } from '../extensions/extensionManager.ts';
import type { ExtensionRecord } from '../extensions/extensionRecord.ts';
import type {
  ToolRegistry,
  ToolRegistryHost,
  ToolRegistryMcpManager,
} from '../tools/base/toolRegistry.ts';
import {
  isExcludedServer,
  type MCPServerConfig,
  matchesAnyServerPattern,
} from './mcpServerConfig.ts';
import { getWantedMcpServers, isFromProject } from './serverAdmission.ts';

/** What the choice of tool servers asks of a session. */
export interface ToolServerHost {
  mcpServers: Servers;
  /** In safe mode these replace all others. */
  topTierMcpServers: Servers;
  allowedMcpServers: readonly string[] | undefined;
  isSafeMode(): boolean;
  getMcpServers(): Servers;
  getMergedMcpServers(): Servers;
  getTargetDir(): string;
  getRuntimeMcpServers(): ReadonlyMap<string, MCPServerConfig>;
  getAllowedMcpServers(): readonly string[] | undefined;
  getExcludedMcpServers(): readonly string[] | undefined;
  isMcpServerPendingApproval(name: string): boolean;
  isMcpServerDisabled(name: string): boolean;
  isTrustedFolder(): boolean | undefined;
  isDistrustedFolder(): boolean;
  getMcpServerUnavailableReason(name: string): McpServerUnavailableReason | undefined;
  getActiveExtensions(): readonly ExtensionRecord[];
  getExtensionManager(): Pick<ExtensionManager, 'getDisabledMcpServers'> | undefined;
  getToolRegistry(): ToolRegistry<SessionMcpManager> | undefined;
}

/** What the choice of servers asks of their manager. */
export interface SessionMcpManager extends ToolRegistryMcpManager {
  discoverAllMcpToolsIncremental(
    config: ToolRegistryHost & { getMcpServers(): Record<string, MCPServerConfig> },
  ): Promise<void>;
  getServerStatus(name: string): string | undefined;
}

type Servers = Record<string, MCPServerConfig>;

/** What a session knows of its connections. */
export const connectionsOf = keepForWindow<Connections>(() => ({
  servers: undefined,
  recentlyRemoved: new Set(),
  firstPass: undefined,
  nextPass: undefined,
}));

interface Connections {
  /** As they were when they were last connected; absent before that. */
  servers: Servers | undefined;
  recentlyRemoved: ReadonlySet<string>;
  /** There once the first connections are being made. */
  firstPass: Promise<void> | undefined;
  /** Of changes that is about to begin, for all who ask until then. */
  nextPass: Promise<void> | undefined;
}

/** The servers this session may start. */
export function getMcpServers(config: ToolServerHost): Servers {
  const servers = config.isSafeMode() ? config.topTierMcpServers : config.getMergedMcpServers();
  const allowed = config.allowedMcpServers;
  return Object.fromEntries(
    Object.entries(servers).filter(([name]) => !allowed || matchesAnyServerPattern(name, allowed)),
  );
}

/** The settings win over extensions, an earlier extension over a later one, and run time over all. */
export function getMergedMcpServers(config: ToolServerHost): Servers {
  return { ...getDeclaredServers(config), ...Object.fromEntries(config.getRuntimeMcpServers()) };
}

function getDeclaredServers(config: ToolServerHost): Servers {
  const merged = { ...config.mcpServers };
  for (const extension of config.getActiveExtensions()) {
    for (const [name, server] of Object.entries(extension.config.mcpServers ?? {})) {
      const known = merged[name];
      // What the user has allowed the extension's server is not meant for another one of that name.
      if (known && isFromProject(known)) merged[name] = { ...known, replacesOwn: true };
      merged[name] ??= { ...server, extensionName: extension.name };
    }
  }
  return merged;
}

export type McpServerUnavailableReason =
  'removed' | 'not_allowed' | 'excluded' | 'pending_approval';

/** Nothing for a server that may be used, and for one that is not configured. */
export function getMcpServerUnavailableReason(
  config: ToolServerHost,
  name: string,
): McpServerUnavailableReason | undefined {
  if (connectionsOf(config).recentlyRemoved.has(name)) return 'removed';
  if (!Object.hasOwn(config.getMergedMcpServers(), name)) return undefined;
  const allowed = config.getAllowedMcpServers();
  if (allowed && !matchesAnyServerPattern(name, allowed)) return 'not_allowed';
  if (isExcludedServer(name, config.getExcludedMcpServers())) return 'excluded';
  return config.isMcpServerPendingApproval(name) ? 'pending_approval' : undefined;
}

export function isMcpServerDisabled(config: ToolServerHost, name: string): boolean {
  if (isExcludedServer(name, config.getExcludedMcpServers())) return true;
  if (Object.hasOwn(config.mcpServers, name)) return false;
  const owner = config
    .getActiveExtensions()
    .find(extension => Object.hasOwn(extension.config.mcpServers ?? {}, name));
  if (!owner) return false;
  const disabled = config.getExtensionManager()?.getDisabledMcpServers(owner.name) ?? [];
  return disabled.includes(name);
}

export interface BlockedMcpServer {
  name: string;
  /** Empty for a server of the settings. */
  extensionName: string;
}

/** The servers that the allow-list keeps out. */
export function getBlockedMcpServers(config: ToolServerHost): BlockedMcpServer[] {
  const allowed = config.getAllowedMcpServers();
  if (!allowed) return [];
  return Object.entries(getDeclaredServers(config))
    .filter(([name]) => !matchesAnyServerPattern(name, allowed))
    .map(([name, { extensionName = '' }]) => ({ name, extensionName }));
}

export function getFailedMcpServerNames(config: ToolServerHost): string[] {
  const manager = config.getToolRegistry()?.getMcpClientManager();
  if (!manager) return [];
  return Object.keys(getWantedMcpServers(config)).filter(
    name => manager.getServerStatus(name) !== 'connected',
  );
}
