/*
 * Gives the config its methods for questions about the session's models, as one layer in a chain
 * of classes on top of `ConfigWithPlainGetters`. No state is kept here: nearly all methods pass
 * the config itself to a function of `modelChoice.ts` or `sessionModelEnv.ts` and return the
 * answer unchanged. Two take another way: the display name is asked of the object behind
 * `getModelsConfig()`, and the route identity goes through a sibling method. Since `this` is what
 * is passed on, the functions see the config the method was called on, with its overrides.
 */
import type { ContentGeneratorConfig } from '../engine/contentGenerator/contentGeneratorConfig.ts';
import type { AuthType } from '../models/authType.ts';
import * as models from '../models/modelChoice.ts';
import type {
  AvailableModel,
  RegistryBaseUrl,
  ResolvedModelConfig,
} from '../models/modelRegistry.ts';
import type { ModelSelector } from '../models/modelSelector.ts';
import type { RuntimeModelSnapshot } from '../models/modelsConfig.ts';
import type { ReasoningEffort } from '../models/reasoning/reasoningEffort.ts';
import * as modelEnv from '../models/sessionModelEnv.ts';
import { ConfigWithPlainGetters } from './plainGetters.ts';

/** The part of `Config` that answers questions about the session's models. */
export class ConfigWithModels extends ConfigWithPlainGetters {
  getAuthType(): AuthType | undefined {
    return models.getAuthType(this);
  }

  getAvailableModels(): AvailableModel[] {
    return models.getAvailableModels(this);
  }

  getAllConfiguredModels(authTypes?: readonly AuthType[]): AvailableModel[] {
    return models.getAllConfiguredModels(this, authTypes);
  }

  getModel(): string {
    return models.getModel(this);
  }

  /**
   * The default is worked out anew at each call through `this.getModel()`, so it follows a change
   * of model. It stands in for `undefined` alone; an empty string is looked up as it is.
   */
  getModelDisplayName(modelId = this.getModel()): string {
    return this.getModelsConfig().getModelDisplayName(modelId);
  }

  getResolvedModelConfig(
    authType: AuthType,
    modelId: string,
    baseUrl?: RegistryBaseUrl,
  ): ResolvedModelConfig | undefined {
    return models.getResolvedModelConfig(this, authType, modelId, baseUrl);
  }

  getCurrentModelRegistryBaseUrl(): RegistryBaseUrl {
    return models.getCurrentModelRegistryBaseUrl(this);
  }

  getActiveRuntimeModelSnapshot(): RuntimeModelSnapshot | undefined {
    return models.getActiveRuntimeModelSnapshot(this);
  }

  getFastModel(): string | undefined {
    return models.getFastModel(this);
  }

  resolveFastModelSelector(): ModelSelector | undefined {
    return models.resolveFastModelSelector(this);
  }

  getCompactionModel(): string | undefined {
    return models.getCompactionModel(this);
  }

  resolveCompactionModelSelector(): ModelSelector | undefined {
    return models.resolveCompactionModelSelector(this);
  }

  getReasoningEffort(): ReasoningEffort | undefined {
    return models.getReasoningEffort(this);
  }

  /**
   * Called without an argument, it still reaches the setter, with `undefined` as the effort.
   */
  setReasoningEffort(effort?: ReasoningEffort): void {
    models.setReasoningEffort(this, effort);
  }

  /**
   * The return type is taken from the function behind it, so a change of shape there reaches
   * callers without an edit here.
   */
  getReasoningEffortOverride(): ReturnType<typeof models.getReasoningEffortOverride> {
    return models.getReasoningEffortOverride(this);
  }

  isCurrentPrimaryModel(model: AvailableModel): boolean {
    return models.isCurrentPrimaryModel(this, model);
  }

  getDefaultVisionBridgeModel(): models.VisionModelSelection | undefined {
    return models.getDefaultVisionBridgeModel(this);
  }

  resolveVisionModelSelection(): models.VisionModelSelection | undefined {
    return models.resolveVisionModelSelection(this);
  }

  isImageGenerationEnabled(): boolean {
    return models.isImageGenerationEnabled(this);
  }

  resolveImageGenerationModel(setting?: string): models.ImageGenerationRoute | undefined {
    return models.resolveImageGenerationModel(this, setting);
  }

  publishModelEnv(): void {
    modelEnv.publishModelEnv(this);
  }

  resolvedModelIdentity(modelId?: string, generator?: ContentGeneratorConfig): string {
    return modelEnv.resolvedModelIdentity(this, modelId, generator);
  }

  /**
   * Calls the method above rather than `modelEnv`, so a subclass that overrides
   * `resolvedModelIdentity` changes both answers and the two can't drift apart.
   */
  getModelRouteIdentity(modelId?: string, generator?: ContentGeneratorConfig): string {
    return this.resolvedModelIdentity(modelId, generator);
  }
}
