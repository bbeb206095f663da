/*
 * Fits the engine's requests to the Vururi API, sends them through a VururiClient and reports them
 * to telemetry. buildRequest makes the final request: it cleans the contents and merges the
 * configured sampling, thinking and header values. If the provider refuses it over a thought
 * signature, the signatures of that request are remembered in the instance, and the request is
 * built again without them and sent a second time. Streams are wrapped so that chunks are reported
 * as they are read. Embedding requests skip all of this and go straight to the client.
 */
import { createDebugLogger } from '../../log/debugLogger.ts';
import {
  type GenAiAttempt,
  reportLlmChunk,
  reportLlmRequest,
  reportLlmResponse,
} from '../../telemetry/genAi/reporters.ts';
import { getErrorMessage, getErrorStatus } from '../../utils/errors/errors.ts';
import type { Content, FileData, FunctionCall, InlineData, Part } from '../content/contentTypes.ts';
import type {
  ContentGenerator,
  EmbedContentRequest,
  EmbedContentResponse,
  GenerateContentRequest,
  GenerateContentResponse,
  ThinkingConfig,
} from '../contentGenerator/contentGenerator.ts';
import type { ContentGeneratorConfig } from '../contentGenerator/contentGeneratorConfig.ts';
import { summarizeContents, summarizeToolSchemas } from '../loggingContentGenerator/wireSummary.ts';
import { toContents } from '../openaiContentGenerator/requestConversion.ts';
import { clampProviderOutputBudgetKeys } from '../openaiContentGenerator/wireRequest.ts';
import {
  buildSessionIdHeaders,
  expandDynamicHeaders,
  isDynamicValue,
  type OutboundHeaderConfig,
  warnIfDynamicHeadersDisabled,
} from '../transport/outboundHeaders.ts';
import { VururiClient, type VururiClientOptions, type VururiHttpOptions } from './vururiClient.ts';

/** Serves the Vururi API, with a key or through a cloud project. */
export class LlmContentGenerator implements ContentGenerator {
  private readonly client: VururiClient;
  private readonly clientBaseUrl: string | undefined;
  private readonly contentGeneratorConfig: ContentGeneratorConfig;
  private readonly cliConfig: OutboundHeaderConfig | undefined;
  /** Signatures in the history that other providers have made, known since this one refused them. */
  private readonly refusedSignatures = new Set<string>();
  /**
   * Limits the warning about a clamped effort to one for each generator, as buildThinkingConfig
   * runs again with later requests.
   */
  private effortClampWarned = false;

  constructor(
    options: VururiClientOptions,
    contentGeneratorConfig: ContentGeneratorConfig,
    cliConfig?: OutboundHeaderConfig,
  ) {
    const { customHeaders = {} } = contentGeneratorConfig;
    if (cliConfig) warnIfDynamicHeadersDisabled(customHeaders, cliConfig);
    // The others are resolved for each request.
    const staticHeaders = Object.fromEntries(
      Object.entries(customHeaders).filter(([, value]) => !isDynamicValue(value)),
    );
    // A plain spread would keep a custom "user-agent" beside the "User-Agent" of the options, and
    // both would be sent as one joined value.
    const headers = overlayHeaders(options.httpOptions?.headers, staticHeaders);
    this.client = new VururiClient({
      ...options,
      httpOptions: { ...options.httpOptions, headers },
    });
    // Kept because buildHttpOptions has to know where a request goes when the request itself names
    // no base URL.
    this.clientBaseUrl = options.httpOptions?.baseUrl;
    this.contentGeneratorConfig = contentGeneratorConfig;
    this.cliConfig = cliConfig;
  }

  async generateContent(request: GenerateContentRequest): Promise<GenerateContentResponse> {
    return this.sendWithoutRefusedSignatures(request, async finalRequest => {
      // Reported inside the callback, so a request that is repeated without its signatures counts
      // as an attempt of its own.
      const attempt = reportLlmRequest(finalRequest);
      const response = await this.client.generateContent(finalRequest);
      reportLlmResponse(attempt, response);
      return response;
    });
  }

