import { startNewSession } from '@tarn-code/core/engine/conversation/switchSession';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { t } from '../../i18n/translate.ts';
import type { CommandAction, SlashCommandResult } from '../model/slashCommand.ts';
import { describeBlockingWork } from './blockingWork.ts';

export const clear: CommandAction = async ({ services: { config }, ui }) => {
  if (!config) return undefined;
  if (!ui.isIdleRef.current) {
    return fail(t('A new session can only begin when the agent is not working.'));
  }
  const blocked = describeBlockingWork(config, t('Work in the background is still running:'));
  if (blocked) return fail(blocked);
  try {
    await startNewSession(config);
  } catch (error) {
    return fail(getErrorMessage(error));
  }
  ui.clearItems?.();
  const content = t('A new session has begun. The old one can be resumed.');
  return { type: 'message', messageType: 'info', content };
};

function fail(content: string): SlashCommandResult {
  return { type: 'message', messageType: 'error', content };
}
