import type {
  AgentContext,
  ClientCapabilities,
  SessionNotification,
} from '@agentclientprotocol/sdk';
import {
  MID_TURN_QUEUE_DRAIN_METHOD,
  TODO_STOP_GUARD_CONTINUATION_CLAIM_METHOD,
} from '@tarn-code/acp-bridge/protocol/extMethods';
import { CLIENT_META_KEYS } from '@tarn-code/acp-bridge/protocol/metaKeys';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { SessionUpdate } from '@tarn-code/core/sessions/updates/sessionUpdate';
import { readMember } from '@tarn-code/core/utils/json/members';
import { keepLines } from './updates/keepLines.ts';
import { markMessageBounds } from './updates/messageBounds.ts';

/** What the client is told besides what happens in the conversation. */
export type SessionStateUpdate = Extract<
  SessionNotification['update'],
  {
    sessionUpdate:
      | ('available_commands_update' | 'current_mode_update')
      | ('config_option_update' | 'session_info_update');
  }
>;

/** The editor, daemon or channel that drives the agent. There is one for each process. */
export class AcpClient {
  capabilities: ClientCapabilities = {};
  /** Methods beside those of the protocol that the agent may call. */
  private offered: ReadonlySet<string> = new Set();
  /** A daemon knows by itself how each message is to be shown. */
  private isEditor = true;
  private readonly connection: AgentContext;

  constructor(connection: AgentContext) {
    this.connection = connection;
  }

  /** Called with the `_meta` of `initialize`. Most services are only for a parent that is trusted. */
  readOffers(meta: unknown, isTrusted: boolean): void {
    const given = readMember(meta, CLIENT_META_KEYS.offers);
    const methods = Array.isArray(given) ? given.map(String) : [];
    this.isEditor = !isTrusted;
    this.offered = new Set(methods.filter(method => isTrusted || OFFERED_BY_ANY.has(method)));
  }

  /** It has started the agent itself, and has clients of its own. */
  get isDaemon(): boolean {
    return !this.isEditor;
  }

  offers(method: string): boolean {
    return this.offered.has(method);
  }

  /** Completes when the update has been handed to the stream. */
  sendUpdate(sessionId: string, update: SessionUpdate | SessionStateUpdate): Promise<void> {
    // Updates may say more than the protocol's own types know.
    const method: string = 'session/update';
    const { isEditor } = this;
    return this.connection.notify(method, {
      sessionId,
      update: markMessageBounds(isEditor ? keepLines(update) : update, { needsBreaks: isEditor }),
    });
  }

  request<Answer>(method: string, params: object, signal?: AbortSignal): Promise<Answer> {
    return this.connection.request<Answer>(
      method,
      params,
      signal && { cancellationSignal: signal, stopWaitingOnCancel: true },
    );
  }

  /** Nobody waits for it, and a client that is gone misses it. */
  notify(method: string, params: object, onFailure?: (error: unknown) => void): void {
    this.connection.notify(method, params).catch(error => {
      logger.debug(`${method} could not be sent:`, error);
      onFailure?.(error);
    });
  }
}

const OFFERED_BY_ANY: ReadonlySet<string> = new Set([
  MID_TURN_QUEUE_DRAIN_METHOD,
  TODO_STOP_GUARD_CONTINUATION_CLAIM_METHOD,
]);
const logger = createDebugLogger('ACP');
