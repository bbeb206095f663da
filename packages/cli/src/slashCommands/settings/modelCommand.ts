import type { Config } from '@tarn-code/core/config/config';
import { parseAcpModelOption } from '@tarn-code/core/models/acpModelOptions';
import { AuthType } from '@tarn-code/core/models/authType';
import type { AvailableModel } from '@tarn-code/core/models/modelRegistry';
import { resolveModelId } from '@tarn-code/core/models/modelSelector';
import type { LoadedSettings } from '../../config/settings/settings.ts';
import { t } from '../../i18n/translate.ts';
import { failWith, inform } from '../model/answers.ts';
import type {
  CommandAction,
  CommandCompletion,
  CommandContext,
  SlashCommandResult,
} from '../model/slashCommand.ts';
import { parsePurpose } from '../shared/modelArguments.ts';
import {
  formatAmbiguousVisionModelMessage,
  formatUnavailableAuxModelMessage,
  formatUnavailableModelMessage,
  formatUnavailableVoiceModelMessage,
  getConfigurationHint,
} from '../shared/modelMessages.ts';
import {
  AUX_MODEL_SETTINGS,
  type AuxModelPurpose,
  isOfferedFor,
  type ModelPurpose,
} from '../shared/modelPurposes.ts';
import {
  chooseSideModel,
  getPurposeLabel,
  handleModelSwitchSuccess,
  type ModelPersistScope,
} from '../shared/persistModelSelection.ts';
import { parseScopeFlags, refuseScopeFlags, type ScopeFlags } from '../shared/scopeFlags.ts';

export const model: CommandAction = async (context, args) => {
  const scope = parseScopeFlags(args);
  const refusal = refuseScopeFlags(context, scope);
  if (refusal) return refusal;
  const { purpose, modelName } = parsePurpose(scope.remaining);
  const persistScope = toPersistScope(scope);
  const { config, settings } = context.services;
  if (modelName.startsWith('--')) {
    return failWith(t('Unknown option: {{option}}', { option: modelName }));
  }
  if (!modelName && context.executionMode === 'interactive') {
    return { type: 'dialog', dialog: 'model', parameters: { purpose, persistScope } };
  }
  if (!config) return failWith(t('The session is still starting.'));
  if (!modelName) return inform(describeModels(context, config, purpose));
  return purpose === 'main'
    ? await chooseMainModel(context, config, modelName, persistScope)
    : await chooseAuxModel(config, settings, purpose, modelName, persistScope);
};

/** Proposes the whole argument, since that is what a proposal replaces. */
export const completeModel: CommandCompletion = async (context, partial) => {
  const [, flags = '', typed = ''] = /^((?:--\S+\s+)*)(.*)$/s.exec(partial) ?? [];
  const { purpose } = parsePurpose(parseScopeFlags(flags).remaining);
  return [...new Set(getAvailableModelIds(context, purpose))]
    .filter(id => id.toLowerCase().includes(typed.toLowerCase()))
    .map(id => flags + id);
};

export function getAvailableModelIds(
  { services: { config } }: Pick<CommandContext, 'services'>,
  mode: ModelPurpose = 'main',
): string[] {
  if (!config) return [];
  const models = mode === 'image' ? config.getAllConfiguredModels() : config.getAvailableModels();
  return models.filter(each => isOfferedFor(mode, each)).map(({ id }) => id);
}

/** Gives the model that is in use now. Fails, with nothing changed, when it can't be used. */
export async function switchMainModel(
  config: Config,
  currentAuthType: AuthType,
  modelArg: string,
): Promise<{ modelId: string; authType: AuthType }> {
  const { modelId, authType } = parseAcpModelOption(modelArg);
  if (!authType) {
    await config.switchModel(currentAuthType, modelArg);
    return { modelId: modelArg, authType: currentAuthType };
  }
  const needsSignIn = authType !== currentAuthType && authType === AuthType.TARN_OAUTH;
  await config.switchModel(
    authType,
    modelId,
    needsSignIn ? { requireCachedCredentials: true } : undefined,
  );
  return { modelId, authType };
}

