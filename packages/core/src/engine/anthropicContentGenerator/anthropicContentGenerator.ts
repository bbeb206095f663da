/*
 * Sends generation requests over the Anthropic Messages protocol and gives the answer back whole
 * or as a stream. Both ways build a wire request and post it through one shared client; when the
 * endpoint refuses the signatures of thoughts, the request is rebuilt without them and tried once
 * more. What was refused is kept in the instance, so later requests leave those thoughts out from
 * the start. One LinkedAbort per request ties together the caller's signal, the HTTP call and the
 * guard that watches the answer.
 */
import { Anthropic } from '@anthropic-ai/sdk';
import type { SessionValues } from '../../config/values.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import {
  findDeclaredReasoning,
  type ModelCatalogue,
} from '../../models/reasoning/declaredReasoning.ts';
import {
  type GenAiAttempt,
  reportAnthropicRequest,
  reportAnthropicResponse,
  reportLlmChunk,
} from '../../telemetry/genAi/reporters.ts';
import { getErrorMessage, getErrorStatus } from '../../utils/errors/errors.ts';
import { parseJsonObject } from '../../utils/json/parseJson.ts';
import { sanitizeLogText } from '../../utils/text/sanitizeText.ts';
import type {
  ContentGenerator,
  GenerateContentRequest,
  GenerateContentResponse,
} from '../contentGenerator/contentGenerator.ts';
import type { ContentGeneratorConfig } from '../contentGenerator/contentGeneratorConfig.ts';
import {
  resolveStreamLimits,
  StreamGuard,
  type StreamLimits,
} from '../contentGenerator/streamGuards.ts';
import { summarizeAnthropicWireRequest } from '../loggingContentGenerator/wireSummary.ts';
import { findErrorDetails } from '../openaiContentGenerator/providerError.ts';
import { toContents } from '../openaiContentGenerator/requestConversion.ts';
import { readWholeAnswer } from '../transport/answerLimits.ts';
import { LinkedAbort } from '../transport/linkedAbort.ts';
import { type OutboundHeaderConfig, wrapFetchWithSessionId } from '../transport/outboundHeaders.ts';
import { redactProxyError } from '../transport/proxyRedaction.ts';
import { RequestTimeoutError, resolveRequestTimeout } from '../transport/requestTimeout.ts';
import { buildRuntimeFetchOptions } from '../transport/runtimeFetch.ts';
import { AnthropicContentConverter } from './anthropicConverter.ts';
import { isAnthropicNativeBaseUrl, isDeepSeekAnthropicHostname } from './anthropicEndpoints.ts';
import { buildAnthropicSettings, hasGlobalCacheScopeOnWire } from './anthropicRequest.ts';
import { convertAnthropicResponseToLlm } from './anthropicResponse.ts';
import { normalizeStreamError, readAnthropicStream } from './anthropicStream.ts';
import type { AnthropicAnswer, AnthropicRequest } from './anthropicTypes.ts';
import { declareUsedTools, readSignature } from './historyRepairs.ts';

export type AnthropicHost = OutboundHeaderConfig &
  ModelCatalogue &
  Pick<SessionValues, 'getCliVersion' | 'getProxy'> & {
    /**
     * The start of the system prompt that can be cached apart from the rest. It is asked for only
     * with the native endpoint; undefined leaves the prompt in one block.
     */
    getStaticSystemPrefix(): string | undefined;
  };

/** Serves Anthropic's API and all endpoints that speak its protocol. */
export class AnthropicContentGenerator implements ContentGenerator {
  private readonly config: ContentGeneratorConfig;
  private readonly cliConfig: AnthropicHost;
  private readonly isNative: boolean;
  private readonly client: Anthropic;
  private readonly streamLimits: StreamLimits;
  /** Thoughts in the history that other endpoints have signed, known since this one refused them. */
  private readonly refusedSignatures = new Set<string>();
  /**
   * Starts true for the native endpoint and turns true for another one at its first refusal;
   * nothing sets it back. While it is false, missing signatures are filled in instead of their
   * thoughts being dropped.
   */
  private checksSignatures: boolean;

