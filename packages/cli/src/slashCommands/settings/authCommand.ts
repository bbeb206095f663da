import { t } from '../../i18n/translate.ts';
import { inform } from '../model/answers.ts';
import type { CommandAction } from '../model/slashCommand.ts';

export const auth: CommandAction = async ({ services: { config }, executionMode }) => {
  if (executionMode === 'interactive') return { type: 'dialog', dialog: 'auth' };
  const authType = config?.getAuthType();
  if (!authType) return inform(t('No model is set up.'));
  return inform(
    t('{{model}}, signed in with {{authType}}', { model: config?.getModel() ?? '', authType }),
  );
};
