/**
 * One exchange with a model: the request goes out, the answer comes in, and whatever the provider does
 * in between, the history afterwards is one that the next request can use.
 */
import { createDebugLogger } from '../../log/debugLogger.ts';
import { reportError } from '../../log/errorReporting.ts';
import { acquireSleepInhibitor } from '../../runtime/sleepInhibitor.ts';
import {
  ContentRetryEvent,
  ContentRetryFailureEvent,
  ProtocolTagSanitizedEvent,
} from '../../telemetry/events/conversationEvents.ts';
import {
  logContentRetry,
  logContentRetryFailure,
  logProtocolTagSanitized,
} from '../../telemetry/modelRequestLoggers.ts';
import { reportSafely } from '../../telemetry/reportSafely.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import type { ChatEvent, RetryEvent } from '../client/turnEvents.ts';
import { InvalidStreamError } from '../content/content.ts';
import type { Content, Part } from '../content/contentTypes.ts';
import { toParts } from '../content/parts.ts';
import { getToolCallPreparations } from '../content/toolCallPreparations.ts';
import {
  FinishReason,
  type GenerateContentRequest,
  type GenerateContentResponse,
  type UsageMetadata,
} from '../contentGenerator/contentGenerator.ts';
import { isQuotaExhausted } from '../retry/quotaMessage.ts';
import { attemptModelCall, isWorthRetrying, type RetryBudget } from '../retry/retryLoop.ts';
import { openVisibleStream } from '../retry/visibleStream.ts';
import { AnswerTooLongError } from '../transport/answerLimits.ts';
import { appendAnswerPart, joinAnswerText } from './answerParts.ts';
import type { SendRequest } from './chatTypes.ts';
import { ContinuationText } from './continuationText.ts';
import { buildApiErrorReportContext } from './errorReportContext.ts';
import type { LlmChat } from './llmChat.ts';
import { findModelRoute, type ModelRoute } from './modelRoute.ts';
import { buildRecoveryMessageFromText, OUTPUT_RECOVERY_MESSAGE } from './outputRecovery.ts';
import { PromptSize } from './promptSize.ts';
import { buildRequestContents } from './requestContents.ts';
import {
  isValidNonThoughtTextPart,
  isValidResponse,
  rejectDegradedPlaceholderResponse,
} from './responseValidation.ts';
import { classifyStreamError } from './streamFailures.ts';
import { findStreamFault, holdsAnswer } from './streamFaults.ts';
import {
  getParts,
  hasFunctionCalls,
  ToolCallIdNormalizer,
  withParts,
} from './toolCallResponses.ts';
import { tryRecoverXmlToolCalls } from './xmlToolCalls.ts';

export async function* sendMessage(
  chat: LlmChat,
  model: string,
  request: SendRequest,
  promptId: string,
): AsyncGenerator<ChatEvent, void, void> {
  const leaveQueue = await chat.sendQueue.enter(request.config?.abortSignal);
  const sleepHold = acquireSleepInhibitor(chat.config, 'Tarn Code is streaming a model response');
  try {
    yield* new Exchange(chat, request, promptId).run(model);
  } finally {
    sleepHold.release();
    leaveQueue();
  }
}

const MAX_RECOVERY_ROUNDS = 3;
/** After the first. */
const MAX_ATTEMPTS_AFTER_FAULTS = 2;

const CUT_WHILE_THINKING =
  'The model reached its output limit while it was still thinking, before it wrote an answer.';

/** How one streamed answer, or one piece of a continued one, ended. */
interface StreamEnd {
  finishReason: FinishReason | undefined;
}

class Exchange {
  private readonly chat: LlmChat;
  private readonly request: SendRequest;
  private readonly promptId: string;
  private readonly signal: AbortSignal | undefined;
  private readonly message: Part[];
  private readonly promptSize: PromptSize;

