import type { AcpSessionBridge } from '@tarn-code/acp-bridge/bridge/acpSessionBridge';
import type { ClientMcpMessage } from '@tarn-code/acp-bridge/client/agentServices';
import { AcpRequestError } from '@tarn-code/acp-bridge/errors/acpRequestError';
import { hostedService } from '../services/hostedService.ts';

/** Hands a message to a tool server and gives its answer. */
export type McpDelivery = (payload: unknown, sessionId?: string) => Promise<unknown>;

/** Tool servers that run within clients. The agents of a workspace reach them through its bridge. */
export const clientMcpHosts = hostedService(
  'tool servers of clients',
  (_bridge: AcpSessionBridge) => new ClientMcpHosts(),
);

export class ClientMcpHosts {
  private readonly hosts = new Map<
    string,
    { sessionId: string | undefined; deliver: McpDelivery }
  >();

  /** Gives what frees the name again; nothing when another client has it. */
  claim(
    server: string,
    sessionId: string | undefined,
    deliver: McpDelivery,
  ): (() => void) | undefined {
    if (this.hosts.has(server)) return undefined;
    this.hosts.set(server, { sessionId, deliver });
    return () => void this.hosts.delete(server);
  }

  deliver({ server, payload, sessionId }: ClientMcpMessage): Promise<unknown> {
    const host = this.hosts.get(server);
    const isMeant = host && (host.sessionId === undefined || host.sessionId === sessionId);
    if (isMeant) return host.deliver(payload, sessionId);
    const hint = `The client that hosts the tool server "${server}" has gone.`;
    throw new AcpRequestError(-32603, hint, { errorKind: 'client_mcp_gone', hint });
  }
}
