/*
 * Checks the completed configuration of a model before a generator is built from it, and words the
 * errors that tell the user how to mend it. The checks for model, key and base URL run
 * independently and collect their errors, so one attempt can report several problems. Nothing is
 * thrown here: the caller gets the list and decides. Whether a key is required depends on the auth
 * type and on whether the configuration names a key variable.
 */
import { AuthType } from '../../models/authType.ts';
import { MODEL_VARIABLES } from '../../models/modelEndpoint.ts';
import { DEFAULT_ENV_KEYS } from '../../models/providerLookup.ts';
import { sanitizeProviderBaseUrl } from '../../models/providerUrl.ts';
import type { ContentGeneratorConfig } from './contentGeneratorConfig.ts';

/** The user has to mend the choice of a model, its endpoint or its key. */
export class ModelConfigError extends Error {
  override name = 'ModelConfigError';
}

export class MissingApiKeyError extends ModelConfigError {
  override name = 'MissingApiKeyError';
  readonly code = 'MISSING_API_KEY';

  /**
   * The variable shown to the user is envKey, which may be the default of the auth type. The
   * explicitEnvKey is set only when the configuration names one, and it alone decides whether the
   * hint about application default credentials is added.
   */
  constructor(
    authType: AuthType,
    model: string | undefined,
    baseUrl: string | undefined,
    envKey: string,
    explicitEnvKey?: string,
  ) {
    super(
      `Missing API key for ${authType} auth. Current model: '${model || '(unknown)'}', baseUrl: '${baseUrl || '(default)'}'. Provide an API key via settings (security.auth.apiKey), or set the environment variable '${envKey}'.${adcHint(authType, explicitEnvKey)}`,
    );
  }
}

export class StrictMissingCredentialsError extends ModelConfigError {
  override name = 'StrictMissingCredentialsError';
  readonly code = 'STRICT_MISSING_CREDENTIALS';

  constructor(authType: AuthType | undefined, model: string | undefined, envKey?: string) {
    const type = authType ?? '(unknown)';
    const remedy = envKey
      ? `Current configured envKey: '${envKey}'. Set that environment variable, or update modelProviders.${type}[].envKey.`
      : `Configure modelProviders.${type}[].envKey and set that environment variable.`;
    super(
      `Missing credentials for modelProviders model '${model || '(unknown)'}'. ${remedy}${adcHint(authType, envKey)}`,
    );
  }
}

export interface ModelConfigValidation {
  valid: boolean;
  errors: ModelConfigError[];
}

/** In strict mode the model's entry names its own key variable, and only that one helps. */
export function validateModelConfig(
  config: ContentGeneratorConfig,
  strict: boolean,
): ModelConfigValidation {
  const { authType, model, apiKey, apiKeyEnvKey, baseUrl } = config;
  const errors: ModelConfigError[] = [];
  if (!model) {
    // Just the first variable of the auth type is suggested, and none if its list is empty.
    const ways = ['--model', ...MODEL_VARIABLES[authType].slice(0, 1), 'the setting model.name'];
    errors.push(
      new ModelConfigError(
        `No model is configured for ${authType} auth. Name one with ${ways.join(' or ')}, or add it to modelProviders in the settings.`,
      ),
    );
  }
  // An empty key counts as missing, like an undefined one.
  if (!apiKey && needsKey(authType, apiKeyEnvKey)) {
    const variable = apiKeyEnvKey ?? DEFAULT_ENV_KEYS[authType] ?? '';
    errors.push(
      strict
        ? new StrictMissingCredentialsError(authType, model, apiKeyEnvKey)
        : new MissingApiKeyError(authType, model, baseUrl, variable, apiKeyEnvKey),
    );
  }
  // The key is trimmed for the test, so a line break at its end passes while one in the middle is
  // refused.
  if (apiKey && NOT_FOR_HEADERS.test(apiKey.trim())) {
    const place = apiKeyEnvKey ? ` in ${apiKeyEnvKey}` : '';
    errors.push(
      new ModelConfigError(
        `The API key for ${authType} auth${place} holds a line break or a character that no key has, such as "…". Copy the whole key again.`,
      ),
    );
  }
  if (baseUrl && !(WEB_ADDRESS.test(baseUrl) && URL.canParse(baseUrl))) {
    errors.push(
      new ModelConfigError(
        `The base URL '${sanitizeProviderBaseUrl(baseUrl)}' of model '${model || '(unknown)'}' is no web address. It has to begin with http:// or https://.`,
      ),
    );
  }
  return { valid: errors.length === 0, errors };
}

const WEB_ADDRESS = /^\s*https?:\/\//i;
/** The failure of the request would be a riddle, and show the key. */
const NOT_FOR_HEADERS = /[^\t\x20-\x7e\x80-\xff]/;

/**
 * Vertex AI needs a key only when the configuration names a variable for it; otherwise it may do
 * without.
 */
function needsKey(authType: AuthType, explicitEnvKey: string | undefined): boolean {
  if (authType === AuthType.TARN_OAUTH) return false;
  return authType !== AuthType.VERTEX_AI || explicitEnvKey !== undefined;
}

/** Vertex AI is the one service that also takes the credentials of the machine. */
function adcHint(authType: AuthType | undefined, explicitEnvKey: string | undefined): string {
  // The advice fits only an entry that names a variable, since removing that name is what lifts
  // the need for a key.
  return authType === AuthType.VERTEX_AI && explicitEnvKey
    ? ' To use application default credentials instead, remove envKey from the entry and set GOOGLE_CLOUD_PROJECT.'
    : '';
}
