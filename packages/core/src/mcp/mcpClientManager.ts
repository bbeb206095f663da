/**
 * The connections of one session to its tool servers. Servers come and go at any time, so each has a
 * generation: what was begun for an older one is thrown away when it is done.
 */
import type { EventEmitter } from 'node:events';
import type { Config } from '../config/config.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import { recordStartupEvent } from '../runtime/startupEvents.ts';
import type { ToolRegistryMcpManager } from '../tools/base/toolRegistry.ts';
import { delay } from '../utils/async/retryWait.ts';
import { getErrorMessage } from '../utils/errors/errors.ts';
import { writeStderrLine } from '../utils/process/standardStreams.ts';
import {
  BudgetExhaustedError,
  McpBudget,
  type McpBudgetConfig,
  readMcpBudgetFromEnvironment,
  type SlotReservation,
} from './mcpBudget.ts';
import type { McpClient } from './mcpClient.ts';
import {
  fingerprint,
  isSdkServer,
  type McpTransportKind,
  mcpTransportOf,
  populateMcpServerCommand,
} from './mcpConfigKeys.ts';
import type { MCPServerConfig } from './mcpServerConfig.ts';
import {
  MCPDiscoveryState,
  MCPServerStatus,
  removeMCPServerStatus,
  setMCPDiscoveryState,
} from './mcpStatus.ts';
import { mcpServerRequiresOAuth } from './oauth/oauthRequirements.ts';
import type { McpTransportPool, PooledConnection } from './pool/mcpTransportPool.ts';
import {
  type RuntimeAddResult,
  RuntimeMcpServers,
  type RuntimeRemoveResult,
} from './runtimeServers.ts';
import type { SendSdkMessage } from './sdkTransport.ts';
import { getWantedMcpServers, withoutForeignTrust } from './serverAdmission.ts';

/**
 * A server is reconnected at the check that brings its failures to maxConsecutiveFailures. With
 * the defaults, a connection lost between two checks fails the first within 30 s and the third 60
 * s later; the reconnect then waits another 5 s, so it begins 65 to 95 s after the loss.
 */
export interface HealthConfig {
  autoReconnect: boolean;
  checkIntervalMs: number;
  maxConsecutiveFailures: number;
  reconnectDelayMs: number;
}

export const DEFAULT_HEALTH_CONFIG: HealthConfig = {
  autoReconnect: true,
  checkIntervalMs: 30_000,
  maxConsecutiveFailures: 3,
  reconnectDelayMs: 5_000,
};

export interface McpClientManagerOptions {
  /** Shares connections with the other sessions of the workspace. */
  pool?: McpTransportPool | undefined;
  /** Whether a server may be shared; all if not given. */
  isShared?: (name: string) => boolean;
  eventEmitter?: EventEmitter;
  sendSdkMcpMessage?: SendSdkMessage | undefined;
  /**
   * Laid over DEFAULT_HEALTH_CONFIG field by field, so a caller may give just the fields that
   * differ.
   */
  healthConfig?: Partial<HealthConfig>;
  /** Read from the environment when it isn't given. */
  budgetConfig?: McpBudgetConfig;
}

/**
 * Sent with a copy of the map of the session's own clients. Pooled connections are not in that
 * map, though a change in one of them triggers the event too.
 */
export const MCP_CLIENT_UPDATE = 'mcp-client-update';

/**
 * Counts the session's own clients that are connected at the moment of asking. Pooled connections
 * and clients that are still connecting are left out, so total may be lower than the number of
 * reserved slots.
 */
export interface McpClientAccounting {
  total: number;
  byTransport: Record<McpTransportKind, number>;
  /** Servers that are processes of this machine. */
  subprocessCount: number;
  reservedSlots: string[];
  refusedServerNames: string[];
}

export class McpClientManager implements ToolRegistryMcpManager {
  private readonly runtimeServers: RuntimeMcpServers;
  private readonly config: Config;
  private readonly options: McpClientManagerOptions;
  private readonly health: HealthConfig;
  private readonly budget: McpBudget;

