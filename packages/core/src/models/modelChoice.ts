import type { ContentGeneratorConfig } from '../engine/contentGenerator/contentGeneratorConfig.ts';
import { selectVisionBridgeModel } from '../engine/visionBridge/selectModel.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import { getRuntimeContentGenerator } from '../runtime/asyncContexts.ts';
import type { AuthType } from './authType.ts';
import type { GenerationConfig } from './generationConfig.ts';
import {
  type AvailableModel,
  isImageGenerationCapable,
  type RegistryBaseUrl,
  type ResolvedModelConfig,
} from './modelRegistry.ts';
import { type ModelSelector, parseVisionModelSetting, resolveModelId } from './modelSelector.ts';
import type { ModelsConfig, RuntimeModelSnapshot } from './modelsConfig.ts';
import { normalizeImageGenerationBaseUrl } from './providerUrl.ts';
import type { ReasoningEffort } from './reasoning/reasoningEffort.ts';
import { isTarnFamilyWireModel } from './reasoning/reasoningModelTables.ts';
import { THINKING_KNOBS, withEffort } from './reasoning/reasoningSelection.ts';
import { isLumeriBaseUrl } from './serviceHosts.ts';

/** What the choice of models asks of a session. */
export interface ModelChooser {
  fastModel: string | undefined;
  compactionModel: string | undefined;
  visionModel: string | undefined;
  imageGenerationModel: string | undefined;
  contentGeneratorConfig: ContentGeneratorConfig | undefined;
  getModelsConfig(): ModelsConfig;
  getContentGeneratorConfig(): ContentGeneratorConfig | undefined;
  getModel(): string;
  getAuthType(): AuthType | undefined;
  getAllConfiguredModels(authTypes?: readonly AuthType[]): AvailableModel[];
  isCurrentPrimaryModel(model: AvailableModel): boolean;
  resolveFastModelSelector(): ModelSelector | undefined;
  resolveCompactionModelSelector(): ModelSelector | undefined;
  resolveVisionModelSelection(): VisionModelSelection | undefined;
}

/** The model of the generator in use; before the first sign-in, the one that is chosen. */
export function getModel(config: ModelChooser): string {
  return config.contentGeneratorConfig?.model ?? config.getModelsConfig().getModel() ?? '';
}

export function getAvailableModels(config: ModelChooser): AvailableModel[] {
  const authType = config.getAuthType();
  return authType ? config.getAllConfiguredModels([authType]) : [];
}

export function getAuthType(config: ModelChooser): AuthType | undefined {
  return config.getModelsConfig().getCurrentAuthType();
}

export function getAllConfiguredModels(
  config: ModelChooser,
  authTypes?: readonly AuthType[],
): AvailableModel[] {
  return config.getModelsConfig().getAllConfiguredModels(authTypes);
}

export function getResolvedModelConfig(
  config: ModelChooser,
  authType: AuthType,
  modelId: string,
  baseUrl?: RegistryBaseUrl,
): ResolvedModelConfig | undefined {
  return config.getModelsConfig().getResolvedModel(authType, modelId, baseUrl);
}

export function getCurrentModelRegistryBaseUrl(config: ModelChooser): RegistryBaseUrl {
  return config.getModelsConfig().getCurrentRegistryBaseUrl();
}

export function getActiveRuntimeModelSnapshot(
  config: ModelChooser,
): RuntimeModelSnapshot | undefined {
  return config.getModelsConfig().getActiveRuntimeModelSnapshot();
}

/** The model for small questions. Nothing means that the caller takes the main one. */
export function getFastModel(config: ModelChooser): string | undefined {
  const selector = config.resolveFastModelSelector();
  return selector && findSideModel(config, config.fastModel, selector, isUsableAsFastModel);
}

export function resolveFastModelSelector(config: ModelChooser): ModelSelector | undefined {
  return resolveSideSelector(config, config.fastModel, 'fast');
}

/** The model that compresses the history: the main one unless another is set. */
export function getCompactionModel(config: ModelChooser): string | undefined {
  const selector = config.resolveCompactionModelSelector();
  if (!selector) return config.getModel();
  return findSideModel(
    config,
    config.compactionModel,
    selector,
    model => isUsableAsFastModel(model) && !model.fastOnly,
  );
}

export function resolveCompactionModelSelector(config: ModelChooser): ModelSelector | undefined {
  return resolveSideSelector(config, config.compactionModel, 'compaction');
}

/**
 * Changes how much the model thinks, from the next request on. Thinking that is switched off
 * stays off. Without a tier the override is taken back.
 */
export function setReasoningEffort(config: ModelChooser, effort?: ReasoningEffort): void {
  const targets = new Set<GenerationConfig | undefined>([
    config.getContentGeneratorConfig(),
    getRuntimeContentGenerator()?.contentGeneratorConfig,
    config.getModelsConfig().getGenerationConfig(),
  ]);
  for (const target of targets) {
    if (target && target.reasoning !== false) {
      target.reasoning = withEffort(target.reasoning, effort);
    }
  }
}

export function getReasoningEffort(config: ModelChooser): ReasoningEffort | undefined {
  // Before the sign-in there is only what the generator will be made from.
  const { reasoning } =
    config.getContentGeneratorConfig() ?? config.getModelsConfig().getGenerationConfig();
  return reasoning ? reasoning.effort : undefined;
}

