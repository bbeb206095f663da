/** Tells by the base URL which family of endpoints a configuration leads to. */
import { AuthType } from '../../../models/authType.ts';
import { getServiceUrl, isLumeriBaseUrl } from '../../../models/serviceHosts.ts';
import { getHostname } from '../../../utils/network/hostname.ts';
import type { ContentGeneratorConfig } from '../../contentGenerator/contentGeneratorConfig.ts';

type BaseUrl = string | undefined;
type Endpoint = Pick<ContentGeneratorConfig, 'authType' | 'baseUrl'>;

/** No base URL means the official endpoint. */
export function isOfficialOpenAIEndpoint({ authType, baseUrl }: Endpoint): boolean {
  return authType === AuthType.OPENAI && (!baseUrl || getHostname(baseUrl) === 'api.openai.com');
}

export function isLumeriEndpoint({ authType, baseUrl }: Endpoint): boolean {
  return authType === AuthType.TARN_OAUTH || isLumeriBaseUrl(baseUrl);
}

export function isHubbleyHostname(baseUrl: BaseUrl): boolean {
  return isUnder(baseUrl, [getHostname(getServiceUrl('hubbley')) ?? '']);
}

export function isDeepSeekHostname(baseUrl: BaseUrl): boolean {
  return isUnder(baseUrl, ['api.deepseek.com']);
}

export function isZaiHostname(baseUrl: BaseUrl): boolean {
  return isUnder(baseUrl, ['z.ai', 'bigmodel.cn']);
}

export function isOpenRouterHostname(baseUrl: BaseUrl): boolean {
  return isUnder(baseUrl, ['openrouter.ai']);
}

export function isMiniMaxHostname(baseUrl: BaseUrl): boolean {
  return isUnder(baseUrl, ['api.minimax.io', 'api.minimaxi.com']);
}

export function isMistralHostname(baseUrl: BaseUrl): boolean {
  return isUnder(baseUrl, ['api.mistral.ai']);
}

export function isCerebrasHostname(baseUrl: BaseUrl): boolean {
  return isUnder(baseUrl, ['api.cerebras.ai']);
}

/** The model tells too, as others host it with the same habits. */
export function isMiMoProvider({
  baseUrl,
  model,
}: Pick<ContentGeneratorConfig, 'baseUrl' | 'model'>): boolean {
  return isUnder(baseUrl, ['api.xiaomimimo.com']) || /^mimo-/i.test(model ?? '');
}

/** Whether the provider keeps the beginning of a request, so that an equal one costs less. */
export function supportsOpenAIPrefixCaching(config: Endpoint): boolean {
  return (
    isOfficialOpenAIEndpoint(config) ||
    isDeepSeekHostname(config.baseUrl) ||
    isLumeriEndpoint(config)
  );
}

function isUnder(baseUrl: BaseUrl, domains: string[]): boolean {
  const host = getHostname(baseUrl);
  return domains.some(domain => domain && (host === domain || host?.endsWith(`.${domain}`)));
}