  /**
   * A client is entered before it connects, so being in this map does not mean being connected;
   * ask its status for that.
   */
  private readonly clients = new Map<string, McpClient>();
  /**
   * Unlike clients, an entry appears here only once the pool has handed over the connection.
   */
  private readonly pooledConnections = new Map<string, PooledConnection>();
  /**
   * The fingerprint of the configuration with which an own client last finished discovery. Nothing
   * is written for pooled servers, so isConnectedTo is false for them and a full pass acquires
   * them anew.
   */
  private readonly connectedConfigKeys = new Map<string, string>();
  private readonly consecutiveFailures = new Map<string, number>();
  private readonly isReconnecting = new Set<string>();
  /**
   * At most one current discovery for each server. Whoever asks for the same server meanwhile is
   * given this promise.
   */
  private readonly serverDiscoveryPromises = new Map<string, Promise<void>>();
  private readonly healthTimers = new Map<string, NodeJS.Timeout>();
  /** What is under way for a server ends with its signal. */
  private readonly generations = new Map<string, AbortController>();
  private discoveryState: MCPDiscoveryState = MCPDiscoveryState.NOT_STARTED;
  private toolUpdateTimer: NodeJS.Timeout | undefined;
  /**
   * Never set back: after stop() the manager starts no further discovery.
   */
  private isStopped = false;

  /** The session's tool registry is asked for when there is something to register. */
  constructor(config: Config, options: McpClientManagerOptions = {}) {
    this.config = config;
    this.options = options;
    this.health = { ...DEFAULT_HEALTH_CONFIG, ...options.healthConfig };
    const budget = options.budgetConfig ?? readMcpBudgetFromEnvironment();
    if (budget.budgetMode !== 'off' && budget.clientBudget === undefined) {
      writeStderrLine(
        `tarn serve: McpClientManager constructed with budgetMode=${budget.budgetMode} but no clientBudget; downgrading to off.`,
      );
    }
    // The live count is a function because getMcpClientAccounting reads this.budget itself, which
    // is not there until this assignment is done.
    this.budget = new McpBudget({
      ...budget,
      getLiveCount: () => this.getMcpClientAccounting().total,
    });
    this.runtimeServers = new RuntimeMcpServers(config, this);
  }

  // Discovery

  /** Connects everything that the session may use, side by side. A broken server is only logged. */
  async discoverAllMcpToolsIncremental(): Promise<void> {
    this.setDiscoveryState(MCPDiscoveryState.IN_PROGRESS);
    try {
      const servers = Object.entries(this.getEffectiveMcpServers());
      // Servers that are connected with an unchanged configuration are left alone, so the pass can
      // be repeated after a change of settings and touches only what is new, changed or down.
      const missing = servers.filter(([name, server]) => !this.isConnectedTo(name, server));
      // discoverQuietly catches the failure of its server, so one that cannot be reached does not
      // end the Promise.all early for the others.
      await this.budget.runPass(() =>
        Promise.all(missing.map(([name]) => this.discoverQuietly(name))),
      );
      this.emitBudgetTelemetry(servers.length);
    } finally {
      // Set after a failure as well: completed means that the pass is over, not that the servers
      // are connected.
      this.setDiscoveryState(MCPDiscoveryState.COMPLETED);
    }
  }

  /** Done when the server's tools are there. Who asks while that goes on waits for the same outcome. */
  async discoverMcpToolsForServer(name: string): Promise<void> {
    // A name that is not among the effective servers, or a stopped manager, ends the call without
    // an error. Callers that need a connection must look at the status afterwards, as
    // reconnectServer does.
    const server = this.getEffectiveMcpServers()[name];
    if (!server || this.isStopped) return;
    // There is no await between this look and the entry made below, so two callers cannot both
    // start a discovery for one server.
    const running = this.serverDiscoveryPromises.get(name);
    if (running) return running;
    const { pool, isShared = () => true } = this.options;
    // A server goes through the pool only if there is a pool, the server is not hosted by the
    // driving program, and isShared agrees. Otherwise the session gets a client of its own.
    const discovery =
      pool && !isSdkServer(server) && isShared(name)
        ? this.discoverThroughPool(pool, name, server)
        : this.discover(name, server);
    const recorded = discovery.finally(async () => {
      await this.config.getResourceRegistry()?.getReadingTool();
      // endGeneration may have dropped this entry and a newer discovery may have taken its place.
      // The comparison keeps an old one that finishes late from deleting the newer entry.
      if (this.serverDiscoveryPromises.get(name) === recorded) {
        this.serverDiscoveryPromises.delete(name);
      }
    });
    this.serverDiscoveryPromises.set(name, recorded);
    return recorded;
  }

