/** What each event of the engine does to the screen. */
import type { Config } from '@tarn-code/core/config/config';
import type {
  CompressedNotice,
  ThoughtSummary,
  TurnEndEvent,
  TurnEvent,
} from '@tarn-code/core/engine/client/turnEvents';
import { describeCompression } from '@tarn-code/core/engine/compression/compressionNotice';
import type { TurnChange } from '@tarn-code/core/engine/conversation/turnFollower';
import { TURN_TEXTS } from '@tarn-code/core/engine/conversation/turnTexts';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { parseAndFormatApiError } from '@tarn-code/core/utils/errors/apiErrorText';
import { t } from '../../i18n/translate.ts';
import { toCodePoints } from '../../text/textWidth.ts';
import type { RetryCountdown } from './retryCountdown.ts';
import type { TurnScreen } from './turnScreen.ts';
import type { LoadingThought, SubmissionType } from './turnStore.ts';

/** The turn that the events belong to. */
export interface TurnContext {
  config: Pick<Config, 'getModel' | 'getAuthType'>;
  screen: TurnScreen;
  retry: RetryCountdown;
  type: SubmissionType;
  modelOverride?: string;
  /** When the prompt was sent, in milliseconds. */
  promptTime: number;
  /** The user has cancelled the turn, and the screen has shown that already. */
  isCancelled: boolean;
  /** Receives what the engine tells of the session's goal. */
  onGoalState?: (snapshot: unknown) => void;
}

export function handleTurnEvent(
  event: TurnEvent,
  turn: TurnContext,
  { dropped }: Pick<TurnChange, 'dropped'>,
): void {
  if (turn.isCancelled) return;
  const { screen } = turn;
  // What the terminal has scrolled away stays there.
  if (dropped && screen.dropAnswer()) {
    screen.addItem({ type: 'info', text: t(TURN_TEXTS.newAnswer) });
  }
  switch (event.type) {
    case 'content':
      turn.retry.stop();
      screen.appendText(event.value);
      return;
    case 'thought':
      turn.retry.stop();
      onThoughtChunk(event.value, turn);
      return;
    case 'calls_begun':
    case 'tool_call':
      turn.retry.stop();
      screen.clearRetry();
      return;
    case 'retry':
      if (event.retryInfo) turn.retry.start(event.retryInfo);
      return;
    case 'model_fallback':
      screen.addItem({
        type: 'info',
        text: t(TURN_TEXTS.fallback, {
          from: event.fromModel,
          to: event.toModel,
        }),
      });
      return;
    case 'compressed':
      onChatCompressed(event.value, Date.now(), turn);
      return;
    case 'goal_state':
      turn.onGoalState?.(event.value);
      return;
    case 'error':
      onTurnError(event.value, turn);
      return;
    case 'cancelled':
      onTurnCancelled(turn);
      return;
    case 'turn_end':
      onTurnEnd(event, turn);
      return;
    case 'active_goal': // says the same as `goal_state`
    case 'loop_stopped': // the end of the turn has the sentence for these two
    case 'limit_reached':
    case 'stop_hook_loop': // only of use to programs
      return;
    default:
      event satisfies never;
  }
}

export function onThoughtChunk(thought: ThoughtSummary, { screen }: TurnContext): void {
  const previous = screen.loadingThought;
  const incoming = clampLoadingThoughtDescription(thought.description);
  const merged: LoadingThought = previous
    ? {
        subject: thought.subject || previous.subject,
        description: clampLoadingThoughtDescription((previous.description ?? '') + incoming),
      }
    : { ...thought, description: incoming };
  if (logger.isEnabled() && previous) {
    const lengths = [
      previous.description?.length ?? 0,
      incoming.length,
      merged.description?.length,
    ];
    logger.debug(`[THOUGHT_MERGE] ${lengths[0]} + ${lengths[1]} -> ${lengths[2]}`);
  }
  screen.showThought(merged, thought.description);
}

/** The newest part of a long thought: it is shown beside a spinner. */
export function clampLoadingThoughtDescription(description: string): string {
  if (description.length <= MAX_THOUGHT) return description;
  return toCodePoints(description).slice(-MAX_THOUGHT).join('');
}

const MAX_THOUGHT = 2000;

export function onTurnCancelled(turn: TurnContext): void {
  if (turn.isCancelled) return;
  turn.isCancelled = true;
  const { screen, retry, promptTime } = turn;
  screen.setCanRetry(false);
  screen.commitThought();
  screen.addItem({ type: 'info', text: t('User cancelled the request.') }, promptTime);
  retry.stop();
  screen.clearRetry();
  screen.setResponding(false);
}

export function onTurnError(
  { error }: Extract<TurnEvent, { type: 'error' }>['value'],
  { config, screen, retry, type }: TurnContext,
): void {
  const mayRetry = type !== 'goal';
  screen.commitThought();
  screen.commitPending();
  retry.stop();
  const text = parseAndFormatApiError(error, config.getAuthType());
  // Takes the place of a countdown, so that the reason for the end is what stays.
  screen.showRetry({
    error: { type: 'error', text, ...(mayRetry && { hint: t('Press Ctrl+Y to retry') }) },
  });
  screen.setCanRetry(mayRetry);
}

export function onChatCompressed(
  notice: CompressedNotice,
  timestamp: number,
  { config, screen, modelOverride }: TurnContext,
): void {
  const text = describeCompression(notice, modelOverride ?? config.getModel());
  screen.addItem({ type: 'info', text }, timestamp);
}

function onTurnEnd(event: TurnEndEvent, turn: TurnContext): void {
  const { screen, retry } = turn;
  retry.stop();
  screen.commitThought();
  if (event.reason === 'blocked') return;
  if (event.reason !== 'error') screen.clearRetry();
  // Calls that follow belong to the same answer, and its text is final now.
  screen.commitPending();
  const hasOwnItem = event.reason === 'error' || event.reason === 'cancelled';
  if (event.message && !hasOwnItem) screen.addItem({ type: 'info', text: event.message });
  if (event.isCut) screen.addItem({ type: 'warning', text: t(TURN_TEXTS.cutAnswer) });
}

const logger = createDebugLogger('TURN_STREAM');
