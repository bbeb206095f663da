import { NOTIFY_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import { NOTIFICATION_VERSION } from '@tarn-code/acp-bridge/protocol/protocolVersions';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { Session } from '../acpSession.ts';

/** Proposes the next prompt to the clients of a daemon while they read an answer. */
export class FollowupSuggestions {
  private readonly session: Session;
  private request: AbortController | undefined;

  constructor(session: Session) {
    this.session = session;
  }

  /** Something goes on, so that no proposal is needed any more. */
  dismiss(): void {
    this.request?.abort();
    this.request = undefined;
  }

  /** Called when a prompt was answered. Never fails, and nothing waits for it. */
  async propose(promptId: string | undefined): Promise<void> {
    const { client, settings, config, id: sessionId } = this.session;
    const isWanted = client.isDaemon && settings.merged.ui?.promptSuggestions === true;
    if (!isWanted || promptId === undefined) return;
    this.dismiss();
    const request = new AbortController();
    this.request = request;
    try {
      const [{ generateSuggestion }, { findSuggestionFault }] = await Promise.all([
        import('@tarn-code/core/engine/speculation/promptSuggestion'),
        import('@tarn-code/core/engine/speculation/suggestionRules'),
      ]);
      const suggestion = (await generateSuggestion(config, request.signal))?.trim() ?? '';
      if (request.signal.aborted || findSuggestionFault(suggestion)) return;
      const told = { v: NOTIFICATION_VERSION, sessionId, suggestion, promptId };
      client.notify(NOTIFY_METHODS.suggestion, told);
    } catch (error) {
      if (!request.signal.aborted) logger.debug('There is no suggestion:', error);
    } finally {
      if (this.request === request) this.request = undefined;
    }
  }
}

const logger = createDebugLogger('SUGGESTIONS');
