/*
 * Declares the commands that add, list and remove the programs trusted to write to sessions. Each
 * handler loads the shared module only when it runs and gives it values of exact types. Without a
 * subcommand the list is shown, through the "$0" alias.
 */
import type { Argv, CommandModule } from 'yargs';

/** `tarn sessions controllers`. */
export const controllersCommand: CommandModule = {
  command: 'controllers',
  describe: 'Manage the programs that may write to running sessions',
  builder: parser =>
    parser
      .command({
        command: 'add',
        describe: 'Trust a program and show its token',
        builder: add =>
          addJsonOption(add).option('label', {
            type: 'string',
            default: '',
            description: 'What its messages are called by',
          }),
        handler: async ({ label, json }) => {
          // yargs types these values loosely, so they are pinned down here: the label to a string,
          // and json to true or false.
          const { handleAdd } = await import('./sessions/controllers.ts');
          await handleAdd({ label: String(label), json: json === true });
        },
      })
      .command({
        command: ['list', '$0'],
        describe: 'List the trusted programs',
        builder: addJsonOption,
        handler: async ({ json }) => {
          const { handleControllerList } = await import('./sessions/controllers.ts');
          handleControllerList({ json: json === true });
        },
      })
      .command({
        command: 'remove <id>',
        describe: 'Trust a program no longer',
        // Declared as a string so that an id made of digits isn't turned into a number.
        builder: remove =>
          remove.positional('id', { type: 'string', description: 'As the list shows it' }),
        handler: async ({ id }) => {
          const { handleRemove } = await import('./sessions/controllers.ts');
          await handleRemove({ id: String(id) });
        },
      }),
  // Empty because "$0" already sends the bare command to the list.
  handler: () => {},
};

/**
 * Shared by add and list, so the flag is the same in both. It returns the parser, which lets list
 * use it directly as its builder.
 */
function addJsonOption(parser: Argv): Argv {
  return parser.option('json', {
    type: 'boolean',
    default: false,
    description: 'Print JSON',
  });
}
