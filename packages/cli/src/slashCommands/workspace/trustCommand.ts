/*
 * Opens the trust dialog in an interactive session, and elsewhere says whether the folder is
 * trusted.
 */
import { t } from '../../i18n/translate.ts';
import { inform } from '../model/answers.ts';
import type { CommandAction } from '../model/slashCommand.ts';

export const trust: CommandAction = async ({ services: { config }, executionMode }) => {
  if (executionMode === 'interactive') return { type: 'dialog', dialog: 'trust' };
  // A missing config, like any answer but true, counts as not trusted.
  return inform(
    config?.isTrustedFolder() === true
      ? t('You trust this folder.')
      : t(
          'You have not said that you trust this folder. You can do so in a terminal, with /trust.',
        ),
  );
};