  /** What was handed on of the current stream; of a continued answer, of its last piece. */
  private received: Part[] = [];
  private usage: UsageMetadata | undefined;
  private continuation: { prompt: Content; text: ContinuationText } | undefined;
  /** The provider has begun to answer, so a failure is one of the stream. */
  private isStreaming = false;
  private isCommitted = false;

  constructor(chat: LlmChat, request: SendRequest, promptId: string) {
    this.chat = chat;
    this.request = request;
    this.promptId = promptId;
    this.signal = request.config?.abortSignal;
    this.message = toParts(request.message);
    this.promptSize = new PromptSize(chat, this.signal);
  }

  async *run(model: string): AsyncGenerator<ChatEvent, void, void> {
    if (this.request.promptRecord) await this.promptSize.assertFits(this.message, model);
    this.chat.pushUserContent(this.message, this.request);
    let route: ModelRoute | undefined;
    try {
      route = await findModelRoute(this.chat.config, model);
      yield* this.promptSize.reduceNearLimit(route);
      yield* this.answerOnSomeRoute(route);
    } catch (error) {
      if (error instanceof AnswerTooLongError) this.takeBack();
      if (!this.signal?.aborted) await this.report(error);
      throw error;
    } finally {
      // Also reached when whoever reads the events just stops.
      if (!this.isCommitted) this.keepWhatWasShown(route);
    }
  }

  private async *answerOnSomeRoute(route: ModelRoute): AsyncGenerator<ChatEvent, void, void> {
    try {
      yield* this.answerOn(route);
    } catch (error) {
      if (this.signal?.aborted || this.request.allowFallback === false) throw error;
      if (!haveRetriesFailed(error)) throw error;
      let from = route;
      for (const selector of this.chat.config.getModelFallbacks()) {
        const next = await this.findFallback(selector, from);
        if (!next) continue;
        if (yield* this.makeFallbackStream(from, next)) return;
        from = next;
      }
      // It tells more about the user's model than the last failure of a stand-in.
      throw error;
    }
  }

  private async findFallback(selector: string, from: ModelRoute): Promise<ModelRoute | undefined> {
    try {
      const route = await findModelRoute(this.chat.config, selector);
      return route.key === from.key ? undefined : route;
    } catch (error) {
      logger.warn(`The fallback model ${selector} cannot be used: ${getErrorMessage(error)}`);
      return undefined;
    }
  }

  /** Tells whether the other model has answered. */
  private async *makeFallbackStream(
    from: ModelRoute,
    to: ModelRoute,
  ): AsyncGenerator<ChatEvent, boolean, void> {
    this.takeBack();
    yield { type: 'model_fallback', fromModel: from.model, toModel: to.model };
    try {
      yield* this.answerOn(to);
      return true;
    } catch (error) {
      if (this.signal?.aborted) throw error;
      logger.warn(`The fallback model ${to.model} failed too: ${getErrorMessage(error)}`);
      return false;
    }
  }

  /** Begins anew as often as it makes sense. All attempts count together. */
  private async *answerOn(route: ModelRoute): AsyncGenerator<ChatEvent, void, void> {
    const budget: RetryBudget = { attempts: 0 };
    let previousFailure: unknown;
    let faults = 0;
    for (;;) {
      try {
        const isLastTry = faults === MAX_ATTEMPTS_AFTER_FAULTS;
        yield* this.receiveAnswer(route, budget, previousFailure, isLastTry);
        return;
      } catch (error) {
        previousFailure = undefined;
        if (this.signal?.aborted) throw error;
        const { kind } = classifyStreamError(error);
        if (error instanceof InvalidStreamError) {
          faults++;
          this.logFault(error, faults, route);
          if (faults > MAX_ATTEMPTS_AFTER_FAULTS) throw error;
          yield this.startAnew();
        } else if (kind === 'context_length' || kind === 'payload_too_large') {
          if (!this.promptSize.canReduceOnceMore) throw error;
          if (this.continuation || this.received.length > 0) yield this.startAnew();
          yield* this.promptSize.reduceAfterRefusal(route, kind, error);
        } else if (this.isStreaming) {
          // The retry loop judges it, and waits or gives up.
          previousFailure = error;
        } else throw error;
      }
    }
  }

