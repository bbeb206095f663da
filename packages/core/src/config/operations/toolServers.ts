/*
 * Works out which MCP servers a session has and why one cannot be used. Servers from the settings
 * and the active extensions are merged, those of run time are laid over them, and the allow-list
 * filters the result. Exclusion, approval and disabling are separate questions about one name, so
 * a server returned by `getMcpServers` may still be excluded or disabled.
 */
import { type MCPServerConfig, matchesAnyServerPattern } from '../../mcp/mcpServerConfig.ts';
import type { Config } from '../config.ts';
import type { ExtensionRecord } from '../services.ts';

type Servers = Record<string, MCPServerConfig>;

/** The servers this session may start. */
export function getMcpServers(config: Config): Servers {
  // Safe mode bypasses the merge, but the allow-list below still applies.
  const servers = config.isSafeMode() ? config.topTierMcpServers : config.getMergedMcpServers();
  const allowed = config.allowedMcpServers;
  return Object.fromEntries(
    Object.entries(servers).filter(([name]) => !allowed || matchesAnyServerPattern(name, allowed)),
  );
}

/** The settings win over extensions, an earlier extension over a later one, and run time over all. */
export function getMergedMcpServers(config: Config): Servers {
  return { ...getDeclaredServers(config), ...Object.fromEntries(config.getRuntimeMcpServers()) };
}

function getDeclaredServers(config: Config): Servers {
  // A copy, since the loop adds entries that must not end up in the settings' own object.
  const merged = { ...config.mcpServers };
  for (const extension of config.getActiveExtensions()) {
    for (const [name, server] of Object.entries(extension.config.mcpServers ?? {})) {
      // The first declaration of a name stays. The copy carries the extension's name, which
      // `getBlockedMcpServers` reads later.
      merged[name] ??= { ...server, extensionName: extension.name };
    }
  }
  return merged;
}

export type McpServerUnavailableReason =
  'removed' | 'not_allowed' | 'excluded' | 'pending_approval';

/** Nothing for a server that may be used, and for one that nobody has configured. */
export function getMcpServerUnavailableReason(
  config: Config,
  name: string,
): McpServerUnavailableReason | undefined {
  // Asked first, because a removed server is usually no longer in the merged set and would get no
  // reason.
  if (config.recentlyRemovedMcpServers.has(name)) return 'removed';
  if (!Object.hasOwn(config.getMergedMcpServers(), name)) return undefined;
  const allowed = config.getAllowedMcpServers();
  // A server that is both outside the allow-list and excluded is reported as 'not_allowed'.
  if (allowed && !matchesAnyServerPattern(name, allowed)) return 'not_allowed';
  if (matchesAnyServerPattern(name, config.getExcludedMcpServers() ?? [])) return 'excluded';
  return config.isMcpServerPendingApproval(name) ? 'pending_approval' : undefined;
}

export function isMcpServerDisabled(config: Config, name: string): boolean {
  if (matchesAnyServerPattern(name, config.getExcludedMcpServers() ?? [])) return true;
  // The settings' declaration wins the merge, so an extension's switch for the same name has no
  // say.
  if (Object.hasOwn(config.mcpServers, name)) return false;
  // Takes the first active extension with this name, the same one whose declaration wins the
  // merge.
  const owner = config
    .getActiveExtensions()
    .find(extension => Object.hasOwn(extension.config.mcpServers ?? {}, name));
  if (!owner) return false;
  const disabled = config.getExtensionManager()?.getDisabledMcpServers?.(owner.name) ?? [];
  return disabled.includes(name);
}

export interface BlockedMcpServer {
  name: string;
  /** Empty for a server of the settings. */
  extensionName: string;
}

/** The servers that the allow-list keeps out. */
export function getBlockedMcpServers(config: Config): BlockedMcpServer[] {
  const allowed = config.getAllowedMcpServers();
  if (!allowed) return [];
  // Looks at declared servers only, so those added at run time are not reported.
  return Object.entries(getDeclaredServers(config))
    .filter(([name]) => !matchesAnyServerPattern(name, allowed))
    .map(([name, { extensionName = '' }]) => ({ name, extensionName }));
}

export function getFailedMcpServerNames(config: Config): string[] {
  const manager = config.getToolRegistry()?.getMcpClientManager();
  // An empty list here means that no status can be had, not that all servers are connected.
  if (!manager) return [];
  return Object.keys(config.getMcpServers()).filter(
    name => manager.getServerStatus(name) !== 'connected',
  );
}

export function getExtensions(config: Config): ExtensionRecord[] {
  // Without an override all loaded extensions pass, while an empty override lets none through.
  // Case does not matter, and names that match nothing are ignored.
  const wanted = config.overrideExtensions?.map(name => name.toLowerCase());
  const loaded = config.getExtensionManager()?.getLoadedExtensions() ?? [];
  return loaded.filter(({ name }) => !wanted || wanted.includes(name.toLowerCase()));
}
