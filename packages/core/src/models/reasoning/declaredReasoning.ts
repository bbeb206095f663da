import type { AuthType } from '../authType.ts';
import type { RegistryBaseUrl, ResolvedModelConfig } from '../modelRegistry.ts';
import {
  type ModelReasoningCapabilities,
  parseModelReasoningCapabilities,
} from './reasoningCapabilities.ts';

export interface ModelCatalogue {
  getResolvedModelConfig(
    authType: AuthType,
    modelId: string,
    baseUrl?: RegistryBaseUrl,
  ): ResolvedModelConfig | undefined;
}

/** What the user's configuration says of a model, which may be served under any id. */
export function findDeclaredReasoning(
  catalogue: ModelCatalogue,
  { authType, baseUrl }: { authType: AuthType; baseUrl?: string },
  modelId: string,
): ModelReasoningCapabilities | undefined {
  const entry = catalogue.getResolvedModelConfig(authType, modelId, baseUrl);
  return parseModelReasoningCapabilities(entry?.capabilities.reasoning);
}
