import { TODO_STOP_GUARD_CONTINUATION_CLAIM_METHOD } from '@tarn-code/acp-bridge/protocol/extMethods';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { readMember } from '@tarn-code/core/utils/json/members';
import type { Session } from '../acpSession.ts';
import { formatError } from '../formatError.ts';

export interface ClaimAnswer {
  /** The client lets the turn go on. */
  isClaimed: boolean;
  /** It has a prompt that was not sent yet. */
  hasQueuedPrompt: boolean;
}

/** Prompts that the client keeps itself. They go before all that the session does unasked. */
export class QueuedPrompts {
  private readonly session: Session;
  /** The turns for which the client is being asked. */
  private readonly claims = new Set<{ promptId: string; isReleased: boolean }>();
  /** The turns after which the session waits for such a prompt. */
  private readonly owners = new Set<string>();

  constructor(session: Session) {
    this.session = session;
  }

  get isAwaited(): boolean {
    return this.owners.size > 0;
  }

  await(promptId: string): void {
    this.owners.add(promptId);
  }

  /** It is there, or there is none any more. */
  stopWaiting(): void {
    this.owners.clear();
  }

  /** A client that does not answer claims nothing and has nothing. */
  async ask(promptId: string, signal: AbortSignal): Promise<ClaimAnswer> {
    const { client, id: sessionId } = this.session;
    if (!client.offers(TODO_STOP_GUARD_CONTINUATION_CLAIM_METHOD)) {
      return { isClaimed: true, hasQueuedPrompt: false };
    }
    const claim = { promptId, isReleased: false };
    this.claims.add(claim);
    try {
      const answer = await client.request(
        TODO_STOP_GUARD_CONTINUATION_CLAIM_METHOD,
        { sessionId, promptId },
        AbortSignal.any([signal, AbortSignal.timeout(CLAIM_TIMEOUT_MS)]),
      );
      return {
        isClaimed: readMember(answer, 'claimed') === true,
        // Withdrawn while the answer was on its way.
        hasQueuedPrompt: readMember(answer, 'hasQueuedPrompt') === true && !claim.isReleased,
      };
    } catch (error) {
      logger.warn(`The client did not say whether to go on: ${formatError(error)}`);
      return { isClaimed: false, hasQueuedPrompt: false };
    } finally {
      this.claims.delete(claim);
    }
  }

  /** The client has withdrawn its last prompt. Whether the turn with this id has waited or asked for it. */
  release(promptId: string): boolean {
    const asking = [...this.claims].filter(claim => claim.promptId === promptId);
    for (const claim of asking) claim.isReleased = true;
    if (!this.owners.has(promptId)) return asking.length > 0;
    this.stopWaiting();
    return true;
  }
}

const CLAIM_TIMEOUT_MS = 5_000;
const logger = createDebugLogger('ACP');
