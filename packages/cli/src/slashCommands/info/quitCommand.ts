import type { CommandAction } from '../model/slashCommand.ts';

export const quit: CommandAction = async () => ({ type: 'quit' });