  /** The session's servers as they are connected. */
  getEffectiveMcpServers(): Record<string, MCPServerConfig> {
    // No command line is passed on here, so populateMcpServerCommand only fills in the target
    // folder for local servers that have none. discover and isConnectedTo must both work on this
    // form, since the folder is part of the fingerprint.
    const wanted = Object.entries(getWantedMcpServers(this.config));
    return populateMcpServerCommand(
      Object.fromEntries(wanted.map(([name, server]) => [name, withoutForeignTrust(server)])),
      undefined,
      this.config.getTargetDir(),
    );
  }

  getDiscoveryState(): MCPDiscoveryState {
    return this.discoveryState;
  }

  // What others ask about the servers

  getServerStatus(name: string): MCPServerStatus | undefined {
    return (this.pooledConnections.get(name) ?? this.clients.get(name))?.getStatus();
  }

  /** The client behind a server, of this session or of the pool. */
  getClient(name: string): McpClient | undefined {
    return this.pooledConnections.get(name)?.client ?? this.clients.get(name);
  }

  getServerInstructions(): ReadonlyMap<string, string> {
    const names = [...this.clients.keys(), ...this.pooledConnections.keys()];
    return new Map(
      names.flatMap(name => {
        // Servers without instructions, or with empty ones, get no entry.
        const text = this.getClient(name)?.getInstructions();
        return text ? [[name, text]] : [];
      }),
    );
  }

  getMcpClientAccounting(): McpClientAccounting {
    const servers = this.config.getMergedMcpServers();
    // The kind comes from the merged configuration, not from the client. A connected client whose
    // name is no longer configured is still counted, as 'unknown', so total stays the sum of
    // byTransport.
    const kinds = [...this.clients]
      .filter(([, client]) => client.getStatus() === MCPServerStatus.CONNECTED)
      .map(([name]) => (servers[name] ? mcpTransportOf(servers[name]) : 'unknown'));
    const count = (kind: McpTransportKind) => kinds.filter(each => each === kind).length;
    return {
      total: kinds.length,
      byTransport: {
        stdio: count('stdio'),
        sse: count('sse'),
        http: count('http'),
        websocket: count('websocket'),
        sdk: count('sdk'),
        unknown: count('unknown'),
      },
      subprocessCount: count('stdio') + count('websocket'),
      reservedSlots: [...this.budget.reservedSlots],
      refusedServerNames: this.budget.getRefusedServerNames(),
    };
  }

  // Servers at run time

  addRuntimeMcpServer(
    name: string,
    server: MCPServerConfig,
    originatorClientId: string,
  ): Promise<RuntimeAddResult> {
    return this.runtimeServers.add(name, server, originatorClientId);
  }

  removeRuntimeMcpServer(name: string, originatorClientId: string): Promise<RuntimeRemoveResult> {
    return this.runtimeServers.remove(name, originatorClientId);
  }

  // Budget

  tryReserveSlot(name: string): SlotReservation {
    return this.budget.tryReserve(name);
  }

  refuseAndLog(name: string, server?: MCPServerConfig): void {
    writeStderrLine(
      `tarn serve: MCP server '${name}' refused (budget exhausted, budget=${this.budget.clientBudget}, mode=enforce)`,
    );
    // Without a configuration at hand the transport cannot be worked out, and the refusal is
    // recorded as 'unknown'.
    this.budget.recordRefusal(name, server ? mcpTransportOf(server) : 'unknown');
  }

  emitBudgetTelemetry(configuredCount: number): void {
    const { mode, clientBudget = 0, reservedSlots } = this.budget;
    if (mode === 'off') return;
    recordStartupEvent('mcp_budget_decision', {
      mode,
      budget: clientBudget,
      configured: configuredCount,
      reserved: reservedSlots.size,
      refused: this.budget.getRefusedServerNames().length,
    });
  }

  // The end of connections

