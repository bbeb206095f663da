import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { t } from '../../i18n/translate.ts';
import { failWith } from '../model/answers.ts';
import type { CommandContext, SlashCommandResult } from '../model/slashCommand.ts';
import { describeBlockingWork } from '../work/blockingWork.ts';

/** Leaves the session for another one, as soon as nothing in it is at work any more. */
export async function changeSession(
  { services: { config }, ui }: Pick<CommandContext, 'services' | 'ui'>,
  sessionId: string | undefined,
  answer: () => SlashCommandResult | undefined,
): Promise<SlashCommandResult | undefined> {
  if (!config || !ui.screen) return undefined;
  if (!ui.isIdleRef.current) {
    return failWith(t('The session can only be changed when the agent is not working.'));
  }
  const blocked = describeBlockingWork(config, t('Work in the background is still running:'));
  if (blocked) return failWith(blocked);
  try {
    await ui.screen.changeSession(sessionId);
  } catch (error) {
    return failWith(getErrorMessage(error));
  }
  return answer();
}
