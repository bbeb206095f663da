// Providers whose model list has changed since the user connected them.
import type { Config } from '@tarn-code/core/config/config';
import type { ModelConfig } from '@tarn-code/core/models/modelRegistry';
import {
  buildProviderTemplate,
  computeModelListVersion,
  resolveBaseUrl,
  resolveMetadataKey,
} from '@tarn-code/core/models/providerSetup/installPlan';
import { applyModelProvidersPatch } from '@tarn-code/core/models/providerSetup/mergeModels';
import { isModelEntry, resolveOwnsModel } from '@tarn-code/core/models/providerSetup/ownership';
import {
  ALL_PROVIDERS,
  getDefaultModelIds,
  getProviderMetadata,
} from '@tarn-code/core/models/providerSetup/providerCatalogue';
import type {
  ProviderConfig,
  ProviderMetadata,
} from '@tarn-code/core/models/providerSetup/providerSetupTypes';
import { getPersistScopeForModelSelection } from '../../../config/settings/persistScope.ts';
import type { LoadedSettings, SettingsWrite } from '../../../config/settings/settings.ts';
import type { Settings } from '../../../config/settingsSchema/settingsSchema.ts';
import { PROVIDER_METADATA_NS } from './providerMetadata.ts';

/**
 * Goes by id alone: a model whose other fields have changed is in neither list.
 */
export interface ModelDiff {
  added: string[];
  removed: string[];
  currentModelAffected: boolean;
}

/**
 * Carries what installing or declining needs, so neither has to search again. An answer is stored
 * for currentVersion, the version of the list at the time of the search.
 */
export interface ProviderUpdate {
  provider: ProviderConfig;
  metadataKey: string;
  baseUrl: string;
  currentVersion: string;
  diff: ModelDiff;
}

export function findAllPendingUpdates(
  settings: { merged: Settings },
  currentModel: string,
): ProviderUpdate[] {
  return ALL_PROVIDERS.flatMap(provider => {
    const metadataKey = resolveMetadataKey(provider);
    if (!metadataKey) return [];
    const metadata = getProviderMetadata(settings, metadataKey);
    // Without a recorded version there is nothing to compare with, and the provider is passed
    // over.
    if (!metadata.version) return [];
    // The recorded address goes first, because the template whose version is compared is built
    // with it.
    const baseUrl = metadata.baseUrl ?? resolveBaseUrl(provider);
    const currentVersion = computeModelListVersion(buildProviderTemplate(provider, baseUrl));
    // Versions are compared for equality and have no order, so any difference counts as a change.
    if (metadata.version === currentVersion || isAnswered(metadata, currentVersion)) return [];
    const installed = readInstalledOwnedIds(settings, provider);
    const diff = computeModelDiff(installed, getDefaultModelIds(provider), currentModel);
    return { provider, metadataKey, baseUrl, currentVersion, diff };
  });
}

function isAnswered(metadata: ProviderMetadata, version: string): boolean {
  const { ignoredVersion, postponedVersion, postponedAt } = metadata;
  if (ignoredVersion === version) return true;
  // Putting it off holds for this one version, and only with a time to count from.
  if (postponedVersion !== version || typeof postponedAt !== 'number') return false;
  const age = Date.now() - postponedAt;
  // Put off 23 hours ago, the list stays quiet; at exactly 24 hours it is offered again. A
  // negative age means that the clock was set back, and the offer returns at once instead of
  // waiting for the clock to catch up.
  return age >= 0 && age < LATER_COOLDOWN_MS;
}

const LATER_COOLDOWN_MS = 24 * 60 * 60 * 1_000;

export function readInstalledOwnedIds(
  { merged: { modelProviders } }: { merged: Settings },
  provider: ProviderConfig,
): string[] {
  // Anything but an array under the protocol, or nothing at all, counts as no installed models.
  const models = modelProviders?.[provider.protocol];
  if (!Array.isArray(models)) return [];
  // Without a rule of ownership, all entries under the protocol count as the provider's.
  const ownsModel = resolveOwnsModel(provider) ?? (() => true);
  return models
    .filter(isModelEntry)
    .filter(ownsModel)
    .map(({ id }) => id);
}

