// What the user has entered so far to connect a provider, and what that will do to the settings.
import type { AuthType } from '@tarn-code/core/models/authType';
import type { InputModalities } from '@tarn-code/core/models/modelModalities';
import { getDefaultBaseUrlForProtocol } from '@tarn-code/core/models/providerLookup';
import {
  type SetupStep as ProviderStep,
  resolveBaseUrl,
  shouldShowStep,
} from '@tarn-code/core/models/providerSetup/installPlan';
import { getDefaultModelIds } from '@tarn-code/core/models/providerSetup/providerCatalogue';
import type {
  ProviderConfig,
  ProviderInstallInputs,
} from '@tarn-code/core/models/providerSetup/providerSetupTypes';
import { maskApiKey } from '../../../text/maskApiKey.ts';

export type SetupStep = ProviderStep | 'review';

export interface ProviderSetupState {
  provider?: ProviderConfig;
  visibleSteps: readonly SetupStep[];
  stepIndex: number;
  protocol?: AuthType;
  baseUrl: string;
  baseUrlPlaceholder: string;
  baseUrlOptionIndex: number;
  baseUrlError?: string;
  apiKey: string;
  /** Where keys may be that the user has entered before. */
  existingEnv?: Readonly<Record<string, string | undefined>>;
  apiKeyError?: string;
  /** As it was typed. */
  modelIds: string;
  modelIdsError?: string;
  thinkingEnabled: boolean;
  modalityEnabled: boolean;
  modalityImage: boolean;
  modalityVideo: boolean;
  modalityAudio: boolean;
  modalityPdf: boolean;
  contextWindowSize: string;
  contextWindowSizeError?: string;
  /** The settings were not saved. */
  submitError?: string;
}

export const IDLE_SETUP: ProviderSetupState = {
  visibleSteps: [],
  stepIndex: 0,
  baseUrl: '',
  baseUrlPlaceholder: '',
  baseUrlOptionIndex: 0,
  apiKey: '',
  modelIds: '',
  thinkingEnabled: false,
  modalityEnabled: false,
  modalityImage: true,
  modalityVideo: true,
  modalityAudio: false,
  modalityPdf: false,
  contextWindowSize: '',
};

export interface SetupStart {
  protocol?: AuthType;
  /** Values of variables that exist already. */
  env?: Readonly<Record<string, string | undefined>>;
  modelIds?: readonly string[];
}

export function startProviderSetup(
  provider: ProviderConfig,
  { protocol = provider.protocol, env, modelIds = [] }: SetupStart = {},
): ProviderSetupState {
  const baseUrl = resolveBaseUrl(provider);
  const state: ProviderSetupState = {
    ...IDLE_SETUP,
    ...(env && { existingEnv: env }),
    provider,
    visibleSteps: getVisibleSteps(provider),
    protocol,
    baseUrl,
    baseUrlPlaceholder: baseUrl ? '' : getDefaultBaseUrlForProtocol(protocol),
    modelIds: [...new Set([...getDefaultModelIds(provider), ...modelIds])].join(', '),
  };
  return { ...state, apiKey: findExistingKey(state) };
}

/** The key that was entered before for the chosen protocol and address, empty without one. */
export function findExistingKey(state: ProviderSetupState): string {
  const { provider, protocol, baseUrl, existingEnv } = state;
  if (!provider || !protocol) return '';
  const key = existingEnv?.[resolveEnvKey(provider, protocol, baseUrl)] ?? '';
  return key === NO_KEY ? '' : key;
}

/**
 * The key that is sent and saved. The field itself stays empty without one, since a key that is typed
 * there later would be appended to a stand-in.
 */
export function getUsedKey({ apiKey }: ProviderSetupState): string {
  return apiKey.trim() || NO_KEY;
}

/** A server on the user's own machine asks for none, and ignores this one. All client libraries want one. */
const NO_KEY = 'none';

/** Nothing is saved that was not shown before. */
function getVisibleSteps(provider: ProviderConfig): SetupStep[] {
  const steps = PROVIDER_STEPS.filter(step => shouldShowStep(provider, step));
  return [...steps, 'review'];
}

const PROVIDER_STEPS: readonly ProviderStep[] = [
  'protocol',
  'baseUrl',
  'apiKey',
  'models',
  'advancedConfig',
];

function resolveEnvKey({ envKey }: ProviderConfig, protocol: AuthType, baseUrl: string): string {
  return typeof envKey === 'string' ? envKey : envKey(protocol, baseUrl.trim());
}

/** Ids are separated by commas or line breaks. */
export function normalizeModelIds(text: string): string[] {
  const ids = text.split(/[,\n]/).map(id => id.trim());
  return [...new Set(ids.filter(Boolean))];
}

/** What the settings will hold, with a masked key. */
export function buildPreviewJson(state: ProviderSetupState): string {
  const { provider, protocol } = state;
  if (!provider || !protocol) return '';
  const baseUrl = state.baseUrl.trim();
  const envKey = resolveEnvKey(provider, protocol, baseUrl);
  const ids = normalizeModelIds(state.modelIds);
  const generationConfig = previewGenerationConfig(state);
  const models = ids.map(id => ({
    id,
    name: id,
    baseUrl,
    envKey,
    ...(Object.keys(generationConfig).length > 0 && { generationConfig }),
  }));
  const settings = {
    env: { [envKey]: maskApiKey(getUsedKey(state)) },
    modelProviders: { [protocol]: models },
    security: { auth: { selectedType: protocol } },
    model: ids[0] === undefined ? {} : { name: ids[0] },
  };
  return JSON.stringify(settings, null, 2);
}

function previewGenerationConfig(state: ProviderSetupState): object {
  const modalities = readModalities(state);
  const contextWindowSize = Number.parseInt(state.contextWindowSize, 10);
  return {
    ...(state.thinkingEnabled && { extra_body: { enable_thinking: true } }),
    ...(modalities && { modalities }),
    ...(contextWindowSize > 0 && { contextWindowSize }),
  };
}

function readModalities(state: ProviderSetupState): InputModalities | undefined {
  const modalities = {
    ...(state.modalityImage && { image: true }),
    ...(state.modalityVideo && { video: true }),
    ...(state.modalityAudio && { audio: true }),
    ...(state.modalityPdf && { pdf: true }),
  };
  return state.modalityEnabled && Object.keys(modalities).length > 0 ? modalities : undefined;
}

/** What the installation of the provider starts from. */
export function readInstallInputs(state: ProviderSetupState): ProviderInstallInputs {
  const { provider, protocol, thinkingEnabled } = state;
  const multimodal = readModalities(state);
  const contextWindowSize = Number(state.contextWindowSize.trim());
  const advancedConfig = {
    ...(thinkingEnabled && { enableThinking: true }),
    ...(multimodal && { multimodal }),
    ...(contextWindowSize > 0 && { contextWindowSize }),
  };
  return {
    ...(provider?.protocolOptions?.length && protocol && { protocol }),
    baseUrl: state.baseUrl.trim(),
    apiKey: getUsedKey(state),
    modelIds: normalizeModelIds(state.modelIds),
    ...(Object.keys(advancedConfig).length > 0 && { advancedConfig }),
  };
}
