/** Which models of the settings, and which credentials, belong to a provider. */
import { writeStderrLine } from '../../utils/process/standardStreams.ts';
import type { AuthType } from '../authType.ts';
import type { ModelConfig, ModelProviders } from '../modelRegistry.ts';
import type { OwnsModel, ProviderConfig } from './providerSetupTypes.ts';

export function resolveOwnsModel({
  ownsModel,
  envKey,
  modelNamePrefix: prefix,
}: ProviderConfig): OwnsModel | undefined {
  if (ownsModel) return ownsModel;
  if (typeof envKey !== 'string' || prefix === undefined) return undefined;
  return model =>
    model.envKey === envKey && (prefix === '' || Boolean(model.name?.startsWith(`[${prefix}] `)));
}

export function findExistingProviderModels(
  provider: ProviderConfig,
  modelProviders: ModelProviders | undefined,
): { protocol: AuthType; models: ModelConfig[] } | undefined {
  const ownsModel = resolveOwnsModel(provider);
  if (!ownsModel || !modelProviders) return undefined;
  for (const protocol of protocolsOf(provider)) {
    const list = modelProviders[protocol];
    const models = Array.isArray(list) ? list.filter(isModelEntry).filter(ownsModel) : [];
    if (models.length > 0) return { protocol, models };
  }
  return undefined;
}

/** People write these lists, so anything may stand in them. */
export function isModelEntry(value: unknown): value is ModelConfig {
  if (typeof value !== 'object' || value === null || !('id' in value)) return false;
  const hasName = !('name' in value) || typeof value.name === 'string';
  return typeof value.id === 'string' && value.id !== '' && hasName;
}

export function protocolsOf({ protocol, protocolOptions }: ProviderConfig): readonly AuthType[] {
  return protocolOptions?.length ? protocolOptions : [protocol];
}

/** Whether the credentials in use are those of a provider. */
export function providerMatchesCredentials(
  provider: ProviderConfig,
  baseUrl: string | undefined,
  envKey: string | undefined,
): boolean {
  const ownKey = findOwnKey(provider, baseUrl, envKey);
  if (ownKey !== envKey) return false;
  const { baseUrl: own } = provider;
  if (typeof own === 'string') return own === baseUrl;
  if (own) return own.some(option => option.url === baseUrl);
  return ownKey !== undefined && Boolean(baseUrl);
}

function findOwnKey(
  provider: ProviderConfig,
  baseUrl: string | undefined,
  envKey: string | undefined,
): string | undefined {
  const { envKey: own } = provider;
  if (typeof own === 'string') return own;
  if (!baseUrl) return undefined;
  for (const protocol of protocolsOf(provider)) {
    try {
      const name = own(protocol, baseUrl);
      if (name === envKey) return name;
    } catch (error) {
      // The address and the message may hold a password.
      const host = URL.canParse(baseUrl) ? new URL(baseUrl).hostname : '[invalid]';
      const kind = error instanceof Error ? error.constructor.name : typeof error;
      writeStderrLine(
        `[providerMatchesCredentials] envKey(${protocol}, ${host}) threw (${kind}); skipping this protocol`,
      );
    }
  }
  return undefined;
}
