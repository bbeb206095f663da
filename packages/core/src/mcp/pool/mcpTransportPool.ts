/** Keeps one connection for each distinct server, for all sessions of a process that use it. */
import type { Config } from '../../config/config.ts';
import type { WorkspaceContext } from '../../files/workspaceContext.ts';
import { waitForAbortable } from '../../utils/async/waitForAbortable.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { BudgetExhaustedError } from '../mcpBudget.ts';
import type { McpClient } from '../mcpClient.ts';
import { fingerprint, type McpTransportKind, mcpTransportOf } from '../mcpConfigKeys.ts';
import { waitForPlace } from '../mcpRegistries.ts';
import { runWithTimeout } from '../mcpRetry.ts';
import type { MCPServerConfig } from '../mcpServerConfig.ts';
import { MCPServerStatus, updateMCPServerStatus } from '../mcpStatus.ts';
import type { SendSdkMessage } from '../sdkTransport.ts';
import {
  defaultPoolEntryOptions,
  PoolEntry,
  type PoolEntryOptions,
  type PoolListener,
} from './poolEntry.ts';
import { SessionMcpView } from './sessionMcpView.ts';
import type { WorkspaceMcpBudget } from './workspaceMcpBudget.ts';

export interface McpTransportPoolOptions {
  workspaceContext: WorkspaceContext;
  debugMode?: boolean;
  sendSdkMcpMessage?: SendSdkMessage;
  pooledTransports?: ReadonlySet<McpTransportKind>;
  /**
   * Wait after the last session has left a shared entry. An entry of a single session is closed
   * without it.
   */
  drainDelayMs?: number;
  entryOptions?: (transport: McpTransportKind) => PoolEntryOptions;
  budget?: WorkspaceMcpBudget;
}

/** What a session holds of a shared connection. */
export interface PooledConnection {
  readonly client: McpClient;
  getStatus(): MCPServerStatus;
  release(): void;
  on(listener: PoolListener): void;
}

/**
 * `drained` counts the entries that closed in time, `forced` those whose closing threw, with one
 * message in `errors` for each.
 */
export interface DrainReport {
  drained: number;
  forced: number;
  errors: string[];
}

export class McpTransportPool {
  /** The process's own: its registries are not used. */
  private readonly config: Config;
  private readonly options: McpTransportPoolOptions;
  /**
   * Keyed by name and fingerprint, and by session too where the transport is not shared. An entry
   * leaves the map as soon as it begins to close.
   */
  private readonly entries = new Map<string, PoolEntry>();
  /**
   * The reverse way, from a session to the ids it has asked for, so that `releaseSession` need not
   * search all entries.
   */
  private readonly entriesOfSessions = new Map<string, Set<string>>();

  constructor(config: Config, options: McpTransportPoolOptions) {
    this.config = config;
    this.options = options;
  }

  /**
   * Finds or creates the entry, holds it for the session, waits for the connection and then puts
   * the session's tools in place. A session counts once however often it acquires the same id, so
   * one release undoes them all.
   */
  async acquire(
    serverName: string,
    cfg: MCPServerConfig,
    session: Config,
    signal?: AbortSignal,
  ): Promise<PooledConnection> {
    const sessionId = session.getSessionId();
    const isShared = this.isPooled(mcpTransportOf(cfg));
    const id = [serverName, fingerprint(cfg), ...(isShared ? [] : [sessionId])].join(':');
    // Nothing is awaited between this lookup and the hold, so two sessions that ask at the same
    // time get the same entry. A refused budget throws here, before there is a hold to undo.
    const entry = this.entries.get(id) ?? this.createEntry(id, serverName, cfg);
    // Held before the wait, or a drain timer that is running could close the entry meanwhile.
    entry.hold(sessionId);
    const ids = this.entriesOfSessions.get(sessionId) ?? new Set();
    this.entriesOfSessions.set(sessionId, ids.add(id));
    try {
      // A session that ends must not wait for a server that never comes up.
      await waitForAbortable(entry.ensureConnected(), signal);
      await waitForPlace(session);
      // The wait before this line takes no signal, so the session may have ended during it.
      signal?.throwIfAborted();
      if (entry.subscribers.has(sessionId)) entry.updateSessionConfig(sessionId, cfg);
      else entry.attach(new SessionMcpView(serverName, cfg, session));
    } catch (error) {
      // If two sessions wait for a start that fails, the first leaves one holder and closes
      // nothing, and the second brings the holders to 0 and shuts the entry down.
      this.release(id, sessionId);
      // A server that never worked has nothing to wait for.
      if (entry.state === 'starting' && entry.refs.size === 0) await entry.forceShutdown('manual');
      throw error;
    }
    return {
      // A getter, because a reconnect replaces the client: a value stored here would stay the dead
      // one.
      get client() {
        return entry.getClient();
      },
      getStatus: () => entry.getLocalStatus(),
      release: () => this.release(id, sessionId),
      on: listener => entry.listen(sessionId, listener),
    };
  }