function toPersistScope({ scopeOverride }: ScopeFlags): ModelPersistScope {
  if (!scopeOverride) return undefined;
  return scopeOverride === 'Workspace' ? 'workspace' : 'user';
}

async function chooseMainModel(
  context: CommandContext,
  config: Config,
  modelName: string,
  persistScope: ModelPersistScope,
): Promise<SlashCommandResult> {
  const currentAuthType = config.getAuthType();
  if (!currentAuthType) return failWith(t('No model is set up.'));
  const { modelId, authType: named } = parseAcpModelOption(modelName);
  const offered = config.getAllConfiguredModels().filter(each => isOfferedFor('main', each));
  // A name alone means the provider in use, if that has the model.
  const matches = offered.filter(
    each => each.id === modelId && (!named || each.authType === named),
  );
  const match = matches.find(each => each.authType === currentAuthType) ?? matches[0];
  if (!match) {
    const authType = named ?? currentAuthType;
    const ids = offered.filter(each => each.authType === authType).map(({ id }) => id);
    return failWith(formatUnavailableModelMessage('Model', modelId, authType, ids));
  }
  const isElsewhere = match.authType !== currentAuthType;
  const selector = isElsewhere ? `${modelId}(${match.authType})` : modelName;
  const inUse = await switchMainModel(config, currentAuthType, selector);
  const { settings } = context.services;
  return inform(
    handleModelSwitchSuccess({ ...inUse, config, settings, persistScope, isRuntime: false }),
  );
}

async function chooseAuxModel(
  config: Config,
  settings: LoadedSettings,
  purpose: AuxModelPurpose,
  modelName: string,
  persistScope: ModelPersistScope,
): Promise<SlashCommandResult> {
  const { modelId, authType } = readSelector(modelName);
  const offered = config.getAllConfiguredModels().filter(each => isOfferedFor(purpose, each));
  const matches = offered.filter(
    each => each.id === modelId && (!authType || each.authType === authType),
  );
  // A name without an auth type means the provider in use, if that has the model.
  const own = matches.filter(each => each.authType === config.getAuthType());
  const isVision = purpose === 'vision';
  const [match] = own.length > 0 && !isVision ? own : matches;
  if (isVision && matches.length > 1) {
    return failWith(formatAmbiguousVisionModelMessage(modelId, matches));
  }
  if (!match) return failWith(explainMissingModel(config, purpose, modelName, offered));
  return inform(await chooseSideModel(config, settings, purpose, match, persistScope));
}

/** Takes `m(openai)` as well as `openai:m`, as the settings have it. */
function readSelector(text: string): { modelId: string; authType?: AuthType } {
  const option = parseAcpModelOption(text);
  return option.authType ? option : (resolveModelId(text) ?? option);
}

function explainMissingModel(
  config: Config,
  purpose: AuxModelPurpose,
  modelName: string,
  offered: readonly AvailableModel[],
): string {
  const ids = offered.map(({ id }) => id);
  if (purpose === 'voice') return formatUnavailableVoiceModelMessage(modelName, ids);
  const kind = getPurposeLabel(purpose);
  const authType = config.getAuthType();
  if (purpose === 'fast' && authType && offered.every(each => each.authType === authType)) {
    return formatUnavailableModelMessage(kind, modelName, authType, ids);
  }
  return formatUnavailableAuxModelMessage(kind, modelName, ids, getConfigurationHint(kind));
}

function describeModels(context: CommandContext, config: Config, purpose: ModelPurpose): string {
  const { merged } = context.services.settings;
  const settings: Readonly<Record<string, unknown>> = { ...merged };
  const inUse =
    purpose === 'main' ? config.getModel() : String(settings[AUX_MODEL_SETTINGS[purpose]] ?? '');
  const ids = new Set(getAvailableModelIds(context, purpose));
  return [
    `${getPurposeLabel(purpose)}: ${inUse.replace(/\0.*/s, '') || t('not set')}`,
    ...(ids.size > 0 ? [t('Available: {{models}}', { models: [...ids].join(', ') })] : []),
  ].join('\n');
}
