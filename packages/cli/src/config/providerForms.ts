/** Providers as clients with a form for them see them. */
import type { ModelConfig } from '@tarn-code/core/models/modelRegistry';
import { resolveBaseUrl } from '@tarn-code/core/models/providerSetup/installPlan';
import { findExistingProviderModels } from '@tarn-code/core/models/providerSetup/ownership';
import {
  getDefaultModelIds,
  resolveDocumentationUrl,
} from '@tarn-code/core/models/providerSetup/providerCatalogue';
import type { ProviderConfig } from '@tarn-code/core/models/providerSetup/providerSetupTypes';
import { sanitizeProviderBaseUrl } from '@tarn-code/core/models/providerUrl';
import { readMember } from '@tarn-code/core/utils/json/members';
import type { LoadedSettings } from './settings/settings.ts';

/** All that a form for the provider needs. */
export function serializeProviderConfig(entry: ProviderConfig, settings: LoadedSettings): object {
  const { baseUrl, protocol, protocolOptions = [], models = [] } = entry;
  // An empty URL falls back as well, hence `||`. The first protocol on offer picks the default, or
  // the entry's own when it offers none; a protocol that the table lacks leaves this undefined.
  const defaultUrl = resolveBaseUrl(entry) || DEFAULT_URLS[protocolOptions[0] ?? protocol];
  const existingConfig = readExistingProviderConfig(entry, settings);
  // The placeholder is sent only for an entry without a base URL. An entry that lists no models
  // has editable ones even if it doesn't say so, as the user has to name them.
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

/**
 * `key` is the secret itself, so this goes to a client only by way of
 * `readExistingProviderConfig`. `models` is empty when a key was all that was found.
 */
export interface StoredProvider {
  protocol: string;
  models: readonly ModelConfig[];
  baseUrl: string;
  key: string | undefined;
}

/**
 * The first stored model decides on the URL and on the name of the key, and the entry fills in
 * what that model lacks. A key without any models still counts as a stored provider.
 */
export function readStoredProvider(
  entry: ProviderConfig,
  { merged }: LoadedSettings,
): StoredProvider | undefined {
  const found = findExistingProviderModels(entry, merged.modelProviders);
  const [first] = found?.models ?? [];
  const protocol = found?.protocol ?? entry.protocol;
  const baseUrl = first?.baseUrl ?? resolveBaseUrl(entry);
  // `envKey` is either a fixed name or a function of protocol and URL, which is not called when
  // there is no URL.
  const ownKey =
    typeof entry.envKey === 'string' ? entry.envKey : baseUrl && entry.envKey(protocol, baseUrl);
  const name = first?.envKey ?? ownKey;
  // The settings' `env` comes before the process's environment. An empty text there still hides
  // the process's variable, and then counts as no key.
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
function readExistingProviderConfig(
  entry: ProviderConfig,
  settings: LoadedSettings,
): object | undefined {
  const stored = readStoredProvider(entry, settings);
  if (!stored) return undefined;
  const { protocol, baseUrl, models, key } = stored;
  // Only the first model is asked, so one that differs further down the list does not show.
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
  // The checks go by type and not by truth, so `enable_thinking: false` is kept as `{
  // enableThinking: false }`.
  const config = {
    ...(typeof enableThinking === 'boolean' && { enableThinking }),
    ...(typeof contextWindowSize === 'number' && { contextWindowSize }),
  };
  // Undefined rather than an empty object, so that the caller leaves the field out.
  return Object.keys(config).length > 0 ? config : undefined;
}