  /** One answer from beginning to end, with the pieces that continue it where it was cut. */
  private async *receiveAnswer(
    route: ModelRoute,
    budget: RetryBudget,
    previousFailure: unknown,
    isLastTry: boolean,
  ): AsyncGenerator<ChatEvent, void, void> {
    let end = yield* this.receiveStream(route, budget, previousFailure, isLastTry);
    for (let round = 0; round < MAX_RECOVERY_ROUNDS && this.isWorthContinuing(end); round++) {
      this.prepareContinuation(route);
      yield { type: 'retry', isContinuation: true };
      end = yield* this.receiveStream(route, budget, undefined, isLastTry);
      this.joinContinuation(this.received);
    }
    const isCut = end.finishReason === FinishReason.MAX_TOKENS;
    if (isCut && !this.continuation && !holdsAnswer(this.received)) {
      // The same request would end in the same way, and silence would look like an answer.
      throw new Error(CUT_WHILE_THINKING);
    }
    yield* this.finish(route);
  }

  private async *receiveStream(
    route: ModelRoute,
    budget: RetryBudget,
    previousFailure: unknown,
    isLastTry: boolean,
  ): AsyncGenerator<ChatEvent, StreamEnd, void> {
    const responses = yield* this.openStream(route, budget, previousFailure);
    const usedIds = this.chat.getUsedToolCallIds();
    const ids = new ToolCallIdNormalizer(usedIds);
    let finishReason: FinishReason | undefined;
    // Whether a call is whole shows at the end of the answer, so calls and what follows them wait.
    const held: GenerateContentResponse[] = [];

    for await (const raw of responses) {
      this.signal?.throwIfAborted();
      // An id that was used before will be another one.
      const begun = getToolCallPreparations(raw).filter(({ callId }) => !usedIds.has(callId));
      if (begun.length > 0) yield { type: 'calls_begun', value: begun };
      if (!isValidResponse(raw)) continue;
      const response = ids.normalize(raw);
      finishReason = response.candidates?.[0]?.finishReason ?? finishReason;
      this.noteUsage(response.usageMetadata);
      if (held.length > 0 || hasFunctionCalls(response)) held.push(response);
      else yield* this.handOn(response);
    }

    const parts = [...this.received, ...held.flatMap(getParts)];
    const isContinuation = this.continuation !== undefined;
    const mayLackFinishReason = isLastTry || routesWithoutFinishReason.has(route.key);
    const fault = findStreamFault({ parts, finishReason, isContinuation, mayLackFinishReason });
    if (fault) throw fault;
    if (finishReason) routesWithoutFinishReason.delete(route.key);
    else routesWithoutFinishReason.add(route.key);

    const isCut = finishReason === FinishReason.MAX_TOKENS;
    for (const response of held) yield* this.handOn(isCut ? markCalls(response) : response);
    yield* this.releaseHeldText();
    this.isStreaming = false;
    return { finishReason };
  }

  private async *openStream(
    route: ModelRoute,
    budget: RetryBudget,
    previousFailure: unknown,
  ): AsyncGenerator<RetryEvent, AsyncIterable<GenerateContentResponse>, void> {
    this.isStreaming = false;
    const { chat, promptId, signal } = this;
    const ask = async () => {
      const request = this.buildRequest(route);
      const responses = await route.contentGenerator.generateContentStream(request, promptId);
      return rejectDegradedPlaceholderResponse(responses);
    };
    const { model, authType } = route;
    const options = { config: chat.config, model, authType, promptId, signal, budget };
    const attempts = attemptModelCall(() => openVisibleStream(ask), {
      ...options,
      previousFailure,
    });
    for (;;) {
      const step = await attempts.next();
      if (step.done) {
        this.isStreaming = true;
        return step.value;
      }
      // What broke off after it was shown is dropped only now: without another attempt it stays.
      if (previousFailure !== undefined) this.takeBack();
      const isContinuation = this.continuation !== undefined;
      yield { type: 'retry', isContinuation, retryInfo: step.value };
    }
  }

