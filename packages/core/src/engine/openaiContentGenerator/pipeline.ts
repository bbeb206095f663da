/*
 * Sends a request to the endpoint and converts what comes back, either whole or as a stream. Both
 * ways run inside one loop that builds the wire request, hands it to a callback and, if the
 * endpoint refused something that can be left out, notes the refusal and builds the request again.
 * These notes belong to the pipeline rather than to the request, so later requests start out
 * adapted. Each request has its own abort link, tied to the caller's signal, which the guard over
 * the answer uses to enforce the time limits.
 */
import { OpenAI } from 'openai/client';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { requestCaptureContext } from '../../runtime/asyncContexts.ts';
import {
  type GenAiAttempt,
  reportOpenAiChunk,
  reportOpenAiRequest,
  reportOpenAiResponse,
} from '../../telemetry/genAi/reporters.ts';
import { parseJsonObject } from '../../utils/json/parseJson.ts';
import { sanitizeLogText } from '../../utils/text/sanitizeText.ts';
import type {
  GenerateContentRequest,
  GenerateContentResponse,
} from '../contentGenerator/contentGenerator.ts';
import type { ContentGeneratorConfig } from '../contentGenerator/contentGeneratorConfig.ts';
import { resolveStreamLimits, StreamGuard } from '../contentGenerator/streamGuards.ts';
import { summarizeOpenAIWireRequest } from '../loggingContentGenerator/wireSummary.ts';
import { openVisibleStream } from '../retry/visibleStream.ts';
import { readWholeAnswer } from '../transport/answerLimits.ts';
import { LinkedAbort } from '../transport/linkedAbort.ts';
import { RequestTimeoutError } from '../transport/requestTimeout.ts';
import { readServerSentEvents, type ServerSentEvent } from '../transport/sseReader.ts';
import { findMediaKeys } from './mediaParts.ts';
import type { DefaultOpenAICompatibleProvider } from './provider/defaultProvider.ts';
import { stripReasoningContent } from './provider/messageAdaptations.ts';
import { isOfficialOpenAIEndpoint } from './provider/providerHosts.ts';
import { findErrorDetails, ProviderError } from './providerError.ts';
import { createRequestContext, type RequestContext } from './requestContext.ts';
import { convertLlmRequestToOpenAI, toContents } from './requestConversion.ts';
import { convertOpenAIResponseToLlm, createThinkingParser } from './responseConversion.ts';
import { buildResponseFormat, type ResponseFormat } from './responseFormat.ts';
import { StreamedAnswer } from './streamedAnswer.ts';
import { convertLlmToolsToOpenAI } from './toolConversion.ts';
import {
  applyConfiguredReasoningEffort,
  buildSamplingValues,
  buildThinkingOffFields,
  isMediaRefusal,
  isRequiredThinkingError,
  isThinkingOff,
  isThoughtsRefusal,
  wireRequestHasMediaContent,
} from './wireRequest.ts';
import type { WireCompletion, WireRequest } from './wireTypes.ts';

export interface PipelineConfig {
  contentGeneratorConfig: ContentGeneratorConfig;
  provider: DefaultOpenAICompatibleProvider;
}

/**
 * One try at a request. It may be called several times for the same request, each time with a
 * newly built wire request and context, so it should carry nothing over from a failed try.
 */
type Call<T> = (
  wireRequest: WireRequest,
  context: RequestContext,
  attempt: GenAiAttempt | undefined,
) => Promise<T>;

/** Carries one request to an endpoint and its answer back. Requests may run side by side. */
export class ContentGenerationPipeline {
  readonly client: OpenAI;
  readonly streamIdleTimeoutMs: number;
  readonly streamMaxLifetimeMs: number;
  private readonly config: ContentGeneratorConfig;
  private readonly provider: DefaultOpenAICompatibleProvider;
  /** What the endpoint has refused once. Asking again would cost a failed request each time. */
  private readonly refused = new Set<Refusal>();
  /** Only these: one picture may be broken or too large where others are welcome. */
  private readonly refusedMedia = new Set<string>();

  constructor({ contentGeneratorConfig, provider }: PipelineConfig) {
    this.config = contentGeneratorConfig;
    this.provider = provider;
    this.client = provider.buildClient();
    const limits = resolveStreamLimits(contentGeneratorConfig);
    this.streamIdleTimeoutMs = limits.idleMs;
    this.streamMaxLifetimeMs = limits.maxLifetimeMs;
  }