/** The thinking switch in the model's own settings that wins over a requested tier. */
export function getReasoningEffortOverride(
  config: ModelChooser,
): { source: 'extra_body' | 'samplingParams'; field: string } | undefined {
  const generator = config.getContentGeneratorConfig();
  if (!isTarnFamilyWireModel(generator?.model) || !isLumeriBaseUrl(generator?.baseUrl)) {
    return undefined;
  }
  for (const source of ['extra_body', 'samplingParams'] as const) {
    const field = THINKING_KNOBS.find(knob => generator?.[source]?.[knob] !== undefined);
    if (field) return { source, field };
  }
  return undefined;
}

/** A model with the same id on another provider or endpoint is a different model. */
export function isCurrentPrimaryModel(config: ModelChooser, model: AvailableModel): boolean {
  if (model.id !== config.getModel()) return false;
  const { authType, baseUrl } = config.getContentGeneratorConfig() ?? {};
  if (!authType) return true;
  if (model.authType !== authType) return false;
  return !model.baseUrl || !baseUrl || model.baseUrl === baseUrl;
}

export interface VisionModelSelection {
  id: string;
  authType: AuthType;
  baseUrl?: string;
  /** The model can also carry a whole turn with tools. */
  agentCapable: boolean;
}

/** The model that describes images to a main model that takes none: the user's choice, or one nearby. */
export function getDefaultVisionBridgeModel(
  config: ModelChooser,
): VisionModelSelection | undefined {
  const chosen = config.resolveVisionModelSelection();
  if (chosen) return chosen;
  const { authType, baseUrl } = config.getContentGeneratorConfig() ?? {};
  return selectVisionBridgeModel(
    config.getModel(),
    config.getAllConfiguredModels(),
    authType,
    baseUrl,
  );
}

/** The vision model of the settings, when they name exactly one that isn't the main model. */
export function resolveVisionModelSelection(
  config: ModelChooser,
): VisionModelSelection | undefined {
  const matches = findByPinnedSetting(config, config.visionModel).filter(
    model => !model.fastOnly && !model.voiceOnly && !model.imageOnly,
  );
  const [model] = matches;
  if (!model || matches.length > 1 || config.isCurrentPrimaryModel(model)) return undefined;
  const { id, authType, baseUrl, visionOnly } = model;
  return { id, authType, baseUrl, agentCapable: !visionOnly };
}

export interface ImageGenerationRoute {
  model: string;
  baseUrl: string;
  apiKeyEnv: string;
}

export function resolveImageGenerationModel(
  config: ModelChooser,
  setting: string | undefined,
): ImageGenerationRoute | undefined {
  const matches = findByPinnedSetting(config, setting).filter(
    model => isImageGenerationCapable(model) && !model.fastOnly && !model.voiceOnly,
  );
  const [model] = matches;
  const apiKeyEnv = model?.envKey?.trim();
  const registryBaseUrl = model?.registryBaseUrl?.trim();
  if (!model || matches.length > 1 || !apiKeyEnv || !registryBaseUrl) return undefined;
  const baseUrl = normalizeImageGenerationBaseUrl(registryBaseUrl);
  return baseUrl ? { model: model.id, baseUrl, apiKeyEnv } : undefined;
}

export function isImageGenerationEnabled(config: ModelChooser): boolean {
  return Boolean(config.imageGenerationModel);
}

function resolveSideSelector(
  config: ModelChooser,
  setting: string | undefined,
  role: 'fast' | 'compaction',
): ModelSelector | undefined {
  if (!setting) return undefined;
  try {
    const selector = resolveModelId(setting);
    if (!selector || selector.authType) return selector;
    // Before the sign-in there is only what is chosen.
    const authType = config.getContentGeneratorConfig()?.authType ?? config.getAuthType();
    if (authType) return resolveModelId(setting, { authType });
    debugLogger.debug(`No active auth type; skipping bare ${role} model resolution`);
  } catch (error) {
    debugLogger.debug(`The ${role} model setting can't be read:`, error);
  }
  return undefined;
}

/** The selector as the user wrote it: a bare one stays bare, so that callers can route it. */
function findSideModel(
  config: ModelChooser,
  setting: string | undefined,
  { authType, modelId }: ModelSelector,
  isUsable: (model: AvailableModel) => boolean,
): string | undefined {
  const models = config.getAllConfiguredModels(authType && [authType]);
  if (!models.some(model => model.id === modelId && isUsable(model))) return undefined;
  const written = setting ? resolveModelId(setting) : undefined;
  return written?.authType ? `${written.authType}:${modelId}` : modelId;
}

function isUsableAsFastModel(model: AvailableModel): boolean {
  return !model.voiceOnly && !model.imageOnly && !model.visionOnly;
}

/** The models that a setting with an optional endpoint can mean. */
export function findByPinnedSetting(
  config: Pick<ModelChooser, 'getAllConfiguredModels'>,
  setting: string | undefined,
): AvailableModel[] {
  const pinned = parseVisionModelSetting(setting);
  if (!pinned) return [];
  let selector: ModelSelector | undefined;
  try {
    selector = resolveModelId(pinned.selector);
  } catch {
    // A malformed selector means no model, as an unknown one does.
  }
  if (!selector) return [];
  const { authType, modelId } = selector;
  return config
    .getAllConfiguredModels(authType && [authType])
    .filter(
      model => model.id === modelId && (!pinned.baseUrl || isSameBaseUrl(model, pinned.baseUrl)),
    );
}

function isSameBaseUrl(model: AvailableModel, baseUrl: string): boolean {
  return (model.registryBaseUrl ?? model.baseUrl) === baseUrl;
}

const debugLogger = createDebugLogger('MODELS');