  release(id: string, sessionId: string): void {
    const entry = this.entries.get(id);
    this.entriesOfSessions.get(sessionId)?.delete(id);
    // Makes a second release harmless: without a hold there is nothing to detach, and no timer is
    // started anew.
    if (!entry?.refs.has(sessionId)) return;
    entry.detach(sessionId);
    // While the entry is starting, `acquire` decides in its error path whether to close it.
    if (entry.refs.size > 0 || entry.state === 'starting') return;
    // Only an entry that is not shared has the session as the last part of its id:
    // `notes:<fingerprint>:<session>`.
    const isShared = !id.endsWith(`:${sessionId}`);
    if (isShared) entry.startDrainTimer(this.options.drainDelayMs ?? DEFAULT_DRAIN_DELAY_MS);
    else void entry.forceShutdown('manual');
  }

  releaseSession(sessionId: string): void {
    // Copied, since `release` takes ids out of the set.
    for (const id of [...(this.entriesOfSessions.get(sessionId) ?? [])]) {
      this.release(id, sessionId);
    }
    this.entriesOfSessions.delete(sessionId);
  }

  /** The sessions that hold the server lose it, and get a new connection when they ask for it again. */
  async closeServer(serverName: string): Promise<void> {
    await Promise.all(this.listByName(serverName).map(entry => entry.forceShutdown('manual')));
  }

  aggregateStatusByName(serverName: string): MCPServerStatus {
    const statuses = this.listByName(serverName).map(entry => entry.getLocalStatus());
    const { CONNECTED, CONNECTING, DISCONNECTED } = MCPServerStatus;
    // The best status wins: one entry that is connecting and one that is disconnected give
    // connecting. No entry gives disconnected.
    return [CONNECTED, CONNECTING].find(status => statuses.includes(status)) ?? DISCONNECTED;
  }

  /** Without `force`, the entries that a session holds stay. */
  async drainAll({
    force,
    timeoutMs,
  }: {
    force: boolean;
    timeoutMs: number;
  }): Promise<DrainReport> {
    const report: DrainReport = { drained: 0, forced: 0, errors: [] };
    const entries = [...this.entries.values()].filter(({ refs }) => force || refs.size === 0);
    // Catches its own errors, so one server that will not close does not cut short the wait for
    // the others.
    const close = async (entry: PoolEntry) => {
      try {
        await runWithTimeout(entry.forceShutdown('manual'), timeoutMs, `drain of ${entry.id}`);
        report.drained += 1;
      } catch (error) {
        report.forced += 1;
        report.errors.push(getErrorMessage(error));
      }
    };
    await Promise.all(entries.map(close));
    return report;
  }

  private createEntry(id: string, serverName: string, cfg: MCPServerConfig): PoolEntry {
    const { budget, entryOptions = defaultPoolEntryOptions } = this.options;
    const transport = mcpTransportOf(cfg);
    // Slots go by name, not by entry: entries of one name with different settings share one.
    if (budget?.tryReserve(serverName) === 'refused') {
      budget.recordRefusal(serverName, transport);
      const { clientBudget = 0, reservedSlots } = budget;
      throw new BudgetExhaustedError(serverName, clientBudget, reservedSlots.size);
    }
    // The callbacks name `entry` itself. That works because the constructor calls none of them.
    const entry: PoolEntry = new PoolEntry(id, serverName, entryOptions(transport), {
      createClient: () => this.createClient(serverName, cfg),
      // Listed with the process's own config. `SessionMcpView` later makes each tool into one of
      // its session.
      discover: client => client.discoverAndReturn(this.config),
      onStatusChange: () =>
        updateMCPServerStatus(serverName, this.aggregateStatusByName(serverName), entry.lastError),
      onClose: () => {
        // Has to come before the check of the name, which would otherwise find this entry and keep
        // the slot.
        this.entries.delete(id);
        for (const ids of this.entriesOfSessions.values()) ids.delete(id);
        if (this.listByName(serverName).length === 0) budget?.release(serverName);
      },
    });
    this.entries.set(id, entry);
    return entry;
  }

  /** Lists everything: which of it a session gets is that session's business. */
  private async createClient(serverName: string, cfg: MCPServerConfig): Promise<McpClient> {
    // These settings may differ between sessions on one entry. Left in, those of the session that
    // came first would hold for all.
    const { trust: _, includeTools: __, excludeTools: ___, alwaysLoadTools: ____, ...shared } = cfg;
    const { McpClient } = await import('../mcpClient.ts');
    const { workspaceContext, debugMode = false, sendSdkMcpMessage } = this.options;
    return new McpClient(
      serverName,
      shared,
      undefined,
      workspaceContext,
      debugMode,
      sendSdkMcpMessage,
    );
  }

  private listByName(serverName: string): PoolEntry[] {
    return [...this.entries.values()].filter(entry => entry.serverName === serverName);
  }

  /**
   * By default stdio and websocket are shared, while http and sse get one entry for each session.
   */
  private isPooled(transport: McpTransportKind): boolean {
    return (this.options.pooledTransports ?? DEFAULT_POOLED_TRANSPORTS).has(transport);
  }
}

const DEFAULT_POOLED_TRANSPORTS: ReadonlySet<McpTransportKind> = new Set(['stdio', 'websocket']);
const DEFAULT_DRAIN_DELAY_MS = 30_000;
