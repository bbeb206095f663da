import { createDebugLogger } from '../log/debugLogger.ts';
import { AuthType, type Environment } from './authType.ts';
import { BUILTIN_SIGN_IN_MODELS, DEFAULT_SIGN_IN_MODEL } from './builtinModels.ts';
import type { ModelGenerationConfig } from './generationConfig.ts';
import { defaultModalities, type InputModalities } from './modelModalities.ts';
import {
  BASE_URL_VARIABLES,
  DEFAULT_ENV_KEYS,
  getDefaultBaseUrlForProtocol,
  resolveProviderProtocol,
} from './providerLookup.ts';
import { sanitizeProviderBaseUrl } from './providerUrl.ts';
import type { ModelReasoningCapabilities } from './reasoning/reasoningCapabilities.ts';
import { tokenLimit } from './tokenLimits.ts';

/** One model as the user writes it into a list of `modelProviders`. */
export interface ModelConfig {
  id: string;
  name?: string;
  description?: string;
  baseUrl?: string;
  /** The environment variable that holds this model's key. */
  envKey?: string;
  capabilities?: ModelCapabilities;
  generationConfig?: ModelGenerationConfig;
  /** Each of these offers the model in one selector only. */
  fastOnly?: boolean;
  voiceOnly?: boolean;
  visionOnly?: boolean;
  imageOnly?: boolean;
  supportsImageGeneration?: boolean;
  /** How a model that turns speech into text is reached, where its id doesn't tell. */
  voiceTransport?: string;
  /** Speech may go to a private network, or unencrypted. Counts only in the user's own settings. */
  allowInsecureBaseUrl?: boolean;
  /** Only for the statistics. */
  pricing?: ModelPricing;
}

/** In whatever currency the user counts. */
export interface ModelPricing {
  inputPerMillionTokens?: number;
  outputPerMillionTokens?: number;
}

export interface ModelCapabilities {
  vision?: boolean;
  /** As written in the settings; `parseModelReasoningCapabilities` tells whether it is valid. */
  reasoning?: ModelReasoningCapabilities;
}

/** The setting `modelProviders`. What is no list is skipped with a warning. */
export type ModelProviders = Readonly<Record<string, ModelConfig[] | unknown>>;
/** The setting `providerProtocol`: from provider key to auth type. */
export type ProviderProtocol = Readonly<Record<string, string>>;

export interface ResolvedModelConfig extends ModelConfig {
  authType: AuthType;
  name: string;
  baseUrl: string;
  /** Present only when the entry itself names an endpoint. */
  registryBaseUrl?: string;
  generationConfig: ModelGenerationConfig;
  capabilities: ModelCapabilities;
}

/** A model as pickers, editors and the daemon list it. */
export interface AvailableModel {
  id: string;
  label: string;
  description?: string;
  capabilities?: ModelCapabilities;
  authType: AuthType;
  isVision: boolean;
  contextWindowSize?: number;
  modalities?: InputModalities;
  baseUrl?: string;
  registryBaseUrl?: string;
  envKey?: string;
  fastOnly?: boolean;
  voiceOnly?: boolean;
  visionOnly?: boolean;
  imageOnly?: boolean;
  supportsImageGeneration?: boolean;
  voiceTransport?: string;
  isRuntimeModel?: true;
  runtimeSnapshotId?: string;
}

/**
 * Which of several entries with one id is meant: a text names the endpoint, null the entry
 * without one of its own, and absent takes any.
 */
export type RegistryBaseUrl = string | null | undefined;

/** The catalogue: for every auth type the models that the user can choose, in their order. */
export class ModelRegistry {
  private modelsByAuthType = new Map<AuthType, Map<string, ResolvedModelConfig>>();
  /** Pickers, selectors and editors ask again and again for what only a reload changes. */
  private listings = new Map<AuthType, AvailableModel[]>();
  private modelProvidersConfig: ModelProviders | undefined;
  private providerProtocolConfig: ProviderProtocol;
  private readonly env: Environment;

