import { getActiveWorktree } from '@tarn-code/core/git/worktrees/activeWorktree';
import type { CommandAction } from '../model/slashCommand.ts';

/** Before a session leaves its worktree for good, its user says what is to become of that. */
export const quit: CommandAction = async ({ services: { config } }) =>
  config && getActiveWorktree(config)
    ? { type: 'dialog', dialog: 'worktree-exit' }
    : { type: 'quit' };
