/*
 * Goes back to an earlier session, found by its ID or its title, unless background work stands in
 * the way. A single match changes the session at once; no argument or several matches open the
 * dialog.
 */
import { isValidSessionId } from '@tarn-code/core/sessions/sessionId';
import { t } from '../../i18n/translate.ts';
import { failWith } from '../model/answers.ts';
import type { CommandAction } from '../model/slashCommand.ts';
import { changeSession } from '../shared/changeSession.ts';
import { describeBlockingWork } from '../work/blockingWork.ts';

export const resume: CommandAction = async (context, args) => {
  const wanted = args.trim();
  const { config } = context.services;
  // Said before the user looks for a session.
  const blocked =
    config && describeBlockingWork(config, t('Work in the background is still running:'));
  if (blocked) return failWith(blocked);
  if (!wanted) return { type: 'dialog', dialog: 'resume', parameters: {} };
  if (!config) return failWith(t('Config is not available.'));
  const service = config.getSessionService();
  // Words in the form of an ID are looked up only as an ID, never as a title.
  if (isValidSessionId(wanted)) {
    if (await service?.sessionExists(wanted)) return changeSession(context, wanted);
    return failWith(t('No session found with ID "{{id}}".', { id: wanted }));
  }
  const matchedSessions = (await service?.findSessionsByTitle(wanted)) ?? [];
  const [first, second] = matchedSessions;
  if (!first) return failWith(t('No session found with title "{{title}}".', { title: wanted }));
  // A title need not be unique. With two or more matches the user chooses, and the dialog is
  // handed just those.
  if (second) return { type: 'dialog', dialog: 'resume', parameters: { matchedSessions } };
  return changeSession(context, first.sessionId);
};
