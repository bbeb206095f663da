import { AuthType, type Environment } from './authType.ts';
import {
  applyTimeoutEnvOverride,
  configureEntry,
  type GenerationConfig,
  type ReasoningConfig,
} from './generationConfig.ts';
import { MODEL_GENERATION_CONFIG_FIELDS } from './generationFields.ts';
import { applyBaseUrl, applyKey, findDefaultModel } from './modelEndpoint.ts';
import type { RegistryBaseUrl, ResolvedModelConfig } from './modelRegistry.ts';
import { isManualKey, ModelsConfig, type RuntimeModelSnapshot } from './modelsConfig.ts';
import {
  applyPersistedReasoning,
  parseReasoningSelection,
  REASONING_EFFORT_DEFAULT,
  REASONING_EFFORT_NONE,
  type ReasoningSelection,
} from './reasoning/reasoningSelection.ts';
import { parseRuntimeSnapshotId } from './runtimeSnapshotId.ts';

export interface ModelTarget {
  authType: AuthType;
  /** An id of the catalogue, any other id, or the id of a runtime snapshot. */
  modelId: string;
  baseUrl?: RegistryBaseUrl;
  /** What the catalogue said of the model in use, when that has just changed. */
  replaced?: ResolvedModelConfig;
}

/**
 * Points the models configuration at a model, with the endpoint, key and settings that belong to
 * it. Nothing is sent and no generator is built yet.
 */
export function selectModel(models: ModelsConfig, target: ModelTarget, env: Environment): void {
  const thinking = readThinkingChoice(models, target.replaced ?? models.getCurrentEntry());
  const previousAuthType = models.currentAuthType;
  const runtimeId = parseRuntimeSnapshotId(target.modelId);
  const snapshot = models.getRuntimeModelSnapshot(target.modelId);
  const { authType, modelId } = runtimeId ?? target;
  const entry = runtimeId ? undefined : models.getResolvedModel(authType, modelId, target.baseUrl);

  if (entry) {
    selectEntry(models, entry, env);
  } else {
    if (snapshot) restoreRuntimeModel(models, snapshot);
    selectRawModel(models, { authType, modelId, baseUrl: target.baseUrl ?? undefined }, env);
  }
  // Picking a model from a list is no request to be sent to a browser.
  models.requireCachedTarnCredentialsOnce =
    authType === AuthType.TARN_OAUTH && previousAuthType !== authType;
  models.currentAuthType = authType;
  models.currentRegistryBaseUrl = entry && (entry.registryBaseUrl ?? null);
  models.activeRuntimeModelSnapshotId = snapshot?.id;
  models.strictModelProviderSelection = Boolean(entry?.envKey);
  models.hasManualCredentials = isManualKey(models);
  applyPersistedReasoning(models.generationConfig, thinking, entry?.capabilities.reasoning);
}

/** The model that an auth type begins with: the one in use when it belongs there, else its default. */
export function findTargetForAuthType(
  models: ModelsConfig,
  authType: AuthType,
  env: Environment,
): ModelTarget {
  const current = models.getModel();
  if (current && models.getCurrentAuthType() === authType) {
    const modelId = models.getActiveRuntimeModelSnapshot()?.id ?? current;
    return { authType, modelId, baseUrl: models.getCurrentRegistryBaseUrl() };
  }
  const entry = models.modelRegistry.getDefaultModelForAuthType(authType);
  if (entry) return { authType, modelId: entry.id, baseUrl: entry.registryBaseUrl ?? null };
  return { authType, modelId: findDefaultModel(authType, models.getModelSettings(), env) ?? '' };
}

function selectEntry(models: ModelsConfig, entry: ResolvedModelConfig, env: Environment): void {
  const { generationConfig: old, hasManualCredentials } = models;
  const next = configureEntry(entry, models.getModelSettings(), env);
  const keepsEndpoint =
    models.currentAuthType === entry.authType &&
    (old.baseUrl ? old.baseUrl === entry.baseUrl : models.getCurrentEntry() === entry);
  // A key that a host gave by hand can't be looked up again.
  if (hasManualCredentials && keepsEndpoint && !entry.envKey) {
    next.generationConfig.apiKey = old.apiKey;
    delete next.sources['apiKey'];
  }
  models.generationConfig = next.generationConfig;
  models.generationConfigSources = next.sources;
}

/** A model outside the catalogue keeps the endpoint in use, unless it is asked for at another one. */
function selectRawModel(
  models: ModelsConfig,
  target: { authType: AuthType; modelId: string; baseUrl?: string },
  env: Environment,
): void {
  const { generationConfig: config, generationConfigSources: sources } = models;
  const settings = models.getModelSettings();
  const { authType, modelId, baseUrl } = target;
  for (const field of MODEL_GENERATION_CONFIG_FIELDS) {
    const kind = sources[field]?.kind;
    if (kind !== 'modelProviders' && kind !== 'computed') continue;
    delete config[field];
    delete sources[field];
  }
  if (config.model !== modelId) {
    config.model = modelId;
    sources['model'] = { kind: 'computed', detail: 'chosen in this session' };
  }
  models.mergeSettingsGenerationConfig(settings.model?.generationConfig);
  models.applyRawModelDerivedDefaults(modelId);
  applyTimeoutEnvOverride(env, config, sources);

  const moves =
    models.currentAuthType !== authType || (baseUrl !== undefined && baseUrl !== config.baseUrl);
  if (moves || !config.baseUrl) applyBaseUrl(config, sources, { authType }, settings, env);
  if (baseUrl) config.baseUrl = baseUrl;
  if (moves || !models.hasManualCredentials) {
    const ownVariable = moves ? undefined : config.apiKeyEnvKey;
    applyKey(config, sources, { authType, ownVariable }, settings, env);
  }
}

function restoreRuntimeModel(models: ModelsConfig, snapshot: RuntimeModelSnapshot): void {
  models.currentAuthType = snapshot.authType;
  models.generationConfig = ModelsConfig.deepClone(snapshot.generationConfig);
  models.generationConfigSources = ModelsConfig.deepClone(snapshot.generationConfigSources);
  models.hasManualCredentials = isManualKey(models);
}

/**
 * How much the next model is to think: as the user said in this session, else as the settings say.
 * What the model in use does by itself is no choice and stays with it.
 */
function readThinkingChoice(
  models: ModelsConfig,
  entry: ResolvedModelConfig | undefined,
): ReasoningSelection | undefined {
  const { model, thinkingMandatory, reasoning } = models.generationConfig;
  const { generationConfig, reasoningEffort } = models.getModelSettings().model ?? {};
  const untouched: GenerationConfig = {
    model,
    thinkingMandatory,
    reasoning: (entry?.generationConfig ?? generationConfig)?.reasoning,
  };
  applyPersistedReasoning(untouched, reasoningEffort, entry?.capabilities.reasoning);
  const choice = toSelection(reasoning);
  return choice === toSelection(untouched.reasoning)
    ? parseReasoningSelection(reasoningEffort)
    : choice;
}

function toSelection(reasoning: ReasoningConfig | undefined): ReasoningSelection {
  if (reasoning === false) return REASONING_EFFORT_NONE;
  return reasoning?.effort ?? REASONING_EFFORT_DEFAULT;
}
