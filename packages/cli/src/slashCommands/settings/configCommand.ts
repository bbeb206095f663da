import type { CommandAction } from '../model/slashCommand.ts';

export const config: CommandAction = async () => ({ type: 'dialog', dialog: 'settings' });
