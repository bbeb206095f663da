/** One connection that several sessions share, from its start to its end. */
import { createDebugLogger } from '../../log/debugLogger.ts';
import { delay } from '../../utils/async/retryWait.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import type { DiscoveredMcpItems, McpClient } from '../mcpClient.ts';
import type { McpTransportKind } from '../mcpConfigKeys.ts';
import type { MCPServerConfig } from '../mcpServerConfig.ts';
import { MCPServerStatus } from '../mcpStatus.ts';
import type { SessionMcpView } from './sessionMcpView.ts';

export interface PoolEntryOptions {
  /** How long the entry stays open without a session that holds it. */
  drainDelayMs: number;
  /** How long it may be held only now and then. */
  maxIdleMs: number;
  /**
   * Counted anew for each loss. When all are used up, the entry ends as `failed`.
   */
  maxReconnectAttempts: number;
  reconnectStrategy:
    | { kind: 'exponential'; baseMs: number; capMs: number }
    | { kind: 'fixed'; delayMs: number };
}

/**
 * With these values a remote server is given up after waits of 1, 2, 4, 8 and 16 s, a local one
 * after three of 5 s, the time of the tries not counted.
 */
export function defaultPoolEntryOptions(transport: McpTransportKind): PoolEntryOptions {
  const isRemote = ['http', 'sse', 'websocket'].includes(transport);
  return {
    drainDelayMs: 30_000,
    maxIdleMs: 300_000,
    maxReconnectAttempts: isRemote ? 5 : 3,
    reconnectStrategy: isRemote
      ? { kind: 'exponential', baseMs: 1_000, capMs: 16_000 }
      : { kind: 'fixed', delayMs: 5_000 },
  };
}

/**
 * `starting` becomes `active` with the first list of tools. `active` and `draining` alternate as
 * sessions come and go, and `closed` and `failed` are final. A lost connection does not show here,
 * only in `localStatus`.
 */
export type PoolEntryState = 'starting' | 'active' | 'draining' | 'closed' | 'failed';

export interface PoolEvent {
  kind: 'disconnected' | 'reconnected' | 'lists_changed' | 'failed';
  serverName: string;
  generation: number;
  reason?: 'transport_closed';
}

export type PoolListener = (event: PoolEvent) => void;

interface PoolEntryHost {
  createClient: () => Promise<McpClient>;
  discover: (client: McpClient) => Promise<DiscoveredMcpItems>;
  /** The status that people see of the name has to be made up anew. */
  onStatusChange: () => void;
  /** The entry is not to be handed out any more. */
  onClose: () => void;
}

/**
 * Holds the client, the last list of what the server offers and the sessions that use it. Only one
 * connect runs at a time, and each list that arrives goes through `markActive` to all views. Once
 * ended, an entry is never started again: the pool makes a new one.
 */
export class PoolEntry {
  readonly id: string;
  readonly serverName: string;
  state: PoolEntryState = 'starting';
  /**
   * Number of clients made so far, failed ones included. Events carry it, so a listener can tell
   * one connection from the next.
   */
  generation = 0;
  /**
   * Sessions that keep the entry open. One that still waits for the connection is in here, but not
   * yet in `subscribers`.
   */
  readonly refs = new Set<string>();
  readonly subscribers = new Map<string, SessionMcpView>();

  private readonly options: PoolEntryOptions;
  private readonly host: PoolEntryHost;
  private readonly listeners = new Map<string, Set<PoolListener>>();
  /**
   * Aborted once, at the end. It breaks off a handshake or a wait between two tries.
   */
  private readonly ended = new AbortController();
  /**
   * Kept while the connection is lost, so sessions keep their tools during a reconnect.
   */
  private snapshot: DiscoveredMcpItems = { tools: [], prompts: [], resources: [] };
  private client: McpClient | undefined;
  private localStatus: MCPServerStatus = MCPServerStatus.DISCONNECTED;
  private connecting: Promise<void> | undefined;
  private drainTimer: NodeJS.Timeout | undefined;
  private maxIdleTimer: NodeJS.Timeout | undefined;
  private relistTimer: NodeJS.Timeout | undefined;
  lastError: string | undefined;

  constructor(id: string, serverName: string, options: PoolEntryOptions, host: PoolEntryHost) {
    this.id = id;
    this.serverName = serverName;
    this.options = options;
    this.host = host;
  }

  // The connection

  /** Connects, or waits for the caller that does so already. Nothing to do while the connection stands. */
  ensureConnected(): Promise<void> {
    if (this.isEnded()) {
      return Promise.reject(
        new Error(`Cannot restart PoolEntry ${this.id} in state ${this.state}`),
      );
    }
    if (this.localStatus === MCPServerStatus.CONNECTED) return Promise.resolve();
    return this.doRestart();
  }