  async execute(
    request: GenerateContentRequest,
    userPromptId: string,
  ): Promise<GenerateContentResponse> {
    // One link serves all tries of this request, unlike in `executeStream`, where every try has
    // its own.
    const abort = new LinkedAbort(request.config?.abortSignal);
    try {
      return await this.executeWithErrorHandling(
        request,
        userPromptId,
        false,
        async (wireRequest, context, attempt) => {
          const response = await this.send(wireRequest, abort);
          const text = await readWholeAnswer(response, this.createGuard(abort));
          const completion = readCompletion(text, response);
          reportOpenAiResponse(attempt, completion);
          return convertOpenAIResponseToLlm(completion, context);
        },
      );
    } finally {
      // The answer has been read in full or has failed by now, so nothing may outlive this call.
      // The link to the caller's signal is dropped first, then whatever is still open is ended.
      abort.unlink();
      abort.abort();
    }
  }

  /** The answer has begun when this returns: some endpoints refuse a request only in its stream. */
  executeStream(
    request: GenerateContentRequest,
    userPromptId: string,
  ): Promise<AsyncIterable<GenerateContentResponse>> {
    return this.executeWithErrorHandling(
      request,
      userPromptId,
      true,
      async (wireRequest, context, attempt) => {
        // The link has to outlive this callback when it succeeds, because the caller goes on
        // reading. `readStream` then drops it at its end; the `catch` below does so for a try that
        // failed before.
        const abort = new LinkedAbort(request.config?.abortSignal);
        try {
          const response = await this.send(wireRequest, abort);
          // An error up to this point reaches the loop in `executeWithErrorHandling`, which can
          // still adapt the request. A later one goes to whoever reads the stream, since pieces
          // already handed out can't be taken back.
          return await openVisibleStream(async () =>
            this.readStream(response, context, attempt, abort),
          );
        } catch (error) {
          abort.unlink();
          throw error;
        }
      },
    );
  }

  /** Tries again at once, without what the endpoint has refused, when that is why it failed. */
  async executeWithErrorHandling<T>(
    request: GenerateContentRequest,
    userPromptId: string,
    streaming: boolean,
    call: Call<T>,
  ): Promise<T> {
    // Bounds the loop. Each kind of refusal is answered once per request, so with three kinds
    // there are at most four tries.
    const adaptations = new Set<Refusal>();
    for (;;) {
      // Both are built anew in each round, because `refused` and `refusedMedia` take effect while
      // building. A streaming context also gets a new parser for thinking tags, free of remains
      // from the failed try.
      const context = this.createContext(request, streaming);
      const wireRequest = await this.buildWireRequest(request, context, userPromptId, streaming);
      const attempt = reportOpenAiRequest(wireRequest);
      requestCaptureContext.getStore()?.(wireRequest);
      try {
        // The `await` matters: without it a rejected promise would be returned past the `catch`,
        // and no refusal would be noticed.
        return await call(wireRequest, context, attempt);
      } catch (error) {
        debugLogger.debug('Request failed:', summarizeOpenAIWireRequest(wireRequest));
        const refusal = findRefusal(error, wireRequest);
        // Compared with this request's own set and not with `refused`. A request running alongside
        // may have noted the same refusal after this one was built, and this one still needs its
        // second try.
        if (!refusal || adaptations.has(refusal)) throw error;
        adaptations.add(refusal);
        // A refused switch or refused thoughts count for everything that this pipeline sends from
        // now on. For media, all items of the request are marked, as the error isn't asked which
        // of them was at fault; they go out as text notes later too, while other media are still
        // sent.
        if (refusal !== 'media') this.refused.add(refusal);
        else
          for (const key of findMediaKeys(toContents(request.contents))) this.refusedMedia.add(key);
      }
    }
  }

  buildResponseFormat(request: GenerateContentRequest): { response_format?: ResponseFormat } {
    return buildResponseFormat(request, isOfficialOpenAIEndpoint(this.config));
  }