  async generateContentStream(
    request: GenerateContentRequest,
  ): Promise<AsyncIterable<GenerateContentResponse>> {
    return this.sendWithoutRefusedSignatures(request, async finalRequest => {
      const attempt = reportLlmRequest(finalRequest);
      // The repeat covers only the opening of the stream. An error that comes while chunks are
      // read goes to the reader, who may already have used part of the answer.
      return observeLlmStream(await this.client.generateContentStream(finalRequest), attempt);
    });
  }

  embedContent(request: EmbedContentRequest): Promise<EmbedContentResponse> {
    return this.client.embedContent(request);
  }

  /**
   * Adds the headers that can change between requests: expanded custom ones, and the session id if
   * the destination gets one. The options come back untouched when there is nothing to add, even
   * as undefined, and buildRequest then sets no httpOptions.
   */
  buildHttpOptions(options?: VururiHttpOptions): VururiHttpOptions | undefined {
    if (!this.cliConfig) return options;
    const destination = options?.baseUrl ?? this.clientBaseUrl;
    const added = {
      ...expandDynamicHeaders(this.contentGeneratorConfig.customHeaders, this.cliConfig),
      ...(destination && buildSessionIdHeaders(this.cliConfig, destination)),
    };
    if (Object.keys(added).length === 0) return options;
    // A new object, so the caller's options stay as they were. The added headers win over those of
    // the request.
    return { ...options, headers: { ...options?.headers, ...added } };
  }

  /**
   * Has three outcomes: no setting leaves the choice to the provider, false turns thoughts off,
   * and an object turns them on with a level.
   */
  buildThinkingConfig(): ThinkingConfig | undefined {
    const { reasoning } = this.contentGeneratorConfig;
    if (reasoning === undefined) return undefined;
    if (reasoning === false) return { includeThoughts: false };
    const { effort } = reasoning;
    if ((effort === 'xhigh' || effort === 'max') && !this.effortClampWarned) {
      this.effortClampWarned = true;
      debugLogger.warn(
        `reasoning.effort='${effort}' is not supported by Vururi; clamping to 'HIGH'.`,
      );
    }
    // Without an effort the left side is undefined, so thoughts are still asked for, only with the
    // unspecified level.
    const thinkingLevel = (effort && THINKING_LEVELS[effort]) ?? 'THINKING_LEVEL_UNSPECIFIED';
    return { includeThoughts: true, thinkingLevel };
  }

  /** What the user has configured for the model; he may know the names from other protocols. */
  private buildSamplingValues(maxOutputTokens: number | undefined): Record<string, unknown> {
    const { samplingParams } = this.contentGeneratorConfig;
    // Clamping comes before renaming, so it sees the names as the user wrote them. With max_tokens
    // 900 and a request for 50, the result is maxOutputTokens 50. Names that are not in the table
    // pass unchanged.
    const values = clampProviderOutputBudgetKeys({ ...samplingParams }, maxOutputTokens);
    return Object.fromEntries(
      Object.entries(values).map(([name, value]) => [SAMPLING_NAMES.get(name) ?? name, value]),
    );
  }

  /** One foreign signature would make every later request of the session fail. */
  private async sendWithoutRefusedSignatures<Answer>(
    request: GenerateContentRequest,
    send: (finalRequest: GenerateContentRequest) => Promise<Answer>,
  ): Promise<Answer> {
    const finalRequest = this.buildRequest(request);
    try {
      // The await keeps the rejection inside this try; a bare return of the promise would skip the
      // catch.
      return await describeFailure(finalRequest, send(finalRequest));
    } catch (error) {
      // All signatures of the request are taken, not just the one that caused the refusal, so that
      // a single repeat is enough for a history with several foreign ones.
      const signatures = isSignatureRefusal(error) ? collectSignatures(finalRequest) : [];
      // With no signature to leave out, the second request would equal the first, so the error
      // goes to the caller.
      if (signatures.length === 0) throw error;
      for (const signature of signatures) this.refusedSignatures.add(signature);
    }
    // Starts again from the caller's request, and buildRequest now finds the signatures in the
    // set. There is no third try: if this one fails, its error is final.
    const shorterRequest = this.buildRequest(request);
    return describeFailure(shorterRequest, send(shorterRequest));
  }

