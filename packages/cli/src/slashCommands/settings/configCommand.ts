import type { CommandAction } from '../model/slashCommand.ts';

/** The dialog, where there is a screen for it and nothing else is asked. */
export const config: CommandAction = async (context, args) => {
  if (args.trim() === '' && context.ui.screen) return { type: 'dialog', dialog: 'settings' };
  const { configArguments } = await import('./configArguments.ts');
  return configArguments(context, args);
};
