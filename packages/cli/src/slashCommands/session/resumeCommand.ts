import { isValidSessionId } from '@tarn-code/core/sessions/sessionId';
import { t } from '../../i18n/translate.ts';
import { failWith } from '../model/answers.ts';
import type { CommandAction } from '../model/slashCommand.ts';
import { changeSession } from '../shared/changeSession.ts';

export const resume: CommandAction = async (context, args) => {
  const wanted = args.trim();
  if (!wanted) return { type: 'dialog', dialog: 'resume', parameters: {} };
  const { config } = context.services;
  if (!config) return failWith(t('Config is not available.'));
  const service = config.getSessionService();
  if (isValidSessionId(wanted)) {
    if (await service?.sessionExists(wanted)) return changeSession(context, wanted);
    return failWith(t('No session found with ID "{{id}}".', { id: wanted }));
  }
  const matchedSessions = (await service?.findSessionsByTitle(wanted)) ?? [];
  const [first, second] = matchedSessions;
  if (!first) return failWith(t('No session found with title "{{title}}".', { title: wanted }));
  if (second) return { type: 'dialog', dialog: 'resume', parameters: { matchedSessions } };
  return changeSession(context, first.sessionId);
};
