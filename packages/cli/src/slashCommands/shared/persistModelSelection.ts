// Changes the model of a session, and remembers the choice. Both interfaces use these functions.
import type { Config } from '@tarn-code/core/config/config';
import { AuthType } from '@tarn-code/core/models/authType';
import type { AvailableModel } from '@tarn-code/core/models/modelRegistry';
import { ModelSlashCommandEvent } from '@tarn-code/core/telemetry/events/interfaceEvents';
import { logModelSlashCommand } from '@tarn-code/core/telemetry/loggers';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { redactUrlCredentials } from '@tarn-code/core/utils/network/redactUrl';
import { getPersistScopeForModelSelection } from '../../config/settings/persistScope.ts';
import { type LoadedSettings, SettingScope } from '../../config/settings/settings.ts';
import { updateSideModels } from '../../config/sideModels.ts';
import { t } from '../../i18n/translate.ts';
import { maskApiKey } from '../../text/maskApiKey.ts';
import { AUX_MODEL_SETTINGS, type ModelPurpose } from './modelPurposes.ts';
import { buildModelSelectionKey, encodeAuxModelSelector } from './modelSelectionKey.ts';

/** Where a dialog or a flag wants a choice to be kept; nothing where models are kept anyway. */
export type ModelPersistScope = 'workspace' | 'user' | undefined;

/**
 * An explicit `workspace` is only followed when `settings.isTrusted` holds, and otherwise becomes
 * the user scope. Without an explicit scope the general rule for models decides.
 */
export function resolvePersistScope(
  settings: LoadedSettings,
  persistScope: ModelPersistScope,
): 'Workspace' | 'User' {
  if (!persistScope) return getPersistScopeForModelSelection(settings);
  return persistScope === 'workspace' && settings.isTrusted
    ? SettingScope.Workspace
    : SettingScope.User;
}

export interface ChosenModel {
  modelId: string;
  /** Only where the model's entry names one. */
  baseUrl?: string | undefined;
  authType?: AuthType | undefined;
}

/** Fails when the file can't be written. */
export function persistModelSelection(
  settings: LoadedSettings,
  { modelId, baseUrl = '', authType }: ChosenModel,
  persistScope: ModelPersistScope,
): void {
  const scope = resolvePersistScope(settings, persistScope);
  // All values go to one scope in one call. Without an `authType` the saved one is left alone,
  // whereas `model.baseUrl` is written even if the choice has none.
  settings.setValues([
    ...(authType ? [{ scope, key: 'security.auth.selectedType', value: authType }] : []),
    { scope, key: 'model.name', value: modelId },
    // One that was chosen before must not stay beside the new model.
    { scope, key: 'model.baseUrl', value: baseUrl },
  ]);
}

/**
 * Built once the session already runs on the model. It holds both what is to be saved and what the
 * message needs.
 */
export interface SwitchOutcome extends ChosenModel {
  config: Config;
  settings: LoadedSettings;
  isRuntime: boolean;
  persistScope: ModelPersistScope;
}

/** Remembers the model that is in use now, and gives the text that tells the user. */
export function handleModelSwitchSuccess(outcome: SwitchOutcome): string {
  const { config, settings, persistScope } = outcome;
  let problem: string | undefined;
  try {
    persistModelSelection(settings, outcome, persistScope);
    // Read after the save, because the merged settings can still name another model than the scope
    // just written. If `b` was saved but the merged value is `a`, the user learns that `a` returns
    // at the next start.
    const atNextStart = settings.merged.model?.name;
    if (atNextStart !== outcome.modelId) {
      problem = t('Other settings name {{model}}, which counts again from the next start.', {
        model: atNextStart ?? '',
      });
    }
  } catch (error) {
    // A failed save becomes a line of the message and not an error, since the switch itself has
    // taken place.
    problem = t('The model is in use, but it was not saved: {{message}}', {
      message: getErrorMessage(error),
    });
  }
  logModelSlashCommand(config, new ModelSlashCommandEvent(outcome.modelId));
  return [...describeSwitch(outcome), ...(problem ? [problem] : [])].join('\n');
}

/**
 * The base URL and key are read from the session's current generator config, not from `outcome`,
 * so this has to run after the switch. Both pass through masking before they enter the text.
 */