  private buildRequest({
    model,
    contents,
    config,
  }: GenerateContentRequest): GenerateContentRequest {
    // A small question beside the conversation may want no thoughts.
    const wantsNone = config?.thinkingConfig?.includeThoughts === false;
    // The request's own values come last. If it wants no thoughts, the configured part is left out
    // entirely, since otherwise a thinkingLevel would go along with includeThoughts false.
    const thinkingConfig = {
      ...(!wantsNone && this.buildThinkingConfig()),
      ...config?.thinkingConfig,
    };
    const httpOptions = this.buildHttpOptions(config?.httpOptions);
    // Empty contents are filtered last, because a model turn that held nothing but hidden thoughts
    // loses its parts only in the first step. In the config the configured sampling values
    // override the request's, whose output limit buildSamplingValues has already taken into
    // account.
    return {
      model,
      contents: toContents(contents)
        .map(content => withoutForeignThoughts(content, this.refusedSignatures))
        .map(stripContentFields)
        .filter(({ parts }) => parts?.length !== 0),
      config: {
        ...config,
        ...this.buildSamplingValues(config?.maxOutputTokens),
        ...(Object.keys(thinkingConfig).length > 0 && { thinkingConfig }),
        ...(httpOptions && { httpOptions }),
      },
    };
  }
}

/** Tells the debug log what a refused request was made of. */
async function describeFailure<Answer>(
  { contents, config }: GenerateContentRequest,
  answer: Promise<Answer>,
): Promise<Answer> {
  try {
    // Without the await the promise would leave the try before it fails, and nothing would be
    // logged.
    return await answer;
  } catch (error) {
    debugLogger.debug('Request failed:', {
      contents: summarizeContents(contents),
      tools: summarizeToolSchemas(config?.tools),
    });
    throw error;
  }
}

function isSignatureRefusal(error: unknown): boolean {
  // The pattern allows one character between the words, so "thoughtSignature", "thought_signature"
  // and "Thought signature" all match. Any other status or message means no repeat.
  return getErrorStatus(error) === 400 && /thought.?signature/i.test(getErrorMessage(error));
}

function collectSignatures({ contents }: GenerateContentRequest): string[] {
  // Parts without a signature give an empty list, which flatMap drops.
  return toContents(contents)
    .flatMap(({ parts = [] }) => parts)
    .flatMap(({ thoughtSignature }) => thoughtSignature ?? []);
}

/** Thoughts that only another provider can read are nothing to this one. */
function withoutForeignThoughts(content: Content, refused: ReadonlySet<string>): Content {
  // A hidden thought goes at once, without waiting for a refusal. A part with a refused signature
  // loses only that: text "Hm." with the signature "foreign" stays as a thought with the text
  // "Hm.".
  const parts = content.parts?.flatMap((part): Part[] => {
    if (part.hiddenThought !== undefined) return [];
    const { thoughtSignature, ...unsigned } = part;
    return thoughtSignature !== undefined && refused.has(thoughtSignature) ? [unsigned] : [part];
  });
  return parts ? { ...content, parts } : content;
}

/**
 * The functions above use this constant and the tables below only when they are called, which is
 * after the module has loaded.
 */
const debugLogger = createDebugLogger('VURURI');

/**
 * A Map finds only its own keys, whereas a plain object would also answer to inherited names such
 * as "constructor".
 */
const SAMPLING_NAMES = new Map([
  ['max_tokens', 'maxOutputTokens'],
  ['top_p', 'topP'],
  ['top_k', 'topK'],
]);

