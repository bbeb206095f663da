/** Turns what the user chose and entered into the changes that connect a provider. */
import { createHash } from 'node:crypto';
import { canonicalJsonStringify } from '../../utils/json/safeJson.ts';
import type { ModelGenerationConfig } from '../generationConfig.ts';
import type { InputModalities } from '../modelModalities.ts';
import type { ModelConfig } from '../modelRegistry.ts';
import { resolveOwnsModel } from './ownership.ts';
import type {
  AdvancedConfig,
  ProviderConfig,
  ProviderInstallInputs,
  ProviderInstallPlan,
  ProviderModelSpec,
} from './providerSetupTypes.ts';

export type SetupStep = 'protocol' | 'baseUrl' | 'apiKey' | 'models' | 'advancedConfig';

export function shouldShowStep(provider: ProviderConfig, step: SetupStep | string): boolean {
  switch (step) {
    case 'protocol':
      return (provider.protocolOptions?.length ?? 0) > 1;
    case 'baseUrl':
      return typeof provider.baseUrl !== 'string';
    case 'apiKey':
      return true;
    case 'models':
      return !provider.models || provider.modelsEditable === true;
    case 'advancedConfig':
      return provider.showAdvancedConfig === true;
    default:
      return false;
  }
}

export function resolveBaseUrl({ baseUrl }: ProviderConfig, selected?: string): string {
  if (typeof baseUrl === 'string') return baseUrl;
  const wanted = selected && normalizeBaseUrl(selected);
  const option = baseUrl?.find(({ url }) => normalizeBaseUrl(url) === wanted) ?? baseUrl?.[0];
  return option?.url ?? selected ?? '';
}

function normalizeBaseUrl(url: string): string {
  return url
    .trim()
    .replace(/(?<!\/)\/+$/, '')
    .replace(/^[a-z][a-z0-9+.-]*:\/\/[^/?#]*/i, origin => origin.toLowerCase());
}

export function buildInstallPlan(
  provider: ProviderConfig,
  inputs: ProviderInstallInputs,
): ProviderInstallPlan {
  const { id: providerId, mergeModelsByIdentity } = provider;
  const authType = inputs.protocol ?? provider.protocol;
  const baseUrl = inputs.baseUrl.trim();
  const envKey =
    typeof provider.envKey === 'string' ? provider.envKey : provider.envKey(authType, baseUrl);
  const models = inputs.prebuiltModels
    ? [...inputs.prebuiltModels]
    : buildModels(provider, inputs, baseUrl, envKey);
  const [first] = models;
  if (!first) {
    throw new Error(
      `No models configured for provider "${providerId}". Check model list or provider configuration.`,
    );
  }
  const ownsModel = mergeModelsByIdentity ? undefined : resolveOwnsModel(provider);
  const metadataKey = resolveMetadataKey(provider);
  return {
    providerId,
    authType,
    env: { [envKey]: inputs.apiKey },
    modelSelection: {
      modelId: first.id,
      ...(mergeModelsByIdentity && first.baseUrl && { baseUrl: first.baseUrl }),
    },
    modelProviders: [
      {
        authType,
        models,
        mergeStrategy: 'prepend-and-remove-owned',
        ...(ownsModel && { ownsModel }),
      },
    ],
    ...(metadataKey && {
      providerState: {
        metadataKey,
        version: computeModelListVersion(buildProviderTemplate(provider, baseUrl)),
        baseUrl,
      },
    }),
  };
}

function buildModels(
  provider: ProviderConfig,
  { modelIds, advancedConfig }: ProviderInstallInputs,
  baseUrl: string,
  envKey: string,
): ModelConfig[] {
  const ids = new Set(modelIds.map(id => id.trim()).filter(Boolean));
  const advanced = buildAdvancedGenerationConfig(advancedConfig);
  const models = [...ids].map(id => {
    const spec = provider.models?.find(known => known.id === id) ?? { id };
    const model = specToModelConfig(spec, provider.modelNamePrefix ?? '', baseUrl, envKey);
    if (!advanced) return model;
    return { ...model, generationConfig: { ...model.generationConfig, ...advanced } };
  });
  return applyProviderCustomHeaders(models, provider);
}

export function specToModelConfig(
  spec: ProviderModelSpec,
  namePrefix: string,
  baseUrl: string,
  envKey: string,
): ModelConfig {
  const { id, description, capabilities, supportsImageGeneration, imageOnly } = spec;
  const generationConfig = buildGenerationConfig(spec);
  return {
    id,
    name: namePrefix ? `[${namePrefix}] ${id}` : id,
    ...(description && { description }),
    ...(capabilities && { capabilities }),
    baseUrl,
    envKey,
    ...(supportsImageGeneration && { supportsImageGeneration }),
    ...(imageOnly && { imageOnly }),
    ...(generationConfig && { generationConfig }),
  };
}

export function buildGenerationConfig(spec: ProviderModelSpec): ModelGenerationConfig | undefined {
  const { enableThinking, thinkingMandatory, contextWindowSize, modalities } = spec;
  return noneIfEmpty({
    ...(enableThinking && { extra_body: { enable_thinking: true } }),
    ...(thinkingMandatory && { thinkingMandatory }),
    ...(contextWindowSize && { contextWindowSize }),
    ...(hasAny(modalities) && { modalities }),
  });
}

export function buildAdvancedGenerationConfig(
  advanced: AdvancedConfig | undefined,
): ModelGenerationConfig | undefined {
  const { enableThinking, multimodal, contextWindowSize = 0, maxTokens = 0 } = advanced ?? {};
  return noneIfEmpty({
    ...(enableThinking && { extra_body: { enable_thinking: true } }),
    ...(hasAny(multimodal) && { modalities: multimodal }),
    ...(contextWindowSize > 0 && { contextWindowSize }),
    ...(maxTokens > 0 && { samplingParams: { max_tokens: maxTokens } }),
  });
}

function hasAny(modalities: InputModalities | undefined): boolean {
  return Object.values(modalities ?? {}).includes(true);
}

function noneIfEmpty(config: ModelGenerationConfig): ModelGenerationConfig | undefined {
  return Object.keys(config).length > 0 ? config : undefined;
}

export function applyProviderCustomHeaders(
  models: ModelConfig[],
  { customHeaders }: ProviderConfig,
): ModelConfig[] {
  if (!customHeaders) return models;
  return models.map(model => ({
    ...model,
    generationConfig: {
      ...model.generationConfig,
      customHeaders: { ...customHeaders, ...model.generationConfig?.customHeaders },
    },
  }));
}

/** The provider's own models as they would be installed for an endpoint. */
export function buildProviderTemplate(provider: ProviderConfig, baseUrl: string): ModelConfig[] {
  const { models = [], modelNamePrefix = '', envKey, protocol } = provider;
  const variable = typeof envKey === 'string' ? envKey : envKey(protocol, baseUrl);
  return applyProviderCustomHeaders(
    models.map(spec => specToModelConfig(spec, modelNamePrefix, baseUrl, variable)),
    provider,
  );
}

/** Equal lists give equal texts, in whatever order their members were written. */
export function computeModelListVersion(models: readonly ModelConfig[]): string {
  const json = canonicalJsonStringify(models);
  return createHash('sha256').update(json).digest('hex').slice(0, 16);
}

/** Only a provider with a list of its own can have news for its users. */
export function resolveMetadataKey({ id, models }: ProviderConfig): string | undefined {
  return models && id;
}
