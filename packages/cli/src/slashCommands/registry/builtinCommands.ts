import { t } from '../../i18n/translate.ts';
import type {
  CommandAction,
  CommandCompletion,
  CommandExecutionMode,
  SlashCommand,
} from '../model/slashCommand.ts';
import { ALL_MODES } from '../model/supportedModes.ts';

/** What the list of commands needs to know. The code behind a command is loaded when it runs. */
export interface BuiltinCommandRow {
  name: string;
  altNames?: readonly string[];
  /** In English, like the next one; they are translated whenever the list is made. */
  description: string;
  argumentHint?: string;
  hidden?: boolean;
  /** Every command that can answer in text has to be offered outside of the screen here. */
  supportedModes: readonly CommandExecutionMode[];
  /** Only for what reads, or what must not wait until the model has finished. */
  canRunDuringStreaming?: boolean;
  submitOnAccept?: boolean;
  subCommands?: readonly BuiltinCommandRow[];
  load?: () => Promise<CommandAction>;
  loadCompletion?: () => Promise<CommandCompletion>;
}

export const BUILTIN_COMMANDS: readonly BuiltinCommandRow[] = [
  {
    name: 'about',
    description: 'Show version, model and platform',
    supportedModes: ALL_MODES,
    canRunDuringStreaming: true,
    load: async () => (await import('../info/aboutCommand.ts')).about,
  },
  {
    name: 'cd',
    description: 'Work in another folder',
    argumentHint: '<folder>',
    supportedModes: ['interactive'],
    load: async () => (await import('../workspace/cdCommand.ts')).cd,
  },
  {
    name: 'help',
    description: 'Show what tarn can do',
    supportedModes: ALL_MODES,
    canRunDuringStreaming: true,
    load: async () => (await import('../info/helpCommand.ts')).help,
  },
  {
    name: 'import-mcp',
    description: 'Take over tool servers from Claude Code and Claude Desktop',
    argumentHint: '[claude-code|claude-desktop|all] [--scope user|project]',
    supportedModes: ALL_MODES,
    load: async () => (await import('../workspace/importMcpCommand.ts')).importMcp,
  },
  {
    name: 'mcp',
    description: 'Show and change tool servers, and sign in to them',
    supportedModes: ALL_MODES,
    canRunDuringStreaming: true,
    load: async () => (await import('../workspace/mcpCommand.ts')).mcp,
  },
  {
    name: 'quit',
    altNames: ['exit'],
    description: 'End the session',
    supportedModes: ['interactive'],
    canRunDuringStreaming: true,
    load: async () => (await import('../info/quitCommand.ts')).quit,
  },
];

/** Brings commands of one origin into the list. */
export interface CommandLoader {
  loadCommands(signal: AbortSignal): Promise<SlashCommand[]>;
}

export class BuiltinCommandLoader implements CommandLoader {
  async loadCommands(): Promise<SlashCommand[]> {
    return BUILTIN_COMMANDS.map(toCommand);
  }
}

function toCommand({
  load,
  loadCompletion,
  subCommands,
  description,
  argumentHint,
  ...row
}: BuiltinCommandRow): SlashCommand {
  return {
    ...row,
    kind: 'built-in',
    // Nothing more is to be typed for them.
    submitOnAccept: !argumentHint && !subCommands && !loadCompletion,
    description: t(description),
    ...(argumentHint && { argumentHint: t(argumentHint) }),
    ...(subCommands && { subCommands: subCommands.map(toCommand) }),
    ...(load && { action: async (context, args) => (await load())(context, args) }),
    ...(loadCompletion && {
      completion: async (context, partial) => (await loadCompletion())(context, partial),
    }),
  };
}
