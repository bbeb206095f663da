import type { Argv, CommandModule } from 'yargs';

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
  handler: () => {},
};

function createDecisionCommand(verb: string, status: 'approved' | 'rejected'): CommandModule {
  return {
    command: `${verb} [name]`,
    describe: `${verb === 'approve' ? 'Allow' : 'Refuse'} a server that the current project brings along`,
    builder: parser =>
      parser.option('all', { type: 'boolean', default: false, description: 'All of them' }),
    handler: async args => {
      const { setProjectServerStatus } = await import('./mcp/approveCommand.ts');
      const name = args['name'] === undefined ? undefined : String(args['name']);
      await setProjectServerStatus(name, status, args['all'] === true);
    },
  };
}

function declareScope(parser: Argv): Argv {
  return parser.option('scope', {
    alias: 's',
    choices: ['user', 'workspace'],
    default: 'user',
    description: 'Whose settings: yours, or those of the current project',
  });
}

function declareAddOptions(parser: Argv): Argv {
  const text = (description: string) => ({ type: 'string', description }) as const;
  const list = (description: string) =>
    ({ type: 'string', array: true, nargs: 1, description }) as const;
  return declareScope(parser)
    .example(
      'tarn mcp add files -- npx -y some-server .',
      'Behind the dashes stands what belongs to the server',
    )
    .option('transport', {
      alias: 't',
      choices: ['stdio', 'http', 'sse', 'websocket'],
      description: 'How the server is reached, when that does not follow from its address',
    })
    .option('env', { alias: 'e', ...list('A variable for the program: NAME=value') })
    .option('header', { alias: 'H', ...list('A header for a remote server: "Name: value"') })
    .option('timeout', { type: 'number', description: 'Milliseconds that a call may take' })
    .option('trust', { type: 'boolean', description: 'Run its tools without a question' })
    .option('description', text('What the server is for'))
    .option('include-tools', text('Only these tools, with commas between them'))
    .option('exclude-tools', text('All tools but these, with commas between them'))
    .option('oauth-client-id', text('The id under which this program is known to the server'))
    .option('oauth-client-secret', text('The secret that belongs to the id'))
    .option('oauth-scopes', text('What to ask for, with commas between'))
    .option('oauth-audiences', text('For whom the token is, with commas between'))
    .option('oauth-authorization-url', text('Where the user signs in'))
    .option('oauth-token-url', text('Where the tokens come from'))
    .option('oauth-redirect-uri', text('Where the browser comes back to'))
    .option('oauth-token-param-name', text('The name of the token in requests over SSE'))
    .option('oauth-registration-url', text('Where this program can register itself'));
}
