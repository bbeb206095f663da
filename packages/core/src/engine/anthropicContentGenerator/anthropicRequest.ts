/** The settings of a request beside the conversation itself. */

import {
  alwaysThinks,
  anthropicSupportedEffortTiers,
  decidesItself,
  thinksAdaptively,
  thinksByDefault,
} from '../../models/claudeVersion.ts';
import { knownOutputTokenLimit } from '../../models/outputLimits.ts';
import type { ModelReasoningCapabilities } from '../../models/reasoning/reasoningCapabilities.ts';
import {
  clampReasoningEffort,
  normalizeReasoningEffort,
  type ReasoningEffort,
} from '../../models/reasoning/reasoningEffort.ts';
import type { GenerateContentConfig } from '../contentGenerator/contentGenerator.ts';
import type { ContentGeneratorConfig } from '../contentGenerator/contentGeneratorConfig.ts';
import {
  clampProviderOutputBudgetKeys,
  isThinkingOff,
} from '../openaiContentGenerator/wireRequest.ts';
import { isAnthropicNativeBaseUrl, isDeepSeekAnthropicHostname } from './anthropicEndpoints.ts';
import type { AnthropicMessage, AnthropicRequest } from './anthropicTypes.ts';

export interface AnthropicSettings {
  model: string;
  max_tokens: number;
  [field: string]: unknown;
}

/** Limits, sampling values and thinking, with the user's own settings above the request's. */
export function buildAnthropicSettings(
  model: string,
  request: GenerateContentConfig,
  config: ContentGeneratorConfig,
  messages: readonly AnthropicMessage[],
  checksSignatures: boolean,
  declared?: ModelReasoningCapabilities,
): AnthropicSettings {
  const { maxOutputTokens, temperature, topP, stopSequences } = request;
  const configured = clampProviderOutputBudgetKeys({ ...config.samplingParams }, maxOutputTokens);
  const { max_tokens: limit = maxOutputTokens, ...sampling } = configured;
  const maxTokens = typeof limit === 'number' ? limit : getDefaultOutputLimit(model);
  const isOff =
    isThinkingOff(request, config) || (checksSignatures && !mayGoOnThinking(model, messages));
  const thinking = isOff
    ? buildNoThinking(model, declared)
    : buildThinking(model, config, maxTokens, Number(config.samplingParams?.['max_tokens']));
  const values: Record<string, unknown> = {
    ...thinking,
    // Newer models take only one of the two.
    ...(temperature !== undefined ? { temperature } : topP !== undefined && { top_p: topP }),
    ...(stopSequences?.length && { stop_sequences: stopSequences }),
    ...sampling,
  };
  if ((!isOff && thinking['thinking']) || decidesItself(model)) {
    for (const name of SAMPLING_VALUES) delete values[name];
  }
  return { model, max_tokens: maxTokens, ...values };
}

const SAMPLING_VALUES = ['temperature', 'top_p', 'top_k'];

/** The protocol demands a limit. */
function getDefaultOutputLimit(model: string): number {
  return Math.min(knownOutputTokenLimit(model) ?? 8_192, 32_000);
}

/** Other makers' models are told only what their entry declares that they know. */
function buildNoThinking(
  model: string,
  declared: ModelReasoningCapabilities | undefined,
): Record<string, unknown> {
  const hasSwitch = declared?.disableField === 'thinking' && declared.canDisable !== false;
  const isTold = !alwaysThinks(model) && (hasSwitch || thinksByDefault(model));
  return isTold ? { thinking: { type: 'disabled' } } : {};
}

function buildThinking(
  model: string,
  config: ContentGeneratorConfig,
  maxTokens: number,
  configuredLimit: number,
): Record<string, unknown> {
  const { reasoning } = config;
  if (!reasoning) return {};
  const effort = normalizeReasoningEffort(reasoning.effort);
  const tier = effort && clampReasoningEffort(effort, anthropicSupportedEffortTiers(model));
  if (thinksAdaptively(model)) {
    const asksForThoughts = decidesItself(model) && isAnthropicNativeBaseUrl(config.baseUrl);
    return {
      thinking: { type: 'adaptive', ...(asksForThoughts && { display: 'summarized' }) },
      ...(tier && !isDeepSeekAnthropicHostname(config) && { output_config: { effort: tier } }),
    };
  }
  const wanted = THINKING_BUDGETS[tier ?? 'medium'] ?? THINKING_BUDGETS.high;
  // A question beside the conversation has a limit of its own. With another budget than that of the
  // conversation, the provider would have to read all of it anew.
  const usual = fitBudget(wanted, configuredLimit || getDefaultOutputLimit(model));
  const budget = fitBudget(usual, maxTokens);
  if (budget < MIN_THINKING_BUDGET) return {};
  return { thinking: { type: 'enabled', budget_tokens: budget } };
}

function fitBudget(wanted: number, maxTokens: number): number {
  return maxTokens - wanted >= MIN_ANSWER_TOKENS ? wanted : Math.floor(maxTokens / 2);
}

const THINKING_BUDGETS: Partial<Record<ReasoningEffort, number>> & { high: number } = {
  low: 2_048,
  medium: 8_192,
  high: 16_384,
};
const MIN_THINKING_BUDGET = 1_024;
const MIN_ANSWER_TOKENS = 2_048;

/**
 * A provider that checks signatures wants more: a turn that is at its tool calls has to go on from the
 * thought it began with. One that another model began has none, and can only be finished without
 * thinking. Models that choose when they think may begin without, and go on as they like.
 */
function mayGoOnThinking(model: string, messages: readonly AnthropicMessage[]): boolean {
  if (thinksAdaptively(model)) return true;
  const [answer, results] = messages.slice(-2);
  const isAtCalls =
    Array.isArray(results?.content) && results.content.some(block => block.type === 'tool_result');
  if (!isAtCalls || !Array.isArray(answer?.content)) return true;
  const first = answer.content[0]?.type;
  return first === 'thinking' || first === 'redacted_thinking';
}

/** Messages are not looked at: no scoped mark is ever put there. */
export function hasGlobalCacheScopeOnWire({
  system,
  tools,
}: Pick<AnthropicRequest, 'system' | 'tools'>): boolean {
  const places = [...(Array.isArray(system) ? system : []), ...(tools ?? [])];
  return places.some(place => place.cache_control?.scope === 'global');
}
