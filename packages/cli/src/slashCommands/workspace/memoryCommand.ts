import type { CommandAction } from '../model/slashCommand.ts';

export const memory: CommandAction = async () => ({ type: 'dialog', dialog: 'memory' });
