import { randomUUID } from 'node:crypto';
import type { Config } from '@tarn-code/core/config/config';
import type { ServiceFactories } from '@tarn-code/core/config/parameters';
import { SESSION_SERVICES } from '@tarn-code/core/config/sessionServices';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { McpClientManager } from '@tarn-code/core/mcp/mcpClientManager';
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import {
  getMCPDiscoveryState,
  MCPDiscoveryState,
  MCPServerStatus,
} from '@tarn-code/core/mcp/mcpStatus';
import type { RuntimeAddResult, RuntimeRemoveResult } from '@tarn-code/core/mcp/runtimeServers';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { loadCliConfig } from '../../config/cliConfig.ts';
import { runInEnvironment, runInOwnEnvironment } from '../../config/environment/ownEnvironment.ts';
import { updateSessionMcpServers } from '../../config/mcpServers/sessionMcpServers.ts';
import { SettingScope } from '../../config/settings/settings.ts';
import { loadSettings } from '../../config/settings/settingsLoader.ts';
import type { RuntimeMcpAddRequest } from '../extMethods/runtimeMcp.ts';
import { invalidParams } from '../requestErrors.ts';
import type { Session } from '../session/acpSession.ts';
import type { TarnAgent } from '../tarnAgent.ts';

/** A session, or the workspace itself. `run` gives what happens inside the variables of its folder. */
type Workplace = Pick<Session, 'config' | 'settings' | 'run'>;

export type DiscoveryState = 'not_started' | 'in_progress' | 'completed';

/** The tool servers of the folder in which the agent was started, whether it has a session or not. */
export class WorkspaceMcp {
  /** The message of the last round that failed. */
  discoveryError: string | undefined;
  /** Added while the agent runs. Later sessions get them too. */
  readonly runtimeServers = new Map<string, MCPServerConfig>();
  private readonly agent: TarnAgent;
  private lastRound: Promise<void> | undefined;
  private lastRestart: Promise<void> = Promise.resolve();
  private own: Workplace | undefined;

  constructor(agent: TarnAgent) {
    this.agent = agent;
  }

  /** The one with connections, or else that of the process, which knows the settings at least. */
  get config(): Config {
    return this.own?.config ?? this.agent.config;
  }

  // Rounds of discovery

  initialize(): { accepted: boolean } {
    if (this.own || this.lastRound) return { accepted: false };
    return this.enqueue('initialization', async () => void (await this.connect()));
  }

  /** One round after the other. Whoever asks for one is not kept waiting, nor told how it ended. */
  enqueue(label: string, run: () => Promise<void>): { accepted: true } {
    const round = (this.lastRound ?? Promise.resolve()).then(async () => {
      this.discoveryError = undefined;
      try {
        await run();
      } catch (error) {
        this.discoveryError = getErrorMessage(error);
        logger.error(`Workspace MCP ${label} failed: ${this.discoveryError}`);
      }
      if (this.lastRound === round) this.lastRound = undefined;
    });
    this.lastRound = round;
    return { accepted: true };
  }

  /** Takes over what the settings say by now, and begins anew with the servers that are named. */
  reload({ all, names }: { all: boolean; names: readonly string[] }): { accepted: true } {
    return this.enqueue('reload', async () => {
      const sessions = this.listWorkplaces();
      await Promise.all(
        sessions.map(session =>
          session.run(() => {
            const { config, settings } = session;
            settings.reloadScopesFromDiskAtomically([SettingScope.User, SettingScope.Workspace]);
            return updateSessionMcpServers(config, settings);
          }),
        ),
      );
      const configured = sessions.flatMap(({ config }) => Object.keys(config.getMcpServers()));
      for (const name of all ? new Set(configured) : names) await this.restart(name);
    });
  }

  /** One after the other: each would close the connection that another one is just opening. */
  restart(name: string): Promise<void> {
    const restarted = this.lastRestart.then(async () => {
      await this.agent.mcpPools.closeServer(name);
      await this.reconcile(name, 'discover');
    });
    this.lastRestart = restarted.catch(() => {});
    return restarted;
  }

  /** Changes a server in every live configuration that has it. */
  async reconcile(name: string, operation: 'discover' | 'disable' | 'disconnect'): Promise<void> {
    const failures: unknown[] = [];
    for (const session of this.listWorkplaces(name)) {
      const { config } = session;
      const registry = config.getToolRegistry();
      try {
        await session.run(async () => {
          if (operation === 'disable') await registry?.disableMcpServer(name);
          else if (operation === 'disconnect') {
            await registry?.getMcpClientManager()?.disconnectServer(name);
          } else {
            await registry?.discoverToolsForServer(name);
            await config.getLlmClient()?.setTools();
          }
        });
      } catch (error) {
        failures.push(error);
      }
    }
    if (failures.length === 0) return;
    throw new AggregateError(
      failures,
      `Failed to synchronize MCP server ${JSON.stringify(name)}: ${failures.map(getErrorMessage).join('; ')}`,
    );
  }

  getDiscoveryState(config: Config): DiscoveryState {
    const isOwn = config === this.agent.config || config === this.own?.config;
    if (this.lastRound && isOwn) return 'in_progress';
    const state = config.getMcpClientManager()?.getDiscoveryState() ?? getMCPDiscoveryState();
    if (state === MCPDiscoveryState.IN_PROGRESS) return 'in_progress';
    return state === MCPDiscoveryState.COMPLETED ? 'completed' : 'not_started';
  }