  private createContext(request: GenerateContentRequest, streaming: boolean): RequestContext {
    const model = request.model || this.config.model || '';
    const responseParsingOptions = this.provider.getResponseParsingOptions();
    // Later entries win: the provider may override anything above its line, but not the set of
    // refused media. That set is passed by reference, so it isn't a snapshot.
    return {
      ...createRequestContext(this.config, model, Date.now()),
      turn: toContents(request.contents).length,
      ...(responseParsingOptions && { responseParsingOptions }),
      ...(streaming && { taggedThinkingParser: createThinkingParser(responseParsingOptions) }),
      ...this.provider.getRequestContextOverrides(),
      refusedMedia: this.refusedMedia,
    };
  }

  private async buildWireRequest(
    request: GenerateContentRequest,
    context: RequestContext,
    userPromptId: string,
    streaming: boolean,
  ): Promise<WireRequest> {
    const { model } = context;
    const { samplingParams, reasoning, schemaCompliance } = this.config;
    const { config = {} } = request;
    // Once the endpoint has refused to have thinking switched off, the request is built as if
    // thinking were wanted: the configured reasoning goes out again and the fields that switch it
    // off are left out.
    const isOff = isThinkingOff(config, this.config) && !this.refused.has('thinkingOff');
    const tools = await convertLlmToolsToOpenAI(config.tools ?? [], schemaCompliance);
    const messages = convertLlmRequestToOpenAI(request, context);
    const capabilities = this.provider.getDeclaredReasoning(model);
    // The order of the spreads decides conflicts. The fields that switch thinking off lie over the
    // sampling values, and neither can displace the model or the messages. The configured
    // reasoning is copied, so replacing one of its fields here leaves the configuration alone.
    const wireRequest: WireRequest = {
      ...(!isOff &&
        reasoning &&
        Object.keys(reasoning).length > 0 && { reasoning: { ...reasoning } }),
      ...buildSamplingValues(config, samplingParams, model),
      ...(isOff && buildThinkingOffFields(model, capabilities)),
      model,
      messages: this.refused.has('thoughts') ? messages.map(stripReasoningContent) : messages,
      ...(tools.length > 0 && { tools }),
      ...this.buildResponseFormat(request),
      ...(streaming && { stream: true, stream_options: { include_usage: true } }),
    };
    const body = this.provider.buildRequest(
      applyConfiguredReasoningEffort(wireRequest, capabilities),
      userPromptId,
    );
    // The switch can still come in with the extra fields that the provider lays over the request,
    // so it is looked for only after `buildRequest`. If it stayed, the second try would repeat
    // what was just refused, and the loop would give up.
    if (this.refused.has('thinkingOff') && body['enable_thinking'] === false) {
      delete body['enable_thinking'];
    }
    // Who sets a model up with thinking gets this switch among its extra fields, for good.
    if (isOff && body['enable_thinking'] === true) body['enable_thinking'] = false;
    return body;
  }

  /** The raw answer: the client would turn a page of a proxy into an empty one without an error. */
  private async send(wireRequest: WireRequest, abort: LinkedAbort): Promise<Response> {
    const options = { body: wireRequest, signal: abort.signal };
    try {
      // The client asks for a token first, which may have to be renewed, and takes no signal there.
      return await abort.wait(this.client.post('/chat/completions', options).asResponse());
    } catch (error) {
      // Reported as the program's own kind of timeout, with the limit that the client was given.
      // Other connection errors pass on as they are.
      if (error instanceof OpenAI.APIConnectionTimeoutError) {
        throw new RequestTimeoutError(this.client.timeout);
      }
      // The hidden cause is thrown if there is one, else the error as it came.
      throw findTokenFailure(error) ?? error;
    }
  }

  /**
   * The limits are the pipeline's, but the abort is that of a single request, so a guard that runs
   * out ends only its own connection.
   */
  private createGuard(abort: LinkedAbort): StreamGuard {
    const limits = { idleMs: this.streamIdleTimeoutMs, maxLifetimeMs: this.streamMaxLifetimeMs };
    return new StreamGuard(limits, () => abort.abort());
  }

