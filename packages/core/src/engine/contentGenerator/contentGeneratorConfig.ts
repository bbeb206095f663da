import type { AuthType } from '../../models/authType.ts';
import type { FieldSources, GenerationConfig } from '../../models/generationConfig.ts';
import { MODEL_GENERATION_CONFIG_FIELDS } from '../../models/generationFields.ts';
import type { ContentGenerator } from './contentGenerator.ts';
import { validateModelConfig } from './modelConfigErrors.ts';

/**
 * The configuration of one generator, which keeps a reference to it and reads several fields at
 * each request: a change made in place applies from the next request on.
 */
export interface ContentGeneratorConfig extends GenerationConfig {
  authType: AuthType;
  /** Recorded for display; requests take the proxy from `Config`. */
  proxy?: string;
}

/** A second generator beside the session's, for a subagent or a call on another model. */
export interface RuntimeContentGeneratorView {
  contentGenerator: ContentGenerator;
  contentGeneratorConfig: ContentGeneratorConfig;
}

export interface ResolvedContentGeneratorConfig {
  config: ContentGeneratorConfig;
  sources: FieldSources;
}

/** Completes the configuration of a chosen model and refuses one that no request could use. */
export function resolveContentGeneratorConfigWithSources(
  owner: { getProxy(): string | undefined } | undefined,
  authType: AuthType,
  generationConfig: Partial<ContentGeneratorConfig> | undefined,
  seedSources?: FieldSources,
  options: { strictModelProvider?: boolean } = {},
): ResolvedContentGeneratorConfig {
  const proxy = owner?.getProxy();
  const config: ContentGeneratorConfig = { ...generationConfig, authType, proxy };
  const sources: FieldSources = {
    ...seedSources,
    authType: { kind: 'computed', detail: 'provided by caller' },
    ...(proxy ? { proxy: { kind: 'computed', detail: 'Config.getProxy()' } } : {}),
  };
  for (const field of PROVIDER_SOURCED_FIELDS) {
    if (generationConfig && Object.hasOwn(generationConfig, field)) {
      sources[field] ??= { kind: 'unknown' };
    }
  }
  const { valid, errors } = validateModelConfig(config, options.strictModelProvider === true);
  if (!valid) throw new Error(errors.map(error => error.message).join('\n'));
  return { config, sources };
}

const PROVIDER_SOURCED_FIELDS = [
  'model',
  'apiKey',
  'apiKeyEnvKey',
  'baseUrl',
  ...MODEL_GENERATION_CONFIG_FIELDS,
] as const satisfies ReadonlyArray<keyof GenerationConfig>;
