/*
 * Decides before any request whether the chosen sign-in can work, and words the error if it
 * cannot. The selected model leads to its provider entry, whose variable, or else the default of
 * the auth type, is then looked up in the process environment and the settings. requireAuthType is
 * the strict way in and throws; the other checks return their result and leave the reaction to the
 * caller. Nothing is cached, so a change in the environment counts at the next call.
 */
import { AuthType } from '@tarn-code/core/models/authType';
import type {
  ModelConfig,
  ModelProviders,
  ProviderProtocol,
} from '@tarn-code/core/models/modelRegistry';
import type { ModelSettings } from '@tarn-code/core/models/modelSettings';
import type { ModelsConfig } from '@tarn-code/core/models/modelsConfig';
import {
  collectProviderModelsForProtocol,
  DEFAULT_ENV_KEYS,
} from '@tarn-code/core/models/providerLookup';
import { FatalConfigError } from '@tarn-code/core/utils/errors/fatalErrors';
import { t } from '../i18n/translate.ts';

type Settings = ModelSettings & { env?: Readonly<Record<string, string>> };

/** A running session knows its model better than the settings do. */
type Session = { getModelsConfig(): ModelsConfig | undefined };

export interface KeyCheck {
  hasKey: boolean;
  /** The variable that was, or would be, looked at. */
  checkedEnvKey?: string;
  /** The model's own entry names the variable. */
  isExplicitEnvKey: boolean;
}

/** How the session signs in. Fails with what the user has to do when that would be in vain. */
export function requireAuthType(config: {
  getAuthType(): AuthType | undefined;
  getModelsConfig(): ModelsConfig;
}): AuthType {
  const authType = config.getAuthType();
  if (!authType) {
    throw new FatalConfigError(
      t(
        'No model is set up. Set ANTHROPIC_API_KEY or OPENAI_API_KEY. For any other server that speaks the OpenAI protocol, set OPENAI_BASE_URL and OPENAI_MODEL too.',
      ),
    );
  }
  const settings = config.getModelsConfig().getModelSettings();
  // This sign-in returns before the key checks, so a missing key cannot fail it.
  if (authType === AuthType.TARN_OAUTH) return authType;
  // A Vertex model whose entry names a variable goes the ordinary key way, where a project does
  // not make up for a missing key.
  const problem =
    authType === AuthType.VERTEX_AI && isVertexAdcEligible(settings, config)
      ? getVertexError(settings, config)
      : getApiKeyError(authType, settings, config);
  if (problem) throw new FatalConfigError(problem);
  return authType;
}

/** With a project the machine's credentials will do. */
function getVertexError(settings: Settings, config: Session): string | undefined {
  if (hasVertexProject(settings)) return undefined;
  if (hasApiKeyForAuth(AuthType.VERTEX_AI, settings, config).hasKey) return undefined;
  return t(
    'Vertex AI needs a key or a project. Set GOOGLE_API_KEY, or GOOGLE_CLOUD_PROJECT to use application default credentials.',
  );
}

/** Whether a key is there for the selected model, before anything is sent. */
export function hasApiKeyForAuth(
  authType: AuthType,
  settings: Settings,
  config?: Session,
): KeyCheck {
  // The session is asked for its model first, so a model switched while running is checked against
  // its own entry.
  const ownVariable = findSelectedEntry(authType, settings, config)?.envKey;
  // An empty envKey counts as none, here and in isExplicitEnvKey, and leads to the default
  // variable.
  const checkedEnvKey = ownVariable || DEFAULT_ENV_KEYS[authType];
  const check = { checkedEnvKey, isExplicitEnvKey: Boolean(ownVariable) };
  // A key the session already holds settles the matter, even when the entry's variable is unset;
  // checkedEnvKey still names that variable.
  if (config?.getModelsConfig()?.getGenerationConfig().apiKey) return { hasKey: true, ...check };
  if (checkedEnvKey && hasValue(checkedEnvKey, settings)) return { hasKey: true, ...check };
  // The general key from the settings counts only for an entry without a variable of its own. With
  // envKey 'KM' unset and a general key 'k', hasKey is false; for an entry without envKey it is
  // true.
  return { hasKey: !ownVariable && Boolean(settings.security?.auth?.apiKey), ...check };
}

/** What the user has to set, or nothing when a key is there. */
export function getApiKeyError(
  authType: AuthType,
  settings: Settings,
  config?: Session,
): string | undefined {
  const { hasKey, checkedEnvKey, isExplicitEnvKey } = hasApiKeyForAuth(authType, settings, config);
  if (hasKey) return undefined;
  // The hint about security.auth.apiKey is left out for an explicit variable, because that setting
  // would not be accepted there.
  return t(
    isExplicitEnvKey
      ? '{{envKeyHint}} environment variable not found. Please set it in your .env file or environment variables.'
      : '{{envKeyHint}} environment variable not found (or set settings.security.auth.apiKey). Please set it in your .env file or environment variables.',
    { envKeyHint: checkedEnvKey ?? '' },
  );
}

/** A Vertex model that names its own key uses that; any other may use the machine's credentials. */
export function isVertexAdcEligible(settings: Settings, config?: Session): boolean {
  return !findSelectedEntry(AuthType.VERTEX_AI, settings, config)?.envKey;
}

function hasVertexProject(settings: Settings): boolean {
  // Only an unset variable lets the settings speak; an empty one hides their project. hasValue
  // differs: there an empty variable falls through to the settings.
  return Boolean(process.env[VERTEX_PROJECT] ?? settings.env?.[VERTEX_PROJECT]);
}

export function findModelConfig(
  modelProviders: ModelProviders | undefined,
  providerProtocol: ProviderProtocol | undefined,
  authType: AuthType,
  modelId: string | undefined,
  baseUrl?: string,
): ModelConfig | undefined {
  // Without a model no entry applies, so callers continue with the default variable.
  if (!modelId) return undefined;
  const models = collectProviderModelsForProtocol(
    modelProviders,
    providerProtocol,
    authType,
  ).filter(model => model.id === modelId);
  // Several entries may share an id. A matching endpoint picks its entry; an unknown or absent one
  // gives the first in order, and no entry at all gives undefined.
  return (baseUrl && models.find(model => model.baseUrl === baseUrl)) || models[0];
}

export function resolveSelectedModel(
  settings: Settings,
  config?: Session,
): { modelId?: string; baseUrl?: string } {
  // Id and endpoint come from the same source. Mixing the session's id with the endpoint in the
  // settings could pick another entry's variable.
  const models = config?.getModelsConfig();
  return models
    ? { modelId: models.getModel(), baseUrl: models.getGenerationConfig().baseUrl }
    : { modelId: settings.model?.name, baseUrl: settings.model?.baseUrl };
}

function findSelectedEntry(
  authType: AuthType,
  settings: Settings,
  config: Session | undefined,
): ModelConfig | undefined {
  const { modelId, baseUrl } = resolveSelectedModel(settings, config);
  const { modelProviders, providerProtocol } = settings;
  return findModelConfig(modelProviders, providerProtocol, authType, modelId, baseUrl);
}

function hasValue(variable: string, settings: Settings): boolean {
  return Boolean(process.env[variable] || settings.env?.[variable]);
}

/**
 * Read only when hasVertexProject runs, so it may stand below the functions as long as none is
 * called while the module loads.
 */
const VERTEX_PROJECT = 'GOOGLE_CLOUD_PROJECT';
