/** Endpoints that differ from the common form in one or two things. */

import {
  REASONING_EFFORTS,
  type ReasoningEffort,
} from '../../../models/reasoning/reasoningEffort.ts';
import type { ContentGeneratorConfig } from '../../contentGenerator/contentGeneratorConfig.ts';
import type { RequestContext, ResponseParsingOptions } from '../requestContext.ts';
import type { WireRequest } from '../wireTypes.ts';
import { DefaultOpenAICompatibleProvider } from './defaultProvider.ts';
import {
  ensureReasoningContentOnAssistantMessage,
  flattenContentParts,
  flattenReasoningEffort,
  makeNineCharacterToolCallIds,
  stripReasoningContent,
  translateReasoningEffort,
} from './messageAdaptations.ts';
import {
  isCerebrasHostname,
  isHubbleyHostname,
  isMiMoProvider,
  isMiniMaxHostname,
  isMistralHostname,
} from './providerHosts.ts';

/**
 * Sends what the default provider builds, except that a request that doesn't stream loses its
 * `stream_options`.
 */
export class HubbleyOpenAICompatibleProvider extends DefaultOpenAICompatibleProvider {
  static isHubbleyProvider(config: ContentGeneratorConfig): boolean {
    return isHubbleyHostname(config.baseUrl);
  }

  override buildRequest(request: WireRequest, userPromptId: string): WireRequest {
    const body = super.buildRequest(request, userPromptId);
    // An absent `stream` counts like false. The field is taken out after the parent's build, so
    // one that came from there is dropped too.
    if (body.stream) return body;
    const { stream_options: _refused, ...rest } = body;
    return rest;
  }
}

export class DeepSeekOpenAICompatibleProvider extends DefaultOpenAICompatibleProvider {
  /**
   * The full list can be offered because `buildRequest` translates tiers afterwards: low and
   * medium go out as high, xhigh as max.
   */
  override supportedReasoningEffortsFor(): readonly ReasoningEffort[] {
    return REASONING_EFFORTS;
  }

  override buildRequest(request: WireRequest, userPromptId: string): WireRequest {
    const body = super.buildRequest(request, userPromptId);
    // The parent runs first, so lists and efforts that it merged in are adapted too. A filled
    // top-level `reasoning_effort` wins over the nested one and isn't translated, so 'low' written
    // there stays 'low'.
    return translateReasoningEffort(mapMessages(body, flattenContentParts));
  }
}

export class ZaiOpenAICompatibleProvider extends DefaultOpenAICompatibleProvider {
  override buildRequest(request: WireRequest, userPromptId: string): WireRequest {
    // Moves the nested effort to the top level without translating it: medium stays medium.
    return flattenReasoningEffort(super.buildRequest(request, userPromptId));
  }
}

export class MiniMaxOpenAICompatibleProvider extends DefaultOpenAICompatibleProvider {
  static isMiniMaxProvider(config: ContentGeneratorConfig): boolean {
    return isMiniMaxHostname(config.baseUrl);
  }

  override getResponseParsingOptions(): ResponseParsingOptions {
    return { taggedThinkingTags: true };
  }
}

export class MistralOpenAICompatibleProvider extends DefaultOpenAICompatibleProvider {
  static isMistralProvider(config: ContentGeneratorConfig): boolean {
    return isMistralHostname(config.baseUrl);
  }

  override buildRequest(request: WireRequest, userPromptId: string): WireRequest {
    const body = mapMessages(super.buildRequest(request, userPromptId), stripReasoningContent);
    // Each message is mapped alone, yet a call and its answer still match, because the new id is
    // derived from the old one by hashing. An id that already has nine letters or digits is kept.
    return mapMessages(body, makeNineCharacterToolCallIds);
  }
}

export class CerebrasOpenAICompatibleProvider extends DefaultOpenAICompatibleProvider {
  static isCerebrasProvider(config: ContentGeneratorConfig): boolean {
    return isCerebrasHostname(config.baseUrl);
  }

  override buildRequest(request: WireRequest, userPromptId: string): WireRequest {
    return mapMessages(super.buildRequest(request, userPromptId), stripReasoningContent);
  }
}

export class MiMoOpenAICompatibleProvider extends DefaultOpenAICompatibleProvider {
  static isMiMoProvider(config: ContentGeneratorConfig): boolean {
    return isMiMoProvider(config);
  }

  override buildRequest(request: WireRequest, userPromptId: string): WireRequest {
    const body = super.buildRequest(request, userPromptId);
    // An assistant message whose reasoning isn't a string gets an empty one. Messages of other
    // roles pass unchanged.
    return mapMessages(body, ensureReasoningContentOnAssistantMessage);
  }

  override getRequestContextOverrides(): Partial<RequestContext> {
    // Only an unset value becomes true; a configured false is kept.
    return { splitToolMedia: this.contentGeneratorConfig.splitToolMedia ?? true };
  }
}

/** The user's extra fields may have put anything in the place of the messages. */
function mapMessages(
  body: WireRequest,
  change: (message: WireRequest['messages'][number]) => WireRequest['messages'][number],
): WireRequest {
  // Anything but an array goes through untouched, since calling `map` on it would throw. Otherwise
  // the body is copied, not changed in place.
  return Array.isArray(body.messages) ? { ...body, messages: body.messages.map(change) } : body;
}
