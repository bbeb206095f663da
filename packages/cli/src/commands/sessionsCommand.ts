/*
 * Declares the command group for sessions and connects its subcommands to their code. The modules
 * that list and unlock are imported inside the handlers, so building the parser doesn't load them.
 * Listing is also the default, which makes the bare command work.
 */
import type { CommandModule } from 'yargs';
import { controllersCommand } from './controllersCommand.ts';
import { psCommand } from './psCommand.ts';

export const sessionsCommand: CommandModule = {
  command: 'sessions',
  describe: 'List and manage recorded sessions',
  builder: parser =>
    parser
      .command({
        command: ['list', '$0'],
        describe: 'List the sessions of the current project',
        builder: list =>
          list
            .option('limit', {
              type: 'number',
              default: 20,
              description: 'How many sessions to show',
              coerce: readLimit,
            })
            .option('json', {
              type: 'boolean',
              default: false,
              description: 'Print one JSON object for each session',
            }),
        // The limit has passed readLimit by now, so Number only satisfies the type.
        handler: async args => {
          const { handleList } = await import('./sessions/listSessions.ts');
          await handleList({ limit: Number(args['limit']), json: args['json'] === true });
        },
      })
      .command(psCommand)
      .command(controllersCommand)
      .command({
        command: 'unlock <id>',
        describe: 'Free a session whose lock was left behind',
        // Declared as a string, so yargs doesn't turn an id made of digits into a number.
        builder: unlock =>
          unlock.positional('id', { type: 'string', description: 'The id of the session' }),
        handler: async args => {
          const { runUnlock } = await import('./sessions/unlock.ts');
          await runUnlock(String(args['id']));
        },
      }),
  // Empty because the subcommands do the work, with "$0" standing in when none is named.
  handler: () => {},
};

/**
 * Refuses 0, -5, 2.5 and NaN, which is what yargs makes of a word given for a number.
 */
function readLimit(limit: number): number {
  if (Number.isSafeInteger(limit) && limit > 0) return limit;
  throw new Error('--limit needs a whole number above 0.');
}
