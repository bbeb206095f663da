/** Endpoints that speak the Anthropic protocol differ in what they accept. */
import { getHostname } from '../../utils/network/hostname.ts';
import type { ContentGeneratorConfig } from '../contentGenerator/contentGeneratorConfig.ts';

/** Anthropic's own API, which is also meant when no base URL is given. */
export function isAnthropicNativeBaseUrl(baseUrl: string | undefined): boolean {
  return !baseUrl || getHostname(baseUrl) === 'api.anthropic.com';
}

export function isDeepSeekAnthropicHostname({
  baseUrl,
}: Pick<ContentGeneratorConfig, 'baseUrl'>): boolean {
  const host = getHostname(baseUrl);
  return host === DEEPSEEK_HOST || host?.endsWith(`.${DEEPSEEK_HOST}`) === true;
}

const DEEPSEEK_HOST = 'api.deepseek.com';
