/*
 * Passes model requests on to another generator and reports them to telemetry logs, a span and,
 * when enabled, a capture of the interaction. One ModelCall per generated answer holds the state
 * its reports share: it is created before the request goes out, filled by each response or chunk,
 * and then either finished or failed. A stream is settled by the generator that watches it, not by
 * the method that opened it. Errors are redacted before they are reported or thrown on, and
 * embedding requests get only that redaction.
 */
import type { SessionValues } from '../../config/values.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { redactLogCredentials } from '../../log/logRedaction.ts';
import { tokenLimit } from '../../models/tokenLimits.ts';
import {
  type SubagentIdentity,
  subagentIdentityContext,
  subagentNameContext,
} from '../../runtime/asyncContexts.ts';
import {
  ApiErrorEvent,
  ApiRequestEvent,
  ApiResponseEvent,
} from '../../telemetry/events/conversationEvents.ts';
import { type ModelCallSpan, startModelCall } from '../../telemetry/genAi/reporters.ts';
import { logApiError, logApiRequest, logApiResponse } from '../../telemetry/modelRequestLoggers.ts';
import { isTelemetrySdkInitialized } from '../../telemetry/sdk/telemetrySdk.ts';
import type { TelemetryConfig } from '../../telemetry/telemetryConfig.ts';
import type { ContextUsageSnapshot } from '../../telemetry/tracing/modelCallSpan.ts';
import {
  getErrorMessage,
  getErrorStatus,
  getErrorType,
  isAbortError,
} from '../../utils/errors/errors.ts';
import { cutTextStart } from '../../utils/text/formatters.ts';
import type {
  ContentGenerator,
  EmbedContentRequest,
  EmbedContentResponse,
  GenerateContentRequest,
  GenerateContentResponse,
  UsageMetadata,
} from '../contentGenerator/contentGenerator.ts';
import type { ContentGeneratorConfig } from '../contentGenerator/contentGeneratorConfig.ts';
import { PROMPT_MARK } from '../conversation/promptIds.ts';
import { redactRequestError } from '../transport/proxyRedaction.ts';
import { CapturedAnswer, type CaptureSession, InteractionCapture } from './captureSession.ts';
import { type ContextUsageHost, createContextUsageSnapshot } from './contextUsage.ts';
import {
  resolveGenAiOperationName,
  resolveGenAiOutputType,
  resolveGenAiProviderName,
} from './genAiNames.ts';
import {
  isUserVisiblePart,
  orderedFinishReasons,
  ResponseText,
  usageSpanMetadata,
} from './loggedContents.ts';

export type LoggingHost = TelemetryConfig & ContextUsageHost & Pick<SessionValues, 'getTargetDir'>;

/**
 * Stands around every generator and reports what it does. Reporting changes no request and no
 * answer, and its failures stay here.
 */
export class LoggingContentGenerator implements ContentGenerator {
  private readonly wrapped: ContentGenerator;
  private readonly config: LoggingHost;
  private readonly generatorConfig: ContentGeneratorConfig;
  private readonly genAiProviderName: string;
  private readonly genAiOperationName: string;
  /**
   * Undefined unless OpenAI logging is enabled. Calls then carry no capture session, and the
   * wrapping and writing that depend on one are skipped.
   */
  private readonly capture: InteractionCapture | undefined;

  constructor(
    wrapped: ContentGenerator,
    config: LoggingHost,
    generatorConfig: ContentGeneratorConfig,
  ) {
    this.wrapped = wrapped;
    this.config = config;
    this.generatorConfig = generatorConfig;
    // The provider and operation names are worked out once, so a later change of the environment
    // variable does not reach this instance.
    this.genAiProviderName = resolveGenAiProviderName(
      generatorConfig,
      process.env['LUMERI_PROXY_BASE_URL'],
    );
    this.genAiOperationName = resolveGenAiOperationName(generatorConfig.authType);
    this.capture = generatorConfig.enableOpenAILogging
      ? new InteractionCapture(generatorConfig, config.getTargetDir())
      : undefined;
  }

