import { failWith, inform } from '../../model/answers.ts';
import type { CommandAction } from '../../model/slashCommand.ts';
import { terminalSetup } from './terminalSetup.ts';

export const setUpTerminal: CommandAction = async () => {
  const { success, message } = await terminalSetup();
  return success ? inform(message) : failWith(message);
};