  constructor(
    modelProviders?: ModelProviders,
    providerProtocol?: ProviderProtocol,
    env: Environment = process.env,
  ) {
    this.env = env;
    this.modelProvidersConfig = modelProviders;
    this.providerProtocolConfig = providerProtocol ?? {};
    this.registerAuthTypeModels(AuthType.TARN_OAUTH, BUILTIN_SIGN_IN_MODELS);
    for (const [providerId, models] of Object.entries(modelProviders ?? {})) {
      const authType = resolveProviderProtocol(providerId, this.providerProtocolConfig);
      if (authType) {
        this.registerAuthTypeModels(authType, models, providerId);
      } else {
        debugLogger.warn(
          `modelProviders.${providerId} has no known protocol; name one in providerProtocol.`,
        );
      }
    }
  }

  registerAuthTypeModels(authType: AuthType, models: unknown, providerId?: string): void {
    if (!Array.isArray(models)) {
      debugLogger.warn(
        `modelProviders for provider "${providerId ?? authType}" is not an array; skipping. Expected ModelConfig[]; legacy { protocol, models } entries are normally rewritten by the v5->v4 settings migration.`,
      );
      return;
    }
    const table = this.modelsByAuthType.get(authType) ?? new Map<string, ResolvedModelConfig>();
    this.modelsByAuthType.set(authType, table);
    this.listings.delete(authType);
    for (const model of models as ModelConfig[]) {
      const resolved = this.resolveModelConfig(model, authType);
      const key = registryKey(model.id, model.baseUrl);
      if (table.has(key)) {
        debugLogger.warn(describeDuplicate(model, authType, providerId));
      } else {
        table.set(key, resolved);
      }
    }
  }

  getModelsForAuthType(authType: AuthType): AvailableModel[] {
    let listing = this.listings.get(authType);
    if (!listing) {
      listing = [...(this.modelsByAuthType.get(authType)?.values() ?? [])].map(toAvailableModel);
      this.listings.set(authType, listing);
    }
    return [...listing];
  }

  getModel(
    authType: AuthType,
    modelId: string,
    baseUrl?: RegistryBaseUrl,
  ): ResolvedModelConfig | undefined {
    const table = this.modelsByAuthType.get(authType);
    const withoutEndpoint = table?.get(registryKey(modelId));
    if (baseUrl === null) return withoutEndpoint;
    if (baseUrl === undefined) {
      return withoutEndpoint ?? [...(table?.values() ?? [])].find(model => model.id === modelId);
    }
    return (
      table?.get(registryKey(modelId, baseUrl)) ??
      (withoutEndpoint?.baseUrl === baseUrl ? withoutEndpoint : undefined)
    );
  }

  getDefaultModelForAuthType(authType: AuthType): ResolvedModelConfig | undefined {
    if (authType === AuthType.TARN_OAUTH) return this.getModel(authType, DEFAULT_SIGN_IN_MODEL);
    return [...(this.modelsByAuthType.get(authType)?.values() ?? [])].find(
      model => !model.imageOnly,
    );
  }

  resolveModelConfig(model: ModelConfig, authType: AuthType): ResolvedModelConfig {
    this.validateModelConfig(model, authType);
    const generationConfig = { ...model.generationConfig };
    // The maker's service decides what its own models take, whatever an old entry says.
    if (BUILTIN_SIGN_IN_MODELS.some(({ id }) => id === model.id)) {
      generationConfig.modalities = defaultModalities(model.id);
    } else if (!generationConfig.modalities) {
      const sees = model.capabilities?.vision === true;
      generationConfig.modalities = {
        ...defaultModalities(model.id),
        ...(sees && { image: true }),
      };
    }
    const { baseUrl, ...entry } = model;
    return {
      ...entry,
      authType,
      name: model.name || model.id,
      baseUrl: baseUrl || this.getDefaultBaseUrl(authType, model.envKey),
      ...(baseUrl ? { registryBaseUrl: baseUrl } : {}),
      generationConfig,
      capabilities: model.capabilities ?? {},
    };
  }

