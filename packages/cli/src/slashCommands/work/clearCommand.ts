import { t } from '../../i18n/translate.ts';
import { inform } from '../model/answers.ts';
import type { CommandAction } from '../model/slashCommand.ts';
import { changeSession } from '../shared/changeSession.ts';

export const clear: CommandAction = context =>
  changeSession(context, undefined, () =>
    inform(t('A new session has begun. The old one can be resumed.')),
  );
