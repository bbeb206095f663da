import { t } from '../../i18n/translate.ts';
import { listVoiceModels, readVoiceModel, resolveVoiceTransport } from '../../voice/voiceModels.ts';
import { failWith, inform } from '../model/answers.ts';
import type { CommandAction } from '../model/slashCommand.ts';
import { saveSetting } from '../shared/saveSetting.ts';
import { getVoiceUnavailableReason } from './voiceAvailability.ts';

export const voice: CommandAction = async (context, args) => {
  const { config, settings } = context.services;
  if (!config) return failWith(t('The session is still starting.'));
  const wish = args.trim().toLowerCase();
  if (wish && !['on', 'off', 'tap', 'hold'].includes(wish)) {
    return failWith(t('Choose one of these: {{choices}}', { choices: 'on, off, tap, hold' }));
  }
  if (wish === 'on' || wish === 'off') {
    await saveSetting(context, config, 'general.voice.enabled', wish === 'on');
  } else if (wish) await saveSetting(context, config, 'general.voice.mode', wish);
  const chosen = config.getVoiceModel();
  if (wish === 'on' && !chosen && context.executionMode === 'interactive') {
    const parameters = { purpose: 'voice', persistScope: 'user' } as const;
    return { type: 'dialog', dialog: 'model', parameters };
  }
  const { enabled, mode } = settings.merged.general?.voice ?? {};
  if (enabled === false) return inform(t('Voice input is off. To switch it on: /voice on'));
  const obstacle = getVoiceUnavailableReason() ?? explainModel(chosen, config);
  if (obstacle) return failWith(obstacle);
  return inform(
    mode === 'hold'
      ? t('Voice input is on. Hold Ctrl+S while you speak.')
      : t('Voice input is on. Ctrl+S begins and ends a dictation.'),
  );
};

function explainModel(
  chosen: string | undefined,
  models: Parameters<typeof listVoiceModels>[0],
): string | undefined {
  if (!chosen) return t('No model turns speech into text yet. To choose one: /model --voice');
  const model = readVoiceModel(chosen, models);
  if (model && resolveVoiceTransport(model) !== 'unsupported') return undefined;
  const able = listVoiceModels(models).map(({ id }) => id);
  return [
    t("The voice model '{{model}}' can't turn speech into text.", { model: chosen }),
    able.length > 0
      ? t('Configured models: {{models}}.', { models: able.join(', ') })
      : t('Give its entry in modelProviders a "voiceTransport".'),
  ].join(' ');
}
