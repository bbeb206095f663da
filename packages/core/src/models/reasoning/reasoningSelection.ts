import type { ContentGeneratorConfig } from '../../engine/contentGenerator/contentGeneratorConfig.ts';
import { ACP_ROUTE_ID_PREFIX } from '../acpModelOptions.ts';
import type { AuthType } from '../authType.ts';
import type { GenerationConfig, ReasoningConfig, ReasoningRecord } from '../generationConfig.ts';
import type { RegistryBaseUrl, ResolvedModelConfig } from '../modelRegistry.ts';
import type { ModelSettings } from '../modelSettings.ts';
import {
  type AppliedReasoningCapabilities,
  getModelConfiguration,
  parseModelReasoningCapabilities,
} from './reasoningCapabilities.ts';
import {
  clampReasoningEffort,
  normalizeReasoningEffort,
  REASONING_EFFORTS,
  type ReasoningEffort,
} from './reasoningEffort.ts';
import { isGptReasoningModel, isTarnFamilyWireModel } from './reasoningModelTables.ts';

/** Thinking off. */
export const REASONING_EFFORT_NONE = 'none' as const;
/** The model's or the provider's own setting. */
export const REASONING_EFFORT_DEFAULT = 'default' as const;
export type ReasoningSelection =
  ReasoningEffort | typeof REASONING_EFFORT_NONE | typeof REASONING_EFFORT_DEFAULT;

/** What the functions below ask a session's config. */
export interface ReasoningHost {
  getModel(): string | undefined;
  getAuthType(): AuthType | undefined;
  getContentGeneratorConfig(): ContentGeneratorConfig | undefined;
  getModelsConfig(): { getGenerationConfig(): GenerationConfig };
  getResolvedModelConfig(
    authType: AuthType,
    modelId: string,
    baseUrl?: RegistryBaseUrl,
  ): ResolvedModelConfig | undefined;
  getCurrentModelRegistryBaseUrl(): RegistryBaseUrl;
  getActiveRuntimeModelSnapshot(): object | undefined;
}

/** Reads a selection from the settings or from a request. */
export function parseReasoningSelection(value: unknown): ReasoningSelection | undefined {
  const text = typeof value === 'string' ? value.trim().toLowerCase() : undefined;
  if (text === REASONING_EFFORT_NONE || text === REASONING_EFFORT_DEFAULT) return text;
  return normalizeReasoningEffort(value);
}

/** The capabilities of a model as its entry declares them, else as they are known. */
export function getConfiguredModelReasoning(
  config: ReasoningHost,
  modelId: string | undefined = config.getModel(),
  fallbackToManifest = true,
): AppliedReasoningCapabilities | undefined {
  if (config.getActiveRuntimeModelSnapshot()) return undefined;
  if (config.getModel()?.startsWith(ACP_ROUTE_ID_PREFIX)) return undefined;
  const generator = config.getContentGeneratorConfig();
  const authType = generator?.authType ?? config.getAuthType();
  const baseUrl = generator?.baseUrl ?? config.getCurrentModelRegistryBaseUrl();
  const entry =
    authType && modelId ? config.getResolvedModelConfig(authType, modelId, baseUrl) : undefined;
  return (
    parseModelReasoningCapabilities(entry?.capabilities.reasoning) ??
    (fallbackToManifest ? getModelConfiguration(modelId)?.reasoning : undefined)
  );
}

export function isReasoningSelectionSupported(
  modelId: string | undefined,
  selection: ReasoningSelection,
  thinkingMandatory = false,
  configured?: unknown,
): boolean {
  if (!modelId) return false;
  const capabilities = getModelConfiguration(modelId, configured)?.reasoning;
  if (!capabilities?.thinking && isTarnFamilyWireModel(modelId)) return false;
  if (selection === REASONING_EFFORT_DEFAULT) return true;
  if (selection === REASONING_EFFORT_NONE) {
    return capabilities?.canDisable !== false && !thinkingMandatory;
  }
  // Endpoints of models that declare nothing clamp the tier themselves.
  if (!capabilities?.thinking) return REASONING_EFFORTS.includes(selection);
  return !capabilities.toggleOnly && (capabilities.efforts?.includes(selection) ?? false);
}

export interface PersistedReasoningState {
  thinkingMandatory: boolean;
  /** Present when the selection applies to the model. */
  enabled?: boolean;
  effort?: ReasoningEffort;
}

