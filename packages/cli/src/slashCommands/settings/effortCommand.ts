import type { Config } from '@tarn-code/core/config/config';
import {
  normalizeReasoningEffort,
  REASONING_EFFORTS,
  type ReasoningEffort,
} from '@tarn-code/core/models/reasoning/reasoningEffort';
import {
  applyReasoningEffort,
  applyReasoningSelection,
  getConfiguredModelReasoning,
  getDefaultReasoningConfig,
  isReasoningSelectionSupported,
  parseReasoningSelection,
  REASONING_EFFORT_DEFAULT,
  REASONING_EFFORT_NONE,
  type ReasoningSelection,
} from '@tarn-code/core/models/reasoning/reasoningSelection';
import { getPersistScopeForModelSelection } from '../../config/settings/persistScope.ts';
import type { LoadedSettings } from '../../config/settings/settings.ts';
import { t } from '../../i18n/translate.ts';
import { failWith, inform } from '../model/answers.ts';
import type { CommandAction } from '../model/slashCommand.ts';

export const REASONING_SELECTIONS: readonly ReasoningSelection[] = [
  ...REASONING_EFFORTS,
  REASONING_EFFORT_NONE,
  REASONING_EFFORT_DEFAULT,
];

export const effort: CommandAction = async ({ services, executionMode }, args) => {
  const { config, settings } = services;
  if (!args.trim() && executionMode === 'interactive') return { type: 'dialog', dialog: 'effort' };
  if (!config) return failWith(t('The session is still starting.'));
  if (!args.trim()) {
    return inform(`${t('Reasoning effort')}: ${getReasoningSelection(config)}`);
  }
  const selection = normalizeReasoningEffort(args.trim()) ?? parseReasoningSelection(args);
  if (!selection) {
    const choices = REASONING_SELECTIONS.join(', ');
    return failWith(t('Choose one of these: {{choices}}', { choices }));
  }
  return inform(chooseReasoningEffort(config, settings, selection));
};

/** What counts for the next request. */
export function getReasoningSelection(config: Config): ReasoningSelection {
  const { reasoning } =
    config.getContentGeneratorConfig() ?? config.getModelsConfig().getGenerationConfig();
  if (reasoning === false) return REASONING_EFFORT_NONE;
  return reasoning?.effort ?? REASONING_EFFORT_DEFAULT;
}

/** Counts at once and from now on. Fails when it can't be saved, or the model can't do it. */
export function chooseReasoningEffort(
  config: Config,
  settings: LoadedSettings,
  selection: ReasoningSelection,
): string {
  const before = settings.merged.model?.reasoningEffort;
  const model = config.getModel();
  if (selection === REASONING_EFFORT_NONE) {
    const { thinkingMandatory } = config.getContentGeneratorConfig() ?? {};
    const capabilities = getConfiguredModelReasoning(config);
    if (!isReasoningSelectionSupported(model, selection, thinkingMandatory, capabilities)) {
      throw new Error(t('{{model}} always thinks.', { model }));
    }
  }
  saveSelection(settings, selection);
  if (selection === REASONING_EFFORT_NONE || selection === REASONING_EFFORT_DEFAULT) {
    applyReasoningSelection(config, selection, getDefaultReasoningConfig(config, settings));
    return selection === REASONING_EFFORT_NONE
      ? t('The model does not think before it answers.')
      : t('The model thinks as much as it does by itself.');
  }
  // A user who has turned thinking off here turns it on here as well.
  if (before === REASONING_EFFORT_NONE) applyReasoningSelection(config, selection);
  else applyReasoningEffort(config, selection);
  return formatEffortChangeMessage(config, selection);
}

function saveSelection(settings: LoadedSettings, selection: ReasoningSelection): void {
  const scope = getPersistScopeForModelSelection(settings);
  const key = 'model.reasoningEffort';
  const save = (value: ReasoningSelection | undefined) =>
    settings.setValue(scope, key, value, undefined, { throwOnWriteFailure: true });
  save(selection === REASONING_EFFORT_DEFAULT ? undefined : selection);
  // Another file may still ask for a tier.
  if (selection === REASONING_EFFORT_DEFAULT && settings.merged.model?.reasoningEffort) {
    save(selection);
  }
}

export function formatEffortChangeMessage(
  config: Pick<Config, 'getReasoningEffort' | 'getReasoningEffortOverride'>,
  tier: ReasoningEffort,
): string {
  const override = config.getReasoningEffortOverride();
  if (config.getReasoningEffort() !== tier) {
    return override
      ? t(
          'Reasoning effort set to {{tier}}, but thinking is currently disabled; after thinking is re-enabled, {{source}}.{{field}} will still have higher priority.',
          { tier, ...override },
        )
      : t(
          'Reasoning effort set to {{tier}}, but thinking is currently disabled — it will take effect when thinking is re-enabled.',
          { tier },
        );
  }
  return override
    ? t(
        'Reasoning effort: {{tier}} requested, but {{source}}.{{field}} has higher priority for the active Lumeri Tarn model; that configured value will remain effective.',
        { tier, ...override },
      )
    : t(
        'Reasoning effort: {{tier}} (requested; the effective tier depends on the active provider/model).',
        { tier },
      );
}