  async generateContent(
    request: GenerateContentRequest,
    userPromptId: string,
  ): Promise<GenerateContentResponse> {
    const call = this.startCall(request, userPromptId, false);
    try {
      const response = await call.run(() => this.wrapped.generateContent(request, userPromptId));
      // Must come before finishCall, which reports the id, usage, finish reasons and text that
      // this step stores in the call.
      call.receive(response);
      // The first token came together with the last.
      call.timeToFirstTokenMs = undefined;
      this.finishCall(call);
      return response;
    } catch (error) {
      throw this.failCall(call, error);
    }
  }

  /**
   * Failures while the stream is being opened are handled here, those while it is being read in
   * watch. Nothing is reported as finished at this point, since no chunk has arrived yet.
   */
  async generateContentStream(
    request: GenerateContentRequest,
    userPromptId: string,
  ): Promise<AsyncIterable<GenerateContentResponse>> {
    const call = this.startCall(request, userPromptId, true);
    try {
      const stream = await call.run(() =>
        this.wrapped.generateContentStream(request, userPromptId),
      );
      // The run above covers only the opening. Chunks are pulled later, in the context of the
      // reader, so each pull has to be put back into the span.
      return this.watch(call, bindAsyncGeneratorToContext(stream, call.span));
    } catch (error) {
      throw this.failCall(call, error);
    }
  }

  async embedContent(request: EmbedContentRequest): Promise<EmbedContentResponse> {
    try {
      return await this.wrapped.embedContent(request);
    } catch (error) {
      throw redactRequestError(error, this.generatorConfig.apiKey);
    }
  }

  /**
   * Gives undefined instead of throwing, so a request goes out even when its context cannot be
   * measured. The lookup of the token limit stands inside the try for the same reason.
   */
  snapshotContextUsage(
    request: GenerateContentRequest,
    isInternal: boolean,
  ): ContextUsageSnapshot | undefined {
    if (isInternal || !isTelemetrySdkInitialized()) return undefined;
    const { contextWindowSize, model } = this.generatorConfig;
    try {
      const windowSize = contextWindowSize ?? tokenLimit(model);
      return createContextUsageSnapshot(request, this.config, windowSize);
    } catch (error) {
      debugLogger.warn(`Failed to snapshot context usage: ${getErrorMessage(error)}`);
      return undefined;
    }
  }

  private async *watch(
    call: ModelCall,
    stream: AsyncIterable<GenerateContentResponse>,
  ): AsyncGenerator<GenerateContentResponse> {
    // Tells the three endings apart: read to the end, failed, or left by the reader. Only the last
    // reaches the finally block with this still false, and there the span is closed with or
    // without a full report.
    let isSettled = false;
    try {
      for await (const chunk of stream) {
        // Recorded before the chunk is handed out: a reader that stops at this chunk never resumes
        // the loop, yet its usage is then already known to the finally block.
        call.receive(chunk);
        yield chunk;
      }
      // Set before the report, so that the finally block does not settle the call a second time if
      // finishCall throws.
      isSettled = true;
      this.finishCall(call);
    } catch (error) {
      isSettled = true;
      throw this.failCall(call, error);
    } finally {
      // A reader that stops has ended the request; without its usage there is nothing to count.
      if (!isSettled && call.usage) this.finishCall(call);
      else if (!isSettled) call.span?.end({});
    }
  }

  private startCall(
    request: GenerateContentRequest,
    promptId: string,
    streaming: boolean,
  ): ModelCall {
    const { authType } = this.generatorConfig;
    const session = this.capture?.startCaptureSession();
    const span = startModelCall({
      provider: this.genAiProviderName,
      operation: this.genAiOperationName,
      outputType: resolveGenAiOutputType(authType, request.config),
      model: request.model,
      promptId,
      streaming,
      // Other ids belong to questions of the program itself.
      contextUsage: this.snapshotContextUsage(request, !promptId.includes(PROMPT_MARK)),
    });
    // The clock of the call starts with this object, so the time spent on the context snapshot is
    // not part of its duration. The request is logged only afterwards, because its event is sent
    // from inside the span.
    const call = new ModelCall(request, promptId, this.config.getSessionId(), span, session);
    this.safelyLogApiRequest(call);
    return call;
  }

