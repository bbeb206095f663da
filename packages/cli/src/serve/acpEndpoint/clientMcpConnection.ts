/*
 * Lets agents use tool servers that run on the client's side of a WebSocket. A register frame
 * claims a name and makes it known to the provider. From then on, what the agent sends to that
 * server goes out as message frames, and the client's replies are matched to waiting requests by
 * an id made here. Taking a server back, a failed registration and the end of the socket all go
 * through `free`, which ends the requests still waiting for that server.
 */
import { randomUUID } from 'node:crypto';
import { setTimeout } from 'node:timers/promises';
import { AcpRequestError } from '@tarn-code/acp-bridge/errors/acpRequestError';
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { isValidServerName } from '@tarn-code/core/mcp/mcpServerConfig';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember } from '@tarn-code/core/utils/json/members';
import type { ClientMcpHosts } from './clientMcpHosts.ts';

export const CLIENT_MCP_FRAME_TYPES = {
  register: 'client_mcp/register',
  unregister: 'client_mcp/unregister',
  message: 'client_mcp/message',
} as const;

export type ClientMcpResult =
  | { kind: 'registered' | 'unregistered'; server: string }
  | { kind: 'message_resolved'; id: string }
  | { kind: 'ignored'; reason: string }
  | { kind: 'error'; code: string; message: string };

/** Makes a server known to the agents, and has them forget it. */
export interface ClientMcpProvider {
  registerClientMcpServer: (server: string) => Promise<void>;
  unregisterClientMcpServer: (server: string) => Promise<unknown>;
}

/**
 * A request that was sent to the client and not yet answered. It is removed from the map before it
 * is settled.
 */
interface WaitingMessage {
  server: string;
  /** As the agent has numbered it. */
  requestId: unknown;
  /**
   * Decides how the request ends if its server goes away: as a failed tool result or as an error.
   */
  isToolCall: boolean;
  resolve: (payload: unknown) => void;
  reject: (error: Error) => void;
}

/** The tool servers that one client hosts. They live as long as its socket. */
export class ClientMcpWsConnection {
  private readonly sendFrame: (frame: object) => void;
  private readonly provider: ClientMcpProvider;
  private readonly hosts: ClientMcpHosts;
  /** With what frees each name. */
  private readonly servers = new Map<string, () => void>();
  /**
   * Keyed by the id made in `deliver`, not by the agent's own, since requests to different servers
   * may carry the same number.
   */
  private readonly waiting = new Map<string, WaitingMessage>();
  private isDisposed = false;

  constructor(
    sendFrame: (frame: object) => void,
    provider: ClientMcpProvider,
    hosts: ClientMcpHosts,
  ) {
    this.sendFrame = sendFrame;
    this.provider = provider;
    this.hosts = hosts;
  }

  /**
   * A copy, which `dispose` relies on: it goes on using the names after `free` has removed them
   * from the map.
   */
  get registeredServers(): string[] {
    return [...this.servers.keys()];
  }

  /**
   * Do not wait for one frame to finish before handing over the next. A registration may depend on
   * message frames that arrive while it is still running, and would otherwise wait for ever.
   */
  async handleFrame(frame: Readonly<Record<string, unknown>>): Promise<ClientMcpResult> {
    if (this.isDisposed) return refuseRequest('closed', 'connection closed');
    switch (frame['type']) {
      case CLIENT_MCP_FRAME_TYPES.register:
        return this.register(frame['server'], frame['sessionId']);
      case CLIENT_MCP_FRAME_TYPES.unregister:
        return this.unregister(frame['server']);
      case CLIENT_MCP_FRAME_TYPES.message:
        return this.resolve(frame['id'], frame['payload']);
      default:
        return { kind: 'ignored', reason: `unknown client-mcp frame type: ${frame['type']}` };
    }
  }

  async dispose(reason = 'client MCP WS connection closed'): Promise<void> {
    if (this.isDisposed) return;
    // Set before the first await, so that new frames are refused and a registration still under
    // way notices the end.
    this.isDisposed = true;
    const servers = this.registeredServers;
    for (const server of servers) this.free(server, reason);
    // The agent shall hear how its calls have ended before it hears that their server is gone.
    await setTimeout(SETTLING_MS);
    // One server that fails to unregister does not keep the others from it, and `dispose` does not
    // reject.
    await Promise.allSettled(
      servers.map(server => this.provider.unregisterClientMcpServer(server)),
    );
  }

