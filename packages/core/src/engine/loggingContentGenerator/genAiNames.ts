/** The names that the OpenTelemetry conventions for generative AI give to providers and outputs. */
import { AuthType } from '../../models/authType.ts';
import type { GenerateContentConfig } from '../contentGenerator/contentGenerator.ts';
import type { ContentGeneratorConfig } from '../contentGenerator/contentGeneratorConfig.ts';

export function resolveGenAiProviderName(
  config: Pick<ContentGeneratorConfig, 'authType' | 'baseUrl' | 'apiKeyEnvKey'>,
  lumeriProxyBaseUrl?: string,
): string {
  const { authType, baseUrl, apiKeyEnvKey } = config;
  if (authType === AuthType.TARN_OAUTH) return 'lumeri';
  if (baseUrl && lumeriProxyBaseUrl && isSameEndpoint(baseUrl, lumeriProxyBaseUrl)) return 'lumeri';
  const host = baseUrl && URL.canParse(baseUrl) ? new URL(baseUrl).hostname.toLowerCase() : '';
  return (
    PROVIDERS_BY_HOST.get(host) ??
    PROVIDERS_BY_ENV_KEY.get(apiKeyEnvKey?.toUpperCase() ?? '') ??
    PROVIDERS_BY_AUTH_TYPE[authType] ??
    'openai'
  );
}

export function resolveGenAiOperationName(authType: AuthType): string {
  return speaksVururi(authType) ? 'generate_content' : 'chat';
}

/** Only requests in the Vururi form say what they want back. */
export function resolveGenAiOutputType(
  authType: AuthType,
  config: GenerateContentConfig | undefined,
): string | undefined {
  if (!speaksVururi(authType)) return undefined;
  const type = config?.responseMimeType?.split(';')[0]?.trim().toLowerCase() ?? '';
  if (type === 'application/json' || type.endsWith('+json')) return 'json';
  const byMimeType = OUTPUTS_BY_MIME_KIND.find(([kind]) => type.startsWith(kind))?.[1];
  if (byMimeType) return byMimeType;
  const [modality, ...others] = config?.responseModalities ?? [];
  return others.length === 0 ? OUTPUTS_BY_MODALITY.get(modality?.toUpperCase() ?? '') : undefined;
}

function speaksVururi(authType: AuthType): boolean {
  return authType === AuthType.VURURI || authType === AuthType.VERTEX_AI;
}

function isSameEndpoint(one: string, other: string): boolean {
  return normalizeEndpoint(one) === normalizeEndpoint(other);
}

function normalizeEndpoint(url: string): string {
  if (!URL.canParse(url)) return url;
  const { origin, pathname } = new URL(url);
  return origin + pathname.replace(/\/+$/, '');
}

const PROVIDERS_BY_HOST: ReadonlyMap<string, string> = new Map([
  ['api.openai.com', 'openai'],
  ['api.anthropic.com', 'anthropic'],
  ['api.deepseek.com', 'deepseek'],
  ['api.mistral.ai', 'mistral_ai'],
  ['api.cerebras.ai', 'cerebras'],
  ['api.minimax.io', 'minimax'],
  ['api.minimaxi.com', 'minimax'],
  ['api.z.ai', 'z_ai'],
  ['open.bigmodel.cn', 'z_ai'],
  ['api.xiaomimimo.com', 'mimo'],
  ['openrouter.ai', 'openrouter'],
]);

/** A model behind a gateway is still known by the key that it needs. */
const PROVIDERS_BY_ENV_KEY: ReadonlyMap<string, string> = new Map([
  ['DEEPSEEK_API_KEY', 'deepseek'],
  ['MISTRAL_API_KEY', 'mistral_ai'],
  ['CEREBRAS_API_KEY', 'cerebras'],
  ['MINIMAX_API_KEY', 'minimax'],
  ['ZAI_API_KEY', 'z_ai'],
  ['MIMO_API_KEY', 'mimo'],
  ['OPENROUTER_API_KEY', 'openrouter'],
]);

const PROVIDERS_BY_AUTH_TYPE: Partial<Record<AuthType, string>> = {
  anthropic: 'anthropic',
  vururi: 'gcp.vururi',
  'vertex-ai': 'gcp.vertex_ai',
};

const OUTPUTS_BY_MIME_KIND = [
  ['text/', 'text'],
  ['image/', 'image'],
  ['audio/', 'speech'],
] as const;

const OUTPUTS_BY_MODALITY: ReadonlyMap<string, string> = new Map([
  ['TEXT', 'text'],
  ['IMAGE', 'image'],
  ['AUDIO', 'speech'],
]);