  /** The server stays configured. Its tools are taken away by the caller. */
  async disconnectServer(name: string): Promise<void> {
    // The order matters. The generation ends before the client does, so that a discovery under way
    // takes the broken connection for a wanted end and not for an error. The slot is given back
    // last, when the client has finished disconnecting, so that no other server takes it while
    // this one still runs.
    this.stopHealthCheck(name);
    this.endGeneration(name);
    this.releasePooledConnection(name);
    await this.endClient(name);
    this.budget.release(name);
  }

  /** The server is gone for good, with everything that it has brought. */
  async removeServer(name: string): Promise<void> {
    await this.disconnectServer(name);
    this.config.getToolRegistry()?.forgetServer(name);
    this.removeMCPServerStatus(name);
    this.emitUpdate();
  }

  removeMCPServerStatus(name: string): void {
    removeMCPServerStatus(name);
  }

  async stop(): Promise<void> {
    // Set before anything is awaited, so that no new discovery or tool update starts while the old
    // ones are being ended.
    this.isStopped = true;
    clearTimeout(this.toolUpdateTimer);
    // Collected now because disconnectServer deletes these entries; afterwards there would be
    // nothing left to wait for.
    const running = [...this.serverDiscoveryPromises.values()];
    // The third source covers servers whose discovery has begun but which have neither a client
    // nor a pooled connection yet.
    const names = new Set([
      ...this.clients.keys(),
      ...this.pooledConnections.keys(),
      ...this.serverDiscoveryPromises.keys(),
    ]);
    await Promise.all([...names].map(name => this.disconnectServer(name)));
    // What they had just begun to start ends with them.
    await Promise.allSettled(running);
    this.options.pool?.releaseSession(this.config.getSessionId());
  }

  // Health

  startHealthCheck(name: string): void {
    // Only own clients are checked. discover calls this after its first success, so a server that
    // has never connected is not retried by a timer.
    if (!this.health.autoReconnect || !this.clients.has(name)) return;
    this.stopHealthCheck(name);
    const timer = setInterval(() => {
      this.performHealthCheck(name).catch(error =>
        log.error(`Error during health check for server '${name}': ${getErrorMessage(error)}`),
      );
    }, this.health.checkIntervalMs);
    // The timer alone must not keep the process running.
    this.healthTimers.set(name, timer.unref());
  }

  /**
   * Looks at the status that the client already has and sends nothing to the server. With a
   * maximum of 3, the third failed check in a row reconnects. If that fails the count stays, so
   * the next check makes it 4 and tries again; a connected status sets it to 0.
   */
  async performHealthCheck(name: string): Promise<void> {
    const client = this.clients.get(name);
    if (!client || this.isReconnecting.has(name)) return;
    if (client.getStatus() === MCPServerStatus.CONNECTED) {
      this.consecutiveFailures.set(name, 0);
      return;
    }
    const failures = (this.consecutiveFailures.get(name) ?? 0) + 1;
    this.consecutiveFailures.set(name, failures);
    const { maxConsecutiveFailures } = this.health;
    log.warn(`Health check failed for server '${name}' (${failures}/${maxConsecutiveFailures})`);
    if (failures >= maxConsecutiveFailures) await this.reconnectServer(name);
  }

  async reconnectServer(name: string): Promise<void> {
    if (this.isReconnecting.has(name)) return;
    this.isReconnecting.add(name);
    // Taken before the wait, so that the wait belongs to the generation in which the connection
    // was lost.
    const { signal } = this.getGeneration(name);
    log.info(`Attempting to reconnect to server '${name}'...`);
    try {
      await delay(this.health.reconnectDelayMs, signal);
      await this.discoverMcpToolsForServer(name);
      // Discovery also resolves without a connection, for example when the server has left the
      // configuration or its generation has ended. Only the status tells success.
      const status = this.getServerStatus(name);
      if (status !== MCPServerStatus.CONNECTED) throw new Error(`its status is ${status}`);
      this.consecutiveFailures.set(name, 0);
      log.info(`Successfully reconnected to server '${name}'`);
    } catch (error) {
      log.error(`Failed to reconnect to server '${name}': ${getErrorMessage(error)}`);
    } finally {
      this.isReconnecting.delete(name);
    }
  }

