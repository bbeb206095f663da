import { AuthType, type Environment, isAuthType } from './authType.ts';
import type { ModelConfig, ModelProviders, ProviderProtocol } from './modelRegistry.ts';
import { getDefaultServiceUrl } from './serviceHosts.ts';

/**
 * The auth type behind a key of `modelProviders`. A key that is itself an auth type means that
 * auth type, whatever the mapping says.
 */
export function resolveProviderProtocol(
  providerKey: string,
  providerProtocol: ProviderProtocol | undefined,
): AuthType | undefined {
  if (isAuthType(providerKey)) return providerKey;
  const mapped =
    providerProtocol && Object.hasOwn(providerProtocol, providerKey)
      ? providerProtocol[providerKey]
      : undefined;
  return isAuthType(mapped) ? mapped : undefined;
}

/** All entries of an auth type, over all provider keys that lead to it. */
export function collectProviderModelsForProtocol(
  modelProviders: ModelProviders | undefined,
  providerProtocol: ProviderProtocol | undefined,
  authType: AuthType,
): ModelConfig[] {
  return providerLists(modelProviders, providerProtocol, authType).flatMap(([, models]) => models);
}

/** The provider key whose list holds this very entry, not an equal copy of it. */
export function findProviderIdForModel(
  modelProviders: ModelProviders | undefined,
  providerProtocol: ProviderProtocol | undefined,
  authType: AuthType,
  model: ModelConfig | undefined,
): string | undefined {
  if (!model) return undefined;
  return providerLists(modelProviders, providerProtocol, authType).find(([, models]) =>
    models.includes(model),
  )?.[0];
}

export function getDefaultBaseUrlForProtocol(
  authType: AuthType,
  env: Environment = process.env,
): string {
  return getDefaultServiceUrl(authType, env);
}

/** The variable that holds the API key of an auth type. Signing in needs none. */
export const DEFAULT_ENV_KEYS: Readonly<Partial<Record<AuthType, string>>> = {
  [AuthType.OPENAI]: 'OPENAI_API_KEY',
  [AuthType.ANTHROPIC]: 'ANTHROPIC_API_KEY',
  [AuthType.VURURI]: 'VURURI_API_KEY',
  [AuthType.VERTEX_AI]: 'GOOGLE_API_KEY',
};

/** The variable that holds the endpoint for the key above. */
export const BASE_URL_VARIABLES: Readonly<Partial<Record<AuthType, string>>> = {
  [AuthType.OPENAI]: 'OPENAI_BASE_URL',
  [AuthType.ANTHROPIC]: 'ANTHROPIC_BASE_URL',
};

function providerLists(
  modelProviders: ModelProviders | undefined,
  providerProtocol: ProviderProtocol | undefined,
  authType: AuthType,
): Array<[key: string, models: ModelConfig[]]> {
  return Object.entries(modelProviders ?? {}).filter(
    (entry): entry is [string, ModelConfig[]] =>
      Array.isArray(entry[1]) && resolveProviderProtocol(entry[0], providerProtocol) === authType,
  );
}
