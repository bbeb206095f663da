/*
 * Declares `mcp` and its subcommands for yargs. Each handler imports its implementation when it is
 * called, so building the parser or showing help loads none of them; only the option tables are
 * imported up front.
 */
import type { Argv, CommandModule } from 'yargs';
import { ADD_OPTIONS, SCOPE_OPTION } from './mcp/addOptions.ts';

export const mcpCommand: CommandModule = {
  command: 'mcp',
  describe: 'Manage the servers that bring further tools',
  builder: parser =>
    parser
      .command({
        command: 'add <name> [commandOrUrl] [args..]',
        describe: 'Add a server: a program with its arguments, or the address of a remote one',
        builder: declareAddOptions,
        handler: async args => {
          const { addMcpServer } = await import('./mcp/addCommand.ts');
          await addMcpServer(args);
        },
      })
      .command({
        command: ['list', 'ls'],
        describe: 'List the servers and whether they can be reached',
        handler: async () => {
          const { listMcpServers } = await import('./mcp/listCommand.ts');
          await listMcpServers();
        },
      })
      .command({
        command: 'remove <name>',
        describe: 'Remove a server from the settings',
        builder: declareScope,
        // yargs turns a positional that looks like a number into one, so `remove 123` needs
        // `String` to match the key in the settings.
        handler: async args => {
          const { removeMcpServer } = await import('./mcp/removeCommand.ts');
          await removeMcpServer(String(args['name']), { scope: String(args['scope']) });
        },
      })
      .command({
        command: 'reconnect <name>',
        describe: 'Connect a server once, to see whether it works',
        handler: async args => {
          const { reconnectMcpServer } = await import('./mcp/reconnectCommand.ts');
          await reconnectMcpServer(String(args['name']));
        },
      })
      .command(createDecisionCommand('approve', 'approved'))
      .command(createDecisionCommand('reject', 'rejected'))
      .demandCommand(1),
  // `demandCommand(1)` has yargs refuse a bare `mcp`, which leaves nothing to do here.
  handler: () => {},
};

/**
 * `approve` and `reject` differ only in their words and in the status they pass on, so both are
 * built here.
 */
function createDecisionCommand(verb: string, status: 'approved' | 'rejected'): CommandModule {
  return {
    command: `${verb} [name]`,
    describe: `${verb === 'approve' ? 'Allow' : 'Refuse'} a server that the current project brings along`,
    builder: parser =>
      parser.option('all', { type: 'boolean', default: false, description: 'All of them' }),
    handler: async args => {
      const { setProjectServerStatus } = await import('./mcp/approveCommand.ts');
      // An absent name has to stay undefined. `String(undefined)` would give the text "undefined",
      // which would then be looked up as a server.
      const name = args['name'] === undefined ? undefined : String(args['name']);
      await setProjectServerStatus(name, status, args['all'] === true);
    },
  };
}

/**
 * Uses the same option object as `add`, so both commands act on the user's settings unless told
 * otherwise.
 */
function declareScope(parser: Argv): Argv {
  return parser.option('scope', SCOPE_OPTION);
}

/**
 * yargs reads no options behind `--`, so the `-y` of the example reaches the server's program.
 */
function declareAddOptions(parser: Argv): Argv {
  return parser
    .example(
      'tarn mcp add files -- npx -y some-server .',
      'Behind the dashes stands what belongs to the server',
    )
    .options(ADD_OPTIONS);
}
