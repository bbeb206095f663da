import type { FieldSource, ModelGenerationConfig } from './generationConfig.ts';

/** Every resolution walks the fields in this order. */
export const MODEL_GENERATION_CONFIG_FIELDS = [
  'timeout',
  'maxRetries',
  'contextWindowSize',
  'modalities',
  'splitToolMedia',
  'toolResultContentFormat',
  'schemaCompliance',
  'enableCacheControl',
  'customHeaders',
  'samplingParams',
  'extra_body',
  'reasoning',
  'thinkingMandatory',
  'streamIdleTimeoutMs',
  'enableOpenAILogging',
  'openAILoggingDir',
] as const satisfies ReadonlyArray<keyof ModelGenerationConfig>;

export const DERIVED_FROM_MODEL: FieldSource = {
  kind: 'computed',
  detail: 'auto-detected from model',
};

export function settingsSource(field: string): FieldSource {
  return { kind: 'settings', detail: `model.generationConfig.${field}` };
}

/** Copies one field with its own type, which an assignment by a variable key would lose. */
export function copyField<Field extends keyof ModelGenerationConfig>(
  field: Field,
  from: ModelGenerationConfig,
  to: ModelGenerationConfig,
): void {
  to[field] = from[field];
}