  constructor(config: ContentGeneratorConfig, cliConfig: AnthropicHost) {
    this.config = config;
    this.cliConfig = cliConfig;
    this.isNative = isAnthropicNativeBaseUrl(config.baseUrl);
    this.checksSignatures = this.isNative;
    // buildClient reads config, cliConfig and isNative, so these have to be assigned before it
    // runs.
    this.client = this.buildClient();
    this.streamLimits = resolveStreamLimits(config);
  }

  async generateContent(request: GenerateContentRequest): Promise<GenerateContentResponse> {
    const abort = new LinkedAbort(request.config?.abortSignal);
    try {
      return await this.sendWithoutRefusedThoughts(request, false, async wireRequest => {
        const attempt = reportAnthropicRequest(wireRequest);
        const response = await this.send(wireRequest, abort);
        // The body is read inside the callback, so an error reported in it passes the same refusal
        // check as a failed HTTP status.
        const answer = readAnswer(
          await readWholeAnswer(response, this.createGuard(abort)),
          response,
        );
        reportAnthropicResponse(attempt, answer);
        return convertAnthropicResponseToLlm(answer);
      });
    } finally {
      // By now the answer has been read whole or has failed, so the abort can only end what is
      // left of the HTTP exchange.
      abort.unlink();
      abort.abort();
    }
  }

  /**
   * Resolves when the response has arrived, before any chunk is read. A refusal up to that point
   * can be tried again; an error within the stream reaches the consumer while it iterates.
   */
  async generateContentStream(
    request: GenerateContentRequest,
  ): Promise<AsyncGenerator<GenerateContentResponse>> {
    const abort = new LinkedAbort(request.config?.abortSignal);
    try {
      return await this.sendWithoutRefusedThoughts(request, true, async wireRequest => {
        const attempt = reportAnthropicRequest(wireRequest);
        // The send is awaited here and not in the generator, so that a refused request fails
        // within the callback, where the second try can catch it.
        return this.readStream(await this.send(wireRequest, abort), abort, attempt);
      });
    } catch (error) {
      // On success the link has to outlive this method, so that the caller can still abort in
      // mid-stream; readStream cuts it when its iteration ends.
      abort.unlink();
      throw error;
    }
  }

  embedContent(): Promise<never> {
    return Promise.reject(new Error('The Anthropic protocol has no embeddings.'));
  }

  buildHeaders(usesProxyIdentity: boolean): Record<string, string> {
    const version = this.cliConfig.getCliVersion() || 'unknown';
    const headers: Record<string, string> = usesProxyIdentity
      ? { 'User-Agent': `claude-cli/${version} (external, cli)`, 'x-app': 'cli' }
      : { 'User-Agent': `TarnCode/${version} (${process.platform}; ${process.arch})` };
    for (const [name, value] of Object.entries(this.config.customHeaders ?? {})) {
      // These values go through collectCustomBetaFlags instead, so that send can join them with
      // its own flag in a single header.
      if (isBetaHeader(name)) continue;
      // Header names ignore case: a custom `user-agent` has to remove the default `User-Agent`, or
      // the record would hold both spellings.
      const replaced = Object.keys(headers).find(it => it.toLowerCase() === name.toLowerCase());
      if (replaced) delete headers[replaced];
      headers[name] = value;
    }
    return headers;
  }

  /**
   * A value of `a, b,,` gives `a` and `b`: the pieces are trimmed and blank ones fall out.
   * Duplicates stay in and are removed by the Set in send.
   */
  collectCustomBetaFlags(): string[] {
    return Object.entries(this.config.customHeaders ?? {})
      .filter(([name, value]) => isBetaHeader(name) && typeof value === 'string')
      .flatMap(([, value]) => value.split(','))
      .map(flag => flag.trim())
      .filter(Boolean);
  }

