/*
 * Knows how to reach an endpoint and what its requests must look like. It builds the client with
 * its address, key, headers and time limit, and gives each request its last shape: the reasoning
 * effort is clamped to what the model supports, messages are adapted to the endpoint, the user's
 * extra fields are laid on top, and for GPT reasoning models the effort moves to the top level.
 * The other methods supply defaults that a subclass can replace, and the pipeline asks for them
 * while it builds a request.
 */
import type { OpenAI } from 'openai/client';
import type { SessionValues } from '../../../config/values.ts';
import {
  findDeclaredReasoning,
  type ModelCatalogue,
} from '../../../models/reasoning/declaredReasoning.ts';
import type { ModelReasoningCapabilities } from '../../../models/reasoning/reasoningCapabilities.ts';
import {
  clampReasoningEffort,
  normalizeReasoningEffort,
  type ReasoningEffort,
} from '../../../models/reasoning/reasoningEffort.ts';
import {
  getGptReasoningCapabilities,
  isGptReasoningModel,
} from '../../../models/reasoning/reasoningModelTables.ts';
import { getDefaultServiceUrl } from '../../../models/serviceHosts.ts';
import type { RuntimeFetch } from '../../../utils/network/dispatchers.ts';
import type { ContentGeneratorConfig } from '../../contentGenerator/contentGeneratorConfig.ts';
import { wrapFetchWithSessionId } from '../../transport/outboundHeaders.ts';
import { resolveRequestTimeout } from '../../transport/requestTimeout.ts';
import { buildRuntimeFetchOptions } from '../../transport/runtimeFetch.ts';
import type { RequestContext, ResponseParsingOptions } from '../requestContext.ts';
import type { WireRequest } from '../wireTypes.ts';
import { CompatibleClient } from './compatibleClient.ts';
import {
  mirrorReasoningContentToReasoning,
  shortenToolCallIds,
  stripReasoningContent,
  withoutReasoningEffort,
} from './messageAdaptations.ts';
import { isOfficialOpenAIEndpoint, isOpenRouterHostname } from './providerHosts.ts';

export type ProviderHost = ModelCatalogue &
  Pick<
    SessionValues,
    'getCliVersion' | 'getProxy' | 'getSessionId' | 'getOutboundAllowDynamicHeaderValues'
  >;

/** Serves any endpoint of the protocol. A provider that differs is a subclass that overrides a hook or two. */
export class DefaultOpenAICompatibleProvider {
  protected readonly contentGeneratorConfig: ContentGeneratorConfig;
  protected readonly cliConfig: ProviderHost;

  constructor(contentGeneratorConfig: ContentGeneratorConfig, cliConfig: ProviderHost) {
    this.contentGeneratorConfig = contentGeneratorConfig;
    this.cliConfig = cliConfig;
  }

  buildHeaders(): Record<string, string> {
    // Custom headers come last, so a `User-Agent` among them replaces the built one.
    return { 'User-Agent': this.getUserAgent(), ...this.contentGeneratorConfig.customHeaders };
  }

  buildClient(): OpenAI {
    const { maxRetries, timeout } = this.contentGeneratorConfig;
    const runtime = buildRuntimeFetchOptions(this.cliConfig.getProxy());
    // The client would take these from the environment and tell them to any endpoint.
    const identity = isOfficialOpenAIEndpoint(this.contentGeneratorConfig)
      ? {}
      : { organization: null, project: null };
    // The runtime options are spread first because they bring a `fetch` of their own, which the
    // wrapped one below has to replace.
    return new CompatibleClient({
      ...runtime,
      ...identity,
      apiKey: this.getApiKey(),
      baseURL: this.getBaseUrl(),
      timeout: resolveRequestTimeout(timeout),
      maxRetries: maxRetries ?? DEFAULT_MAX_RETRIES,
      defaultHeaders: this.buildHeaders(),
      fetch: this.wrapFetch(runtime.fetch),
      // It writes to the terminal, which belongs to the interface.
      logLevel: 'off',
    });
  }

  buildRequest(request: WireRequest, _userPromptId: string): WireRequest {
    // Extra fields replace whole top-level keys; nested objects aren't merged. The effort is moved
    // only afterwards, so that a `reasoning_effort` among the extra fields is seen and kept. The
    // body is a new object, which is why that step may change it in place.
    const body: WireRequest = {
      ...this.adaptRequest(request),
      ...this.contentGeneratorConfig.extra_body,
    };
    this.flattenGptReasoningEffort(body);
    return body;
  }

  supportedReasoningEffortsFor(model: string): readonly ReasoningEffort[] {
    const gpt = getGptReasoningCapabilities(model);
    if (!gpt) return GENERIC_EFFORTS;
    const declared = this.getDeclaredReasoning(model);
    // What was declared for the model goes before the built-in table. A declaration that only
    // knows on and off says nothing of levels, so the table is used then.
    return (declared?.toggleOnly ? undefined : declared?.efforts) ?? gpt.efforts;
  }

