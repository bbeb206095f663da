/** Brings the connections to tool servers in line with a new configuration. */
import { isDeepStrictEqual } from 'node:util';
import { createDebugLogger } from '../log/debugLogger.ts';
import type { ToolRegistry, ToolRegistryHost } from '../tools/base/toolRegistry.ts';
import { getErrorMessage } from '../utils/errors/errors.ts';
import { resolvePath } from '../utils/paths/paths.ts';
import type { MCPServerConfig } from './mcpServerConfig.ts';
import { getWantedMcpServers, isFromProject } from './serverAdmission.ts';
import { connectionsOf, type SessionMcpManager, type ToolServerHost } from './toolServers.ts';

/** What a change of the connections asks of a session. */
export interface ConnectedSession extends ToolServerHost, ToolRegistryHost {
  initialized: boolean;
  initializationSettled: boolean;
  waitForMcpReady(): Promise<void>;
  getMcpClientManager(): SessionMcpManager | undefined;
  getLlmClient(): { setTools(): Promise<void> } | undefined;
}

type Servers = Record<string, MCPServerConfig>;

/** A broken tool server must not hold up the session, nor stop it: nothing here fails. */
export function startMcpDiscoveryInBackground(config: ConnectedSession): void {
  const manager = config.getMcpClientManager();
  if (!manager) {
    debugLogger.debug('Skipping background MCP discovery: there is no MCP client manager');
    return;
  }
  const connections = connectionsOf(config);
  connections.servers = getWantedMcpServers(config);
  connections.firstPass = discover();

  async function discover(): Promise<void> {
    try {
      await manager?.discoverAllMcpToolsIncremental(config);
    } catch (error) {
      debugLogger.error(`Background MCP discovery failed: ${getErrorMessage(error)}`);
      return;
    }
    try {
      await config.getLlmClient()?.setTools();
    } catch (error) {
      debugLogger.error(
        `setTools() after background MCP discovery failed: ${getErrorMessage(error)}`,
      );
    }
  }
}

export function waitForMcpReady(config: object): Promise<void> {
  return connectionsOf(config).firstPass ?? Promise.resolve();
}

/** Replaces the servers of the settings. Done when the connections have followed. */
export async function reinitializeMcpServers(
  config: ConnectedSession,
  servers: Servers,
): Promise<void> {
  const { initialized, initializationSettled } = config;
  debugLogger.debug(
    `[mcp-hot-reload] reinitializeMcpServers: servers=[${Object.keys(servers).join(', ')}] initialized=${initialized} inProgress=${initialized && !initializationSettled}`,
  );
  const before = Object.keys(config.getMergedMcpServers());
  config.mcpServers = servers;
  const after = new Set(Object.keys(config.getMergedMcpServers()));
  const connections = connectionsOf(config);
  const removed = [...connections.recentlyRemoved, ...before].filter(name => !after.has(name));
  connections.recentlyRemoved = new Set(removed);
  void endUnwantedServers(config);
  await refreshMcpServers(config);
}

/**
 * The pass that brings everything in line waits for the one before it, and that for a server which may take
 * minutes to start. What the user no longer wants ends at once.
 */
async function endUnwantedServers(config: ConnectedSession): Promise<void> {
  const registry = config.getToolRegistry();
  const connections = connectionsOf(config);
  if (!connections.servers || !registry?.getMcpClientManager()) return;
  const wanted = getWantedMcpServers(config);
  const entries = Object.entries(connections.servers);
  const kept = entries.filter(([name, server]) => isSameServer(server, wanted[name]));
  if (kept.length === entries.length) return;
  connections.servers = Object.fromEntries(kept);
  const ended = entries.filter(entry => !kept.includes(entry));
  await Promise.all(ended.map(([name]) => attempt(name, () => disconnect(registry, name))));
  await attempt('all', async () => config.getLlmClient()?.setTools());
}

/**
 * For a session that leaves the folder. Another project may name the same command, and mean a program
 * of its own.
 */
export function bindServersToFolder(config: object, folder: string): void {
  const connections = connectionsOf(config);
  if (!connections.servers) return;
  connections.servers = Object.fromEntries(
    Object.entries(connections.servers).map(([name, server]) => [
      name,
      isFromProject(server) ? { ...server, cwd: resolvePath(folder, server.cwd ?? '') } : server,
    ]),
  );
}

/**
 * Changes each server that differs from the configuration, side by side. A server that still connects
 * holds up no later change, and one that is changed again begins anew.
 */
export function refreshMcpServers(config: ConnectedSession): Promise<void> {
  const connections = connectionsOf(config);
  // Several changes at once need one look.
  connections.nextPass ??= Promise.resolve().then(() => {
    connections.nextPass = undefined;
    return reconcile(config).catch(error =>
      debugLogger.error('The tool servers could not be brought up to date:', error),
    );
  });
  return connections.nextPass;
}

async function reconcile(config: ConnectedSession): Promise<void> {
  const registry = config.getToolRegistry();
  const connections = connectionsOf(config);
  const connected = connections.servers;
  // Before the first connections there is nothing to change: they will be made to the new ones.
  if (!connected || !registry?.getMcpClientManager()) return;
  const wanted = getWantedMcpServers(config);
  connections.servers = wanted;
  const gone = Object.keys(connected).filter(name => !wanted[name]);
  const added = Object.keys(wanted).filter(name => !connected[name]);
  const changed = Object.keys(wanted).filter(
    name => connected[name] && !isSameServer(connected[name], wanted[name]),
  );
  if (gone.length + added.length + changed.length === 0) return;

  const disconnected = Promise.all(
    gone.map(name => attempt(name, () => disconnect(registry, name))),
  );
  await Promise.all([
    // The model must not call them while others still connect.
    disconnected.then(async () => {
      if (gone.length > 0) await config.getLlmClient()?.setTools();
    }),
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

async function disconnect(registry: ToolRegistry<SessionMcpManager>, name: string): Promise<void> {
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

const debugLogger = createDebugLogger('CONFIG');
