import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { CLIENT_MCP_CONFIG_FLAG } from '@tarn-code/acp-bridge/protocol/metaKeys';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { onSessionAdded } from '../workspaces/sessionWatchers.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';
import { ClientMcpWsConnection } from './clientMcpConnection.ts';
import { clientMcpHosts } from './clientMcpHosts.ts';

/** Offers the agents of a workspace what a client hosts, also those that start later. */
export class ClientMcpSocket {
  private readonly connection: ClientMcpWsConnection;
  private readonly runtime: WorkspaceRuntime;
  private readonly clientId: string;
  private readonly sendFrame: (frame: object) => void;
  /** The agent that knows the servers. */
  private knownBy: number | undefined;
  private readonly unwatch: () => void;

  constructor(runtime: WorkspaceRuntime, clientId: string, sendFrame: (frame: object) => void) {
    this.runtime = runtime;
    this.clientId = clientId;
    this.sendFrame = sendFrame;
    const { bridge } = runtime;
    this.connection = new ClientMcpWsConnection(
      sendFrame,
      {
        registerClientMcpServer: server => this.offer(server),
        unregisterClientMcpServer: server => bridge.removeRuntimeMcpServer(server, clientId),
      },
      clientMcpHosts(bridge),
    );
    this.unwatch = onSessionAdded(bridge, () => this.renew());
  }

  async take(frame: Readonly<Record<string, unknown>>): Promise<void> {
    const result = await this.connection.handleFrame(frame);
    if (result.kind === 'ignored' || result.kind === 'message_resolved') return;
    const type = result.kind === 'error' ? 'client_mcp/error' : 'client_mcp/ok';
    const { server } = frame;
    this.sendFrame({ type, ...(typeof server === 'string' && { server }), ...result });
  }

  /** An agent that was started anew doesn't know them. */
  private renew(): void {
    const { agentPid } = this.runtime.bridge;
    const servers = this.connection.registeredServers;
    if (agentPid === undefined || agentPid === this.knownBy || servers.length === 0) return;
    this.knownBy = agentPid;
    for (const server of servers) this.offer(server).catch(() => {});
  }

  dispose(reason: string): Promise<void> {
    this.unwatch();
    return this.connection.dispose(reason);
  }

  private async offer(server: string): Promise<void> {
    const { bridge } = this.runtime;
    if (bridge.agentPid === undefined) await bridge.preheat();
    this.knownBy = bridge.agentPid;
    const config = { [CLIENT_MCP_CONFIG_FLAG]: true };
    const answer = await bridge.addRuntimeMcpServer(server, config, this.clientId);
    if (readMember(answer, 'skipped') !== true) return;
    const reason = readText(answer, 'reason') ?? 'The agent takes no tool servers.';
    throw new ServeError(reason, { status: 409, code: 'server_refused' });
  }
}