  doRestart(): Promise<void> {
    if (this.isEnded()) {
      return Promise.reject(
        new Error(`Cannot restart PoolEntry ${this.id} in state ${this.state}`),
      );
    }
    // Callers that come during a connect get the same promise. It is cleared on failure too, or no
    // later try could begin.
    this.connecting ??= this.connect().finally(() => {
      this.connecting = undefined;
    });
    return this.connecting;
  }

  getClient(): McpClient {
    if (!this.client) throw new Error(`PoolEntry ${this.id} has no client yet.`);
    return this.client;
  }

  getLocalStatus(): MCPServerStatus {
    return this.localStatus;
  }

  markActive({ tools, prompts, resources }: DiscoveredMcpItems): void {
    // A listing may arrive after the end, and must not make a closed entry look connected.
    if (this.isEnded()) return;
    this.snapshot = { tools, prompts, resources };
    if (this.state === 'starting') this.state = 'active';
    this.setStatus(MCPServerStatus.CONNECTED);
    for (const view of this.subscribers.values()) this.apply(view);
  }

  // The sessions

  attach(view: SessionMcpView): void {
    this.refs.add(view.sessionId);
    this.subscribers.set(view.sessionId, view);
    this.apply(view);
  }

  /** Keeps the entry from being closed. */
  hold(sessionId: string): void {
    // Stops the drain timer but not the idle timer, which looks at the holders itself when it
    // fires.
    this.refs.add(sessionId);
    clearTimeout(this.drainTimer);
    if (this.state === 'draining') this.state = 'active';
  }

  detach(sessionId: string): void {
    // The session has to be taken out even if its teardown throws, or `refs` would never become
    // empty and the server would stay up.
    try {
      this.subscribers.get(sessionId)?.teardown();
    } catch (error) {
      log.warn(`A session could not be detached from ${this.id}: ${getErrorMessage(error)}`);
    }
    this.subscribers.delete(sessionId);
    this.listeners.delete(sessionId);
    this.refs.delete(sessionId);
  }

  updateSessionConfig(sessionId: string, cfg: MCPServerConfig): void {
    if (this.isEnded()) {
      throw new Error(`Cannot update config on PoolEntry ${this.id} in state ${this.state}`);
    }
    const view = this.subscribers.get(sessionId);
    if (!view) {
      throw new Error(
        `Cannot update config for detached session ${sessionId} on PoolEntry ${this.id}`,
      );
    }
    // The order matters: `updateConfig` stores the settings in any state. If they can't be applied
    // yet, `markActive` does so with the next list.
    if (view.updateConfig(cfg) && this.state === 'active') this.apply(view);
  }

  listen(sessionId: string, listener: PoolListener): void {
    const listeners = this.listeners.get(sessionId) ?? new Set();
    this.listeners.set(sessionId, listeners.add(listener));
  }

  emit(event: Omit<PoolEvent, 'serverName' | 'generation'>): void {
    const complete = { ...event, serverName: this.serverName, generation: this.generation };
    // Goes over a copy, so a listener that releases its session or adds another listener does not
    // disturb the round.
    for (const listener of [...this.listeners.values()].flatMap(each => [...each])) {
      try {
        listener(complete);
      } catch (error) {
        log.warn(
          `PoolEntry listener error for ${this.id} (event.kind=${event.kind}): ${getErrorMessage(error)}`,
        );
      }
    }
  }

  // The end

  startDrainTimer(delayMs: number): void {
    clearTimeout(this.drainTimer);
    this.state = 'draining';
    // Not restarted by a later drain. With the defaults, a session that comes and goes every 20 s
    // keeps putting off the 30 s drain, but 300 s after the first one the entry closes if nobody
    // holds it at that moment.
    if (!this.maxIdleTimer) {
      this.maxIdleTimer = setTimeout(() => {
        this.maxIdleTimer = undefined;
        if (this.refs.size === 0) void this.forceShutdown('max_idle');
      }, this.options.maxIdleMs).unref();
    }
    // Like the idle timer it is unref'd, so an unused server does not keep the process alive.
    this.drainTimer = setTimeout(() => void this.forceShutdown('drain_timer'), delayMs).unref();
  }

  async forceShutdown(reason: 'drain_timer' | 'max_idle' | 'manual'): Promise<void> {
    // A second call returns at once, even if the first still waits for the server to disconnect.
    if (this.isEnded()) return;
    log.debug(`Closing PoolEntry ${this.id}: ${reason}`);
    await this.end('closed', 'disconnected');
  }

