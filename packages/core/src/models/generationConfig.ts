import type { AuthType, Environment } from './authType.ts';
import {
  copyField,
  DERIVED_FROM_MODEL,
  MODEL_GENERATION_CONFIG_FIELDS,
  settingsSource,
} from './generationFields.ts';
import {
  buildIgnoredTopLevelGenerationConfigWarning,
  getIgnoredTopLevelGenerationConfigFields,
} from './ignoredGenerationFields.ts';
import { applyEndpoint, entrySource, rememberModelKeys } from './modelEndpoint.ts';
import { defaultModalities, type InputModalities } from './modelModalities.ts';
import { ModelRegistry, type RegistryBaseUrl, type ResolvedModelConfig } from './modelRegistry.ts';
import type { ModelSettings } from './modelSettings.ts';
import {
  collectProviderModelsForProtocol,
  findProviderIdForModel,
  resolveProviderProtocol,
} from './providerLookup.ts';
import type { ReasoningEffort } from './reasoning/reasoningEffort.ts';
import { applyPersistedReasoning } from './reasoning/reasoningSelection.ts';
import { chooseAuthType, findStartModel } from './startModel.ts';
import { knownInputTokenLimit } from './tokenLimits.ts';

/** The settings that a model's entry and the top-level `model.generationConfig` may both carry. */
export interface ModelGenerationConfig {
  /** Milliseconds a request may take; 0 means no limit. */
  timeout?: number;
  maxRetries?: number;
  /** Tokens. */
  contextWindowSize?: number;
  modalities?: InputModalities;
  /** Media of tool results travel apart from the tool message. On when absent. */
  splitToolMedia?: boolean;
  toolResultContentFormat?: 'parts' | 'string';
  schemaCompliance?: 'auto' | 'openapi';
  enableCacheControl?: boolean;
  customHeaders?: Record<string, string>;
  /** Sampling values and thinking switches under the provider's own names. */
  samplingParams?: Record<string, unknown>;
  /** Merged into the request body, above everything else. */
  extra_body?: Record<string, unknown>;
  reasoning?: ReasoningConfig;
  /** The model cannot turn thinking off. */
  thinkingMandatory?: boolean;
  streamIdleTimeoutMs?: number;
  enableOpenAILogging?: boolean;
  openAILoggingDir?: string;
}

/** A model with its endpoint, its key and its settings, as the next generator is built from it. */
export interface GenerationConfig extends ModelGenerationConfig {
  model?: string;
  apiKey?: string;
  /** The environment variable that the key is, or would be, taken from. */
  apiKeyEnvKey?: string;
  /** Absent means the provider's own endpoint. */
  baseUrl?: string;
}

/** `false` turns thinking off; a record turns it on; absent leaves it to the provider. */
export type ReasoningConfig = false | ReasoningRecord;
export interface ReasoningRecord {
  effort?: ReasoningEffort;
  [providerKey: string]: unknown;
}

/** Where a value of the configuration came from. */
export type FieldSource =
  | { kind: 'cli'; detail: string }
  | { kind: 'settings'; detail: string }
  | { kind: 'env'; envKey: string }
  | { kind: 'modelProviders'; authType: AuthType; modelId: string; detail: string }
  | { kind: 'computed'; detail: string }
  | { kind: 'unknown' };

/** From field name to the source of its value. */
export type FieldSources = Record<string, FieldSource>;

/**
 * Merges the generation settings of a model: its entry first, then the top-level settings, then
 * what the id tells. A field counts as present when a record has it, whatever its value. The
 * source of each field goes into `sources`.
 */
export function resolveGenerationConfig(
  settings: ModelGenerationConfig | undefined,
  entry: ModelGenerationConfig | undefined,
  authType: AuthType | undefined,
  modelId: string | undefined,
  sources: FieldSources,
): ModelGenerationConfig {
  const config: ModelGenerationConfig = {};
  for (const field of MODEL_GENERATION_CONFIG_FIELDS) {
    if (authType && entry && Object.hasOwn(entry, field)) {
      copyField(field, entry, config);
      sources[field] = {
        kind: 'modelProviders',
        authType,
        modelId: modelId ?? '',
        detail: `generationConfig.${field}`,
      };
    } else if (settings && Object.hasOwn(settings, field)) {
      copyField(field, settings, config);
      sources[field] = settingsSource(field);
    }
  }
  if (!modelId) return config;
  const inputLimit = knownInputTokenLimit(modelId);
  if (config.contextWindowSize === undefined && inputLimit !== undefined) {
    config.contextWindowSize = inputLimit;
    sources['contextWindowSize'] = DERIVED_FROM_MODEL;
  }
  if (config.modalities === undefined) {
    config.modalities = defaultModalities(modelId);
    sources['modalities'] = DERIVED_FROM_MODEL;
  }
  return config;
}

/** Takes the request timeout from the environment, unless the model's entry sets one. */
export function applyTimeoutEnvOverride(
  env: Environment,
  config: ModelGenerationConfig,
  sources: FieldSources,
  entry?: { generationConfig?: ModelGenerationConfig },
): void {
  if (entry?.generationConfig?.timeout !== undefined) return;
  const text = env[TIMEOUT_VARIABLE]?.trim() ?? '';
  const timeout = Number(text);
  if (!/^[0-9]+$/.test(text) || !Number.isSafeInteger(timeout)) return;
  config.timeout = timeout;
  sources['timeout'] = { kind: 'env', envKey: TIMEOUT_VARIABLE };
}

