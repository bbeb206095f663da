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
    name: 'agents',
    description: 'Show, write and delete the agents that the model can start',
    argumentHint: '[create]',
    supportedModes: ALL_MODES,
    load: async () => (await import('../work/agentsCommand.ts')).agents,
  },
  {
    name: 'cd',
    description: 'Work in another folder',
    argumentHint: '<folder>',
    supportedModes: ['interactive'],
    load: async () => (await import('../workspace/cdCommand.ts')).cd,
  },
  {
    name: 'clear',
    altNames: ['new'],
    description: 'Begin a new session; the old one can be resumed',
    supportedModes: ['interactive'],
    load: async () => (await import('../work/clearCommand.ts')).clear,
  },
  {
    name: 'help',
    description: 'Show what tarn can do',
    supportedModes: ALL_MODES,
    canRunDuringStreaming: true,
    load: async () => (await import('../info/helpCommand.ts')).help,
  },
  {
    name: 'quit',
    altNames: ['exit'],
    description: 'End the session',
    supportedModes: ['interactive'],
    canRunDuringStreaming: true,
    load: async () => (await import('../info/quitCommand.ts')).quit,
  },
  {
    name: 'tasks',
    description: 'Show and stop what runs in the background',
    supportedModes: ALL_MODES,
    canRunDuringStreaming: true,
    load: async () => (await import('../work/tasksCommand.ts')).tasks,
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
    description: t(description),
    ...(argumentHint && { argumentHint: t(argumentHint) }),
    ...(subCommands && { subCommands: subCommands.map(toCommand) }),
    ...(load && { action: async (context, args) => (await load())(context, args) }),
    ...(loadCompletion && {
      completion: async (context, partial) => (await loadCompletion())(context, partial),
    }),
  };
}