/**
 * The three upper efforts share one level; buildThinkingConfig warns about the two that are
 * thereby lowered.
 */
const THINKING_LEVELS = {
  low: 'LOW',
  medium: 'MEDIUM',
  high: 'HIGH',
  xhigh: 'HIGH',
  max: 'HIGH',
} as const;

/** Names of headers are the same in any letter case. */
function overlayHeaders(
  headers: Record<string, string> = {},
  custom: Record<string, string>,
): Record<string, string> {
  // If the custom headers hold "x-own", an "X-Own" among the others is dropped and the custom
  // spelling is the one that is sent.
  const replaced = new Set(Object.keys(custom).map(name => name.toLowerCase()));
  const kept = Object.entries(headers).filter(([name]) => !replaced.has(name.toLowerCase()));
  return { ...Object.fromEntries(kept), ...custom };
}

/** Passes a stream on and reports each chunk. A reader that stops early closes the stream itself. */
export function observeLlmStream(
  stream: AsyncIterable<GenerateContentResponse>,
  attempt: GenAiAttempt | undefined,
): AsyncIterableIterator<GenerateContentResponse> {
  // The iterator is taken once, so the wrapper can be read only once, like the generator beneath
  // it.
  const steps = stream[Symbol.asyncIterator]();
  return {
    [Symbol.asyncIterator]() {
      return this;
    },
    async next() {
      const step = await steps.next();
      // The value of the last step is a return value and no chunk.
      if (!step.done) reportLlmChunk(attempt, step.value);
      return step;
    },
    // A for await loop calls this on break. It runs the finally of the client's generator, which
    // unlinks the abort.
    async return(value) {
      return steps.return ? steps.return(value) : { done: true, value };
    },
    // A source that can not take the error is closed first, and then the error goes back to the
    // caller.
    async throw(error) {
      if (steps.throw) return steps.throw(error);
      await steps.return?.();
      throw error;
    },
  };
}

/** The API takes no display names of media, and nothing that the engine has noted about a call. */
export function stripContentFields(content: Content): Content {
  // Works on copies, so the engine's history keeps its display names and notes for later use.
  return content.parts ? { ...content, parts: content.parts.map(stripPartFields) } : content;
}

export function stripPartFields(part: Part): Part {
  const { inlineData, fileData, functionCall, functionResponse } = part;
  // Parts inside a tool's response need the same cleaning. There the conversion to text comes
  // before the stripping, because the text quotes the display name that stripping removes.
  const nested = functionResponse?.parts;
  return {
    ...part,
    ...(inlineData && { inlineData: withoutDisplayName(inlineData) }),
    ...(fileData && { fileData: withoutDisplayName(fileData) }),
    ...(functionCall && { functionCall: withoutNotes(functionCall) }),
    ...(nested && {
      functionResponse: {
        ...functionResponse,
        parts: nested.map(convertUnsupportedMediaToText).map(stripPartFields),
      },
    }),
  };
}

function withoutNotes(call: FunctionCall): FunctionCall {
  const { argsError: _error, wasOutputTruncated: _isTruncated, ...rest } = call;
  return rest;
}

function withoutDisplayName<Media extends InlineData | FileData>(
  media: Media,
): Omit<Media, 'displayName'> {
  const { displayName: _, ...rest } = media;
  return rest;
}

/** Tools may return recordings, but the API takes them only from the user. */
export function convertUnsupportedMediaToText(part: Part): Part {
  // Called only for parts of a tool's response, so a recording from the user is left alone. There
  // "audio/wav" named "clip.wav" becomes "Unsupported media type for Vururi: audio/wav
  // (clip.wav).", while an image comes back as it was.
  const media = [part.inlineData, part.fileData].find(it =>
    /^(?:audio|video)\//.test(it?.mimeType ?? ''),
  );
  if (!media) return part;
  const name = media.displayName ? ` (${media.displayName})` : '';
  return { text: `Unsupported media type for Vururi: ${media.mimeType}${name}.` };
}
