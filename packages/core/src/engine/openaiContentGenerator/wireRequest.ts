/** The steps that give a request its form on the wire, up to what single providers want different. */
import {
  getModelConfiguration,
  type ModelReasoningCapabilities,
} from '../../models/reasoning/reasoningCapabilities.ts';
import {
  isGptReasoningModel,
  isTarnFamilyWireModel,
} from '../../models/reasoning/reasoningModelTables.ts';
import { getErrorStatus } from '../../utils/errors/errors.ts';
import type { GenerateContentConfig } from '../contentGenerator/contentGenerator.ts';
import type { ContentGeneratorConfig } from '../contentGenerator/contentGeneratorConfig.ts';
import { getRateLimitErrorDetails } from '../retry/errorClassification.ts';
import { withoutReasoningEffort } from './provider/messageAdaptations.ts';
import { MEDIA_PART_TYPES, type WireRequest } from './wireTypes.ts';

/** The request's own values, and over them those that the user has configured for the model. */
export function buildSamplingValues(
  request: GenerateContentConfig,
  samplingParams: Record<string, unknown> | undefined,
  model: string,
): Record<string, unknown> {
  const { maxOutputTokens, stopSequences } = request;
  const configured = clampProviderOutputBudgetKeys({ ...samplingParams }, maxOutputTokens);
  const isGpt = isGptReasoningModel(model);
  const hasBudget = OUTPUT_BUDGET_KEYS.some(key => typeof configured[key] === 'number');
  const own = {
    // These models refuse all sampling values but the default, and the old name of the limit.
    ...(!isGpt && {
      temperature: request.temperature,
      top_p: request.topP,
      presence_penalty: request.presencePenalty,
      frequency_penalty: request.frequencyPenalty,
    }),
    ...(!hasBudget && { [isGpt ? 'max_completion_tokens' : 'max_tokens']: maxOutputTokens }),
    stop: stopSequences?.length ? stopSequences : undefined,
  };
  const given = Object.entries(own).filter(([, value]) => value !== undefined);
  return { ...Object.fromEntries(given), ...configured };
}

export function clampProviderOutputBudgetKeys(
  samplingParams: Record<string, unknown>,
  maxOutputTokens: number | undefined,
): Record<string, unknown> {
  if (typeof maxOutputTokens !== 'number') return samplingParams;
  for (const key of OUTPUT_BUDGET_KEYS) {
    const budget = samplingParams[key];
    if (typeof budget === 'number' && budget > maxOutputTokens) {
      samplingParams[key] = maxOutputTokens;
    }
  }
  return samplingParams;
}

const OUTPUT_BUDGET_KEYS = ['max_tokens', 'max_completion_tokens', 'max_new_tokens'];

/** Side requests may ask for an answer without thinking, whatever the session does. */
export function isThinkingOff(
  { thinkingConfig }: GenerateContentConfig,
  { reasoning, thinkingMandatory }: ContentGeneratorConfig,
): boolean {
  if (thinkingMandatory) return false;
  return (
    reasoning === false ||
    thinkingConfig?.includeThoughts === false ||
    thinkingConfig?.thinkingBudget === 0
  );
}

/**
 * What turns thinking off for a model: what its entry declares, else the switch of the maker's own
 * models. Others refuse a field they don't know.
 */
export function buildThinkingOffFields(
  model: string,
  declared: ModelReasoningCapabilities | undefined,
): Record<string, unknown> {
  if (!declared) return isTarnFamilyWireModel(model) ? OFF_SWITCHES.enable_thinking : {};
  const canDisable = getModelConfiguration(model, declared)?.reasoning?.canDisable !== false;
  return canDisable ? OFF_SWITCHES[declared.disableField] : {};
}

const OFF_SWITCHES: Record<ModelReasoningCapabilities['disableField'], Record<string, unknown>> = {
  enable_thinking: { enable_thinking: false },
  reasoning_effort: { reasoning_effort: 'none' },
  thinking: { thinking: { type: 'disabled' } },
};

/** A model whose tiers are declared takes them as `reasoning_effort`, and no others. */
export function applyConfiguredReasoningEffort(
  request: WireRequest,
  capabilities: ModelReasoningCapabilities | undefined,
): WireRequest {
  if (!capabilities || capabilities.toggleOnly || !Array.isArray(capabilities.efforts)) {
    return request;
  }
  if (!request.reasoning || !('effort' in request.reasoning)) return request;
  const { effort } = request.reasoning;
  const isDeclared = capabilities.efforts.some(declared => declared === effort);
  if (isDeclared && isGptReasoningModel(request.model)) return request;
  const rest = withoutReasoningEffort(request);
  return isDeclared && rest['reasoning_effort'] === undefined
    ? { ...rest, reasoning_effort: effort }
    : rest;
}

export function wireRequestHasMediaContent(request: { messages?: unknown }): boolean {
  if (!Array.isArray(request.messages)) return false;
  return request.messages.some(
    message =>
      Array.isArray(message?.content) &&
      message.content.some((part: { type?: string } | null) =>
        MEDIA_PART_TYPES.includes(part?.type ?? ''),
      ),
  );
}

/** The provider refuses to turn thinking off for a model that always thinks. */
export function isRequiredThinkingError(error: unknown): boolean {
  if (getErrorStatus(error) !== 400) return false;
  const text = describeRefusal(error);
  return text.includes('enable_thinking') && /(?:restricted to|must be) true\b/i.test(text);
}

/** The provider takes no thoughts back, not even its own. Others refuse to go without. */
export function isThoughtsRefusal(error: unknown): boolean {
  const text = describeRefusal(error);
  return (
    [400, 422].includes(getErrorStatus(error) ?? 0) &&
    text.includes('reasoning_content') &&
    !/missing|required|must be/i.test(text)
  );
}

/** The provider refuses a request for the images or files in it. */
export function isMediaRefusal(error: unknown): boolean {
  const status = getErrorStatus(error);
  const isRefusal =
    status === undefined
      ? // So it looks inside a stream whose own status was 200.
        getRateLimitErrorDetails(error).providerCode === 'invalid_request_error'
      : [400, 415, 422].includes(status);
  return isRefusal && /image|media|multi-?modal|vision|audio|video/i.test(describeRefusal(error));
}

function describeRefusal(error: unknown): string {
  const message = error instanceof Error ? error.message : '';
  return `${message} ${getRateLimitErrorDetails(error).providerMessage ?? ''}`;
}