  /**
   * As a generator, it does nothing until the first piece is asked for. It yields the pieces as
   * they come, then what `answer` still holds back, and last a mark if the answer broke off.
   */
  private async *readStream(
    response: Response,
    context: RequestContext,
    attempt: GenAiAttempt | undefined,
    abort: LinkedAbort,
  ): AsyncGenerator<GenerateContentResponse> {
    const answer = new StreamedAnswer(context);
    const guard = this.createGuard(abort);
    try {
      for await (const event of readServerSentEvents(response, guard)) {
        const chunk = readChunk(event, response);
        if (chunk === 'broken') break;
        if (!chunk) continue;
        reportOpenAiChunk(attempt, chunk);
        const piece = answer.push(chunk);
        if (piece) yield piece;
      }
    } catch (error) {
      // The connection may break behind a whole answer. Then only the usage is missing.
      const isWhole = answer.isFinished && !(error instanceof ProviderError);
      // An error that the provider itself reported is thrown even behind a finish reason, and so
      // is any failure after the caller has cancelled.
      if (!isWhole || abort.isParentAborted) throw error;
    } finally {
      // Runs as well when the reader stops early, since leaving a `for await` loop closes the
      // generator.
      abort.unlink();
    }
    const end = answer.end();
    if (end) yield end;
    // Either sign is enough for a whole answer: a finish reason or the end mark of the stream.
    // Only when both are lacking does the reader learn that the answer was cut short.
    if (!answer.isFinished && !guard.hasEndMark) yield { isBrokenOff: true };
  }
}

const debugLogger = createDebugLogger('OPENAI_PIPELINE');

/** The client hides why there is no token, and with it whether another attempt could help. */
function findTokenFailure(error: unknown): unknown {
  // An `APIError` is an `OpenAIError` too, but it tells of the exchange with the endpoint itself
  // and must stay as it is for `findRefusal`. Only the other kind is opened for its cause.
  const isPlain = error instanceof OpenAI.OpenAIError && !(error instanceof OpenAI.APIError);
  return isPlain ? error.cause : undefined;
}

/**
 * What a request can be sent without: the wish to switch thinking off, the thoughts in earlier
 * messages, or its media. A new kind needs both a test in `findRefusal` and a place in the
 * building of the request that heeds it.
 */
type Refusal = 'thinkingOff' | 'thoughts' | 'media';

function findRefusal(error: unknown, request: WireRequest): Refusal | undefined {
  // The error alone doesn't decide here. The request must really have carried the switch, as it
  // must have carried media for the last case, or leaving them out would change nothing and the
  // second try would fail like the first.
  if (request['enable_thinking'] === false && isRequiredThinkingError(error)) return 'thinkingOff';
  if (isThoughtsRefusal(error)) return 'thoughts';
  return wireRequestHasMediaContent(request) && isMediaRefusal(error) ? 'media' : undefined;
}

/**
 * Nothing for an event that is no chunk, such as a sign of life. A chunk that was cut off ends the
 * answer: the caller sees that it has no finish reason.
 */
function readChunk(
  { event, data }: ServerSentEvent,
  response: Response,
): WireCompletion | 'broken' | undefined {
  const chunk: WireCompletion | undefined = parseJsonObject(data);
  // `{"choices":[{"del` starts like an object but can't be parsed, so it counts as cut off; a bare
  // `ping` is skipped.
  if (!chunk) return data.startsWith('{') ? 'broken' : undefined;
  // An event named `error` is a failure even when its data has no error in a known place. The
  // whole object then serves as the details.
  const details = findErrorDetails(chunk) ?? (event === 'error' ? chunk : undefined);
  if (details) throw new ProviderError(details, getRequestId(response));
  return chunk;
}

function readCompletion(text: string, response: Response): WireCompletion {
  const completion: WireCompletion | undefined = parseJsonObject(text);
  // The client throws by itself for a failed HTTP status, so an error found here came with a
  // status of success. It must be looked for before `choices`, or an answer holding both would
  // pass as good.
  const details = findErrorDetails(completion);
  if (details) throw new ProviderError(details, getRequestId(response));
  if (completion && 'choices' in completion) return completion;
  // Type and beginning of the body show what answered instead, for example the HTML page of a
  // proxy.
  const type = response.headers.get('content-type') ?? 'unknown';
  throw new Error(
    `The provider sent no chat completion (HTTP ${response.status}, Content-Type: ${type}). Body prefix: ${sanitizeLogText(text, 300)}`,
  );
}

function getRequestId(response: Response): string | undefined {
  return response.headers.get('x-request-id') ?? undefined;
}
