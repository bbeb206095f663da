/** The providers that the set-up offers, and what others ask about them. */
import { AuthType } from '../authType.ts';
import { getServiceUrl } from '../serviceHosts.ts';
import { CUSTOM_KEY_PREFIX, generateCustomEnvKey } from './customKeyName.ts';
import { providerMatchesCredentials } from './ownership.ts';
import type { ProviderConfig, ProviderMetadata, ProviderModelSpec } from './providerSetupTypes.ts';

const TARN_MODELS: readonly ProviderModelSpec[] = [
  { id: 'tarn-plus-latest', description: 'For demanding work' },
  { id: 'tarn-flash-latest', description: 'Fast, for everyday work' },
  { id: 'tarn-vl-max-latest', description: 'Also sees images' },
];

export const ALL_PROVIDERS: readonly ProviderConfig[] = [
  {
    id: 'velloc',
    label: 'Velloc',
    description: 'The coding subscription',
    protocol: AuthType.OPENAI,
    // Read when it is needed: a variable may name another host.
    get baseUrl() {
      return getServiceUrl('velloc');
    },
    envKey: 'VELLOC_API_KEY',
    modelNamePrefix: 'Velloc',
    models: TARN_MODELS,
    uiGroup: 'ostrel',
  },
  {
    id: 'quorrel',
    label: 'Quorrel',
    description: 'The subscription for teams',
    protocol: AuthType.OPENAI,
    get baseUrl() {
      return getServiceUrl('quorrel');
    },
    envKey: 'QUORREL_API_KEY',
    modelNamePrefix: 'Quorrel',
    models: TARN_MODELS,
    uiGroup: 'ostrel',
  },
  {
    id: 'lumeri',
    label: 'Standard API Key',
    description: 'Pay for what you use',
    protocol: AuthType.OPENAI,
    get baseUrl() {
      return getServiceUrl('lumeri');
    },
    envKey: 'LUMERI_API_KEY',
    modelNamePrefix: 'Lumeri',
    models: TARN_MODELS,
    modelsEditable: true,
    uiGroup: 'ostrel',
  },
  {
    id: 'openai',
    label: 'OpenAI',
    description: 'GPT models',
    protocol: AuthType.OPENAI,
    baseUrl: 'https://api.openai.com/v1',
    envKey: 'OPENAI_API_KEY',
    modelNamePrefix: 'OpenAI',
    models: [{ id: 'gpt-5.4' }, { id: 'gpt-5.6-sol' }, { id: 'gpt-5.4-mini' }],
    modelsEditable: true,
    apiKeyPlaceholder: 'sk-...',
    documentationUrl: 'https://platform.openai.com/docs/models',
    uiGroup: 'third-party',
  },
  {
    id: 'anthropic',
    label: 'Anthropic',
    description: 'Claude models',
    protocol: AuthType.ANTHROPIC,
    baseUrl: 'https://api.anthropic.com',
    envKey: 'ANTHROPIC_API_KEY',
    modelNamePrefix: 'Anthropic',
    models: [{ id: 'claude-sonnet-5-6' }, { id: 'claude-opus-5-6' }, { id: 'claude-haiku-5-5' }],
    modelsEditable: true,
    apiKeyPlaceholder: 'sk-ant-...',
    documentationUrl: 'https://platform.claude.com/docs/en/about-claude/models/overview',
    uiGroup: 'third-party',
  },
  {
    id: 'deepseek',
    label: 'DeepSeek',
    description: 'DeepSeek models',
    protocol: AuthType.OPENAI,
    baseUrl: 'https://api.deepseek.com',
    envKey: 'DEEPSEEK_API_KEY',
    modelNamePrefix: 'DeepSeek',
    models: [{ id: 'deepseek-v4-pro' }, { id: 'deepseek-flash' }],
    modelsEditable: true,
    documentationUrl: 'https://api-docs.deepseek.com',
    uiGroup: 'third-party',
  },
  {
    id: 'zai',
    label: 'Z.ai',
    description: 'GLM models',
    protocol: AuthType.OPENAI,
    baseUrl: [
      { id: 'international', label: 'International', url: 'https://api.z.ai/api/paas/v4' },
      { id: 'china', label: 'China', url: 'https://open.bigmodel.cn/api/paas/v4' },
    ],
    envKey: 'ZAI_API_KEY',
    modelNamePrefix: 'Z.ai',
    models: [{ id: 'glm-5.3' }, { id: 'glm-5.3-flash' }],
    modelsEditable: true,
    documentationUrl: baseUrl =>
      baseUrl?.includes('bigmodel.cn') ? 'https://docs.bigmodel.cn' : 'https://docs.z.ai',
    uiGroup: 'third-party',
  },
  {
    id: 'minimax',
    label: 'MiniMax',
    description: 'MiniMax models',
    protocol: AuthType.OPENAI,
    baseUrl: [
      { id: 'international', label: 'International', url: 'https://api.minimax.io/v1' },
      { id: 'china', label: 'China', url: 'https://api.minimaxi.com/v1' },
    ],
    envKey: 'MINIMAX_API_KEY',
    modelNamePrefix: 'MiniMax',
    models: [{ id: 'MiniMax-M3' }, { id: 'MiniMax-M2.7' }],
    modelsEditable: true,
    documentationUrl: baseUrl =>
      baseUrl?.includes('minimaxi.com')
        ? 'https://platform.minimaxi.com/docs'
        : 'https://platform.minimax.io/docs',
    uiGroup: 'third-party',
  },
  {
    id: 'mistral',
    label: 'Mistral',
    description: 'Mistral and Devstral models',
    protocol: AuthType.OPENAI,
    baseUrl: 'https://api.mistral.ai/v1',
    envKey: 'MISTRAL_API_KEY',
    modelNamePrefix: 'Mistral',
    models: [{ id: 'mistral-medium-latest' }, { id: 'devstral-latest' }],
    modelsEditable: true,
    documentationUrl: 'https://docs.mistral.ai',
    uiGroup: 'third-party',
  },
  {
    id: 'cerebras',
    label: 'Cerebras',
    description: 'Open models at high speed',
    protocol: AuthType.OPENAI,
    baseUrl: 'https://api.cerebras.ai/v1',
    envKey: 'CEREBRAS_API_KEY',
    modelNamePrefix: 'Cerebras',
    models: [{ id: 'zai-glm-4.7' }, { id: 'gpt-oss-120b' }],
    modelsEditable: true,
    apiKeyPlaceholder: 'csk-...',
    documentationUrl: 'https://inference-docs.cerebras.ai',
    uiGroup: 'third-party',
  },
  {
    id: 'mimo',
    label: 'MiMo',
    description: 'MiMo models',
    protocol: AuthType.OPENAI,
    baseUrl: 'https://api.xiaomimimo.com/v1',
    envKey: 'MIMO_API_KEY',
    modelNamePrefix: 'MiMo',
    models: [{ id: 'mimo-v2.6-pro' }, { id: 'mimo-v2.6-flash' }],
    modelsEditable: true,
    documentationUrl: 'https://platform.xiaomimimo.com',
    uiGroup: 'third-party',
  },
  {
    id: 'openrouter',
    label: 'OpenRouter',
    description: 'Models of many providers with one key',
    protocol: AuthType.OPENAI,
    baseUrl: 'https://openrouter.ai/api/v1',
    envKey: 'OPENROUTER_API_KEY',
    modelNamePrefix: 'OpenRouter',
    models: [
      { id: 'anthropic/claude-sonnet-5.5' },
      { id: 'openai/gpt-6.1-sol' },
      { id: 'moonshotai/kimi-k3' },
    ],
    modelsEditable: true,
    apiKeyPlaceholder: 'sk-or-...',
    documentationUrl: 'https://openrouter.ai/models',
    uiGroup: 'third-party',
  },
  {
    id: 'custom',
    label: 'Custom provider',
    description: 'A local server, a proxy or any other endpoint',
    protocol: AuthType.OPENAI,
    protocolOptions: [AuthType.OPENAI, AuthType.ANTHROPIC],
    envKey: generateCustomEnvKey,
    showAdvancedConfig: true,
    ownsModel: model => model.envKey?.startsWith(CUSTOM_KEY_PREFIX) === true,
    // Each endpoint is a provider of its own, and must not push out the others.
    mergeModelsByIdentity: true,
    uiGroup: 'custom',
  },
];

export function findProviderByCredentials(
  baseUrl: string | undefined,
  envKey: string | undefined,
): ProviderConfig | undefined {
  return ALL_PROVIDERS.find(provider => providerMatchesCredentials(provider, baseUrl, envKey));
}

export function getDefaultModelIds({ models = [] }: ProviderConfig): string[] {
  return models.map(({ id }) => id);
}

export function resolveDocumentationUrl(
  { documentationUrl }: ProviderConfig,
  baseUrl?: string,
): string | undefined {
  return typeof documentationUrl === 'function' ? documentationUrl(baseUrl) : documentationUrl;
}

export function getProviderMetadata(
  settings: { merged: { providerMetadata?: Readonly<Record<string, ProviderMetadata>> } },
  metadataKey: string,
): ProviderMetadata {
  return settings.merged.providerMetadata?.[metadataKey] ?? {};
}
