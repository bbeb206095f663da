/*
 * Builds a second generator for another model or auth type beside the one the session uses. The
 * model is selected on a draft of the session's model state, a catalogue entry is laid over the
 * result, and the completed configuration is validated before the generator is created. The main
 * care goes to the key: it may come from the caller, a variable, the parent or the settings, and
 * the parent's key must not reach a different endpoint.
 */
import type { AuthType, Environment } from '../../models/authType.ts';
import type { GenerationConfig } from '../../models/generationConfig.ts';
import { copyField, MODEL_GENERATION_CONFIG_FIELDS } from '../../models/generationFields.ts';
import type { ResolvedModelConfig } from '../../models/modelRegistry.ts';
import type { ModelSettings } from '../../models/modelSettings.ts';
import { selectModel } from '../../models/modelSwitch.ts';
import type { ModelsConfig } from '../../models/modelsConfig.ts';
import { DEFAULT_ENV_KEYS } from '../../models/providerLookup.ts';
import {
  type ContentGeneratorConfig,
  type RuntimeContentGeneratorView,
  resolveContentGeneratorConfigWithSources,
} from './contentGeneratorConfig.ts';
import { createContentGenerator, type GeneratorOwner } from './contentGeneratorFactory.ts';

/** The session to which a second generator is added. */
export interface GeneratorBase {
  getProxy(): string | undefined;
  getModelsConfig(): ModelsConfig;
  getContentGeneratorConfig(): ContentGeneratorConfig | undefined;
}

export interface AuthOverrides {
  authType: AuthType;
  baseUrl?: string;
  apiKey?: string;
}

export async function createRuntimeContentGeneratorView(
  base: GeneratorBase,
  owner: GeneratorOwner,
  modelId: string,
  overrides: AuthOverrides,
): Promise<RuntimeContentGeneratorView> {
  const { authType, baseUrl } = overrides;
  const models = base.getModelsConfig();
  // The draft is not written back to the session's models, as a model switch would do, so the
  // session keeps its own model.
  const state = models.draft(it => selectModel(it, { authType, modelId, baseUrl }, process.env));
  const entry = models.getResolvedModel(authType, modelId, baseUrl);
  const target: ContentGeneratorConfig = { ...state.generationConfig, authType };
  const parent = base.getContentGeneratorConfig();
  if (entry) {
    applyResolvedModelConfig(target, entry, parent, overrides, models.getModelSettings());
  } else if (overrides.apiKey) {
    target.apiKey = overrides.apiKey;
  }
  // An entry that names its key variable is validated strictly, so a missing key is reported with
  // that variable.
  const { config: contentGeneratorConfig } = resolveContentGeneratorConfigWithSources(
    base,
    authType,
    target,
    state.generationConfigSources,
    { strictModelProvider: Boolean(entry?.envKey) },
  );
  // A stored sign-in has to exist already, as this call must not ask the user for one.
  return {
    contentGenerator: await createContentGenerator(contentGeneratorConfig, owner, {
      requireCachedCredentials: true,
    }),
    contentGeneratorConfig,
  };
}

/**
 * Lays a model of the catalogue over a configuration. Two endpoints may speak one protocol, so the
 * parent's key is inherited only by a model at the parent's endpoint.
 */
export function applyResolvedModelConfig(
  target: ContentGeneratorConfig,
  model: ResolvedModelConfig,
  parent: ContentGeneratorConfig | undefined,
  overrides: AuthOverrides,
  settings: ModelSettings = {},
  env: Environment = process.env,
): void {
  const sameProvider = overrides.authType === parent?.authType ? parent : undefined;
  target.model = model.id;
  target.authType = model.authType;
  target.baseUrl = overrides.baseUrl ?? model.baseUrl ?? sameProvider?.baseUrl;
  // Addresses are compared as exact strings, so a trailing slash is enough to make another
  // endpoint. If neither the caller nor the model gives an address, the parent's was taken above
  // and its key is inherited.
  const sameEndpoint = sameProvider?.baseUrl === target.baseUrl ? sameProvider : undefined;

  if (model.envKey) {
    // An empty variable stops the search here, since only undefined passes on to the parent's key.
    // The auth type's default variable is not tried.
    target.apiKey = overrides.apiKey ?? env[model.envKey] ?? sameEndpoint?.apiKey;
    target.apiKeyEnvKey = model.envKey;
  } else {
    // Here empty values are skipped, and the key from the settings comes last, after the auth
    // type's variable.
    target.apiKey =
      resolveCredentialField(
        overrides.apiKey,
        sameEndpoint?.apiKey,
        overrides.authType,
        'apiKey',
        env,
      ) ??
      (settings.security?.auth?.apiKey || undefined);
    target.apiKeyEnvKey = sameEndpoint?.apiKeyEnvKey;
  }
  for (const field of MODEL_GENERATION_CONFIG_FIELDS) {
    // Unset fields keep the target's value, except thinkingMandatory: it describes the model
    // itself, so a value left from another model must be overwritten even by undefined.
    if (model.generationConfig[field] !== undefined || field === 'thinkingMandatory') {
      copyField(field, model.generationConfig, target);
    }
  }
}

/** The first that is not empty: the value given, the inherited one, the auth type's variables. */
export function resolveCredentialField(
  explicit: string | undefined,
  inherited: string | undefined,
  authType: AuthType,
  field: keyof GenerationConfig,
  env: Environment = process.env,
): string | undefined {
  const variable = field === 'apiKey' ? DEFAULT_ENV_KEYS[authType] : undefined;
  // The last step turns an empty string into undefined, so that a caller's ?? can go on to its
  // next source.
  return explicit || inherited || (variable && env[variable]) || undefined;
}