  private buildClient(): Anthropic {
    const { apiKey = '', baseUrl, timeout, maxRetries, customHeaders } = this.config;
    const runtime = buildRuntimeFetchOptions(this.cliConfig.getProxy());
    // The native endpoint gets the key as an API key, others get it as a bearer token. The unused
    // one is null and not left out, because the SDK fills a missing one from the environment.
    const credentials = this.isNative
      ? { apiKey, authToken: null }
      : { apiKey: null, authToken: apiKey };
    // The order counts: `fetch` below replaces the one spread from `runtime`, and wraps it so that
    // it is not lost.
    return new Anthropic({
      ...runtime,
      ...credentials,
      baseURL: baseUrl || 'https://api.anthropic.com',
      timeout: resolveRequestTimeout(timeout),
      // Trying again is done in one place for all providers.
      maxRetries: maxRetries ?? 0,
      defaultHeaders: this.buildHeaders(!this.isNative),
      fetch: wrapFetchWithSessionId(runtime.fetch, this.cliConfig, customHeaders),
      // It writes to the terminal, which belongs to the interface.
      logLevel: 'off',
    });
  }

  /**
   * A history may hold thoughts that another endpoint has signed, and no signature tells whose it
   * is. When one is refused, all that were sent count as foreign from then on.
   */
  private async sendWithoutRefusedThoughts<T>(
    request: GenerateContentRequest,
    streaming: boolean,
    call: (wireRequest: AnthropicRequest) => Promise<T>,
  ): Promise<T> {
    const wireRequest = await this.buildRequest(request, streaming);
    try {
      return await call(wireRequest);
    } catch (error) {
      debugLogger.debug('Request failed:', summarizeAnthropicWireRequest(wireRequest));
      const isRefusal = isSignatureRefusal(error);
      const signatures = isRefusal ? collectSignatures(wireRequest) : [];
      // If signatures are checked already and none was sent, a rebuilt request would be no
      // different, so the error is final. If they were not checked, a refusal without any
      // signatures still earns a second try, since checking drops the unsigned thoughts.
      const isKnown = this.checksSignatures && signatures.length === 0;
      if (!isRefusal || isKnown) throw redactProxyError(error);
      // Both changes have to come before the second buildRequest, which reads them; otherwise the
      // same thoughts would be sent again.
      for (const signature of signatures) this.refusedSignatures.add(signature);
      this.checksSignatures = true;
    }
    try {
      // This is the last try: even another refusal is thrown. The callback runs anew, so telemetry
      // gets this try as a request of its own.
      return await call(await this.buildRequest(request, streaming));
    } catch (error) {
      throw redactProxyError(error);
    }
  }

  private async buildRequest(
    request: GenerateContentRequest,
    streaming: boolean,
  ): Promise<AnthropicRequest> {
    const { schemaCompliance, enableCacheControl = true, modalities, extra_body } = this.config;
    const { checksSignatures, refusedSignatures } = this;
    const model = request.model || this.config.model || '';
    const { config = {} } = request;
    // Cache marks need three things at once: the setting is on, the host is not DeepSeek's, and
    // the request is not asked just once.
    const converter = new AnthropicContentConverter(
      model,
      schemaCompliance,
      enableCacheControl && !isDeepSeekAnthropicHostname(this.config) && !isAskedOnce(request),
      modalities,
    );
    // The messages come first, because both the fallback tools and the settings below are derived
    // from their converted form.
    const messages = converter.convertMessages(request, { checksSignatures, refusedSignatures });
    const sharedPrefix = this.isNative ? this.cliConfig.getStaticSystemPrefix() : undefined;
    const system = converter.convertSystem(config.systemInstruction, sharedPrefix);
    const offered = await converter.convertTools(config.tools ?? []);
    // Without tools on offer, the list is derived from the messages, which may still hold calls
    // from earlier turns.
    const tools = offered.length > 0 ? offered : declareUsedTools(messages);
    const declared = findDeclaredReasoning(this.cliConfig, this.config, model);
    // Later entries win: `extra_body` can replace settings, `system`, `tools` and even `messages`,
    // but when streaming, `stream` comes after it and stands. Empty lists are left out of the
    // body.
    return {
      ...buildAnthropicSettings(model, config, this.config, messages, checksSignatures, declared),
      ...(system.length > 0 && { system }),
      ...(tools.length > 0 && { tools }),
      messages,
      ...extra_body,
      ...(streaming && { stream: true }),
    };
  }

