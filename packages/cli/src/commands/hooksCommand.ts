/*
 * Prints where hooks are managed, namely with /hooks in interactive mode, and neither reads nor
 * changes a hook itself.
 */
import { writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import type { CommandModule } from 'yargs';

export const hooksCommand: CommandModule = {
  command: ['hooks', 'hook'],
  describe: 'Manage Tarn Code hooks (use /hooks in interactive mode).',
  handler: () => writeStdoutLine('Use /hooks in interactive mode to manage hooks with the UI.'),
};
