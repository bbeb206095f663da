/*
 * Finds the top-level generation settings that have no effect for a catalogue model and words a
 * warning about them. The list from the first function fits the `fields` of the second.
 */
import type { ModelGenerationConfig } from './generationConfig.ts';
import { MODEL_GENERATION_CONFIG_FIELDS } from './generationFields.ts';
import type { ModelConfig } from './modelRegistry.ts';

/** The top-level generation settings that a model of the catalogue doesn't see. */
export function getIgnoredTopLevelGenerationConfigFields(
  settings: ModelGenerationConfig | undefined,
  model: ModelConfig | undefined,
): string[] {
  // Presence as an own key decides, not the value: a field that the model sets to undefined isn't
  // reported.
  if (!settings || !model) return [];
  return MODEL_GENERATION_CONFIG_FIELDS.filter(
    field => Object.hasOwn(settings, field) && !Object.hasOwn(model.generationConfig ?? {}, field),
  );
}

export function buildIgnoredTopLevelGenerationConfigWarning(
  providerKey: string,
  model: ModelConfig,
  fields: readonly string[],
): string | undefined {
  // An empty list gives no warning, so callers needn't check first.
  if (fields.length === 0) return undefined;
  const names = fields.map(field => `model.generationConfig.${field}`).join(', ');
  const [verb, reference, pronoun] =
    fields.length === 1 ? ['is', 'this field', 'it'] : ['are', 'these fields', 'them'];
  return `Warning: ${names} ${verb} ignored for provider model "${model.id}" from modelProviders.${providerKey}. Move ${reference} to modelProviders.${providerKey}[].generationConfig for that model if you want ${pronoun} to apply.`;
}