export function computeModelDiff(
  existingModelIds: readonly string[],
  newModelIds: readonly string[],
  currentModel: string,
): ModelDiff {
  // With a and b installed, a new list of b and c and a in use, removed is a, added is c, and the
  // current model is affected.
  const removed = existingModelIds.filter(id => !newModelIds.includes(id));
  return {
    added: newModelIds.filter(id => !existingModelIds.includes(id)),
    removed,
    currentModelAffected: removed.includes(currentModel),
  };
}

/**
 * Installs the new list. Where the user may add models, those that the list lacks are perhaps his own,
 * and stay. Gives the model to go on with when the one in use is gone.
 */
export function installProviderUpdate(
  settings: LoadedSettings,
  { provider, metadataKey, baseUrl, currentVersion, diff }: ProviderUpdate,
): string | undefined {
  const scope = getPersistScopeForModelSelection(settings);
  // Read from the one file that is written below. The merged settings would copy entries of other
  // files into it.
  const { modelProviders } = settings.forScope(scope).originalSettings;
  const authType = provider.protocol;
  const ownsModel = resolveOwnsModel(provider);
  const template = buildProviderTemplate(provider, baseUrl);
  // Tells an entry that the template replaces from one that it lacks.
  const isNew = (model: ModelConfig) => template.some(({ id }) => id === model.id);
  const merged = applyModelProvidersPatch(modelProviders, {
    authType,
    models: template,
    mergeStrategy: 'prepend-and-remove-owned',
    // Decides which old entries go. Where users may edit the models, an owned entry goes only if
    // the template brings it again, which avoids duplicates; otherwise all owned ones go. Without
    // a rule of ownership none do.
    ownsModel: model =>
      (ownsModel?.(model) ?? false) && (provider.modelsEditable !== true || isNew(model)),
  });
  // With editable models the one in use was kept above, so there is no need to leave it.
  const isGone = diff.currentModelAffected && provider.modelsEditable !== true;
  const next = isGone ? template[0]?.id : undefined;
  // Holds the version and the address alone. Earlier answers to an offer are not carried over.
  const metadata: ProviderMetadata = { version: currentVersion, baseUrl };
  // List, record and choice of model go into one call, so that they are saved together.
  settings.setValues([
    { scope, key: 'modelProviders', value: merged },
    { scope, key: `${PROVIDER_METADATA_NS}.${metadataKey}`, value: metadata },
    ...(next
      ? [
          { scope, key: 'model.name', value: next },
          { scope, key: 'model.baseUrl', value: '' },
        ]
      : []),
  ]);
  // Undefined means that the current model can stay, or that the template is empty;
  // moveToNextModel then does nothing.
  return next;
}

/** Remembers that the user does not want this list, or not yet. */
export function declineProviderUpdate(
  settings: LoadedSettings,
  { metadataKey, currentVersion }: ProviderUpdate,
  answer: 'later' | 'ignore',
): void {
  const scope = getPersistScopeForModelSelection(settings);
  const write = (field: keyof ProviderMetadata, value: unknown): SettingsWrite => ({
    scope,
    value,
    key: `${PROVIDER_METADATA_NS}.${metadataKey}.${field}`,
  });
  // Either answer names the version, so a list that changes again is offered again. Putting it off
  // needs both fields, as isAnswered does not accept the version without a time.
  settings.setValues(
    answer === 'ignore'
      ? [write('ignoredVersion', currentVersion)]
      : [write('postponedVersion', currentVersion), write('postponedAt', Date.now())],
  );
}

/** Moves a session whose model is gone to one that is there. */
export async function moveToNextModel(config: Config, model: string | undefined): Promise<void> {
  const authType = config.getAuthType();
  // Without a model to go to or a current auth type, the session stays as it is.
  if (model && authType) await config.switchModel(authType, model);
}
