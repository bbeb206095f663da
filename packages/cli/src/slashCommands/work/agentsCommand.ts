/*
 * In interactive mode this opens the agents dialog, as a new agent when the argument is exactly
 * `create`; elsewhere it answers with one line of text for each subagent.
 */
import { t } from '../../i18n/translate.ts';
import type { CommandAction } from '../model/slashCommand.ts';

export const agents: CommandAction = async ({ services: { config }, executionMode }, args) => {
  if (executionMode === 'interactive') {
    return { type: 'dialog', dialog: 'agents', parameters: { isNew: args.trim() === 'create' } };
  }
  // Without a config or a manager the list is empty, and the fallback text shows.
  const list = (await config?.getSubagentManager()?.listSubagents({ force: true })) ?? [];
  const lines = list.map(({ name, level, description }) => `${name} (${level}): ${description}`);
  const content = lines.join('\n') || t('There is nothing here yet.');
  return { type: 'message', messageType: 'info', content };
};
