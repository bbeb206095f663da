/*
 * Begins a new session through `changeSession`; the answer mentions resuming only if the old one
 * was recorded.
 */
import { t } from '../../i18n/translate.ts';
import type { CommandAction } from '../model/slashCommand.ts';
import { changeSession } from '../shared/changeSession.ts';

export const clear: CommandAction = context => {
  // Read beforehand, while the config still belongs to the old session.
  const wasSaved = context.services.config?.getChatRecordingService() !== undefined;
  return changeSession(context, undefined, () =>
    wasSaved
      ? t('A new session has begun. The old one can be resumed.')
      : t('A new session has begun.'),
  );
};
