/*
 * Two errors for when conversations can't be served, both with status 503 and a time to wait
 * before the next try: 2 seconds without a runtime, 5 when the daemon is ending.
 */
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';

/** The runtime for conversations without a project can't be started, or is not there. */
export class ConversationRuntimeOwnershipError extends ServeError {
  override readonly name = 'ConversationRuntimeOwnershipError';

  /**
   * The message can be replaced while status and code stay, as `claimConversations` does to name
   * the other daemon.
   */
  constructor(cause?: unknown, message = 'Conversations are not available at the moment.') {
    super(message, {
      status: 503,
      code: 'conversation_runtime_unavailable',
      fields: { retryable: true },
      retryAfterSeconds: 2,
      cause,
    });
  }
}

export class DaemonDrainingError extends ServeError {
  override readonly name = 'DaemonDrainingError';

  constructor() {
    super('The daemon is ending.', { status: 503, code: 'daemon_ending', retryAfterSeconds: 5 });
  }
}