export interface CliGenerationInput {
  argv: { authType?: string; model?: string };
  settings: ModelSettings;
  selectedAuthType?: AuthType;
  env?: Environment;
}

/** What a session starts with: everything that `ModelsConfig` wants to know of the model. */
export interface CliGeneration {
  generationConfig: GenerationConfig;
  sources: FieldSources;
  authType: AuthType | undefined;
  /** Absent when the model runs beside the catalogue. */
  registryBaseUrl: RegistryBaseUrl;
  warnings: string[];
}

/** Decides about model, endpoint and key from arguments, settings and environment, in this order. */
export function resolveCliGenerationConfig(input: CliGenerationInput): CliGeneration {
  const { argv, settings, env = process.env } = input;
  const registry = new ModelRegistry(settings.modelProviders, settings.providerProtocol, env);
  const wishes = { argv, settings, env, registry };
  const authType = input.selectedAuthType ?? chooseAuthType(wishes);
  const warnings = warnOfUnknownProtocols(settings);
  rememberModelKeys(settings, env);
  if (!authType) {
    return { generationConfig: {}, sources: {}, authType, registryBaseUrl: undefined, warnings };
  }
  const start = findStartModel(authType, wishes);
  const { entry, modelId } = start;
  const { generationConfig, sources } = entry
    ? configureEntry(entry, settings, env)
    : configureRawModel(authType, modelId, settings, env);
  if (start.source) sources['model'] = start.source;
  const { reasoningEffort } = settings.model ?? {};
  applyPersistedReasoning(generationConfig, reasoningEffort, entry?.capabilities.reasoning);
  return {
    generationConfig,
    sources,
    authType,
    registryBaseUrl: entry && (entry.registryBaseUrl ?? null),
    warnings: [...warnings, ...(entry ? warnOfIgnoredFields(entry, settings) : [])],
  };
}

/** A model of the catalogue: the top-level generation settings don't apply to it. */
export function configureEntry(
  entry: ResolvedModelConfig,
  settings: ModelSettings,
  env: Environment,
): { generationConfig: GenerationConfig; sources: FieldSources } {
  const { authType, id } = entry;
  const sources: FieldSources = { model: entrySource(entry, 'id') };
  const generationConfig: GenerationConfig = {
    ...resolveGenerationConfig(undefined, entry.generationConfig, authType, id, sources),
    model: id,
  };
  applyTimeoutEnvOverride(env, generationConfig, sources, entry);
  applyEndpoint(generationConfig, sources, { authType, entry }, settings, env);
  applyLogFolder(generationConfig, sources, settings);
  return { generationConfig, sources };
}

function configureRawModel(
  authType: AuthType,
  modelId: string | undefined,
  settings: ModelSettings,
  env: Environment,
): { generationConfig: GenerationConfig; sources: FieldSources } {
  const sources: FieldSources = {};
  const fromSettings = settings.model?.generationConfig;
  const generationConfig: GenerationConfig = {
    ...resolveGenerationConfig(fromSettings, undefined, authType, modelId, sources),
    model: modelId,
  };
  applyTimeoutEnvOverride(env, generationConfig, sources);
  applyEndpoint(generationConfig, sources, { authType }, settings, env);
  applyLogFolder(generationConfig, sources, settings);
  return { generationConfig, sources };
}

function applyLogFolder(
  config: GenerationConfig,
  sources: FieldSources,
  { model }: ModelSettings,
): void {
  if (config.openAILoggingDir || !model?.openAILoggingDir) return;
  config.openAILoggingDir = model.openAILoggingDir;
  sources['openAILoggingDir'] = { kind: 'settings', detail: 'model.openAILoggingDir' };
}

/** Their models would be missing without a word. */
function warnOfUnknownProtocols({ modelProviders, providerProtocol }: ModelSettings): string[] {
  return Object.keys(modelProviders ?? {})
    .filter(key => !resolveProviderProtocol(key, providerProtocol))
    .map(
      key =>
        `Warning: the models in modelProviders.${key} are not used. Set providerProtocol.${key} to the protocol that this provider speaks, such as "openai".`,
    );
}

function warnOfIgnoredFields(entry: ResolvedModelConfig, settings: ModelSettings): string[] {
  const { modelProviders, providerProtocol } = settings;
  const { authType, id, registryBaseUrl } = entry;
  const written = collectProviderModelsForProtocol(modelProviders, providerProtocol, authType).find(
    model => model.id === id && (model.baseUrl || undefined) === registryBaseUrl,
  );
  const key = findProviderIdForModel(modelProviders, providerProtocol, authType, written);
  const fields = getIgnoredTopLevelGenerationConfigFields(
    settings.model?.generationConfig,
    written,
  );
  const warning =
    key && written && buildIgnoredTopLevelGenerationConfigWarning(key, written, fields);
  return warning ? [warning] : [];
}

const TIMEOUT_VARIABLE = 'TARN_CODE_API_TIMEOUT_MS';