  private isConnectedTo(name: string, server: MCPServerConfig): boolean {
    const isSame = this.connectedConfigKeys.get(name) === fingerprint(server);
    return isSame && this.getServerStatus(name) === MCPServerStatus.CONNECTED;
  }

  private async discoverQuietly(name: string): Promise<void> {
    try {
      await this.discoverMcpToolsForServer(name);
    } catch (error) {
      log.error(`Error connecting to MCP server '${name}': ${getErrorMessage(error)}`);
    }
  }

  /**
   * Gives the server a fresh client of this session, replacing the former one. The generation's
   * signal is fetched before the first await and looked at after the slow steps, because
   * disconnectServer may run during any of them.
   */
  private async discover(name: string, server: MCPServerConfig): Promise<void> {
    const { config } = this;
    const { signal } = this.getGeneration(name);
    // Asked before the former client is ended, so a refusal leaves that client as it was.
    if (this.tryReserveSlot(name) === 'refused') {
      this.refuseAndLog(name, server);
      const { clientBudget = 0, reservedSlots } = this.budget;
      throw new BudgetExhaustedError(name, clientBudget, reservedSlots.size);
    }
    await this.endClient(name);
    const [{ McpClient }] = await Promise.all([
      import('./mcpClient.ts'),
      // Named here as well, it gets a file of its own, which sessions without servers never read.
      import('@modelcontextprotocol/client'),
    ]);
    // Nothing has been started yet, so there is nothing to undo. Going on would enter a client
    // that disconnectServer has already missed.
    if (signal.aborted) return;
    const client = new McpClient(
      name,
      server,
      config.getPromptRegistry(),
      config.getWorkspaceContext(),
      config.getDebugMode(),
      this.options.sendSdkMcpMessage,
    );
    // Entered before connecting, so that disconnectServer can find and end a client that is still
    // on its way.
    this.clients.set(name, client);
    client.onListChanged = () => this.listAgain(name, client);
    try {
      await client.connect(signal);
      await client.discover(config, signal);
      // Written only after listing has succeeded. A server that failed halfway has no key and is
      // tried again in the next full pass.
      this.connectedConfigKeys.set(name, fingerprint(server));
      this.startHealthCheck(name);
      this.updateToolsSoon();
    } catch (error) {
      // The server was switched off meanwhile.
      if (signal.aborted) return;
      this.signInSoon(name, server, signal);
      throw error;
    } finally {
      // endClient may have disconnected this client while connect was still working. Doing it
      // again here closes what came up after that.
      if (signal.aborted) await client.disconnect();
      this.emitUpdate();
    }
  }

  /**
   * Names are never removed, so a server offers its sign-in once in the life of this manager,
   * whatever the outcome.
   */
  private readonly signInsOffered = new Set<string>();

  /** The start does not wait for a user who signs in, and does not ask him again and again. */
  private signInSoon(name: string, server: MCPServerConfig, signal: AbortSignal): void {
    if (!this.config.isInteractive() || !mcpServerRequiresOAuth.has(name)) return;
    if (this.signInsOffered.has(name)) return;
    this.signInsOffered.add(name);
    const signIn = async () => {
      const { attemptAutomaticMcpOAuth } = await import('./oauth/authenticateServer.ts');
      const isSignedIn = await attemptAutomaticMcpOAuth(name, server, true);
      // The user may take long to sign in. If the server was disconnected meanwhile, the finished
      // sign-in must not bring it back.
      if (isSignedIn && !signal.aborted) await this.discoverQuietly(name);
    };
    signIn().catch(error => log.error(`The sign-in to '${name}' failed:`, error));
  }

  /**
   * The counterpart of discover for shared servers. It reserves no slot and starts no health check
   * here; the session merely holds a connection, which it must release exactly when it lets go of
   * the server.
   */
  private async discoverThroughPool(
    pool: McpTransportPool,
    name: string,
    server: MCPServerConfig,
  ): Promise<void> {
    const { signal } = this.getGeneration(name);
    this.releasePooledConnection(name);
    const connection = await pool.acquire(name, server, this.config, signal);
    // The connection came too late to be entered, so nobody else would release it.
    if (signal.aborted) {
      connection.release();
      return;
    }
    this.pooledConnections.set(name, connection);
    connection.on(event => {
      // A disconnection is only announced; other events may have changed the tools, so these are
      // passed on as well.
      if (event.kind !== 'disconnected') this.updateToolsSoon();
      this.emitUpdate();
    });
    this.updateToolsSoon();
    this.emitUpdate();
  }

