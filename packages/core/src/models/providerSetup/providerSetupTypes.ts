import type { AuthType } from '../authType.ts';
import type { InputModalities } from '../modelModalities.ts';
import type { ModelCapabilities, ModelConfig } from '../modelRegistry.ts';

/** A provider that the user can connect: which steps it asks for, and what results from them. */
export interface ProviderConfig {
  id: string;
  label: string;
  description: string;
  /** Used unless the user chooses another one. */
  protocol: AuthType;
  protocolOptions?: readonly AuthType[];
  /** One endpoint, a choice of them, or absent when the user enters one. */
  baseUrl?: string | readonly BaseUrlOption[];
  /** The environment variable that holds the key. */
  envKey: string | ((protocol: AuthType, baseUrl: string) => string);
  /** Absent when the user enters the ids. */
  models?: readonly ProviderModelSpec[];
  modelsEditable?: boolean;
  showAdvancedConfig?: boolean;
  /** Models are named "[prefix] id". */
  modelNamePrefix?: string;
  ownsModel?: OwnsModel;
  /** An installation replaces equal models only, not all that belong to the provider. */
  mergeModelsByIdentity?: boolean;
  customHeaders?: Readonly<Record<string, string>>;
  apiKeyPlaceholder?: string;
  documentationUrl?: string | ((baseUrl: string | undefined) => string | undefined);
  /** Absent counts as "third-party". */
  uiGroup?: 'ostrel' | 'third-party' | 'custom';
  uiLabels?: { baseUrlStepTitle?: string };
}

export interface BaseUrlOption {
  id: string;
  label: string;
  url: string;
}

export interface ProviderModelSpec {
  id: string;
  description?: string;
  capabilities?: ModelCapabilities;
  enableThinking?: boolean;
  thinkingMandatory?: boolean;
  contextWindowSize?: number;
  modalities?: InputModalities;
  supportsImageGeneration?: boolean;
  imageOnly?: boolean;
}

/** Which entries of the setting `modelProviders` belong to a provider. */
export type OwnsModel = (model: ModelConfig) => boolean;

export interface AdvancedConfig {
  enableThinking?: boolean;
  multimodal?: InputModalities;
  contextWindowSize?: number;
  maxTokens?: number;
}

export interface ProviderInstallInputs {
  /** Present only when the provider offers a choice. */
  protocol?: AuthType;
  baseUrl: string;
  apiKey: string;
  modelIds: readonly string[];
  advancedConfig?: AdvancedConfig;
  /** Used as they are instead of building them. */
  prebuiltModels?: readonly ModelConfig[];
}

export interface ProviderInstallPlan {
  providerId: string;
  authType: AuthType;
  /** The variable of the key, and the key. */
  env: Record<string, string>;
  modelSelection?: { modelId: string; baseUrl?: string };
  modelProviders: ModelProvidersPatch[];
  /** For providers whose model list is followed. */
  providerState?: ProviderState;
}

export interface ProviderState {
  metadataKey: string;
  version: string;
  baseUrl: string;
}

/** A change of one list of the setting `modelProviders`. */
export interface ModelProvidersPatch {
  authType: AuthType;
  models: ModelConfig[];
  mergeStrategy?: 'append' | 'replace-owned' | 'prepend-and-remove-owned';
  ownsModel?: OwnsModel;
}

/** What the settings remember below `providerMetadata`. */
export interface ProviderMetadata {
  /** Tells the installed model list from later ones. */
  version?: string;
  baseUrl?: string;
  ignoredVersion?: string;
  postponedVersion?: string;
  /** Milliseconds since 1970. */
  postponedAt?: number;
}
