import { SETTINGS_EXT_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import { installProvider } from '@tarn-code/core/engine/contentGenerator/installProvider';
import { isAuthType } from '@tarn-code/core/models/authType';
import type { ModelConfig } from '@tarn-code/core/models/modelRegistry';
import type { InstallSettings } from '@tarn-code/core/models/providerSetup/applyInstallPlan';
import { buildInstallPlan, resolveBaseUrl } from '@tarn-code/core/models/providerSetup/installPlan';
import { findExistingProviderModels } from '@tarn-code/core/models/providerSetup/ownership';
import {
  ALL_PROVIDERS,
  getDefaultModelIds,
  resolveDocumentationUrl,
} from '@tarn-code/core/models/providerSetup/providerCatalogue';
import type {
  AdvancedConfig,
  ProviderConfig,
} from '@tarn-code/core/models/providerSetup/providerSetupTypes';
import { sanitizeProviderBaseUrl } from '@tarn-code/core/models/providerUrl';
import { readMember } from '@tarn-code/core/utils/json/members';
import { getNestedProperty } from '../../config/settings/nestedSettings.ts';
import { setValuesReversibly } from '../../config/settings/reversibleWrite.ts';
import { type LoadedSettings, SettingScope } from '../../config/settings/settings.ts';
import { invalidParams } from '../requestErrors.ts';
import type { ExtHandlers } from './extHandler.ts';
import { isSameOrigin } from './redactedSecrets.ts';
import {
  normalizeOptionalNumber,
  readOptionalString,
  readRequiredString,
  readStringArray,
} from './requestFields.ts';
import { openSettings } from './settingsScopes.ts';

export const MODEL_PROVIDER_HANDLERS: ExtHandlers = {
  [SETTINGS_EXT_METHODS.providersList]: async (_agent, params) => {
    const settings = openSettings(params);
    return { providers: ALL_PROVIDERS.map(entry => serializeProviderConfig(entry, settings)) };
  },
  /** Leaves everything as it was when the provider does not answer. */
  async [SETTINGS_EXT_METHODS.providersConnect](agent, params) {
    const id = readRequiredString(params['providerId'], 'providerId');
    const provider = ALL_PROVIDERS.find(entry => entry.id === id);
    if (!provider) throw invalidParams(`There is no provider "${id}"`);
    const protocol = readOptionalString(params['protocol'], 'protocol');
    if (protocol !== undefined && !isAuthType(protocol)) {
      throw invalidParams(`There is no protocol "${protocol}"`);
    }
    const { settings } = agent;
    settings.reloadScopeFromDisk(SettingScope.User);
    const existing = readStoredProvider(provider, settings);
    const baseUrl =
      chooseBaseUrl(readOptionalString(params['baseUrl'], 'baseUrl'), existing) ??
      resolveBaseUrl(provider);
    const apiKey =
      readOptionalString(params['apiKey'], 'apiKey') ??
      (isSameOrigin(baseUrl, existing?.baseUrl) ? existing?.key : undefined);
    if (!apiKey) throw invalidParams('Missing apiKey');
    const modelIds = readStringArray(params['modelIds'], 'modelIds');
    const plan = buildInstallPlan(provider, {
      baseUrl: resolveBaseUrl(provider, baseUrl),
      apiKey,
      modelIds: modelIds.length > 0 ? modelIds : getDefaultModelIds(provider),
      ...(protocol && { protocol }),
      advancedConfig: readAdvancedConfig(params['advancedConfig']),
    });
    await installProvider(agent.config, plan, toInstallSettings(settings));
    return { provider: serializeProviderConfig(provider, settings) };
  },
};

/** A client is shown the address without what is secret in it, and sends that back. */
function chooseBaseUrl(
  given: string | undefined,
  existing: StoredProvider | undefined,
): string | undefined {
  const isSame = existing && given === sanitizeProviderBaseUrl(existing.baseUrl);
  return isSame ? existing.baseUrl : (given ?? existing?.baseUrl);
}

/** All that a form for the provider needs. */
export function serializeProviderConfig(entry: ProviderConfig, settings: LoadedSettings): object {
  const { baseUrl, protocol, protocolOptions = [], models = [] } = entry;
  const defaultUrl = resolveBaseUrl(entry) || DEFAULT_URLS[protocolOptions[0] ?? protocol];
  const existingConfig = readExistingProviderConfig(entry, settings);
  return {
    id: entry.id,
    label: entry.label,
    description: entry.description,
    protocol,
    protocolOptions,
    baseUrl,
    defaultModelIds: getDefaultModelIds(entry),
    models,
    ...(!baseUrl && { baseUrlPlaceholder: defaultUrl }),
    modelsEditable: entry.modelsEditable === true || !entry.models,
    showAdvancedConfig: entry.showAdvancedConfig === true,
    apiKeyPlaceholder: entry.apiKeyPlaceholder,
    documentationUrl: findDocumentation(entry, defaultUrl),
    uiGroup: entry.uiGroup ?? 'third-party',
    uiLabels: entry.uiLabels,
    ...(existingConfig && { existingConfig }),
  };
}

const DEFAULT_URLS: Readonly<Record<string, string>> = {
  openai: 'https://api.openai.com/v1',
  anthropic: 'https://api.anthropic.com',
};

function findDocumentation(entry: ProviderConfig, baseUrl: string | undefined): string | undefined {
  try {
    return resolveDocumentationUrl(entry, baseUrl);
  } catch {
    // A form without a link is still a form.
    return undefined;
  }
}

interface StoredProvider {
  protocol: string;
  models: readonly ModelConfig[];
  baseUrl: string;
  key: string | undefined;
}

function readStoredProvider(
  entry: ProviderConfig,
  { merged }: LoadedSettings,
): StoredProvider | undefined {
  const found = findExistingProviderModels(entry, merged.modelProviders);
  const [first] = found?.models ?? [];
  const protocol = found?.protocol ?? entry.protocol;
  const baseUrl = first?.baseUrl ?? resolveBaseUrl(entry);
  const ownKey =
    typeof entry.envKey === 'string' ? entry.envKey : baseUrl && entry.envKey(protocol, baseUrl);
  const name = first?.envKey ?? ownKey;
  const key = name ? (readMember(merged.env, name) ?? process.env[name]) : undefined;
  if (!found && !key) return undefined;
  return {
    protocol,
    baseUrl,
    models: found?.models ?? [],
    key: typeof key === 'string' && key ? key : undefined,
  };
}

/** The key itself is nothing for a client. */
export function readExistingProviderConfig(
  entry: ProviderConfig,
  settings: LoadedSettings,
): object | undefined {
  const stored = readStoredProvider(entry, settings);
  if (!stored) return undefined;
  const { protocol, baseUrl, models, key } = stored;
  const advancedConfig = readExistingAdvancedConfig(models[0]);
  return {
    protocol,
    baseUrl: sanitizeProviderBaseUrl(baseUrl),
    ...(key && { hasApiKey: true }),
    ...(models.length > 0 && { modelIds: models.map(({ id }) => id) }),
    ...(advancedConfig && { advancedConfig }),
  };
}

function readExistingAdvancedConfig(model: ModelConfig | undefined): object | undefined {
  const enableThinking = readMember(
    readMember(model?.generationConfig, 'extra_body'),
    'enable_thinking',
  );
  const contextWindowSize = readMember(model?.generationConfig, 'contextWindowSize');
  const config = {
    ...(typeof enableThinking === 'boolean' && { enableThinking }),
    ...(typeof contextWindowSize === 'number' && { contextWindowSize }),
  };
  return Object.keys(config).length > 0 ? config : undefined;
}

function readAdvancedConfig(given: unknown): AdvancedConfig {
  const enableThinking = readMember(given, 'enableThinking');
  const contextWindowSize = normalizeOptionalNumber(readMember(given, 'contextWindowSize'));
  const maxTokens = normalizeOptionalNumber(readMember(given, 'maxTokens'));
  return {
    ...(typeof enableThinking === 'boolean' && { enableThinking }),
    ...(contextWindowSize !== undefined && { contextWindowSize }),
    ...(maxTokens !== undefined && { maxTokens }),
  };
}

function toInstallSettings(settings: LoadedSettings): InstallSettings {
  return {
    modelScope: SettingScope.User,
    getValue: (scope, key) => getNestedProperty(settings.forScope(scope).originalSettings, key),
    setValuesReversibly: writes => setValuesReversibly(settings, writes),
  };
}
