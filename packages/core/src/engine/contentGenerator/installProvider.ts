import type { AuthType } from '../../models/authType.ts';
import type { ModelProviders, ProviderProtocol } from '../../models/modelRegistry.ts';
import {
  applyProviderInstallPlan,
  type InstallSettings,
} from '../../models/providerSetup/applyInstallPlan.ts';
import type { ProviderInstallPlan } from '../../models/providerSetup/providerSetupTypes.ts';
import { publishModelEnv } from '../../models/sessionModelEnv.ts';
import { isThrottle } from '../retry/errorClassification.ts';
import type { SignedInSession } from './signIn.ts';

export type ProvidedSession = SignedInSession & {
  refreshAuth(authType: AuthType): Promise<void>;
  reloadModelProvidersConfig(
    modelProviders?: ModelProviders,
    providerProtocol?: ProviderProtocol,
  ): Promise<void>;
};

/**
 * Connects a provider and lets this session use it, once it has answered a first request. An abort
 * until then leaves everything as it was.
 */
export async function installProvider(
  config: ProvidedSession,
  plan: ProviderInstallPlan,
  settings: InstallSettings,
  signal?: AbortSignal,
): Promise<void> {
  const models = config.getModelsConfig();
  await applyProviderInstallPlan(plan, {
    settings,
    rememberSession: () => rememberSession(config),
    reloadModelProviders() {
      const { modelProviders, providerProtocol } = models.getModelSettings();
      return config.reloadModelProvidersConfig(modelProviders, providerProtocol);
    },
    syncAuthState: (authType, modelId, baseUrl) =>
      models.syncAfterAuthRefresh(authType, modelId, baseUrl),
    async refreshAuth(authType) {
      await config.refreshAuth(authType);
      await askOnce(config, signal);
    },
  });
}

function rememberSession(config: ProvidedSession): () => void {
  const models = config.getModelsConfig();
  const state = models.createStateSnapshotForRollback();
  const { contentGenerator, contentGeneratorConfig, contentGeneratorConfigSources } = config;
  return () => {
    models.rollbackToStateSnapshot(state);
    config.contentGenerator = contentGenerator;
    config.contentGeneratorConfig = contentGeneratorConfig;
    config.contentGeneratorConfigSources = contentGeneratorConfigSources;
    config.baseLlmClient = undefined;
    publishModelEnv(config);
  };
}

/** Nothing else tells a wrong key. A provider that is only busy knows the key. */
async function askOnce(config: ProvidedSession, signal?: AbortSignal): Promise<void> {
  const request = {
    model: config.getModel(),
    contents: 'Hello',
    // No limit for the answer: some models think before it, and fail when that uses it up.
    config: { thinkingConfig: { includeThoughts: false }, ...(signal && { abortSignal: signal }) },
  };
  try {
    await config.getContentGenerator()?.generateContent(request, 'provider-setup');
  } catch (error) {
    if (signal?.aborted || !isThrottle(error)) throw error;
  }
}
