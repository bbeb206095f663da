/*
 * Collects how the session's context is used and shows it as one result. A missing config or a
 * thrown error becomes a failure answer instead of a rejection.
 */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { t } from '../../i18n/translate.ts';
import { failWith } from '../model/answers.ts';
import type { CommandAction } from '../model/slashCommand.ts';
import { collectContextData } from '../shared/contextData.ts';
import { showResult } from '../shared/showResult.ts';

export const context: CommandAction = async (commandContext, args) => {
  const { config } = commandContext.services;
  if (!config) return failWith(t('The session is still starting.'));
  try {
    // Only this exact word asks for details: ` detail ` does, `details` does not.
    const usage = await collectContextData(config, args.trim() === 'detail');
    return showResult(commandContext, { type: 'context_usage', usage });
  } catch (error) {
    return failWith(getErrorMessage(error));
  }
};
