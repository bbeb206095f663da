/** Brings the connections to tool servers in line with a new configuration. */
import { isDeepStrictEqual } from 'node:util';
import type { MCPServerConfig } from '../../mcp/mcpServerConfig.ts';
import type { Config } from '../config.ts';
import type { SessionToolRegistry } from '../fields.ts';
import { debugLogger } from './computedValues.ts';

type Servers = Record<string, MCPServerConfig>;

/** Replaces the servers of the settings. Done when the connections have followed. */
export async function reinitializeMcpServers(config: Config, servers: Servers): Promise<void> {
  const { initialized, initializationSettled } = config;
  debugLogger.debug(
    `[mcp-hot-reload] reinitializeMcpServers: servers=[${Object.keys(servers).join(', ')}] initialized=${initialized} inProgress=${initialized && !initializationSettled}`,
  );
  const before = Object.keys(config.getMergedMcpServers());
  config.mcpServers = servers;
  const after = new Set(Object.keys(config.getMergedMcpServers()));
  const removed = [...config.recentlyRemovedMcpServers, ...before].filter(name => !after.has(name));
  config.recentlyRemovedMcpServers = new Set(removed);
  await refreshMcpServers(config);
}

/** One pass at a time. Whoever asks during one gets the next, which sees the newest configuration. */
export function refreshMcpServers(config: Config): Promise<void> {
  const refresh = config.mcpRefresh;
  refresh.next ??= Promise.all([refresh.running, config.waitForMcpReady()]).then(() => {
    refresh.next = undefined;
    refresh.running = reconcile(config).catch(error =>
      debugLogger.error('The tool servers could not be brought up to date:', error),
    );
    return refresh.running;
  });
  return refresh.next;
}

/** The servers that are meant to be connected. */
export function getWantedMcpServers(config: Config): Servers {
  return Object.fromEntries(
    Object.entries(config.getMcpServers()).filter(
      ([name]) => !config.isMcpServerDisabled(name) && !config.isMcpServerPendingApproval(name),
    ),
  );
}

async function reconcile(config: Config): Promise<void> {
  const registry = config.getToolRegistry();
  const connected = config.connectedMcpServers;
  // Before the first connections there is nothing to change: they will be made to the new ones.
  if (!connected || !registry?.getMcpClientManager()) return;
  const wanted = getWantedMcpServers(config);
  config.connectedMcpServers = wanted;
  const gone = Object.keys(connected).filter(name => !wanted[name]);
  const added = Object.keys(wanted).filter(name => !connected[name]);
  const changed = Object.keys(wanted).filter(
    name => connected[name] && !isSameServer(connected[name], wanted[name]),
  );
  if (gone.length + added.length + changed.length === 0) return;

  await Promise.all([
    ...gone.map(name => attempt(name, () => disconnect(registry, name))),
    ...added.map(name => attempt(name, () => registry.discoverToolsForServer(name))),
    ...changed.map(name =>
      attempt(name, async () => {
        await disconnect(registry, name);
        await registry.discoverToolsForServer(name);
      }),
    ),
  ]);
  await config.getLlmClient()?.setTools();
}

async function disconnect(registry: SessionToolRegistry, name: string): Promise<void> {
  const manager = registry.getMcpClientManager();
  registry.forgetServer(name);
  try {
    await manager?.disconnectServer(name);
  } finally {
    manager?.removeMCPServerStatus(name);
  }
}

/** A server that is broken must not keep the others from being changed. */
async function attempt(name: string, change: () => Promise<void>): Promise<void> {
  try {
    await change();
  } catch (error) {
    debugLogger.error(`The tool server ${name} could not be changed:`, error);
  }
}

/** Where an entry comes from and what it says of itself makes no other server. */
function isSameServer(one: MCPServerConfig | undefined, other: MCPServerConfig | undefined) {
  return isDeepStrictEqual(getContent(one), getContent(other));
}

function getContent(server: MCPServerConfig = {}): unknown {
  const { scope: _, description: __, extensionName: ___, ...content } = server;
  // Members without a value are the same as absent ones.
  return JSON.parse(JSON.stringify(content));
}
