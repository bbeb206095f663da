import { rememberUsedKeys } from '../secrets/usedKeys.ts';
import { AUTH_TYPES, AuthType, type Environment } from './authType.ts';
import { DEFAULT_MODELS } from './builtinModels.ts';
import type { FieldSource, FieldSources, GenerationConfig } from './generationConfig.ts';
import type { ResolvedModelConfig } from './modelRegistry.ts';
import type { ModelSettings } from './modelSettings.ts';
import {
  BASE_URL_VARIABLES,
  collectProviderModelsForProtocol,
  DEFAULT_ENV_KEYS,
  getDefaultBaseUrlForProtocol,
} from './providerLookup.ts';

/** Gives a model the endpoint and the key that belong to it. */
export function applyEndpoint(
  config: GenerationConfig,
  sources: FieldSources,
  target: { authType: AuthType; entry?: ResolvedModelConfig },
  settings: ModelSettings,
  env: Environment,
): void {
  const { authType, entry } = target;
  applyBaseUrl(config, sources, target, settings, env);
  applyKey(config, sources, { authType, ownVariable: entry?.envKey }, settings, env);
}

export function applyBaseUrl(
  config: GenerationConfig,
  sources: FieldSources,
  target: { authType: AuthType; entry?: ResolvedModelConfig },
  settings: ModelSettings,
  env: Environment,
): void {
  const [baseUrl, source] = target.entry
    ? ([target.entry.baseUrl, entrySource(target.entry, 'baseUrl')] as const)
    : findRawBaseUrl(target.authType, settings, env);
  config.baseUrl = baseUrl;
  sources['baseUrl'] = source;
}

/**
 * A model that names its own variable gets that variable's key and nothing else, so that no key
 * reaches a server it wasn't made for.
 */
export function applyKey(
  config: GenerationConfig,
  sources: FieldSources,
  target: { authType: AuthType; ownVariable?: string },
  settings: ModelSettings,
  env: Environment,
): void {
  const variable = target.ownVariable || DEFAULT_ENV_KEYS[target.authType];
  const settingsKey = target.ownVariable ? undefined : settings.security?.auth?.apiKey;
  config.apiKey = undefined;
  config.apiKeyEnvKey = target.ownVariable || undefined;
  delete sources['apiKey'];
  if (variable && env[variable]) {
    config.apiKey = env[variable];
    sources['apiKey'] = { kind: 'env', envKey: variable };
  } else if (variable && settingsKey) {
    config.apiKey = settingsKey;
    sources['apiKey'] = { kind: 'settings', detail: 'security.auth.apiKey' };
  }
}

/** Also those of models that are not in use: a tool may print them all the same. */
export function rememberModelKeys(
  { modelProviders, providerProtocol, security }: ModelSettings,
  env: Environment,
): void {
  const variables = AUTH_TYPES.flatMap(authType => [
    DEFAULT_ENV_KEYS[authType],
    ...collectProviderModelsForProtocol(modelProviders, providerProtocol, authType).map(
      ({ envKey }) => envKey,
    ),
  ]);
  const keys = variables.map(name => (name ? env[name] : undefined));
  rememberUsedKeys(security?.auth?.apiKey, ...keys);
}

/** The model that the environment names for an auth type. */
export function findModelVariable(
  authType: AuthType,
  env: Environment,
): { modelId: string; envKey: string } | undefined {
  for (const envKey of MODEL_VARIABLES[authType]) {
    const modelId = env[envKey];
    if (modelId) return { modelId, envKey };
  }
  return undefined;
}

/** The model for a user who names none: another endpoint than the provider's own has others. */
export function findDefaultModel(
  authType: AuthType,
  settings: ModelSettings,
  env: Environment,
): string | undefined {
  const named = findModelVariable(authType, env)?.modelId;
  const isOwnEndpoint = findRawBaseUrl(authType, settings, env)[1].kind === 'computed';
  return named ?? (isOwnEndpoint ? DEFAULT_MODELS[authType] : undefined);
}

/** Of several the first that is set counts. */
export const MODEL_VARIABLES: Readonly<Record<AuthType, readonly string[]>> = {
  [AuthType.TARN_OAUTH]: [],
  [AuthType.OPENAI]: ['OPENAI_MODEL', 'TARN_MODEL'],
  [AuthType.ANTHROPIC]: ['ANTHROPIC_MODEL'],
  [AuthType.VURURI]: ['VURURI_MODEL'],
  [AuthType.VERTEX_AI]: ['GOOGLE_MODEL'],
};

export function entrySource(entry: ResolvedModelConfig, detail: string): FieldSource {
  return { kind: 'modelProviders', authType: entry.authType, modelId: entry.id, detail };
}

/** The settings' model and endpoint belong to the auth type that the settings select. */
export function settingsModelFor(
  authType: AuthType,
  settings: ModelSettings,
): { name?: string; baseUrl?: string } {
  const selected = settings.security?.auth?.selectedType;
  if (selected && selected !== authType) return {};
  return {
    name: settings.model?.name || undefined,
    baseUrl: settings.model?.baseUrl || undefined,
  };
}

function findRawBaseUrl(
  authType: AuthType,
  settings: ModelSettings,
  env: Environment,
): readonly [string, FieldSource] {
  const fromSettings = settingsModelFor(authType, settings).baseUrl;
  if (fromSettings) return [fromSettings, { kind: 'settings', detail: 'model.baseUrl' }];
  const variable = BASE_URL_VARIABLES[authType];
  const fromEnv = variable && env[variable];
  if (fromEnv) return [fromEnv, { kind: 'env', envKey: variable }];
  return [
    getDefaultBaseUrlForProtocol(authType, env),
    { kind: 'computed', detail: 'default endpoint' },
  ];
}