  /** The page of an app, from the server as any session has it. */
  async readAppResource(name: string, uri: string): Promise<object> {
    if (!uri.startsWith('ui://')) throw invalidParams('`uri` has to be the address of an app');
    const clients = [this.config, ...this.listWorkplaces(name).map(({ config }) => config)].flatMap(
      config => config.getMcpClientManager()?.getClient(name) ?? [],
    );
    const client = clients.find(each => each.getStatus() === MCPServerStatus.CONNECTED);
    if (!client) throw invalidParams(`The tool server "${name}" is not connected`);
    return client.readResource(uri);
  }

  // Servers at run time

  /** Everybody gets the server. What the caller learns is how it went for the workspace. */
  async addRuntimeServer(
    { name, config: server, runtimeClientId }: RuntimeMcpAddRequest,
    add: (manager: McpClientManager) => Promise<RuntimeAddResult>,
  ): Promise<RuntimeAddResult> {
    const manager = (await this.connect()).getMcpClientManager();
    if (!manager) return { skipped: true, reason: 'The workspace has no tool servers' };
    const result = await add(manager);
    if ('skipped' in result) return result;
    this.runtimeServers.set(name, server);
    await this.inSessions(name, each => each.addRuntimeMcpServer(name, server, runtimeClientId));
    return result;
  }

  /** Nobody but this session gets the server. */
  async addSessionServer(
    sessionId: string,
    add: (manager: McpClientManager) => Promise<RuntimeAddResult>,
  ): Promise<RuntimeAddResult> {
    const session = this.agent.sessions.get(sessionId);
    const manager = session?.config.getMcpClientManager();
    if (!session || !manager) return { skipped: true, reason: 'The session has no tool servers' };
    const result = await session.run(() => add(manager));
    await session.config.getLlmClient()?.setTools();
    return result;
  }

  async removeRuntimeServer(name: string, clientId: string): Promise<RuntimeRemoveResult> {
    this.runtimeServers.delete(name);
    await this.inSessions(name, each => each.removeRuntimeMcpServer(name, clientId));
    const result = this.own?.config.getMcpClientManager()?.removeRuntimeMcpServer(name, clientId);
    return (await result) ?? { skipped: true, reason: 'not_present' };
  }

  /** One session that can't follow does not keep the others from it. */
  private async inSessions(
    name: string,
    change: (manager: McpClientManager) => Promise<unknown>,
  ): Promise<void> {
    await Promise.all(
      [...this.agent.sessions.values()].map(async session => {
        const { config } = session;
        const manager = config.getMcpClientManager();
        try {
          if (manager) await session.run(() => change(manager));
          await config.getLlmClient()?.setTools();
        } catch (error) {
          logger.warn(`A session does not follow the change of ${name}: ${getErrorMessage(error)}`);
        }
      }),
    );
  }

  // Configurations

  /** A server that nobody has configured stands for none. */
  isKnown(serverName: string): boolean {
    return this.listWorkplaces(serverName).length > 0;
  }

  async dispose(): Promise<void> {
    const { own } = this;
    this.own = undefined;
    await own?.config.shutdown({ shutdownTelemetry: false, skipSessionWriter: true });
  }

  /** Those that have the server, if one is named. */
  private listWorkplaces(serverName?: string): Workplace[] {
    const all = [...(this.own ? [this.own] : []), ...this.agent.sessions.values()];
    if (serverName === undefined) return all;
    return all.filter(({ config }) => Object.hasOwn(config.getMergedMcpServers(), serverName));
  }

  private connecting: Promise<Config> | undefined;

  /** Makes the configuration that belongs to no session, once. */
  private connect(): Promise<Config> {
    this.connecting ??= runInOwnEnvironment(() => this.createConfig()).catch(error => {
      this.connecting = undefined;
      throw error;
    });
    return this.connecting;
  }

  private async createConfig(): Promise<Config> {
    const { args, config: started, mcpPools } = this.agent;
    const folder = started.getTargetDir();
    const settings = loadSettings(folder);
    const { resume: _resumed, worktree: _worktree, sessionId: _id, ...common } = args;
    const config = await loadCliConfig(settings, common, {
      parameters: {
        targetDir: folder,
        sessionId: randomUUID(),
        // It has no conversation, so nothing is made ready for one.
        interactive: false,
        provisionalWorkspace: true,
        runtimeStatusEnabled: false,
        factories: { ...NO_SERVICES, mcpClientManager: mcpPools.createManagerFactory() },
      },
    });
    await config.initialize();
    const { env } = process;
    this.own = { config, settings, run: work => runInEnvironment(env, work) };
    await config.waitForMcpReady();
    return config;
  }
}

/** But for those that hold the connections and what they bring. */
const NO_SERVICES: ServiceFactories = {
  ...Object.fromEntries(Object.keys(SESSION_SERVICES).map(name => [name, undefined])),
  userMemory: undefined,
  autoMemoryPrompt: undefined,
  outputStyle: undefined,
  imageGenerationTool: undefined,
  reportSessionStart: undefined,
  async promptRegistry() {
    const { McpPromptRegistry } = await import('@tarn-code/core/mcp/mcpRegistries');
    return new McpPromptRegistry();
  },
  async resourceRegistry() {
    const { McpResourceRegistry } = await import('@tarn-code/core/mcp/mcpRegistries');
    return new McpResourceRegistry();
  },
  async toolRegistry(config) {
    const { ToolRegistry } = await import('@tarn-code/core/tools/base/toolRegistry');
    return new ToolRegistry(config, config.getMcpClientManager());
  },
};

const logger = createDebugLogger('ACP');
