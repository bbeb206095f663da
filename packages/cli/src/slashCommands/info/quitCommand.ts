import { listBlockingWork } from '@tarn-code/core/agents/background/backgroundWork';
import { getActiveWorktree } from '@tarn-code/core/git/worktrees/activeWorktree';
import { t } from '../../i18n/translate.ts';
import type { CommandAction } from '../model/slashCommand.ts';

/** Before a session leaves its worktree or an arena for good, its user says what is to become of that. */
export const quit: CommandAction = async ({ services: { config } }) => {
  if (config?.getArenaManager()?.isOpen()) {
    return { type: 'dialog', dialog: 'arena', parameters: { view: 'leave' } };
  }
  if (config && getActiveWorktree(config)) return { type: 'dialog', dialog: 'worktree-exit' };
  // A deployment that was cut off must not be taken for a finished one.
  const ending = config ? listBlockingWork(config) : [];
  if (ending.length === 0) return { type: 'quit' };
  const lines = [t('This ends with it:'), ...ending.map(({ label }) => `- ${label}`)];
  return { type: 'quit', messages: [{ type: 'warning', text: lines.join('\n') }] };
};