  /**
   * The span is ended last, since the response event before it is still logged within it.
   */
  private finishCall(call: ModelCall): void {
    const { request, promptId, answer, usage } = call;
    this.safelyLogApiResponse(call);
    if (call.session) {
      const response = answer?.response;
      // Not awaited: the answer goes back to the caller without waiting for the capture to be
      // written.
      void this.capture?.logOpenAIInteraction(call.session, request, promptId, { response });
    }
    call.span?.end({
      responseId: call.responseId,
      responseModel: call.responseModel,
      usage: usageSpanMetadata(usage),
      finishReasons: call.finishReasons,
      timeToFirstTokenMs: call.timeToFirstTokenMs,
    });
  }

  /** Gives the error to throw. */
  private failCall(call: ModelCall, failure: unknown): unknown {
    const { request, promptId } = call;
    // Redacted first, so that the log, the capture, the span and the caller all get the same
    // cleaned error and none sees the original.
    const error = redactRequestError(failure, this.generatorConfig.apiKey);
    this.safelyLogApiError(call, error);
    if (call.session) {
      void this.capture?.logOpenAIInteraction(call.session, request, promptId, { error });
    }
    call.span?.end({ error });
    return error;
  }

  private safelyLogApiRequest(call: ModelCall): void {
    // Only the log reads this event, and its text is the whole conversation.
    if (!isTelemetrySdkInitialized()) return;
    const { request, promptId, sessionId, subagentName } = call;
    // Building the text belongs inside the try as well: JSON.stringify throws on cycles and BigInt
    // values, which then costs only the log entry. With prompt logging off the event is still
    // sent, without its text.
    try {
      // What is new stands at the end. The records of earlier requests hold the rest.
      const text = this.config.getTelemetryLogPromptsEnabled()
        ? cutTextStart(JSON.stringify(request.contents), MAX_REQUEST_TEXT_LENGTH)
        : undefined;
      const event = new ApiRequestEvent(request.model, promptId, text, subagentName);
      call.inSpan(() => logApiRequest(this.config, event, sessionId));
    } catch (error) {
      debugLogger.warn('Failed to log API request:', error);
    }
  }

  /**
   * Unlike the request event, this one is also passed on when the telemetry SDK is not
   * initialized. The answer's text is included only if prompts may be logged.
   */
  private safelyLogApiResponse(call: ModelCall): void {
    try {
      const event = new ApiResponseEvent(
        call.responseId,
        call.request.model,
        call.durationMs,
        call.promptId,
        this.generatorConfig.authType,
        call.usage,
        this.config.getTelemetryLogPromptsEnabled() ? call.text.text : undefined,
        call.subagentName,
        call.timeToFirstTokenMs,
      );
      call.inSpan(() => logApiResponse(this.config, event, call.sessionId, call.subagent));
    } catch (error) {
      debugLogger.warn('Failed to log API response:', error);
    }
  }

  private safelyLogApiError(call: ModelCall, error: unknown): void {
    // Both conditions are needed: an abort error counts as cancelled by the caller only if the
    // request's own signal has fired. The capture and the span still receive the error, as
    // failCall goes on after this return.
    if (call.request.config?.abortSignal?.aborted && isAbortError(error)) return;
    try {
      // An id found on the error is preferred to one from an earlier chunk of the same answer.
      const event = new ApiErrorEvent({
        responseId: findRequestId(error) ?? call.responseId,
        model: call.request.model,
        durationMs: call.durationMs,
        promptId: call.promptId,
        authType: this.generatorConfig.authType,
        errorMessage: redactLogCredentials(getErrorMessage(error)),
        errorType: getErrorType(error),
        statusCode: getErrorStatus(error),
        subagentName: call.subagentName,
      });
      call.inSpan(() => logApiError(this.config, event, call.sessionId, call.subagent));
    } catch (failure) {
      debugLogger.warn('Failed to log API error:', failure);
    }
  }
}

