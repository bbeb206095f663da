import type { ChatEvent, RetryEvent } from '../client/turnEvents.ts';
import type { Content, Part } from '../content/contentTypes.ts';
import { getToolCallPreparations } from '../content/toolCallPreparations.ts';
import {
  FinishReason,
  type GenerateContentRequest,
  type GenerateContentResponse,
  type UsageMetadata,
} from '../contentGenerator/contentGenerator.ts';
import { attemptModelCall, type RetryBudget } from '../retry/retryLoop.ts';
import { openVisibleStream } from '../retry/visibleStream.ts';
import { appendAnswerPart, joinAnswerText } from './answerParts.ts';
import type { SendRequest } from './chatTypes.ts';
import { ContinuedAnswer } from './continuedAnswer.ts';
import type { LlmChat } from './llmChat.ts';
import type { ModelRoute } from './modelRoute.ts';
import { findRefusal, RefusedAnswerError } from './refusedAnswer.ts';
import { buildRequestContents } from './requestContents.ts';
import { isValidResponse, rejectDegradedPlaceholderResponse } from './responseValidation.ts';
import { findStreamFault, holdsAnswer } from './streamFaults.ts';
import {
  callOfferedTools,
  getParts,
  hasFunctionCalls,
  ToolCallIdNormalizer,
  withParts,
} from './toolCallResponses.ts';
import { describeUnseenPictures } from './unseenPictures.ts';
import { listOfferedTools } from './writtenCalls.ts';

export interface AnswerAttempt {
  route: ModelRoute;
  /** Shared by all attempts on this route. */
  budget: RetryBudget;
  /** The answer broke off with it; the retry loop decides whether there is another one. */
  previousFailure: unknown;
  isLastTry: boolean;
}

const MAX_RECOVERY_ROUNDS = 3;

const CUT_WHILE_THINKING =
  'The model reached its output limit while it was still thinking, before it wrote an answer.';

/** One answer while it comes in, with the pieces that continue it where it was cut. */
export class IncomingAnswer {
  usage: UsageMetadata | undefined;
  /** The provider has begun to answer, so a failure is one of the stream. */
  isStreaming = false;
  private readonly chat: LlmChat;
  private readonly request: SendRequest;
  private readonly promptId: string;
  private readonly signal: AbortSignal | undefined;
  /** What was handed on of the current stream; of a continued answer, of its last piece. */
  private received: Part[] = [];
  private continuation: ContinuedAnswer | undefined;

  constructor(chat: LlmChat, request: SendRequest, promptId: string) {
    this.chat = chat;
    this.request = request;
    this.promptId = promptId;
    this.signal = request.config?.abortSignal;
  }

  get parts(): Part[] {
    return this.continuation?.parts ?? this.received;
  }

  /** The turn that the history holds already when the answer had to be continued. */
  get storedTurn(): Content | undefined {
    return this.continuation?.turn;
  }

  get isEmpty(): boolean {
    return !this.continuation && this.received.length === 0;
  }

  async *receive(attempt: AnswerAttempt): AsyncGenerator<ChatEvent, void, void> {
    let finishReason = yield* this.receiveStream(attempt);
    for (let round = 0; round < MAX_RECOVERY_ROUNDS; round++) {
      if (!this.isWorthContinuing(finishReason)) break;
      this.continuation ??= new ContinuedAnswer(this.chat, this.received);
      this.continuation.askForRest();
      this.received = [];
      yield { type: 'retry', isContinuation: true };
      finishReason = yield* this.receiveStream({ ...attempt, previousFailure: undefined });
      this.continuation.join(this.received);
    }
    const isCut = finishReason === FinishReason.MAX_TOKENS;
    if (isCut && !this.continuation && !holdsAnswer(this.received)) {
      // The same request would end in the same way, and silence would look like an answer.
      throw new Error(CUT_WHILE_THINKING);
    }
  }

  takeBack(): void {
    this.continuation?.remove();
    this.continuation = undefined;
    this.received = [];
    this.usage = undefined;
  }

  /** What people have read of an answer that ends here. A call that was not handed on never was. */
  closeEarly(): string {
    const { continuation } = this;
    const text = joinAnswerText(this.received);
    continuation?.join(continuation.isShown && text ? [{ text }] : []);
    return continuation ? joinAnswerText(continuation.parts) : text;
  }

  private isWorthContinuing(finishReason: FinishReason | undefined): boolean {
    const hasCalls = this.received.some(part => part.functionCall);
    const isCut = finishReason === FinishReason.MAX_TOKENS;
    return isCut && !hasCalls && joinAnswerText(this.received).trim() !== '';
  }