function describeSwitch(outcome: SwitchOutcome): string[] {
  const { config, authType, modelId, isRuntime, persistScope } = outcome;
  const { baseUrl, apiKey } = config.getContentGeneratorConfig() ?? {};
  return [
    `authType: ${authType ?? `(${t('none')})`}`,
    `Using ${isRuntime ? 'runtime ' : ''}model: ${modelId}${formatPersistScope(persistScope)}`,
    `Base URL: ${baseUrl ? redactUrlCredentials(baseUrl) : t('(default)')}`,
    `API key: ${apiKey ? maskApiKey(apiKey) : t('(not set)')}`,
  ];
}

/**
 * Begins with a space so that callers can append it directly to a model's name.
 */
export function formatPersistScope(persistScope: ModelPersistScope): string {
  if (!persistScope) return '';
  return ` ${persistScope === 'workspace' ? t('(this project)') : t('(global)')}`;
}

export type ModelSelectionResult =
  { success: true; message?: string } | { success: false; error: string };

/** What follows when a row of the model dialog was chosen. Never fails itself. */
export async function applyModelSelection(
  config: Config,
  settings: LoadedSettings,
  entries: readonly AvailableModel[],
  purpose: ModelPurpose,
  key: string,
  persistScope: ModelPersistScope,
): Promise<ModelSelectionResult> {
  // Keys are built anew from the entries and compared whole, so a row whose entry has gone since
  // the list was drawn ends in an error instead of a switch.
  const model = entries.find(entry => buildModelSelectionKey(entry) === key);
  if (!model) return { success: false, error: t('This model is not there any more.') };
  try {
    // Choices for side tasks leave here: the session's main model is not switched. The `await`
    // keeps a rejection inside this `try`.
    if (purpose !== 'main') {
      const message = await chooseSideModel(config, settings, purpose, model, persistScope);
      return { success: true, message };
    }
    const { authType, id, registryBaseUrl, runtimeSnapshotId, isRuntimeModel = false } = model;
    // Switching comes before saving, so a switch that fails goes to the `catch` and leaves the
    // settings as they were. A snapshot id takes the place of the model id where there is one. For
    // a model that isn't a runtime model, a missing endpoint is passed as an explicit `null`.
    await config.switchModel(authType, runtimeSnapshotId ?? id, {
      ...(!isRuntimeModel && { baseUrl: registryBaseUrl ?? null }),
      requireCachedCredentials: authType === AuthType.TARN_OAUTH,
    });
    // The plain `id` is what gets saved and shown, even where the switch used a snapshot id.
    const message = handleModelSwitchSuccess({
      config,
      settings,
      persistScope,
      authType,
      modelId: id,
      baseUrl: registryBaseUrl,
      isRuntime: isRuntimeModel,
    });
    return { success: true, message };
  } catch (error) {
    return { success: false, error: getErrorMessage(error) };
  }
}

/** Counts in the running session at once. */
export async function chooseSideModel(
  config: Config,
  settings: LoadedSettings,
  purpose: Exclude<ModelPurpose, 'main'>,
  model: AvailableModel,
  persistScope: ModelPersistScope,
): Promise<string> {
  // The selector drops the endpoint: for type `a`, id `m` and endpoint `u`, the key `a::m\0u`
  // becomes `a:m`.
  const selector = encodeAuxModelSelector(buildModelSelectionKey(model));
  const { id, authType, registryBaseUrl } = model;
  const namesakes = config.getAllConfiguredModels([authType]).filter(other => other.id === id);
  // These two can be pinned to one of several endpoints.
  const isPinned = (purpose === 'vision' || purpose === 'image') && namesakes.length > 1;
  // With two entries for `m`, a `vision` choice is saved as `a:m\0u`. With a single entry, or for
  // another purpose, it stays `a:m`.
  const value = isPinned && registryBaseUrl ? `${selector}\0${registryBaseUrl}` : selector;
  const scope = resolvePersistScope(settings, persistScope);
  settings.setValues([{ scope, key: AUX_MODEL_SETTINGS[purpose], value }]);
  // Has to follow `setValues`, as the update is handed these settings and should find the new
  // value in them.
  await updateSideModels(config, settings);
  return `${getPurposeLabel(purpose)}: ${id}${formatPersistScope(persistScope)}`;
}

/** Not translated, as the other heads of these messages. */
export function getPurposeLabel(purpose: ModelPurpose): string {
  // `vision` becomes `Vision model`.
  return purpose === 'main'
    ? 'Model'
    : `${purpose.charAt(0).toUpperCase()}${purpose.slice(1)} model`;
}