  /** The raw answer: our own reader watches over streams and tells pages of proxies from answers. */
  private async send(body: AnthropicRequest, abort: LinkedAbort): Promise<Response> {
    // The Set sends a flag once even if a custom header already names it. Without any flags the
    // header is left out.
    const flags = new Set(this.collectCustomBetaFlags());
    if (hasGlobalCacheScopeOnWire(body)) flags.add('prompt-caching-scope-2026-01-05');
    const headers = flags.size > 0 ? { 'anthropic-beta': [...flags].join(',') } : undefined;
    const options = { body, headers, signal: abort.signal };
    try {
      // asResponse hands over the response with its body unread, so the readers here can apply
      // their own limits. The SDK throws on error statuses before that.
      return await this.client.post('/v1/messages', options).asResponse();
    } catch (error) {
      // Just the SDK's timeout is translated, quoting the limit the client was built with. Other
      // errors pass unchanged, because isSignatureRefusal needs their status.
      if (!(error instanceof Anthropic.APIConnectionTimeoutError)) throw error;
      throw new RequestTimeoutError(this.client.timeout);
    }
  }

  private async *readStream(
    response: Response,
    abort: LinkedAbort,
    attempt: GenAiAttempt | undefined,
  ): AsyncGenerator<GenerateContentResponse> {
    try {
      for await (const chunk of readAnthropicStream(response, this.createGuard(abort))) {
        // Reported before the yield, so a chunk is recorded even if the consumer stops after it.
        reportLlmChunk(attempt, chunk);
        yield chunk;
      }
    } catch (error) {
      throw normalizeStreamError(error);
    } finally {
      // This also runs when the consumer leaves its loop early, as that ends the generator at its
      // yield.
      abort.unlink();
    }
  }

  /**
   * The guard can stop a request by itself: its callback aborts the same LinkedAbort whose signal
   * send gave to the client.
   */
  private createGuard(abort: LinkedAbort): StreamGuard {
    return new StreamGuard(this.streamLimits, () => abort.abort());
  }
}

const debugLogger = createDebugLogger('ANTHROPIC');

/** Such as a title or a summary: what only one request begins with is not worth a place in the cache. */
function isAskedOnce({ contents, config = {} }: GenerateContentRequest): boolean {
  // An explicit `false` is needed; if the setting is missing, the request counts as part of a
  // conversation and keeps its cache marks.
  const isBesideConversation = config.thinkingConfig?.includeThoughts === false;
  return isBesideConversation && !config.tools?.length && toContents(contents).length === 1;
}

/** It is put together for each request. */
function isBetaHeader(name: string): boolean {
  return name.toLowerCase() === 'anthropic-beta';
}

/** Signatures are one thing that can be wrong with thoughts; their place and their kind are others. */
function isSignatureRefusal(error: unknown): boolean {
  return getErrorStatus(error) === 400 && THOUGHT_REFUSAL.test(getErrorMessage(error));
}

/**
 * The flags ignore case and let the gaps span line breaks, while the bounds keep words that stand
 * far apart from matching. "Invalid signature in thinking block" matches the second alternative;
 * "Expected a thinking block" matches none.
 */
const THOUGHT_REFUSAL =
  /thinking.{0,500}signature|signature.{0,500}thinking|thinking.{0,100}block.{0,100}cannot be modified|redacted_thinking/is;

function collectSignatures({ messages }: AnthropicRequest): string[] {
  return messages
    .flatMap(({ content }) => (Array.isArray(content) ? content : []))
    .flatMap(block => readSignature(block) ?? []);
}

function readAnswer(text: string, response: Response): AnthropicAnswer {
  const answer: AnthropicAnswer | undefined = parseJsonObject(text);
  // An error can arrive in a body with a success status, so this is checked before the body may
  // count as a message.
  if (findErrorDetails(answer)) throw normalizeStreamError(new Error(text));
  if (answer && 'content' in answer) return answer;
  // What is left, such as a page of HTML or JSON without `content`, is no answer; status, type and
  // the start of the body show where it came from.
  const type = response.headers.get('content-type') ?? 'unknown';
  throw new Error(
    `The provider sent no message (HTTP ${response.status}, Content-Type: ${type}). Body prefix: ${sanitizeLogText(text, 300)}`,
  );
}
