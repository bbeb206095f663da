import type { CommandModule } from 'yargs';

/** What `tarn <name>` runs. */
export interface Subcommand {
  name: string;
  description: string;
  /** Loaded only when the command is called. */
  load: () => Promise<CommandModule>;
}

/** In the order of the help. */
export const SUBCOMMANDS: readonly Subcommand[] = [
  {
    name: 'mcp',
    description: 'Manage the servers that bring further tools',
    load: async () => (await import('../../commands/mcpCommand.ts')).mcpCommand,
  },
  {
    name: 'extensions',
    description: 'Manage Tarn Code extensions.',
    load: async () => (await import('../../commands/extensionsCommand.ts')).extensionsCommand,
  },
  {
    name: 'hooks',
    description: 'Manage Tarn Code hooks (use /hooks in interactive mode).',
    load: async () => (await import('../../commands/hooksCommand.ts')).hooksCommand,
  },
  {
    name: 'sessions',
    description: 'List and manage recorded sessions',
    load: async () => (await import('../../commands/sessionsCommand.ts')).sessionsCommand,
  },
  {
    name: 'review',
    description: 'Run a single step of a code review, as /review does',
    load: async () => (await import('../../commands/review/reviewCommand.ts')).reviewCommand,
  },
  {
    name: 'serve',
    description: 'Serve the sessions of a project to programs of yours, over HTTP',
    load: async () => (await import('../../commands/serveCommand.ts')).serveCommand,
  },
  {
    name: 'channel',
    description: 'Let people talk to the agent in their chats',
    load: async () => (await import('../../commands/channelCommand.ts')).channelCommand,
  },
  {
    name: 'ps',
    description: 'List the sessions that are running on this machine',
    load: async () => (await import('../../commands/psCommand.ts')).psCommand,
  },
];

export function findSubcommand(name: string | undefined): Subcommand | undefined {
  return SUBCOMMANDS.find(subcommand => subcommand.name === name);
}