export function resolvePersistedReasoningConfigState(
  modelId: string | undefined,
  persisted: unknown,
  thinkingMandatory = false,
  configured?: unknown,
): PersistedReasoningState {
  const capabilities = getModelConfiguration(modelId, configured)?.reasoning;
  const mandatory = thinkingMandatory || capabilities?.canDisable === false;
  const state = { thinkingMandatory: mandatory };
  let selection = parseReasoningSelection(persisted);
  if (!selection || selection === REASONING_EFFORT_DEFAULT) return state;

  // Who wants all the thinking there is gets what this model has, not none.
  const known = parseModelReasoningCapabilities(configured) ? undefined : capabilities?.efforts;
  if (known && selection !== REASONING_EFFORT_NONE) {
    selection = clampReasoningEffort(selection, known);
  }
  if (!isReasoningSelectionSupported(modelId, selection, mandatory, configured)) return state;
  return selection === REASONING_EFFORT_NONE
    ? { ...state, enabled: false }
    : { ...state, enabled: true, effort: selection };
}

/** Puts a persisted selection into a configuration from which a generator will be built. */
export function applyPersistedReasoning(
  config: GenerationConfig,
  persisted: unknown,
  configured?: unknown,
): void {
  const { model, thinkingMandatory } = config;
  const state = resolvePersistedReasoningConfigState(
    model,
    persisted,
    thinkingMandatory,
    configured,
  );
  if (state.enabled === undefined) return;
  config.reasoning = selectReasoning(config.reasoning, state.effort ?? REASONING_EFFORT_NONE);
}

/**
 * Puts a selection into effect for the running generator and for the next one. Unlike the effort
 * setter of the session, a tier chosen here turns thinking back on.
 */
export function applyReasoningSelection(
  config: Pick<ReasoningHost, 'getContentGeneratorConfig' | 'getModelsConfig'>,
  selection: ReasoningSelection,
  defaultReasoning?: ReasoningConfig,
): void {
  const live = config.getContentGeneratorConfig();
  for (const target of new Set([live, config.getModelsConfig().getGenerationConfig()])) {
    if (target) target.reasoning = selectReasoning(target.reasoning, selection, defaultReasoning);
  }
}

export function selectReasoning(
  current: ReasoningConfig | undefined,
  selection: ReasoningSelection,
  defaultReasoning?: ReasoningConfig,
): ReasoningConfig | undefined {
  if (selection === REASONING_EFFORT_NONE) return false;
  if (selection !== REASONING_EFFORT_DEFAULT) {
    return { ...(current || defaultReasoning || {}), effort: selection };
  }
  if (defaultReasoning !== undefined) return defaultReasoning && { ...defaultReasoning };
  return current ? withEffort(current, undefined) : undefined;
}

/** A copy with the effort set or removed; nothing when no key is left. */
export function withEffort(
  reasoning: ReasoningRecord | undefined,
  effort: ReasoningEffort | undefined,
): ReasoningRecord | undefined {
  const { effort: _replaced, ...rest } = reasoning ?? {};
  const changed = effort ? { ...rest, effort } : rest;
  return Object.keys(changed).length > 0 ? changed : undefined;
}

/** Removes the thinking switches of the request itself, which would override a selection. */
export function clearReasoningRequestOverrides(config: ContentGeneratorConfig): void {
  if (isGptReasoningModel(config.model)) return;
  for (const layer of ['extra_body', 'samplingParams'] as const) {
    if (!config[layer]) continue;
    config[layer] = Object.fromEntries(
      Object.entries(config[layer]).filter(([key]) => !THINKING_KNOBS.includes(key)),
    );
  }
}

export const THINKING_KNOBS: readonly string[] = [
  'enable_thinking',
  'reasoning_effort',
  'thinking_budget',
];

/** What the model in use does when the user has chosen nothing. */
export function getDefaultReasoningConfig(
  config: ReasoningHost,
  settings: { merged: ModelSettings },
): ReasoningConfig | undefined {
  const authType = config.getAuthType();
  const modelId = config.getModel();
  if (authType && modelId && !config.getActiveRuntimeModelSnapshot()) {
    const baseUrl = config.getCurrentModelRegistryBaseUrl();
    const entry = config.getResolvedModelConfig(authType, modelId, baseUrl);
    if (entry) return entry.generationConfig.reasoning;
  }
  return settings.merged.model?.generationConfig?.reasoning;
}

/** Asks the session for a tier and answers whether it is now in effect. */
export function applyReasoningEffort(
  config: {
    setReasoningEffort(effort: ReasoningEffort): void;
    getReasoningEffort(): ReasoningEffort | undefined;
  },
  effort: ReasoningEffort,
): boolean {
  config.setReasoningEffort(effort);
  return config.getReasoningEffort() === effort;
}