  validateModelConfig(model: ModelConfig, authType: AuthType): void {
    if (!model?.id) {
      throw new Error(`Model config in authType '${authType}' missing required field: id`);
    }
    const selectors = [model.fastOnly, model.voiceOnly, model.visionOnly, model.imageOnly];
    if (selectors.filter(Boolean).length > 1) {
      debugLogger.warn(
        `Model "${model.id}" in authType "${authType}" has multiple selector-only flags. It will be unreachable in at least one model selector.`,
      );
    }
  }

  /**
   * Builds the whole new catalogue before it takes it over, so that a broken entry leaves the old
   * one as it was. An absent mapping keeps the current one; an empty one clears it.
   */
  reloadModels(modelProviders?: ModelProviders, providerProtocol?: ProviderProtocol): void {
    const next = new ModelRegistry(
      modelProviders,
      providerProtocol ?? this.providerProtocolConfig,
      this.env,
    );
    this.modelsByAuthType = next.modelsByAuthType;
    this.listings = next.listings;
    this.modelProvidersConfig = next.modelProvidersConfig;
    this.providerProtocolConfig = next.providerProtocolConfig;
  }

  /** The endpoint of the environment is for the key that stands there beside it, and for no other. */
  getDefaultBaseUrl(authType: AuthType, envKey?: string): string {
    const variable = BASE_URL_VARIABLES[authType];
    const isItsKey = !envKey || envKey === DEFAULT_ENV_KEYS[authType];
    const fromEnv = isItsKey && variable ? this.env[variable] : undefined;
    return fromEnv || getDefaultBaseUrlForProtocol(authType, this.env);
  }

  getModelProvidersConfig(): ModelProviders | undefined {
    return this.modelProvidersConfig;
  }

  getProviderProtocolConfig(): ProviderProtocol {
    return this.providerProtocolConfig;
  }
}

/** Whether a model can draw. */
export function isImageGenerationCapable(
  model: Pick<ModelConfig, 'supportsImageGeneration' | 'imageOnly'>,
): boolean {
  return Boolean(model.supportsImageGeneration || model.imageOnly);
}

/** NUL occurs in no model id, so an endpoint never makes an entry look like another model. */
function registryKey(modelId: string, baseUrl?: string): string {
  return baseUrl ? `${modelId}\0${baseUrl}` : modelId;
}

function toAvailableModel(model: ResolvedModelConfig): AvailableModel {
  return {
    id: model.id,
    label: model.name,
    description: model.description,
    capabilities: model.capabilities,
    authType: model.authType,
    isVision: model.capabilities.vision ?? false,
    contextWindowSize: model.generationConfig.contextWindowSize ?? tokenLimit(model.id),
    modalities: model.generationConfig.modalities,
    baseUrl: model.baseUrl,
    ...(model.registryBaseUrl === undefined ? {} : { registryBaseUrl: model.registryBaseUrl }),
    envKey: model.envKey,
    fastOnly: model.fastOnly,
    voiceOnly: model.voiceOnly,
    visionOnly: model.visionOnly,
    supportsImageGeneration: model.supportsImageGeneration,
    imageOnly: model.imageOnly,
    ...(model.voiceTransport !== undefined && { voiceTransport: model.voiceTransport }),
  };
}

function describeDuplicate(model: ModelConfig, authType: AuthType, providerId?: string): string {
  const endpoint = model.baseUrl ? ` with baseUrl "${sanitizeProviderBaseUrl(model.baseUrl)}"` : '';
  const provider = providerId && providerId !== authType ? ` (provider "${providerId}")` : '';
  return `Duplicate model id "${model.id}"${endpoint} for protocol "${authType}"${provider}. Using the first registered config.`;
}

const debugLogger = createDebugLogger('MODELS');
