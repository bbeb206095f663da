/*
 * Decides whether a model named for a single request matches a configured one that shares the
 * active auth type, endpoint and key variable.
 */
import type { ContentGeneratorConfig } from '../engine/contentGenerator/contentGeneratorConfig.ts';
import type { AuthType } from './authType.ts';
import type { AvailableModel } from './modelRegistry.ts';

/** Whether a model named for one request runs through the endpoint and key in use. */
export function isInlineModelOverrideAllowed(
  config: {
    getContentGeneratorConfig(): ContentGeneratorConfig | undefined;
    getAllConfiguredModels(authTypes?: readonly AuthType[]): AvailableModel[];
  },
  modelId: string,
): boolean {
  const active = config.getContentGeneratorConfig();
  if (!active?.authType) return false;
  // An endpoint or key variable missing on both sides counts as equal, while one missing on a
  // single side rules the model out.
  return config
    .getAllConfiguredModels([active.authType])
    .filter(model => !model.fastOnly && !model.voiceOnly && !model.imageOnly)
    .some(
      model =>
        model.id === modelId &&
        (model.baseUrl ?? undefined) === (active.baseUrl ?? undefined) &&
        (model.envKey ?? undefined) === (active.apiKeyEnvKey ?? undefined),
    );
}
