import { isDeepStrictEqual } from 'node:util';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { parseAcpModelOption, resolveAcpModelOption } from '../../models/acpModelOptions.ts';
import type { AuthType } from '../../models/authType.ts';
import type { FieldSources } from '../../models/generationConfig.ts';
import type {
  AvailableModel,
  ModelProviders,
  ProviderProtocol,
  RegistryBaseUrl,
  ResolvedModelConfig,
} from '../../models/modelRegistry.ts';
import { findTargetForAuthType, type ModelTarget, selectModel } from '../../models/modelSwitch.ts';
import type { ModelsConfig } from '../../models/modelsConfig.ts';
import { buildRuntimeSnapshotId } from '../../models/runtimeSnapshotId.ts';
import { type ModelUser, publishModelEnv } from '../../models/sessionModelEnv.ts';
import type { ContentGenerator } from './contentGenerator.ts';
import {
  type ContentGeneratorConfig,
  resolveContentGeneratorConfigWithSources,
} from './contentGeneratorConfig.ts';
import { createContentGenerator, type GeneratorOwner } from './contentGeneratorFactory.ts';
import { ModelConfigError } from './modelConfigErrors.ts';

export interface SwitchModelOptions {
  /** Fail instead of asking the user to sign in. */
  requireCachedCredentials?: boolean;
  /** Tells two endpoints of one id apart. */
  baseUrl?: RegistryBaseUrl;
}

/** What a sign-in asks of a session, and changes in it. */
export type SignedInSession = GeneratorOwner &
  ModelUser & {
    contentGenerator: ContentGenerator | undefined;
    contentGeneratorConfig: ContentGeneratorConfig | undefined;
    contentGeneratorConfigSources: FieldSources | undefined;
    baseLlmClient: object | undefined;
    getModel(): string;
    getAuthType(): AuthType | undefined;
    getModelsConfig(): ModelsConfig;
    getAllConfiguredModels(): AvailableModel[];
    getContentGenerator(): ContentGenerator | undefined;
    getContentGeneratorConfig(): ContentGeneratorConfig | undefined;
    getLlmClient():
      | { setTools(): Promise<void>; refreshSystemInstruction(): Promise<void> }
      | undefined;
  };

/**
 * Signs in with an auth type. When a session starts, only a sign-in that is stored counts;
 * otherwise the user has asked for it, and may be sent to a browser.
 */
export async function refreshAuth(
  config: SignedInSession,
  authType: AuthType,
  isInitial = false,
): Promise<void> {
  const models = config.getModelsConfig();
  await inTurn(models, async () => {
    await useModel(config, findTargetForAuthType(models, authType, process.env), isInitial);
  });
}

export async function switchModel(
  config: SignedInSession,
  authType: AuthType,
  id: string,
  options: SwitchModelOptions = {},
): Promise<void> {
  const { baseUrl, requireCachedCredentials } = options;
  await inTurn(config.getModelsConfig(), () =>
    useModel(config, { authType, modelId: id, baseUrl }, requireCachedCredentials),
  );
}

/** Takes what programs send: the id of an editor's option, `m(openai)` or a bare model id. */
export async function setModel(config: SignedInSession, id: string): Promise<void> {
  const option = resolveAcpModelOption(id, config.getAllConfiguredModels());
  if (option) {
    const { authType, modelId, registryBaseUrl } = option;
    return switchModel(config, authType, modelId, { baseUrl: registryBaseUrl });
  }
  const { modelId, authType = config.getModelsConfig().getCurrentAuthType() } =
    parseAcpModelOption(id);
  if (!authType || !modelId) throw new ModelConfigError(`No auth type is known for model '${id}'.`);
  // The name of the model in use means that one, not another endpoint of the same name.
  const isInUse = modelId === config.getModel() && authType === config.getAuthType();
  const baseUrl = isInUse ? config.getCurrentModelRegistryBaseUrl() : undefined;
  return switchModel(config, authType, modelId, { baseUrl });
}

/**
 * Takes over a new catalogue at once. The entry in use is signed in to again when it has changed;
 * when it is gone, the session keeps its model beside the catalogue.
 */
export async function reloadModelProvidersConfig(
  config: SignedInSession,
  modelProviders?: ModelProviders,
  providerProtocol?: ProviderProtocol,
): Promise<void> {
  const models = config.getModelsConfig();
  const before = models.getCurrentEntry();
  const known = before ? listEndpoints(models, before) : [];
  models.modelRegistry.reloadModels(modelProviders, providerProtocol);
  if (!before) return;

  const after = models.getCurrentEntry() ?? findMovedEntry(models, before, known);
  if (after && isSameRoute(before, after)) return;
  if (!after) return keepBesideCatalogue(models);
  const { authType, id: modelId, registryBaseUrl: baseUrl = null } = after;
  const target = { authType, modelId, baseUrl, replaced: before };
  if (!config.getContentGenerator()) return selectModel(models, target, process.env);
  try {
    await inTurn(models, () => useModel(config, target, true));
  } catch (error) {
    // The session goes on as it was, and takes the entry as soon as the user has mended it.
    if (!models.getCurrentEntry()) models.currentRegistryBaseUrl = baseUrl;
    throw error;
  }
}

