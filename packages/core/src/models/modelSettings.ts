import type { ModelGenerationConfig } from './generationConfig.ts';
import type { ModelProviders, ProviderProtocol } from './modelRegistry.ts';

/** The part of the merged settings that decides about models. */
export interface ModelSettings {
  model?: {
    name?: string;
    /** Tells two endpoints of one id apart. Empty counts as absent: the model command writes it so. */
    baseUrl?: string;
    generationConfig?: ModelGenerationConfig;
    reasoningEffort?: unknown;
    /** For models whose own settings name no folder. */
    openAILoggingDir?: string;
  };
  modelProviders?: ModelProviders;
  providerProtocol?: ProviderProtocol;
  security?: { auth?: { selectedType?: string; apiKey?: string } };
}