  private readonly relistings = new Set<string>();

  /** Servers send such notices in bursts. */
  private listAgain(name: string, client: McpClient): void {
    // A notice that arrives while a listing is waiting to start is covered by that listing.
    if (this.relistings.has(name)) return;
    this.relistings.add(name);
    const { config } = this;
    const { signal } = this.getGeneration(name);
    const list = async () => {
      try {
        await delay(TOOL_UPDATE_DELAY_MS, signal);
        // Removed before listing starts: a notice that arrives during the listing may concern
        // something already read, and must lead to another one.
        this.relistings.delete(name);
        // The client was replaced during the wait, and its successor does its own listing.
        if (this.clients.get(name) !== client) return;
        await client.discover(config, signal);
        this.updateToolsSoon();
      } catch (error) {
        if (!signal.aborted) log.warn(`Listing '${name}' again failed:`, getErrorMessage(error));
      } finally {
        this.relistings.delete(name);
      }
    };
    void list();
  }

  /** Servers that are ready at almost the same time cost one update. */
  private updateToolsSoon(): void {
    // The first call sets the time and later ones do not push it back. Calls at 0, 30 and 90 ms
    // give one update at 100 ms; a call at 120 ms gives the next at 220 ms.
    if (this.isStopped || this.toolUpdateTimer) return;
    this.toolUpdateTimer = setTimeout(() => {
      this.toolUpdateTimer = undefined;
      Promise.resolve(this.config.getLlmClient()?.setTools()).catch(error =>
        log.error(`setTools() after MCP discovery failed: ${getErrorMessage(error)}`),
      );
    }, TOOL_UPDATE_DELAY_MS).unref();
  }

  /**
   * Ends the client but keeps the slot, the generation and the health timer, so that discover can
   * use it to swap clients. The entry goes before the await, so nobody is handed a client that is
   * closing. A failing disconnect is logged and does not stop the caller.
   */
  private async endClient(name: string): Promise<void> {
    const client = this.clients.get(name);
    if (!client) return;
    this.clients.delete(name);
    this.connectedConfigKeys.delete(name);
    try {
      await client.disconnect();
    } catch (error) {
      log.error(`Error disconnecting client '${name}': ${getErrorMessage(error)}`);
    }
    this.emitUpdate();
  }

  private releasePooledConnection(name: string): void {
    this.pooledConnections.get(name)?.release();
    this.pooledConnections.delete(name);
  }

  private stopHealthCheck(name: string): void {
    clearInterval(this.healthTimers.get(name));
    this.healthTimers.delete(name);
  }

  /**
   * Everything begun for a server shares one controller until endGeneration drops it; the next
   * call then makes a new one that is not aborted.
   */
  private getGeneration(name: string): AbortController {
    const generation = this.generations.get(name) ?? new AbortController();
    this.generations.set(name, generation);
    return generation;
  }

  /**
   * Besides aborting, this forgets the running discovery, so that a server added again at once
   * starts afresh instead of joining the aborted attempt.
   */
  private endGeneration(name: string): void {
    this.generations.get(name)?.abort();
    this.generations.delete(name);
    this.serverDiscoveryPromises.delete(name);
    this.consecutiveFailures.delete(name);
    this.isReconnecting.delete(name);
  }

  private setDiscoveryState(state: MCPDiscoveryState): void {
    this.discoveryState = state;
    setMCPDiscoveryState(state);
  }

  private emitUpdate(): void {
    this.options.eventEmitter?.emit(MCP_CLIENT_UPDATE, new Map(this.clients));
  }
}

/**
 * Used for both waits: after a notice, listAgain waits 100 ms, lists, and then the update to the
 * model may take up to 100 ms more.
 */
const TOOL_UPDATE_DELAY_MS = 100;

const log = createDebugLogger('MCP');
