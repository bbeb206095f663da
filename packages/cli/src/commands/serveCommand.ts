import type { CommandModule } from 'yargs';
import { runServeCommand } from '../serve/runner/serveCommand.ts';

/** For calls that don't begin with the command. It reads its options itself. */
export const serveCommand: CommandModule = {
  command: 'serve',
  describe: 'Serve the sessions of a project to programs of yours, over HTTP',
  builder: parser => parser.strict(false).help(false),
  handler: () => runServeCommand(process.argv.slice(process.argv.indexOf('serve') + 1)),
};
