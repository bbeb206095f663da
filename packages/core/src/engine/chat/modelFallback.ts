import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import type { ChatEvent } from '../client/turnEvents.ts';
import { InvalidStreamError } from '../content/content.ts';
import { getFailureStatus } from '../retry/errorClassification.ts';
import { isQuotaExhausted } from '../retry/quotaMessage.ts';
import { isWorthRetrying } from '../retry/retryLoop.ts';
import type { ChatConfig } from './llmChat.ts';
import { findModelRoute, type ModelRoute } from './modelRoute.ts';

interface AnswerSource {
  signal: AbortSignal | undefined;
  answerOn(route: ModelRoute): AsyncGenerator<ChatEvent, void, void>;
  /** What a model that has failed has said so far. */
  takeBack(): void;
}

/** Asks the models that the user has named for this, one after the other, when the first one fails. */
export async function* answerWithFallbacks(
  config: ChatConfig,
  route: ModelRoute,
  source: AnswerSource,
): AsyncGenerator<ChatEvent, void, void> {
  const { signal } = source;
  try {
    yield* source.answerOn(route);
  } catch (error) {
    if (signal?.aborted || !haveRetriesFailed(error)) throw error;
    let from = route;
    for (const selector of config.getModelFallbacks()) {
      const next = await findFallback(config, selector, from);
      if (!next) continue;
      source.takeBack();
      yield { type: 'model_fallback', fromModel: from.model, toModel: next.model };
      try {
        yield* source.answerOn(next);
        return;
      } catch (failure) {
        if (signal?.aborted) throw failure;
        logger.warn(`The fallback model ${next.model} failed too: ${getErrorMessage(failure)}`);
      }
      from = next;
    }
    // It tells more about the user's model than the last failure of a stand-in.
    throw error;
  }
}

/** As opposed to an error that is never tried again: another model would mend only a missing one. */
function haveRetriesFailed(error: unknown): boolean {
  return (
    error instanceof InvalidStreamError ||
    getFailureStatus(error) === 404 ||
    (isWorthRetrying(error) && !isQuotaExhausted(error))
  );
}

async function findFallback(
  config: ChatConfig,
  selector: string,
  from: ModelRoute,
): Promise<ModelRoute | undefined> {
  try {
    const route = await findModelRoute(config, selector);
    return route.key === from.key ? undefined : route;
  } catch (error) {
    logger.warn(`The fallback model ${selector} cannot be used: ${getErrorMessage(error)}`);
    return undefined;
  }
}

const logger = createDebugLogger('CHAT');
