/*
 * Answers with a dialog in an interactive session and otherwise with a message that has one line
 * for each piece of background work.
 */
import { listBackgroundWork } from '@tarn-code/core/agents/background/backgroundWork';
import { t } from '../../i18n/translate.ts';
import type { CommandAction } from '../model/slashCommand.ts';

export const tasks: CommandAction = async ({ services: { config }, executionMode }) => {
  if (executionMode === 'interactive') return { type: 'dialog', dialog: 'background_tasks' };
  const lines = (config ? listBackgroundWork(config) : []).map(
    ({ id, label, status, outputFile }) =>
      `${id}  ${status}  ${label}${outputFile ? `  ${outputFile}` : ''}`,
  );
  // Without a config, as with no work, the join gives an empty string, so the sentence stands in.
  const content = lines.join('\n') || t('Nothing runs in the background.');
  return { type: 'message', messageType: 'info', content };
};
