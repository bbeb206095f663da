import type { StopReason } from '@agentclientprotocol/sdk';
import type {
  ConversationEnd,
  ConversationEvent,
  PromptRequest,
} from '@tarn-code/core/engine/conversation/conversation';
import { showWarnings } from '@tarn-code/core/engine/conversation/startSession';
import { describeRefusedPrompt } from '@tarn-code/core/engine/conversation/turnTexts';
import { parseAndFormatApiError } from '@tarn-code/core/utils/errors/apiErrorText';
import { internalError, toRequestError } from '../requestErrors.ts';
import { TurnUpdates } from '../updates/turnUpdates.ts';
import type { Session } from './acpSession.ts';
import { ToolLoopGuard } from './toolLoopGuard.ts';
import { noteTodoPlan } from './workflowPlan.ts';

export interface FinishedTurn {
  stopReason: StopReason;
  finalText: string;
  /** The model has said all it wanted to; neither the user nor a limit has ended the turn. */
  hasAnswered?: boolean;
}

export interface TurnView {
  onEvent?: (event: ConversationEvent) => void;
  /** Gets each answer as a whole, instead of the client getting it in pieces. */
  tellAnswer?: (text: string, turn: { turnId: string; turnComplete: boolean }) => Promise<void>;
}

/** Runs what the model shall work on, and shows the client all of it. Fails when the model can't. */
export async function runTurn(
  session: Session,
  request: PromptRequest,
  { onEvent, tellAnswer }: TurnView = {},
): Promise<FinishedTurn> {
  const { context, approvals, messageRewriter, conversation, messages, notifications } = session;
  const { signal, promptId: turnId = '' } = request;
  const updates = new TurnUpdates(context, approvals, signal, {
    onResponse: text => messageRewriter?.endResponse(text, signal),
    ...(tellAnswer && {
      tellAnswer: (text, turnComplete) => tellAnswer(text, { turnId, turnComplete }),
    }),
  });
  const guard = new ToolLoopGuard(session.config);
  session.choices.recordMode({ hasPrompt: true });
  const tellWarnings = () =>
    showWarnings(session.config, text => void messages.emitNotice(text, 'warning').catch(() => {}));
  const end = await conversation.run({ ...request, isDone: guard.isStuck }, (event, prompt) => {
    onEvent?.(event);
    if (event.type === 'request') session.liveConversation.noteRequest();
    if (event.type === 'turn_end' && HAS_ANSWERED.includes(event.reason))
      notifications.noteAnswer();
    noteTodoPlan(session.config, event);
    // With a plan, or with the last answer, the user may have changed the mode for all that follows.
    if (event.type === 'calls_finished') {
      // The end of the turn tries it again.
      session.choices.tellOwnChanges().catch(() => {});
    }
    updates.listener(event, prompt);
    if (event.type === 'calls_finished') tellWarnings();
  });
  updates.closeOpenCalls();
  await session.midTurnMessages.settle(end.reason === 'cancelled');
  tellWarnings();
  await messageRewriter?.waitForPendingRewrites();
  await session.waitForUpdates();
  await session.choices.tellOwnChanges();
  if (end.reason === 'unsaved') throw toRequestError(end.error);
  if (end.reason === 'error') {
    const { failure } = updates.turn;
    throw internalError(
      failure
        ? parseAndFormatApiError(failure, session.config.getAuthType())
        : (end.message ?? 'The request to the model failed.'),
    );
  }
  const note = guard.note ?? describeEnd(end);
  if (note) await messages.emitNotice(note, 'turn_end');
  if (guard.note) return { stopReason: 'max_turn_requests', finalText: updates.turn.answer };
  return {
    stopReason: end.reason === 'finished' && end.isCut ? 'max_tokens' : STOP_REASONS[end.reason],
    finalText: updates.turn.answer,
    hasAnswered: end.reason === 'finished' && !end.isStoppedByHooks,
  };
}

/** What the client could not know otherwise. */
function describeEnd(end: ConversationEnd): string | undefined {
  if (end.reason === 'blocked') return describeRefusedPrompt(end.message);
  return 'message' in end ? end.message : undefined;
}

const HAS_ANSWERED: readonly string[] = ['answered', 'tool_calls'];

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
