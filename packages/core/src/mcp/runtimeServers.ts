/** Tool servers that a host adds while the session runs. They are never stored. */
import type { Config } from '../config/config.ts';
import { getErrorMessage } from '../utils/errors/errors.ts';
import { BudgetExhaustedError } from './mcpBudget.ts';
import { type McpTransportKind, mcpTransportOf } from './mcpConfigKeys.ts';
import { type MCPServerConfig, validateMcpServerConfig } from './mcpServerConfig.ts';
import { getMCPServerLastError } from './mcpStatus.ts';
import { describeSkippedConnectionReason, getWantedMcpServers } from './serverAdmission.ts';
import { connectionsOf } from './toolServers.ts';

export type RuntimeAddResult =
  | { skipped: true; reason: string }
  | {
      name: string;
      transport: McpTransportKind;
      /** A server that was added at run time had the name before. */
      replaced: boolean;
      /** A configured server of the name is hidden as long as this one is there. */
      shadowedSettings: boolean;
      toolCount: number;
      originatorClientId: string;
    };

/**
 * Only servers added at run time count here, so a name that stands just in the settings or an
 * extension gives `not_present`.
 */
export type RuntimeRemoveResult =
  | { skipped: true; reason: 'not_present' }
  | { name: string; wasShadowingSettings: boolean; originatorClientId: string };

/**
 * Thrown by `add` once the former state is back in place, so a caller that catches it has nothing
 * to undo.
 */
export class McpServerSpawnFailedError extends Error {
  override readonly name = 'McpServerSpawnFailedError';
  readonly code = 'mcp_server_spawn_failed';
  readonly serverName: string;
  readonly details: Record<string, unknown>;

  constructor(serverName: string, details: Record<string, unknown>) {
    super(`Failed to spawn MCP server '${serverName}': ${JSON.stringify(details)}`);
    this.serverName = serverName;
    this.details = details;
  }
}

export class InvalidMcpConfigError extends Error {
  override readonly name = 'InvalidMcpConfigError';
  readonly code = 'invalid_config';
  readonly serverName: string;
  readonly reason: string;

  constructor(serverName: string, reason: string) {
    super(`Invalid MCP server config for '${serverName}': ${reason}`);
    this.serverName = serverName;
    this.reason = reason;
  }
}

/**
 * `discoverMcpToolsForServer` may resolve without a connection, which is why `add` also asks for
 * the status.
 */
interface Connections {
  discoverMcpToolsForServer(name: string): Promise<void>;
  removeServer(name: string): Promise<void>;
  getServerStatus(name: string): string | undefined;
}

/**
 * Keeps the session's map of run-time servers and the live connections in step. An addition enters
 * the map first and is taken back if it fails; a removal ends the connection first.
 */
export class RuntimeMcpServers {
  private readonly config: Config;
  private readonly connections: Connections;
  /** One change at a time: the second of two for the same name must see the first. */
  private lastChange: Promise<unknown> = Promise.resolve();

  constructor(config: Config, connections: Connections) {
    this.config = config;
    this.connections = connections;
  }

  add(name: string, server: MCPServerConfig, clientId: string): Promise<RuntimeAddResult> {
    return this.inTurn(() => this.addNow(name, server, clientId));
  }

  remove(name: string, clientId: string): Promise<RuntimeRemoveResult> {
    return this.inTurn(() => this.removeNow(name, clientId));
  }

