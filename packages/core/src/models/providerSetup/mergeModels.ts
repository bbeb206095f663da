import type { ModelConfig, ModelProviders } from '../modelRegistry.ts';
import { isModelEntry } from './ownership.ts';
import type { ModelProvidersPatch } from './providerSetupTypes.ts';

/** Puts the models of a set-up into the setting `modelProviders`, of which a copy is given. */
export function applyModelProvidersPatch(
  modelProviders: ModelProviders | undefined,
  patch: ModelProvidersPatch,
): Record<string, unknown> {
  const { authType, models, mergeStrategy } = patch;
  const list = modelProviders?.[authType];
  const existing: unknown[] = Array.isArray(list) ? list : [];
  const kept = existing.filter(entry => !isModelEntry(entry) || !isReplaced(entry, patch));
  return { ...modelProviders, [authType]: merge(mergeStrategy, existing, kept, models) };
}

function merge(
  strategy: ModelProvidersPatch['mergeStrategy'],
  existing: unknown[],
  kept: unknown[],
  models: ModelConfig[],
): unknown[] {
  if (strategy === 'append') return [...existing, ...models];
  return strategy === 'replace-owned' ? [...kept, ...models] : [...models, ...kept];
}

function isReplaced(entry: ModelConfig, { models, ownsModel }: ModelProvidersPatch): boolean {
  return ownsModel ? ownsModel(entry) : models.some(model => isSameModel(model, entry));
}

/** An id may be served by several endpoints. */
function isSameModel(one: ModelConfig, other: ModelConfig): boolean {
  return one.id === other.id && (one.baseUrl || '') === (other.baseUrl || '');
}
