// What the model dialog lists and says. Both interfaces use these functions.
import type { Config } from '@tarn-code/core/config/config';
import { AuthType } from '@tarn-code/core/models/authType';
import type { InputModalities } from '@tarn-code/core/models/modelModalities';
import type { AvailableModel } from '@tarn-code/core/models/modelRegistry';
import { findProviderByCredentials } from '@tarn-code/core/models/providerSetup/providerCatalogue';
import { tokenLimit } from '@tarn-code/core/models/tokenLimits';
import { redactUrlCredentials } from '@tarn-code/core/utils/network/redactUrl';
import { t } from '../../../i18n/translate.ts';
import {
  AUX_MODEL_SETTINGS,
  isOfferedFor,
  type ModelPurpose,
} from '../../../slashCommands/shared/modelPurposes.ts';
import {
  buildModelSelectionKey,
  encodeAuxModelSelector,
} from '../../../slashCommands/shared/modelSelectionKey.ts';
import {
  formatPersistScope,
  type ModelPersistScope,
} from '../../../slashCommands/shared/persistModelSelection.ts';
import type { SearchRow } from '../parts/searchRows.ts';

export function modelDialogTitle(purpose: ModelPurpose, persistScope: ModelPersistScope): string {
  const titles = {
    main: t('Select Model'),
    fast: t('Select Fast Model'),
    vision: t('Select Vision Model'),
    voice: t('Select Voice Model'),
    compaction: t('Select Compaction Model'),
    image: t('Select Image Model'),
  };
  // The titles are translated at each call, and the scope is appended to the one for this purpose.
  return titles[purpose] + formatPersistScope(persistScope);
}

/** The models of all providers. The provider in use comes first, and with it the model in use. */
export function buildModelRows(
  config: Pick<Config, 'getAllConfiguredModels' | 'isCurrentPrimaryModel'>,
  purpose: ModelPurpose,
  settings: Readonly<Record<string, unknown>>,
): Array<SearchRow<AvailableModel>> {
  // Descriptions are worked out from this filtered list, so a model that isn't offered for the
  // purpose doesn't count as a namesake.
  const models = config.getAllConfiguredModels().filter(each => isOfferedFor(purpose, each));
  // Side purposes keep their choice in a setting. For the main model there is none to read here,
  // because config itself knows which one is in use.
  const chosen = purpose === 'main' ? undefined : settings[AUX_MODEL_SETTINGS[purpose]];
  const rows = models.map(model => ({
    key: buildModelSelectionKey(model),
    value: model,
    label: model.label,
    description: model.description ?? describeRow(model, models),
    group: describeProvider(model),
    keywords: [model.id, model.authType],
    isCurrent: purpose === 'main' ? config.isCurrentPrimaryModel(model) : isChosen(model, chosen),
  }));
  // This is -1 when no row is current and 0 when it already stands first. Neither needs a move.
  const current = rows.findIndex(row => row.isCurrent);
  if (current > 0) rows.unshift(...rows.splice(current, 1));
  // A Set keeps the order of insertion, so the group of the row just moved to the front becomes
  // the first group. With A1, B1, A2, B2 and B2 in use, the rows become B2, A1, B1, A2, the groups
  // B, A, and the result B2, B1, A1, A2.
  const groups = [...new Set(rows.map(({ group }) => group))];
  return groups.flatMap(group => rows.filter(row => row.group === group));
}

/**
 * Tells whether the setting of a side purpose means this model. Anything but a string counts as no
 * choice.
 */
function isChosen(model: AvailableModel, setting: unknown): boolean {
  if (typeof setting !== 'string') return false;
  // The setting holds a selector and, after a NUL character, optionally a base URL. The selector
  // may be the bare model id or the encoded form of the selection key.
  const [selector = '', baseUrl] = setting.split('\0');
  const isNamed =
    selector === model.id || selector === encodeAuxModelSelector(buildModelSelectionKey(model));
  // Without a base URL the name alone decides, so several models with the same id can match. With
  // one, only the model registered under exactly that URL does.
  return isNamed && (baseUrl === undefined || baseUrl === model.registryBaseUrl);
}

/** Where another row reads the same, the endpoint tells them apart. */
function describeRow(model: AvailableModel, all: readonly AvailableModel[]): string | undefined {
  // The model is itself part of the list, so a count of 1 means that no other row has its label.
  const isAlone = all.filter(({ label }) => label === model.label).length < 2;
  // The id is left out where it would only repeat the label.
  if (isAlone || !model.baseUrl) return model.id === model.label ? undefined : model.id;
  return redactUrlCredentials(model.baseUrl);
}

/**
 * Finds the heading under which buildModelRows puts the model. Rows belong together when this text
 * is equal, so the order of the checks matters: a runtime model stands under the session even if
 * its endpoint belongs to a known provider.
 */
function describeProvider(model: AvailableModel): string {
  const { baseUrl, envKey, authType, isRuntimeModel } = model;
  if (isRuntimeModel) return t('Of this session');
  if (authType === AuthType.TARN_OAUTH) return t('Your account');
  const provider = findProviderByCredentials(baseUrl, envKey);
  if (provider && provider.uiGroup !== 'custom') return provider.label;
  // The URL constructor throws on text it can't parse, which would take the whole list down, hence
  // the check before it. The host keeps a port but no user name or password.
  return baseUrl && URL.canParse(baseUrl) ? new URL(baseUrl).host : authType;
}

/**
 * Missing modalities read as text only. With image and pdf set, the result is "text · image · pdf"
 * in English.
 */
export function formatModalities(modalities: InputModalities | undefined): string {
  const names = [
    ...(modalities?.image ? [t('image')] : []),
    ...(modalities?.pdf ? [t('pdf')] : []),
    ...(modalities?.audio ? [t('audio')] : []),
    ...(modalities?.video ? [t('video')] : []),
  ];
  return names.length > 0 ? [t('text'), ...names].join(' · ') : t('text-only');
}

export function describeModel(model: AvailableModel): Array<[label: string, value: string]> {
  const { modalities, baseUrl, envKey } = model;
  // A size of 0 also falls back to the limit looked up by id, since || is used and not ??.
  const contextWindowSize = model.contextWindowSize || tokenLimit(model.id);
  // ModelDialog uses the labels as React keys, so no two of them may be equal. A fifth entry would
  // also take another row from its list.
  return [
    [t('Reads'), formatModalities(modalities)],
    [t('Context window'), contextWindowSize.toLocaleString('en-US')],
    [t('Base URL'), baseUrl ? redactUrlCredentials(baseUrl) : t('(default)')],
    [t('API Key'), envKey ? `$${envKey}` : t('(default)')],
  ];
}
