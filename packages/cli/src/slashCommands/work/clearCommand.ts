import { t } from '../../i18n/translate.ts';
import type { CommandAction } from '../model/slashCommand.ts';
import { changeSession } from '../shared/changeSession.ts';

export const clear: CommandAction = context =>
  changeSession(context, undefined, () =>
    t('A new session has begun. The old one can be resumed.'),
  );
