import type {
  AgentContext,
  ClientCapabilities,
  SessionNotification,
} from '@agentclientprotocol/sdk';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { SessionUpdate } from '@tarn-code/core/sessions/updates/sessionUpdate';

/** What the client is told besides what happens in the conversation. */
export type SessionStateUpdate = Extract<
  SessionNotification['update'],
  { sessionUpdate: 'available_commands_update' | 'current_mode_update' | 'config_option_update' }
>;

/** The editor, daemon or channel that drives the agent. There is one for each process. */
export class AcpClient {
  capabilities: ClientCapabilities = {};
  private readonly connection: AgentContext;

  constructor(connection: AgentContext) {
    this.connection = connection;
  }

  /** Completes when the update has been handed to the stream. */
  sendUpdate(sessionId: string, update: SessionUpdate | SessionStateUpdate): Promise<void> {
    // Updates may say more than the protocol's own types know.
    const method: string = 'session/update';
    return this.connection.notify(method, { sessionId, update });
  }

  request<Answer>(method: string, params: object, signal?: AbortSignal): Promise<Answer> {
    return this.connection.request<Answer>(
      method,
      params,
      signal && { cancellationSignal: signal, stopWaitingOnCancel: true },
    );
  }

  /** Nobody waits for it, and a client that is gone misses it. */
  notify(method: string, params: object): void {
    this.connection.notify(method, params).catch(error => {
      logger.debug(`${method} could not be sent:`, error);
    });
  }
}

const logger = createDebugLogger('ACP');
