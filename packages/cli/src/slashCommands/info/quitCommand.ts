import { getActiveWorktree } from '@tarn-code/core/git/worktrees/activeWorktree';
import type { CommandAction } from '../model/slashCommand.ts';

/** Before a session leaves its worktree or an arena for good, its user says what is to become of that. */
export const quit: CommandAction = async ({ services: { config } }) => {
  if (config?.getArenaManager()?.isOpen()) {
    return { type: 'dialog', dialog: 'arena', parameters: { view: 'leave' } };
  }
  return config && getActiveWorktree(config)
    ? { type: 'dialog', dialog: 'worktree-exit' }
    : { type: 'quit' };
};