/** Runs each step of a sequence as part of the span that its first step belongs to. */
export function bindAsyncGeneratorToContext<T>(
  sequence: AsyncIterable<T>,
  context: Pick<ModelCallSpan, 'run'> | undefined,
): AsyncIterable<T> {
  if (!context) return sequence;
  return {
    [Symbol.asyncIterator]() {
      const steps = sequence[Symbol.asyncIterator]();
      // Passed on only if the source has them, because a consumer checks whether they exist before
      // it calls them. They are taken off the iterator here, hence the call with steps as
      // receiver.
      const { return: leave, throw: fail } = steps;
      return {
        next: () => context.run(() => steps.next()),
        ...(leave && { return: value => context.run(() => leave.call(steps, value)) }),
        ...(fail && { throw: error => context.run(() => fail.call(steps, error)) }),
      };
    },
  };
}

/** What is known of one call so far. */
class ModelCall {
  readonly request: GenerateContentRequest;
  readonly promptId: string;
  readonly sessionId: string;
  readonly span: ModelCallSpan | undefined;
  readonly session: CaptureSession | undefined;
  // Read now: the stream may be read in another context.
  readonly subagentName: string | undefined = subagentNameContext.getStore();
  readonly subagent: SubagentIdentity | undefined = subagentIdentityContext.getStore();
  readonly text = new ResponseText(MAX_RESPONSE_TEXT_LENGTH);
  /**
   * Present exactly when there is a capture session, as only the capture reads it.
   */
  readonly answer: CapturedAnswer | undefined;
  responseId: string | undefined;
  responseModel: string | undefined;
  usage: UsageMetadata | undefined;
  finishReasons: string[] | undefined;
  timeToFirstTokenMs: number | undefined;
  private readonly startedAt = performance.now();

  constructor(
    request: GenerateContentRequest,
    promptId: string,
    sessionId: string,
    span: ModelCallSpan | undefined,
    session: CaptureSession | undefined,
  ) {
    this.request = request;
    this.promptId = promptId;
    this.sessionId = sessionId;
    this.span = span;
    this.session = session;
    this.answer = session && new CapturedAnswer();
  }

  /**
   * Measured anew at each read, so it grows until the call is reported. The clock is monotonic and
   * does not jump with the system time.
   */
  get durationMs(): number {
    return Math.round(performance.now() - this.startedAt);
  }

  /**
   * For the model request itself: the capture session wraps it inside the span. Log events use
   * inSpan instead and so stay outside the capture.
   */
  run<T>(call: () => T): T {
    const { session } = this;
    return this.inSpan(session ? () => session.wrap(call) : call);
  }

  inSpan<T>(step: () => T): T {
    return this.span ? this.span.run(step) : step();
  }

  /**
   * Merges chunks by two rules: the first id and model stay, while the latest usage and finish
   * reasons win. Usage is replaced, not summed: if chunks report 10 and then 25 tokens, 25 is
   * kept, and a later chunk without usage leaves it at 25.
   */
  receive(response: GenerateContentResponse): void {
    this.responseId ??= response.responseId;
    this.responseModel ??= response.modelVersion;
    this.usage = response.usageMetadata ?? this.usage;
    this.finishReasons = orderedFinishReasons(response) ?? this.finishReasons;
    this.text.add(response);
    this.answer?.add(response);
    // Compared with undefined because a rounded time of 0 is a valid result. Chunks without a
    // user-visible part in their first candidate leave the clock running.
    if (this.timeToFirstTokenMs === undefined) {
      const parts = response.candidates?.[0]?.content?.parts ?? [];
      if (parts.some(isUserVisiblePart)) this.timeToFirstTokenMs = this.durationMs;
    }
  }
}

/**
 * These constants stand below the classes that use them, which works because they are read when a
 * call is made, after the module has been evaluated.
 */
const MAX_REQUEST_TEXT_LENGTH = 65_536;
const MAX_RESPONSE_TEXT_LENGTH = 4_096;
const debugLogger = createDebugLogger('LOGGING_CONTENT_GENERATOR');

function findRequestId(error: unknown): string | undefined {
  if (typeof error !== 'object' || error === null) return undefined;
  // The spread copies own enumerable properties only, so an id that is inherited is not found.
  // Empty or non-string ids are skipped: { requestID: '', request_id: 'r7' } gives 'r7'.
  const { requestID, request_id: requestId }: Partial<Record<string, unknown>> = { ...error };
  return [requestID, requestId].find(id => typeof id === 'string' && id !== '') as
    | string
    | undefined;
}
