import { SETTINGS_EXT_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import { installProvider } from '@tarn-code/core/engine/contentGenerator/installProvider';
import { isAuthType } from '@tarn-code/core/models/authType';
import type { InstallSettings } from '@tarn-code/core/models/providerSetup/applyInstallPlan';
import { buildInstallPlan, resolveBaseUrl } from '@tarn-code/core/models/providerSetup/installPlan';
import {
  ALL_PROVIDERS,
  getDefaultModelIds,
} from '@tarn-code/core/models/providerSetup/providerCatalogue';
import type { AdvancedConfig } from '@tarn-code/core/models/providerSetup/providerSetupTypes';
import { sanitizeProviderBaseUrl } from '@tarn-code/core/models/providerUrl';
import { readMember } from '@tarn-code/core/utils/json/members';
import { isSameOrigin } from '../../config/mcpServers/redactedSecrets.ts';
import {
  readStoredProvider,
  type StoredProvider,
  serializeProviderConfig,
} from '../../config/providerForms.ts';
import { getNestedProperty } from '../../config/settings/nestedSettings.ts';
import { setValuesReversibly } from '../../config/settings/reversibleWrite.ts';
import { type LoadedSettings, SettingScope } from '../../config/settings/settings.ts';
import { invalidParams } from '../requestErrors.ts';
import type { ExtHandlers } from './extHandler.ts';
import {
  normalizeOptionalNumber,
  readOptionalString,
  readRequiredString,
  readStringArray,
} from './requestFields.ts';
import { openSettings } from './settingsScopes.ts';

export const MODEL_PROVIDER_HANDLERS: ExtHandlers = {
  [SETTINGS_EXT_METHODS.providersList]: async (_agent, params) => {
    const settings = openSettings(params);
    return { providers: ALL_PROVIDERS.map(entry => serializeProviderConfig(entry, settings)) };
  },
  /** Leaves everything as it was when the provider does not answer. */
  async [SETTINGS_EXT_METHODS.providersConnect](agent, params) {
    const id = readRequiredString(params['providerId'], 'providerId');
    const provider = ALL_PROVIDERS.find(entry => entry.id === id);
    if (!provider) throw invalidParams(`There is no provider "${id}"`);
    const protocol = readOptionalString(params['protocol'], 'protocol');
    if (protocol !== undefined && !isAuthType(protocol)) {
      throw invalidParams(`There is no protocol "${protocol}"`);
    }
    const { settings } = agent;
    settings.reloadScopeFromDisk(SettingScope.User);
    const existing = readStoredProvider(provider, settings);
    const baseUrl =
      chooseBaseUrl(readOptionalString(params['baseUrl'], 'baseUrl'), existing) ??
      resolveBaseUrl(provider);
    const apiKey =
      readOptionalString(params['apiKey'], 'apiKey') ??
      (isSameOrigin(baseUrl, existing?.baseUrl) ? existing?.key : undefined);
    if (!apiKey) throw invalidParams('Missing apiKey');
    const modelIds = readStringArray(params['modelIds'], 'modelIds');
    const plan = buildInstallPlan(provider, {
      baseUrl: resolveBaseUrl(provider, baseUrl),
      apiKey,
      modelIds: modelIds.length > 0 ? modelIds : getDefaultModelIds(provider),
      ...(protocol && { protocol }),
      advancedConfig: readAdvancedConfig(params['advancedConfig']),
    });
    await installProvider(agent.config, plan, toInstallSettings(settings));
    return { provider: serializeProviderConfig(provider, settings) };
  },
};

/** A client is shown the address without what is secret in it, and sends that back. */
function chooseBaseUrl(
  given: string | undefined,
  existing: StoredProvider | undefined,
): string | undefined {
  const isSame = existing && given === sanitizeProviderBaseUrl(existing.baseUrl);
  return isSame ? existing.baseUrl : (given ?? existing?.baseUrl);
}

function readAdvancedConfig(given: unknown): AdvancedConfig {
  const enableThinking = readMember(given, 'enableThinking');
  const contextWindowSize = normalizeOptionalNumber(readMember(given, 'contextWindowSize'));
  const maxTokens = normalizeOptionalNumber(readMember(given, 'maxTokens'));
  return {
    ...(typeof enableThinking === 'boolean' && { enableThinking }),
    ...(contextWindowSize !== undefined && { contextWindowSize }),
    ...(maxTokens !== undefined && { maxTokens }),
  };
}

function toInstallSettings(settings: LoadedSettings): InstallSettings {
  return {
    modelScope: SettingScope.User,
    getValue: (scope, key) => getNestedProperty(settings.forScope(scope).originalSettings, key),
    setValuesReversibly: writes => setValuesReversibly(settings, writes),
  };
}