  private buildRequest({ model }: ModelRoute): GenerateContentRequest {
    return {
      model,
      contents: buildRequestContents(this.chat.history),
      config: { ...this.chat.generationConfig, ...this.request.config },
    };
  }

  private *handOn(response: GenerateContentResponse): Generator<ChatEvent, void, void> {
    const parts = getParts(response);
    const shown = this.continuation ? parts.flatMap(part => this.filterRepetition(part)) : parts;
    const rest = response.candidates?.[0]?.finishReason && this.continuation?.text.end();
    if (rest) shown.push({ text: rest });
    for (const part of parts) appendAnswerPart(this.received, part);
    const isUnchanged =
      shown.length === parts.length && shown.every((part, at) => part === parts[at]);
    const value = isUnchanged ? response : withParts(response, shown);
    if (isValidResponse(value)) yield { type: 'chunk', value };
  }

  private filterRepetition(part: Part): Part[] {
    const { text } = this.continuation!;
    if (text.isDecided) return [part];
    if (part.text === undefined || part.thought) {
      const rest = text.end();
      return rest ? [{ text: rest }, part] : [part];
    }
    // A signature ends the run of text that is compared.
    const isEnd = part.thoughtSignature !== undefined;
    const fresh = text.push(part.text) + (isEnd ? text.end() : '');
    return fresh || isEnd ? [{ ...part, text: fresh }] : [];
  }

  private *releaseHeldText(): Generator<ChatEvent, void, void> {
    const text = this.continuation?.text.end();
    if (!text) return;
    const content: Content = { role: 'model', parts: [{ text }] };
    yield { type: 'chunk', value: { candidates: [{ content }] } };
  }

  private noteUsage(usage: UsageMetadata | undefined): void {
    if (!usage) return;
    this.usage = usage;
    if (usage.promptTokenCount) {
      this.chat.telemetryService?.setLastPromptTokenCount(usage.promptTokenCount);
    }
  }

  // Answers that were cut at the output limit

  private isWorthContinuing({ finishReason }: StreamEnd): boolean {
    const hasCalls = this.received.some(part => part.functionCall);
    const isCut = finishReason === FinishReason.MAX_TOKENS;
    return isCut && !hasCalls && joinAnswerText(this.received).trim() !== '';
  }

  private prepareContinuation(route: ModelRoute): void {
    const { chat } = this;
    if (!this.continuation) chat.pushPartialAssistantTurn(this.received, route, this.request);
    const text = getLastText(chat.getPartialAnswerParts());
    const message = buildRecoveryMessageFromText(OUTPUT_RECOVERY_MESSAGE, text);
    const prompt: Content = { role: 'user', parts: [{ text: message }] };
    chat.history.push(prompt);
    this.continuation = { prompt, text: new ContinuationText(text) };
    this.received = [];
  }

  /** Makes one turn of both pieces at once, so that the next piece is compared with the whole text. */
  private joinContinuation(parts: Part[]): void {
    const { chat, continuation } = this;
    const isLast = chat.history.at(-1) === continuation?.prompt;
    if (parts.length > 0 && isLast) {
      chat.history.push({ role: 'model', parts });
      chat.coalesceRecoveryPairs(1);
    } else this.removeContinuationPrompt();
  }

  private removeContinuationPrompt(): void {
    const { history } = this.chat;
    const index = this.continuation ? history.lastIndexOf(this.continuation.prompt) : -1;
    if (index >= 0) history.splice(index, 1);
  }

  // Beginning anew

  private startAnew(): RetryEvent {
    this.takeBack();
    return { type: 'retry', isContinuation: false };
  }

  private takeBack(): void {
    this.removeContinuationPrompt();
    this.chat.popPendingPartialAssistantTurn();
    this.continuation = undefined;
    this.received = [];
    this.usage = undefined;
  }

