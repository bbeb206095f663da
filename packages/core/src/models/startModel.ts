/** With which model, and over which protocol, a session begins. */
import {
  AUTH_TYPES,
  AuthType,
  type Environment,
  getAuthTypeFromEnv,
  isAuthType,
} from './authType.ts';
import type { FieldSource } from './generationConfig.ts';
import { findDefaultModel, findModelVariable, settingsModelFor } from './modelEndpoint.ts';
import type { ModelRegistry, ResolvedModelConfig } from './modelRegistry.ts';
import type { ModelSettings } from './modelSettings.ts';
import { DEFAULT_ENV_KEYS } from './providerLookup.ts';
import { stripRuntimeSnapshotPrefix } from './runtimeSnapshotId.ts';

/** What the user has said, in whatever place. */
export interface StartWishes {
  argv: { authType?: string; model?: string };
  settings: ModelSettings;
  env: Environment;
  registry: ModelRegistry;
}

/**
 * The argument, the settings, then the environment. A user who has named a provider or set a key,
 * and no more, has chosen too.
 */
export function chooseAuthType(wishes: StartWishes): AuthType | undefined {
  const { argv, settings, env, registry } = wishes;
  if (isAuthType(argv.authType)) return argv.authType;
  const selected = settings.security?.auth?.selectedType;
  if (isAuthType(selected)) {
    // A user who names a model of another provider's list means that provider for this run.
    const lists = (authType: AuthType) => argv.model && registry.getModel(authType, argv.model);
    return lists(selected) ? selected : (KEY_AUTH_TYPES.find(lists) ?? selected);
  }
  return getAuthTypeFromEnv(env) ?? findInCatalogue(wishes) ?? findByKey(wishes);
}

/** The model that is named, else the first one whose key is there, else the first one. */
function findInCatalogue({ argv, settings, env, registry }: StartWishes): AuthType | undefined {
  const named = argv.model || settings.model?.name;
  const hasKey = (authType: AuthType) => {
    const entry = registry.getDefaultModelForAuthType(authType);
    const variable = entry && (entry.envKey || DEFAULT_ENV_KEYS[authType]);
    return Boolean(variable && env[variable]);
  };
  return (
    KEY_AUTH_TYPES.find(authType => named && registry.getModel(authType, named)) ??
    KEY_AUTH_TYPES.find(hasKey) ??
    KEY_AUTH_TYPES.find(authType => registry.getDefaultModelForAuthType(authType))
  );
}

/** Without any model the keys still tell what to complain about. */
function findByKey({ argv, settings, env }: StartWishes): AuthType | undefined {
  const named = argv.model || settings.model?.name;
  const withKey = KEY_AUTH_TYPES.filter(authType => env[DEFAULT_ENV_KEYS[authType] ?? '']);
  const withModel = withKey.filter(
    authType => named || findDefaultModel(authType, settings, env) !== undefined,
  );
  // Many have the keys of both, and only one of the two serves these.
  const isClaude = named?.startsWith('claude-') && withModel.includes(AuthType.ANTHROPIC);
  return isClaude ? AuthType.ANTHROPIC : (withModel[0] ?? withKey[0]);
}

/** No user is sent to a sign-in unasked. */
const KEY_AUTH_TYPES = AUTH_TYPES.filter(authType => authType !== AuthType.TARN_OAUTH);

export interface StartModel {
  modelId?: string;
  entry?: ResolvedModelConfig;
  source?: FieldSource;
}

export function findStartModel(
  authType: AuthType,
  { argv, settings, env, registry }: StartWishes,
): StartModel {
  const saved = settingsModelFor(authType, settings);
  const savedId = saved.name && stripRuntimeSnapshotPrefix(saved.name);
  const find = (modelId: string, source?: FieldSource): StartModel => {
    const baseUrl = modelId === savedId ? saved.baseUrl : undefined;
    // The list may have another endpoint for the model since it was chosen.
    const entry =
      registry.getModel(authType, modelId, baseUrl) ?? registry.getModel(authType, modelId);
    return { modelId, source, entry };
  };
  if (argv.model) return find(argv.model, { kind: 'cli', detail: '--model' });
  if (savedId) return find(savedId, { kind: 'settings', detail: 'model.name' });
  const fromEnv = findModelVariable(authType, env);
  if (fromEnv) return find(fromEnv.modelId, { kind: 'env', envKey: fromEnv.envKey });
  const entry = registry.getDefaultModelForAuthType(authType);
  return { modelId: entry?.id ?? findDefaultModel(authType, settings, env), entry };
}