  /** OpenAI's own models take the effort at the top level. Changes the body in place. */
  flattenGptReasoningEffort(body: WireRequest): void {
    const { samplingParams, extra_body: extraBody, baseUrl } = this.contentGeneratorConfig;
    if (!isGptReasoningModel(body.model) || isOpenRouterHostname(baseUrl)) return;
    // A `reasoning` that was configured by hand in either layer goes out in the form it was
    // written.
    if ([samplingParams, extraBody].some(layer => layer && 'reasoning' in layer)) return;
    const effort = body.reasoning?.['effort'];
    if (typeof effort !== 'string' || effort === '') return;
    // An effort already at the top level wins; the nested one only fills an empty place.
    // `reasoning: { effort: 'high' }` alone becomes `reasoning_effort: 'high'`. The nested effort
    // is taken out in both cases, and `reasoning` disappears when nothing else is left in it, so
    // the body never states two efforts.
    if (isPlaceholder(body['reasoning_effort'])) body['reasoning_effort'] = effort;
    const { reasoning } = withoutReasoningEffort(body);
    if (reasoning) body.reasoning = reasoning;
    else delete body.reasoning;
  }

  getResponseParsingOptions(): ResponseParsingOptions | undefined {
    // Without options the pipeline leaves the key out of the context altogether.
    return undefined;
  }

  /**
   * The pipeline lays these over the values it has worked out itself, so a subclass returns only
   * what differs.
   */
  getRequestContextOverrides(): Partial<RequestContext> {
    return {};
  }

  getDeclaredReasoning(model: string): ModelReasoningCapabilities | undefined {
    return findDeclaredReasoning(this.cliConfig, this.contentGeneratorConfig, model);
  }

  /** A function is asked before each request. */
  protected getApiKey(): string | (() => Promise<string>) {
    return this.contentGeneratorConfig.apiKey ?? '';
  }

  protected wrapFetch(fetch: RuntimeFetch): RuntimeFetch {
    const { customHeaders } = this.contentGeneratorConfig;
    return wrapFetchWithSessionId(fetch, this.cliConfig, customHeaders);
  }

  protected getBaseUrl(): string {
    const { authType, baseUrl } = this.contentGeneratorConfig;
    return baseUrl || getDefaultServiceUrl(authType);
  }

  protected getUserAgent(): string {
    const version = this.cliConfig.getCliVersion() || 'unknown';
    return `TarnCode/${version} (${process.platform}; ${process.arch})`;
  }

  /** The request as it is before the user's extra fields lie over it. */
  protected adaptRequest(request: WireRequest): WireRequest {
    const clamped = this.clampEffort(request);
    const adaptations = [
      ...(isOfficialOpenAIEndpoint(this.contentGeneratorConfig) ? OFFICIAL_ADAPTATIONS : []),
      ...(isTarn3Model(request.model) ? [mirrorReasoningContentToReasoning] : []),
    ];
    // Each adaptation goes over all messages before the next one starts, those for the official
    // endpoint first. `map` makes new lists, so the list of the incoming request keeps its
    // entries.
    const messages = adaptations.reduce((list, adapt) => list.map(adapt), clamped.messages);
    return { ...clamped, messages };
  }

  private clampEffort(request: WireRequest): WireRequest {
    // An effort that can't be normalized leaves the request untouched. This happens before the
    // extra fields are added, so an effort given there is sent without clamping.
    const effort = normalizeReasoningEffort(request.reasoning?.['effort']);
    if (!effort) return request;
    const clamped = clampReasoningEffort(effort, this.supportedReasoningEffortsFor(request.model));
    return { ...request, reasoning: { ...request.reasoning, effort: clamped } };
  }
}

/** Waiting and trying again is done in one place for all providers, not by their clients. */
const DEFAULT_MAX_RETRIES = 0;

/** It refuses fields that it doesn't know, such as the thoughts of another provider's model. */
const OFFICIAL_ADAPTATIONS = [shortenToolCallIds, stripReasoningContent];

/**
 * For models outside the GPT reasoning table, whatever their own declaration says.
 */
const GENERIC_EFFORTS: readonly ReasoningEffort[] = ['low', 'medium', 'high'];

/** The third generation of the maker's models. */
function isTarn3Model(model: string): boolean {
  // `tarn3`, `Tarn-3` and `tarn-3.5-mini` match. `tarn-30` doesn't, because no digit may follow
  // the 3, nor does a name with something before `tarn`.
  return /^tarn-?3(?!\d)/i.test(model);
}

/**
 * Any other value counts as a choice, `none` included, and isn't overwritten by the nested effort.
 */
function isPlaceholder(effort: unknown): boolean {
  return effort === undefined || effort === null || effort === '';
}
