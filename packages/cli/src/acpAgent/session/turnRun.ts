import type { StopReason } from '@agentclientprotocol/sdk';
import type {
  ConversationEnd,
  PromptRequest,
} from '@tarn-code/core/engine/conversation/conversation';
import { internalError, toRequestError } from '../requestErrors.ts';
import { TurnUpdates } from '../updates/turnUpdates.ts';
import type { Session } from './acpSession.ts';

export interface FinishedTurn {
  stopReason: StopReason;
  finalText: string;
}

/** Runs what the model shall work on, and shows the client all of it. Fails when the model can't. */
export async function runTurn(session: Session, request: PromptRequest): Promise<FinishedTurn> {
  const { context, approvals, messageRewriter, conversation, messages } = session;
  const { signal } = request;
  const updates = new TurnUpdates(context, approvals, signal, text =>
    messageRewriter?.endResponse(text, signal),
  );
  const end = await conversation.run(request, updates.listener);
  await messageRewriter?.waitForPendingRewrites();
  await session.tellOwnModeChange();
  if (end.reason === 'unsaved') throw toRequestError(end.error);
  if (end.reason === 'error') {
    throw internalError(updates.failure ?? end.message ?? 'The request to the model failed.');
  }
  const note = describeEnd(end);
  if (note) await messages.emitNotice(note, 'turn_end');
  return { stopReason: STOP_REASONS[end.reason], finalText: updates.finalText };
}

/** What the client could not know otherwise. */
function describeEnd(end: ConversationEnd): string | undefined {
  switch (end.reason) {
    case 'blocked':
    case 'finished':
      return end.message || undefined;
    case 'limit':
      return 'The turn was stopped, because it has reached its limit. Send another message to go on.';
    default:
      return undefined;
  }
}

const STOP_REASONS: Readonly<
  Record<Exclude<ConversationEnd['reason'], 'error' | 'unsaved'>, StopReason>
> = {
  finished: 'end_turn',
  // The user has said no, and says next what to do instead.
  refused: 'end_turn',
  // The prompt is not part of the conversation.
  blocked: 'refusal',
  cancelled: 'cancelled',
  limit: 'max_turn_requests',
  loop: 'max_turn_requests',
};
