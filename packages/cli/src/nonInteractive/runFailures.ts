/** Why a run has not finished. */
import type { Config } from '@tarn-code/core/config/config';
import type { RequestFailure } from '@tarn-code/core/engine/client/turnEvents';
import type { ConversationEnd } from '@tarn-code/core/engine/conversation/conversation';
import { describeRefusedPrompt } from '@tarn-code/core/engine/conversation/turnTexts';
import {
  FatalBudgetExceededError,
  FatalCancellationError,
  FatalError,
} from '@tarn-code/core/utils/errors/fatalErrors';
import { describeSessionRefusal } from '../diagnostics/sessionRefusal.ts';
import { CANCELLED_MESSAGE, createTurnLimitError, describeError } from './errorExits.ts';

/** A spent budget aborts the run too, and says so in its reason. */
export function throwIfStopped({ aborted, reason }: AbortSignal): void {
  if (!aborted) return;
  throw reason instanceof FatalBudgetExceededError
    ? reason
    : new FatalCancellationError(CANCELLED_MESSAGE);
}

export function describeStop({ reason }: AbortSignal, isRecoverable = false): Error {
  if (reason instanceof FatalBudgetExceededError) return reason;
  return isRecoverable ? new TurnInterruptedError() : new FatalCancellationError(CANCELLED_MESSAGE);
}

/** `failure` is that of the last request, which says more than the end does. */
export function describeEnd(
  end: ConversationEnd,
  failure: RequestFailure | undefined,
  config: Config,
): unknown {
  if (failure) return new ModelRequestError(failure);
  switch (end.reason) {
    case 'cancelled':
      return new FatalCancellationError(CANCELLED_MESSAGE);
    case 'unsaved':
      return describeSessionRefusal(end.error, config.getSessionId());
    case 'limit':
      return end.limit === 'max_tool_calls'
        ? new FatalBudgetExceededError(
            `Stopped: the run has reached its limit of ${config.getMaxToolCalls()} tool calls (--max-tool-calls).`,
          )
        : createTurnLimitError(config);
    case 'blocked':
      return new FatalError(describeRefusedPrompt(end.message));
    default:
      return new FatalError(
        ('message' in end && end.message) || `The model's turn ended early (${end.reason}).`,
      );
  }
}

export function describeFailure(failure: unknown, config: Config): string {
  return failure instanceof TurnInterruptedError ? failure.message : describeError(failure, config);
}

class TurnInterruptedError extends Error {
  override name = 'TurnInterruptedError';

  constructor() {
    super(CANCELLED_MESSAGE);
  }
}

/** The provider refused, or could not be reached. */
class ModelRequestError extends Error {
  override name = 'ModelRequestError';
  readonly status: number | undefined;
  readonly headers: RequestFailure['headers'];

  constructor({ message, status, headers }: RequestFailure) {
    super(message);
    this.headers = headers;
    // A proxy may send its page with 200, which is no code of a failure and would end the process.
    this.status = status !== undefined && status >= 400 ? status : undefined;
  }
}