  private async addNow(
    name: string,
    server: MCPServerConfig,
    originatorClientId: string,
  ): Promise<RuntimeAddResult> {
    // Checked before anything changes, so a bad config leaves map and connections as they were.
    if (!validateMcpServerConfig({ [name]: server })) {
      throw new InvalidMcpConfigError(name, 'a member has the wrong type, or no address is given');
    }
    // Kept for the way back. Below, a new map takes its place and this one is not written to.
    const before = this.config.getRuntimeMcpServers();
    const replaced = before.has(name);
    const shadowedSettings = this.isConfigured(name);
    // The server must be in the config before the reason is asked: a name that is not configured
    // gets no `not_allowed`. With the allow-list `git-*`, a new `wiki` would otherwise seem
    // admitted.
    this.set(new Map([...before, [name, server]]));
    const reason = describeSkippedConnectionReason(this.config, name);
    if (reason) {
      // Nothing has been disconnected yet, so a server that held the name before keeps its
      // connection.
      this.set(before);
      return { skipped: true, reason };
    }
    try {
      // A connection under this name belongs to the server that is being replaced or hidden.
      if (replaced || shadowedSettings) await this.connections.removeServer(name);
      await this.connections.discoverMcpToolsForServer(name);
      // Thrown inside the `try`, so that a quiet failure takes the same way back as a loud one.
      if (this.connections.getServerStatus(name) !== 'connected') {
        throw new Error(getMCPServerLastError(name) ?? 'the server did not connect');
      }
    } catch (error) {
      // The order matters: the failed connection goes, then the old map returns, and only then
      // does the name stand for the former server that is connected again.
      await this.connections.removeServer(name);
      this.set(before);
      if (replaced || shadowedSettings) await this.connectQuietly(name);
      // Passed on as it is, so that callers can tell a spent budget from a server that does not
      // start.
      if (error instanceof BudgetExhaustedError) throw error;
      const details = { transport: mcpTransportOf(server), message: getErrorMessage(error) };
      throw new McpServerSpawnFailedError(name, details);
    }
    const transport = mcpTransportOf(server);
    const toolCount = this.countTools(name);
    return { name, transport, replaced, shadowedSettings, toolCount, originatorClientId };
  }

  private async removeNow(name: string, clientId: string): Promise<RuntimeRemoveResult> {
    // A copy, so the session's own map stays whole until the connection has ended.
    const servers = new Map(this.config.getRuntimeMcpServers());
    if (!servers.delete(name)) return { skipped: true, reason: 'not_present' };
    await this.connections.removeServer(name);
    this.set(servers);
    const wasShadowingSettings = this.isConfigured(name);
    // With the run-time entry gone, the name means the configured server again.
    if (wasShadowingSettings) await this.connectQuietly(name);
    return { name, wasShadowingSettings, originatorClientId: clientId };
  }

  /** The server that the name stood for before. That it is broken is no failure of this change. */
  private async connectQuietly(name: string): Promise<void> {
    await this.connections.discoverMcpToolsForServer(name).catch(() => {});
  }

  /**
   * Looks past run-time servers on purpose. `Object.hasOwn` keeps a name such as `constructor`
   * from being found on the prototype.
   */
  private isConfigured(name: string): boolean {
    const isFromExtension = this.config
      .getActiveExtensions()
      .some(({ config }) => Object.hasOwn(config.mcpServers ?? {}, name));
    return isFromExtension || Object.hasOwn(this.config.mcpServers, name);
  }

  private set(servers: ReadonlyMap<string, MCPServerConfig>): void {
    this.config.runtimeMcpServers = servers;
    // Else the next change of the settings would connect what is connected already.
    connectionsOf(this.config).servers = getWantedMcpServers(this.config);
  }

  /**
   * Gives 0 when there is no registry yet. Tools without a `serverName` are not counted.
   */
  private countTools(name: string): number {
    const tools = this.config.getToolRegistry()?.getAllTools() ?? [];
    return tools.filter(tool => 'serverName' in tool && tool.serverName === name).length;
  }

  private inTurn<Result>(change: () => Promise<Result>): Promise<Result> {
    // The caller gets `run` with its failure, while the queue keeps a promise that never rejects.
    // Otherwise one failed change would stop all later ones.
    const run = this.lastChange.then(change);
    this.lastChange = run.catch(() => {});
    return run;
  }
}