/** Switches follow one another: the last one asked for is active at the end. */
function inTurn(models: ModelsConfig, run: () => Promise<void>): Promise<void> {
  const current = (underWay.get(models) ?? Promise.resolve()).then(run, run);
  underWay.set(models, current);
  return current;
}
const underWay = new WeakMap<ModelsConfig, Promise<void>>();

/**
 * The one way to a new model. Until its generator stands, the session asks the old one; then
 * everything changes in one step, so that no request mixes one model with the key of another.
 */
async function useModel(
  config: SignedInSession,
  target: ModelTarget,
  requireCachedCredentials?: boolean,
): Promise<void> {
  const models = config.getModelsConfig();
  const next = models.draft(it => selectModel(it, target, process.env));
  const authType = next.currentAuthType ?? target.authType;
  const { config: generatorConfig, sources } = resolveContentGeneratorConfigWithSources(
    config,
    authType,
    next.generationConfig,
    next.generationConfigSources,
    { strictModelProvider: next.strictModelProviderSelection },
  );
  const generator = await createContentGenerator(generatorConfig, config, {
    requireCachedCredentials: requireCachedCredentials ?? next.requireCachedTarnCredentialsOnce,
  });

  next.requireCachedTarnCredentialsOnce = false;
  models.rollbackToStateSnapshot(next);
  config.contentGenerator = generator;
  config.contentGeneratorConfig = generatorConfig;
  config.contentGeneratorConfigSources = sources;
  config.baseLlmClient = undefined;
  if (next.currentRegistryBaseUrl === undefined) models.recordRuntimeModel();

  await tellOthers(config, models);
}

async function tellOthers(config: SignedInSession, models: ModelsConfig): Promise<void> {
  const steps: Array<() => unknown> = [
    () => dropOldRuntimeModels(models),
    () => publishModelEnv(config),
    () => notifyOwner(models),
    () => config.getLlmClient()?.setTools(),
    () => config.getLlmClient()?.refreshSystemInstruction(),
  ];
  for (const step of steps) {
    try {
      await step();
    } catch (error) {
      debugLogger.error('A step after the model switch failed:', error);
    }
  }
}

function notifyOwner(models: ModelsConfig): void {
  const authType = models.getCurrentAuthType();
  const modelId = models.getModel();
  if (authType && modelId) models.onModelChange?.({ authType, modelId });
}

/** One runtime model of each auth type stays, to go back to, unless the catalogue now lists it. */
function dropOldRuntimeModels(models: ModelsConfig): void {
  models.cleanupOldRuntimeModelSnapshots();
  const entry = models.getCurrentEntry();
  if (!entry) return;
  const twin = models.getRuntimeModelSnapshot(buildRuntimeSnapshotId(entry.authType, entry.id));
  if (twin?.generationConfig.baseUrl === entry.baseUrl) {
    models.clearRuntimeModelSnapshotForAuthType(entry.authType);
  }
}

function keepBesideCatalogue(models: ModelsConfig): void {
  models.currentRegistryBaseUrl = undefined;
  models.strictModelProviderSelection = false;
  models.recordRuntimeModel();
}

function listEndpoints(models: ModelsConfig, entry: ResolvedModelConfig): Array<string | null> {
  return models.modelRegistry
    .getModelsForAuthType(entry.authType)
    .filter(model => model.id === entry.id)
    .map(model => model.registryBaseUrl ?? null);
}

/** An entry whose endpoint was edited looks like one that went and another that came. */
function findMovedEntry(
  models: ModelsConfig,
  before: ResolvedModelConfig,
  known: Array<string | null>,
): ResolvedModelConfig | undefined {
  const fresh = listEndpoints(models, before).find(baseUrl => !known.includes(baseUrl));
  return fresh === undefined
    ? undefined
    : models.getResolvedModel(before.authType, before.id, fresh);
}

function isSameRoute(before: ResolvedModelConfig, after: ResolvedModelConfig): boolean {
  return (
    before.baseUrl === after.baseUrl &&
    before.envKey === after.envKey &&
    isDeepStrictEqual(before.generationConfig, after.generationConfig)
  );
}

const debugLogger = createDebugLogger('MODELS');