  /** The agent asks the server what it can do while it gets to know it, so the name is taken before. */
  private async register(server: unknown, sessionId: unknown): Promise<ClientMcpResult> {
    if (!isServerName(server)) return INVALID_NAME;
    if (sessionId !== undefined && (typeof sessionId !== 'string' || !sessionId)) {
      return refuseRequest(
        'invalid_session_id',
        '`sessionId` must be a non-empty string when provided',
      );
    }
    // Names whose registration is still running count too, as they are entered before the provider
    // is asked. The 33rd is refused.
    if (this.servers.size >= MAX_SERVERS) {
      return refuseRequest('too_many_servers', `a client may host ${MAX_SERVERS} servers`);
    }
    const release = this.hosts.claim(server, sessionId, payload => this.deliver(server, payload));
    if (!release)
      return refuseRequest('server_name_taken', `another client hosts a server "${server}"`);
    // Entered before the await, so that `free` can give the name back if the registration fails or
    // the socket closes during it.
    this.servers.set(server, release);
    try {
      await this.provider.registerClientMcpServer(server);
    } catch (error) {
      // Gives the name back and ends the requests that the agent sent while it was getting to know
      // the server.
      this.free(server, 'the registration has failed');
      const code = error instanceof ServeError ? error.code : 'registration_failed';
      return refuseRequest(code, getErrorMessage(error));
    }
    // The socket may have closed meanwhile.
    if (!this.isDisposed) return { kind: 'registered', server };
    // `dispose` has already unregistered the name, but perhaps before the provider had finished
    // adding it, so it is done once more.
    await this.provider.unregisterClientMcpServer(server).catch(() => {});
    return refuseRequest('closed', 'connection closed');
  }

  private async unregister(server: unknown): Promise<ClientMcpResult> {
    if (!isServerName(server)) return INVALID_NAME;
    // For a name that this client does not host, the provider is left alone, as the server may be
    // another client's. The answer is the same, so a repeated frame does no harm.
    if (this.servers.has(server)) {
      this.free(server, 'the server was taken back');
      await this.provider.unregisterClientMcpServer(server).catch(() => {});
    }
    return { kind: 'unregistered', server };
  }

  private resolve(id: unknown, payload: unknown): ClientMcpResult {
    if (typeof id !== 'string' || !id)
      return refuseRequest('invalid_id', '`id` must be a non-empty string');
    if (!isRecord(payload) && !Array.isArray(payload)) {
      return refuseRequest('invalid_payload', '`payload` must be a JSON-RPC message object');
    }
    const message = this.waiting.get(id);
    // A reply can come late, for instance after the request was cancelled. That is ignored and not
    // reported as an error.
    if (!message) return { kind: 'ignored', reason: `no pending request for id '${id}'` };
    this.waiting.delete(id);
    message.resolve(payload);
    return { kind: 'message_resolved', id };
  }

  /** The agent waits for an answer to everything, but a server gives none to a notification. */
  private deliver(server: string, payload: unknown): Promise<unknown> {
    const id = randomUUID();
    const requestId = readMember(payload, 'id');
    const frame = { type: CLIENT_MCP_FRAME_TYPES.message, id, server, payload };
    if (requestId === undefined) {
      this.forgetCancelled(server, payload);
      this.sendFrame(frame);
      // A made-up empty result that satisfies the agent's wait; the client is not expected to
      // reply to this frame.
      return Promise.resolve({ jsonrpc: '2.0', id: 0, result: {} });
    }
    return new Promise((resolve, reject) => {
      const isToolCall = readMember(payload, 'method') === 'tools/call';
      // Stored before the frame goes out, so that even an immediate reply finds its request.
      this.waiting.set(id, { server, requestId, isToolCall, resolve, reject });
      this.sendFrame(frame);
    });
  }

  /** Nobody waits for it any more, and the server may never answer. */
  private forgetCancelled(server: string, payload: unknown): void {
    if (readMember(payload, 'method') !== 'notifications/cancelled') return;
    const requestId = readMember(readMember(payload, 'params'), 'requestId');
    for (const [id, message] of this.waiting) {
      // Both must match: request 3 to one server has nothing to do with request 3 to another. The
      // comparison is strict, so 3 and "3" differ.
      if (message.server !== server || message.requestId !== requestId) continue;
      this.waiting.delete(id);
      message.reject(toAgentError('the request was cancelled'));
    }
  }

  private free(server: string, reason: string): void {
    // Does nothing for a name that is already free, so a registration that fails after `dispose`
    // can call it again.
    this.servers.get(server)?.();
    this.servers.delete(server);
    for (const [id, message] of this.waiting) {
      if (message.server !== server) continue;
      this.waiting.delete(id);
      const text = `The client that hosts "${server}" has gone: ${reason}`;
      // A tool call resolves with a result marked as an error, under the agent's own request id;
      // other requests reject.
      if (message.isToolCall) message.resolve(createFailedCall(message.requestId, text));
      else message.reject(toAgentError(text));
    }
  }
}

/** The model reads it. For a mere failure, the agent would look for the server first. */
function createFailedCall(id: unknown, text: string): object {
  return { jsonrpc: '2.0', id, result: { isError: true, content: [{ type: 'text', text }] } };
}

/** The hint is what the agent tells its model. */
function toAgentError(hint: string): AcpRequestError {
  // The code is JSON-RPC's internal error. The same text serves as message and as hint.
  return new AcpRequestError(-32603, hint, { errorKind: 'client_mcp_gone', hint });
}

function isServerName(name: unknown): name is string {
  return typeof name === 'string' && isValidServerName(name);
}

function refuseRequest(code: string, message: string): ClientMcpResult {
  return { kind: 'error', code, message };
}

const INVALID_NAME = refuseRequest('invalid_server_name', 'server name is invalid');
const MAX_SERVERS = 32;
/**
 * Milliseconds between ending the calls and unregistering their servers in `dispose`.
 */
const SETTLING_MS = 50;
