import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { t } from '../../i18n/translate.ts';
import { failWith } from '../model/answers.ts';
import type { CommandAction } from '../model/slashCommand.ts';
import { changeSession } from '../shared/changeSession.ts';

/** Goes on in a copy of the session. The session itself stays as it is. */
export const branch: CommandAction = async (context, args) => {
  const { config } = context.services;
  const service = config?.getSessionService();
  if (!config || !service) return failWith(t('Config is not available.'));
  if (!context.ui.isIdleRef.current) {
    return failWith(t('The session can only be changed when the agent is not working.'));
  }
  const name = args.trim();
  let copy: { sessionId: string; title?: string };
  try {
    const recorder = config.getChatRecordingService();
    await recorder?.flush();
    copy = await service.forkSession(config.getSessionId(), {
      ...(name && { name }),
      // News of work in the background is written at any time.
      ...(recorder && { readExclusively: read => recorder.runWithWriteBarrier(read) }),
    });
  } catch (error) {
    return failWith(getErrorMessage(error));
  }
  const title = copy.title ?? copy.sessionId;
  const answer = t('This is a copy of the session: {{title}}', { title });
  return changeSession(context, copy.sessionId, () => answer);
};