  private logFault(fault: InvalidStreamError, count: number, { model }: ModelRoute): void {
    const { config } = this.chat;
    reportSafely(() => {
      if (count > MAX_ATTEMPTS_AFTER_FAULTS) {
        logContentRetryFailure(config, new ContentRetryFailureEvent(count, fault.type, model));
      } else logContentRetry(config, new ContentRetryEvent(count, fault.type, 0, model));
    });
  }

  // The end

  private *finish(route: ModelRoute): Generator<ChatEvent, void, void> {
    const { chat } = this;
    const parts = this.continuation ? chat.getPartialAnswerParts() : this.received;
    const hasCalls = parts.some(part => part.functionCall);
    // Signed text has to go back as it came, so nothing is taken out of it.
    const text = joinAnswerText(parts.filter(isValidNonThoughtTextPart));
    const recovery = hasCalls ? undefined : tryRecoverXmlToolCalls(text);
    if (!recovery?.recovered) {
      this.commit(parts, route);
      return;
    }
    const calls = recovery.functionCallParts;
    this.logSanitizedMarkup(calls.length, route);
    this.commit([...replaceText(parts, recovery.remainingText), ...calls], route);
    const value = withParts({ candidates: [{ finishReason: FinishReason.STOP }] }, calls);
    yield { type: 'chunk', value };
  }

  private logSanitizedMarkup(toolCallCount: number, { model }: ModelRoute): void {
    const { chat, promptId } = this;
    const details = { model, promptId, tagName: 'invoke', toolCallCount };
    reportSafely(() =>
      logProtocolTagSanitized(chat.config, new ProtocolTagSanitizedEvent(details)),
    );
  }

  private commit(parts: Part[], route: ModelRoute): void {
    this.isCommitted = true;
    this.chat.commitAssistantTurn(parts, route, this.request, this.usage);
  }

  /** The model's turn is what people have read of it. A call that was not handed on never was. */
  private keepWhatWasShown(route: ModelRoute | undefined): void {
    const { chat, continuation } = this;
    const text = joinAnswerText(this.received);
    if (continuation) this.joinContinuation(continuation.text.isDecided && text ? [{ text }] : []);
    const shown = continuation ? joinAnswerText(chat.getPartialAnswerParts()) : text;
    if (route && shown.trim() !== '') this.commit([{ text: shown }], route);
  }

  private async report(error: unknown): Promise<void> {
    await this.chat.maybeIncludeSchemaDepthContext(error);
    await reportError(
      error,
      'Error when talking to the model',
      buildApiErrorReportContext(this.chat, this.message),
      'chat',
      { contextAlreadySummarized: true },
    );
  }
}

/** As opposed to an error that is never tried again: another model would not mend that. */
function haveRetriesFailed(error: unknown): boolean {
  return (
    error instanceof InvalidStreamError || (isWorthRetrying(error) && !isQuotaExhausted(error))
  );
}

/**
 * Some servers never give a reason. Once that is known, their answers count at once and not only
 * after the last attempt.
 */
const routesWithoutFinishReason = new Set<string>();

const logger = createDebugLogger('CHAT');

function markCalls(response: GenerateContentResponse): GenerateContentResponse {
  const parts = getParts(response).map(part => {
    const { functionCall } = part;
    return functionCall
      ? { ...part, functionCall: { ...functionCall, wasOutputTruncated: true } }
      : part;
  });
  return withParts(response, parts);
}

/** The text that a continuation will be joined to. */
function getLastText(parts: readonly Part[]): string {
  return parts.findLast(part => part.text !== undefined && !part.thought)?.text ?? '';
}

/** The text goes where the first one stood. */
function replaceText(parts: readonly Part[], text: string): Part[] {
  const first = parts.findIndex(isValidNonThoughtTextPart);
  return parts.flatMap((part, index) => {
    if (!isValidNonThoughtTextPart(part)) return [part];
    return index === first && text ? [{ text }] : [];
  });
}
