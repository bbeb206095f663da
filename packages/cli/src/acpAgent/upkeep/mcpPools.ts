import { NOTIFY_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import { NOTIFICATION_VERSION } from '@tarn-code/acp-bridge/protocol/protocolVersions';
import type { Config } from '@tarn-code/core/config/config';
import type { ServiceFactory } from '@tarn-code/core/config/serviceRow';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { type McpBudgetEvent, readMcpBudgetFromEnvironment } from '@tarn-code/core/mcp/mcpBudget';
import type { McpClientManager } from '@tarn-code/core/mcp/mcpClientManager';
import type { McpTransportPool } from '@tarn-code/core/mcp/pool/mcpTransportPool';
import type { WorkspaceMcpBudget } from '@tarn-code/core/mcp/pool/workspaceMcpBudget';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { AcpClient } from '../acpClient.ts';
import { deliverClientMcpMessage } from '../extMethods/runtimeMcp.ts';
import { isMcpPoolWanted, parsePoolDrainMs, parsePooledTransports } from '../mcpPoolSettings.ts';

interface PoolHost {
  client: AcpClient;
  /** Of the process. */
  config: Config;
  /** By its keys the live sessions are known. */
  sessions: ReadonlyMap<string, unknown>;
}

/**
 * The sessions of a folder share the connections to their tool servers. Each folder has a pool of its
 * own, because servers ask in which one they work.
 */
export class McpPools {
  private readonly host: PoolHost;
  private readonly pools = new Map<string, Promise<McpTransportPool>>();
  private budget: WorkspaceMcpBudget | undefined;

  constructor(host: PoolHost) {
    this.host = host;
  }

  /**
   * Makes the manager of a session, or with no id that of the workspace. Servers that an editor has
   * brought for the session alone stay apart.
   */
  createManagerFactory(
    sessionId?: string,
    ownServers: Readonly<object> = {},
  ): ServiceFactory<McpClientManager> {
    return async config => {
      const { McpClientManager } = await import('@tarn-code/core/mcp/mcpClientManager');
      const pool = isMcpPoolWanted() ? await this.getPool(config) : undefined;
      return new McpClientManager(config, {
        pool,
        isShared: name => !Object.hasOwn(ownServers, name),
        sendSdkMcpMessage: (server, message) =>
          deliverClientMcpMessage(this.host.client, server, message, sessionId),
      });
    };
  }

  /** So that the next session which asks for the server gets a fresh connection. */
  async closeServer(name: string): Promise<void> {
    const pools = await Promise.all(this.pools.values());
    await Promise.all(pools.map(pool => pool.closeServer(name)));
  }

  /** Fails when a connection had to be given up. */
  async shutDown(timeoutMs = 10_000): Promise<void> {
    try {
      const pools = await Promise.all(this.pools.values());
      const reports = await Promise.all(
        pools.map(pool => pool.drainAll({ force: true, timeoutMs })),
      );
      const sum = (counts: readonly number[]) => counts.reduce((total, count) => total + count, 0);
      const forced = sum(reports.map(report => report.forced));
      const errorCount = sum(reports.map(report => report.errors.length));
      if (forced === 0 && errorCount === 0) return;
      const drained = sum(reports.map(report => report.drained));
      logger.warn(`MCP pool drain: ${drained} clean, ${forced} timed out, ${errorCount} errors`);
      throw new Error(`MCP pool drain incomplete: ${forced} forced, ${errorCount} errors`);
    } catch (error) {
      logger.error(`MCP pool drainAll failed: ${getErrorMessage(error)}`);
      throw error;
    }
  }

  private getPool(config: Config): Promise<McpTransportPool> {
    const folder = config.getTargetDir();
    const known = this.pools.get(folder);
    if (known) return known;
    const pool = this.createPool(config);
    this.pools.set(folder, pool);
    return pool;
  }

  private async createPool(config: Config): Promise<McpTransportPool> {
    const [{ McpTransportPool }, { WorkspaceMcpBudget }, { WorkspaceContext }] = await Promise.all([
      import('@tarn-code/core/mcp/pool/mcpTransportPool'),
      import('@tarn-code/core/mcp/pool/workspaceMcpBudget'),
      import('@tarn-code/core/files/workspaceContext'),
    ]);
    const limits = readMcpBudgetFromEnvironment();
    if (limits.clientBudget !== undefined && limits.budgetMode !== 'off') {
      this.budget ??= new WorkspaceMcpBudget({
        ...limits,
        onBudgetEvent: event => this.broadcastBudgetEvent(event),
      });
    }
    const pooledTransports = parsePooledTransports();
    return new McpTransportPool(this.host.config, {
      // The pool outlives the session that has asked for it first.
      workspaceContext: new WorkspaceContext(config.getTargetDir()),
      debugMode: config.getDebugMode(),
      drainDelayMs: parsePoolDrainMs(),
      ...(pooledTransports && { pooledTransports }),
      ...(this.budget && { budget: this.budget }),
    });
  }

  private broadcastBudgetEvent(event: McpBudgetEvent): void {
    for (const sessionId of this.host.sessions.keys()) {
      this.host.client.notify(NOTIFY_METHODS.mcpBudget, {
        v: NOTIFICATION_VERSION,
        sessionId,
        scope: 'workspace',
        ...event,
      });
    }
  }
}

const logger = createDebugLogger('ACP');
