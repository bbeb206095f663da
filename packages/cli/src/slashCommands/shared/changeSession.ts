import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { t } from '../../i18n/translate.ts';
import { failWith, inform } from '../model/answers.ts';
import type { BeginSession } from '../model/dialogRequests.ts';
import type { CommandContext, SlashCommandResult } from '../model/slashCommand.ts';
import { describeBlockingWork } from '../work/blockingWork.ts';
import { holdGoal, listEndingWork } from '../work/endingWork.ts';

/**
 * Leaves the session for another one, as soon as nothing in it is at work any more. Asks first when
 * something of it would not come any more.
 */
export async function changeSession(
  { services: { config }, ui }: Pick<CommandContext, 'services' | 'ui'>,
  sessionId: string | undefined,
  finish?: BeginSession,
): Promise<SlashCommandResult | undefined> {
  if (!config || !ui.screen) return undefined;
  if (!ui.isIdleRef.current) {
    return failWith(t('The session can only be changed when the agent is not working.'));
  }
  const blocked = describeBlockingWork(config, t('Work in the background is still running:'));
  if (blocked) return failWith(blocked);
  const ending = listEndingWork(config);
  if (ending.length > 0) {
    const stay = await holdGoal(config);
    const parameters = {
      ending,
      ...(sessionId && { sessionId }),
      ...(finish && { finish }),
      ...(stay && { stay }),
    };
    return { type: 'dialog', dialog: 'leave-session', parameters };
  }
  try {
    await ui.screen.changeSession(sessionId);
  } catch (error) {
    return failWith(getErrorMessage(error));
  }
  return finish && inform(finish(item => ui.addItem(item, Date.now())));
}
