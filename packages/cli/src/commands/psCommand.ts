/*
 * Declares the `ps` command, whose handler loads the listing only when it is called and hands
 * `--json` on as a strict boolean.
 */
import type { CommandModule } from 'yargs';

/** Also reached as `tarn sessions ps`. */
export const psCommand: CommandModule = {
  command: 'ps',
  describe: 'List the sessions that are running on this machine',
  builder: parser =>
    parser.option('json', {
      type: 'boolean',
      default: false,
      description: 'Print one JSON object for each session',
    }),
  handler: async args => {
    const { handlePs } = await import('./sessions/listRunning.ts');
    await handlePs({ json: args['json'] === true });
  },
};