  private async end(state: 'closed' | 'failed', kind: PoolEvent['kind']): Promise<void> {
    // Set before all else: the guards in the client's callbacks and in `markActive` read it, so
    // closing the client is not taken for a loss.
    this.state = state;
    this.localStatus = MCPServerStatus.DISCONNECTED;
    this.ended.abort();
    for (const timer of [this.drainTimer, this.maxIdleTimer, this.relistTimer]) clearTimeout(timer);
    // Before the sessions are detached, since that removes their listeners.
    this.emit({ kind, reason: 'transport_closed' });
    for (const sessionId of [...this.refs]) this.detach(sessionId);
    // A session that asks for the server from now on gets a new entry, not one that is on its way out.
    this.host.onClose();
    try {
      // Ends the server's process with everything that it has started.
      await this.client?.disconnect();
    } finally {
      this.host.onStatusChange();
    }
  }

  private async connect(): Promise<void> {
    // Read before the number goes up. Only the very first try stays without a `reconnected` event.
    const isFirst = this.generation === 0;
    await this.client?.disconnect();
    const client = await this.host.createClient();
    this.client = client;
    this.generation += 1;
    client.onStatusChange = (status, error) => {
      // A client that has been replaced may still report, and must not change the status of its
      // successor.
      if (client !== this.client || this.isEnded()) return;
      this.lastError = error ?? this.lastError;
      // Only with its tools the server is of use.
      if (status !== MCPServerStatus.CONNECTED) this.setStatus(status);
      // A failure during a connect is reported to whoever waits for it. Without this check each
      // failed try would start another round of reconnects.
      const isLost = status === MCPServerStatus.DISCONNECTED && !this.connecting;
      if (isLost) void this.reconnect();
    };
    client.onListChanged = () => this.listSoon(client);
    // The signal lets `end` break off a server that never answers.
    await client.connect(this.ended.signal);
    this.markActive(await this.host.discover(client));
    if (!isFirst) this.emit({ kind: 'reconnected' });
  }

  /** After a connection that broke by itself. */
  private async reconnect(): Promise<void> {
    const { maxReconnectAttempts } = this.options;
    for (let attempt = 0; attempt < maxReconnectAttempts; attempt++) {
      try {
        await delay(this.getReconnectDelay(attempt), this.ended.signal);
        // Awaited here so that a failure reaches the catch below. If a session has brought the
        // connection back during the delay, this returns at once.
        return await this.ensureConnected();
      } catch (error) {
        // The delay also rejects when the entry ends. That is no failed try.
        if (this.isEnded()) return;
        log.warn(`PoolEntry ${this.id} did not reconnect: ${getErrorMessage(error)}`);
      }
    }
    await this.end('failed', 'failed');
  }

  private getReconnectDelay(attempt: number): number {
    const { reconnectStrategy: strategy } = this.options;
    if (strategy.kind === 'fixed') return strategy.delayMs;
    // With a base of 1000 and a cap of 16000, attempt 0 waits 1000 ms and attempt 4 waits 16000.
    // Attempt 5 would be 32000 and is capped.
    return Math.min(strategy.capMs, strategy.baseMs * 2 ** attempt);
  }

  private listSoon(client: McpClient): void {
    // Each notice puts the listing off: notices at 0, 40 and 90 ms lead to one listing at 190 ms.
    clearTimeout(this.relistTimer);
    this.relistTimer = setTimeout(() => {
      const list = async () => {
        const found = await this.host.discover(client);
        // Listing takes time. A result from a client that was replaced meanwhile would overwrite
        // the newer list.
        if (client !== this.client || this.isEnded()) return;
        this.markActive(found);
        this.emit({ kind: 'lists_changed' });
      };
      list().catch(error => log.warn(`Listing ${this.id} again failed:`, getErrorMessage(error)));
    }, RELIST_DELAY_MS).unref();
  }

  /**
   * Always hands over the whole list. The views remove what they had before, so it may be
   * repeated.
   */
  private apply(view: SessionMcpView): void {
    view.applyTools(this.snapshot.tools);
    view.applyPrompts(this.snapshot.prompts);
    view.applyResources(this.snapshot.resources);
  }

  private setStatus(status: MCPServerStatus): void {
    this.localStatus = status;
    this.host.onStatusChange();
  }

  private isEnded(): boolean {
    return this.state === 'closed' || this.state === 'failed';
  }
}

const RELIST_DELAY_MS = 100;
const log = createDebugLogger('MCP');