  private async *receiveStream(
    attempt: AnswerAttempt,
  ): AsyncGenerator<ChatEvent, FinishReason | undefined, void> {
    const responses = yield* this.openStream(attempt);
    const usedIds = this.chat.getUsedToolCallIds();
    const ids = new ToolCallIdNormalizer(usedIds);
    const offeredTools = this.listOfferedTools();
    let finishReason: FinishReason | undefined;
    let refusal: string | undefined;
    let isBrokenOff = false;
    // Whether a call is whole shows at the end of the answer, so calls and what follows them wait.
    const held: GenerateContentResponse[] = [];

    for await (const raw of responses) {
      this.signal?.throwIfAborted();
      // An id that was used before will be another one.
      const begun = getToolCallPreparations(raw).filter(({ callId }) => !usedIds.has(callId));
      refusal = findRefusal(raw) ?? refusal;
      isBrokenOff ||= raw.isBrokenOff === true;
      if (isValidResponse(raw)) {
        const response = callOfferedTools(ids.normalize(raw), offeredTools);
        finishReason = response.candidates?.[0]?.finishReason ?? finishReason;
        this.noteUsage(response.usageMetadata);
        if (held.length > 0 || hasFunctionCalls(response)) held.push(response);
        else yield* this.handOn(response);
      }
      // Some servers send the last words and the call in one chunk, and the words stand first.
      if (begun.length > 0) yield { type: 'calls_begun', value: begun };
    }

    if (refusal) {
      // What was said before it stays, and asking again would bring the same.
      this.isStreaming = false;
      throw new RefusedAnswerError(refusal);
    }
    const { route, isLastTry } = attempt;
    const parts = [...this.received, ...held.flatMap(getParts)];
    const isContinuation = this.continuation !== undefined;
    const hasCalls = parts.some(part => part.functionCall);
    // A connection that ends without any end mark was cut, whatever the server leaves out otherwise.
    const isExpected = !hasCalls && (isBrokenOff || routesWithFinishReason.has(route.key));
    const mayLackFinishReason =
      !isExpected && (isLastTry || routesWithoutFinishReason.has(route.key));
    const fault = findStreamFault({
      parts,
      finishReason,
      isContinuation,
      mayLackFinishReason,
      offeredTools,
    });
    if (fault) throw fault;
    if (finishReason) routesWithoutFinishReason.delete(route.key);
    else routesWithoutFinishReason.add(route.key);

    const isCut = finishReason === FinishReason.MAX_TOKENS;
    // Half a call counts as cut, whatever the provider has said.
    if (finishReason && !isCut) routesWithFinishReason.add(route.key);

    for (const response of held) yield* this.handOn(isCut ? markCalls(response) : response);
    yield* this.releaseHeldText();
    this.isStreaming = false;
    return finishReason;
  }

  private async *openStream({
    route,
    budget,
    previousFailure,
  }: AnswerAttempt): AsyncGenerator<RetryEvent, AsyncIterable<GenerateContentResponse>, void> {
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

  listOfferedTools(): ReadonlySet<string> {
    return listOfferedTools({ ...this.chat.generationConfig, ...this.request.config });
  }

  private buildRequest(route: ModelRoute): GenerateContentRequest {
    const contents = buildRequestContents(this.chat.history);
    return {
      model: route.model,
      contents: describeUnseenPictures(contents, this.chat.config, route),
      config: { ...this.chat.generationConfig, ...this.request.config },
    };
  }

  private *handOn(response: GenerateContentResponse): Generator<ChatEvent, void, void> {
    const parts = getParts(response);
    const { continuation } = this;
    const shown = continuation ? parts.flatMap(part => continuation.filterRepetition(part)) : parts;
    const rest = response.candidates?.[0]?.finishReason && continuation?.takeHeldText();
    if (rest) shown.push({ text: rest });
    for (const part of parts) appendAnswerPart(this.received, part);
    const isUnchanged =
      shown.length === parts.length && shown.every((part, at) => part === parts[at]);
    const value = isUnchanged ? response : withParts(response, shown);
    if (isValidResponse(value)) yield { type: 'chunk', value };
  }

  private *releaseHeldText(): Generator<ChatEvent, void, void> {
    const text = this.continuation?.takeHeldText();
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
}

/**
 * Some servers never give a reason. Once that is known, their answers count at once and not only
 * after the last attempt.
 */
const routesWithoutFinishReason = new Set<string>();

/**
 * These have given a reason before. An answer in words without one was cut off on its way, however
 * often that happens: a proxy may end each connection after a minute. Some servers leave it out with calls.
 */
const routesWithFinishReason = new Set<string>();

function markCalls(response: GenerateContentResponse): GenerateContentResponse {
  const parts = getParts(response).map(part => {
    const { functionCall } = part;
    return functionCall
      ? { ...part, functionCall: { ...functionCall, wasOutputTruncated: true } }
      : part;
  });
  return withParts(response, parts);
}
