/** Where the web can be searched: in the service of the maker, or at an address that the user names. */
import type { WebSearchSettings } from '../../config/valueTypes.ts';
import type { ContentGeneratorConfig } from '../../engine/contentGenerator/contentGeneratorConfig.ts';
import { ALL_PROVIDERS } from '../../models/providerSetup/providerCatalogue.ts';
import type { ProviderConfig } from '../../models/providerSetup/providerSetupTypes.ts';
import { normalizeEndpoint } from '../../models/providerUrl.ts';
import { getServiceUrl } from '../../models/serviceHosts.ts';
import { isThisMachine, toPlainHost } from '../../utils/network/addressRanges.ts';

/** Nothing: the address belongs to the Lumeri service. */
export type EndpointClass = 'invalid' | 'insecure' | 'unknown-host' | undefined;

export interface SearchEndpoint {
  baseUrl: string;
  apiKey: string;
  model: string;
  /** Whether the service also reads the pages that it finds. */
  readsPages: boolean;
}

export interface SearchConfig {
  getWebSearchSettings(): WebSearchSettings | undefined;
  getContentGeneratorConfig(): ContentGeneratorConfig | undefined;
  getModel(): string;
}

/** Nothing when the session can't search. The answer changes with the model and the sign-in. */
export function findSearchEndpoint(
  config: SearchConfig,
  env: NodeJS.ProcessEnv = process.env,
): SearchEndpoint | undefined {
  const { enabled, model, webExtractor, baseUrl, apiKeyEnv } = config.getWebSearchSettings() ?? {};
  if (enabled === false) return undefined;
  const readsPages = webExtractor ?? false;
  if (baseUrl) {
    const variable = apiKeyEnv ?? findKeyVariable(baseUrl);
    const apiKey = variable && env[variable]?.trim();
    if (!apiKey || !isSafeEndpoint(baseUrl)) return undefined;
    return { baseUrl, apiKey, model: model ?? config.getModel(), readsPages };
  }
  const current = config.getContentGeneratorConfig();
  if (!current?.baseUrl || !current.apiKey) return undefined;
  if (classifyLumeriBaseUrl(current.baseUrl) !== undefined) return undefined;
  return {
    baseUrl: current.baseUrl,
    apiKey: current.apiKey,
    readsPages,
    model: model ?? config.getModel(),
  };
}

export function classifyLumeriBaseUrl(baseUrl: string): EndpointClass {
  if (!URL.canParse(baseUrl)) return 'invalid';
  const { protocol, hostname } = new URL(baseUrl);
  if (protocol !== 'https:') return 'insecure';
  const host = toPlainHost(hostname);
  const accepted = (['lumeri', 'velloc', 'quorrel'] as const)
    .map(service => getServiceUrl(service))
    .flatMap(url => (URL.canParse(url) ? [new URL(url).hostname] : []));
  return accepted.some(known => host === known || host.endsWith(`.${known}`))
    ? undefined
    : 'unknown-host';
}

/** Of a provider that the program knows the user need not name it. */
function findKeyVariable(baseUrl: string): string | undefined {
  const provider = findProviderByEndpoint(baseUrl);
  if (!provider) return undefined;
  const { envKey, protocol } = provider;
  return typeof envKey === 'string' ? envKey : envKey(protocol, baseUrl);
}

function findProviderByEndpoint(baseUrl: string): ProviderConfig | undefined {
  const wanted = normalizeEndpoint(baseUrl);
  return ALL_PROVIDERS.find(({ baseUrl: own }) => {
    const urls = typeof own === 'string' ? [own] : (own ?? []).map(({ url }) => url);
    return urls.some(url => normalizeEndpoint(url) === wanted);
  });
}

/** The key travels along. */
function isSafeEndpoint(baseUrl: string): boolean {
  if (!URL.canParse(baseUrl)) return false;
  const { protocol, hostname } = new URL(baseUrl);
  return protocol === 'https:' || isThisMachine(hostname);
}
