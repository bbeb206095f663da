/*
 * Opens the permissions dialog on its allow tab in an interactive session; elsewhere lists the
 * rules, one to a line with the type first.
 */
import { t } from '../../i18n/translate.ts';
import { inform } from '../model/answers.ts';
import type { CommandAction } from '../model/slashCommand.ts';
import { listPermissionRules } from '../shared/permissionRules.ts';

export const permissions: CommandAction = async ({ services, executionMode }) => {
  if (executionMode === 'interactive') {
    return { type: 'dialog', dialog: 'permissions', parameters: { tab: 'allow' } };
  }
  const { config, settings } = services;
  // Without a config the answer is that there are no rules, not an error.
  const rules = config ? listPermissionRules(config, settings) : [];
  return inform(
    rules.map(({ type, raw }) => `${type} ${raw}`).join('\n') || t('There are no rules.'),
  );
};
