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
    name: 'approval-mode',
    description: 'Choose how much the agent may do without asking',
    argumentHint: '[plan | default | auto-edit | auto | yolo]',
    supportedModes: ALL_MODES,
    canRunDuringStreaming: true,
    load: async () => (await import('../settings/approvalModeCommand.ts')).approvalMode,
  },
  {
    name: 'branch',
    description: 'Go on in a copy of this session',
    argumentHint: '[name]',
    supportedModes: ['interactive'],
    load: async () => (await import('../session/branchCommand.ts')).branch,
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
    name: 'copy',
    description: 'Copy an answer, or a code block or formula of it',
    argumentHint: '[number] [language | code | latex] [number]',
    supportedModes: ['interactive'],
    canRunDuringStreaming: true,
    load: async () => (await import('../session/copyCommand.ts')).copy,
  },
  {
    name: 'curator',
    description: 'Look after the skills that the agent has written itself',
    supportedModes: ALL_MODES,
    load: async () => (await import('../workspace/curatorCommand.ts')).curatorStatus,
    subCommands: [
      {
        name: 'status',
        description: 'Show which of them are in use',
        supportedModes: ALL_MODES,
        load: async () => (await import('../workspace/curatorCommand.ts')).curatorStatus,
      },
      {
        name: 'pin',
        description: 'Keep a skill, however long it is not used',
        argumentHint: '<folder>',
        supportedModes: ALL_MODES,
        load: async () => (await import('../workspace/curatorCommand.ts')).pinSkill,
        loadCompletion: async () =>
          (await import('../workspace/curatorCommand.ts')).completeUnpinned,
      },
      {
        name: 'unpin',
        description: 'Let a skill be put away when it is not used',
        argumentHint: '<folder>',
        supportedModes: ALL_MODES,
        load: async () => (await import('../workspace/curatorCommand.ts')).unpinSkill,
        loadCompletion: async () => (await import('../workspace/curatorCommand.ts')).completePinned,
      },
    ],
  },
  {
    name: 'diff',
    description: 'Show what has changed in your files',
    supportedModes: ALL_MODES,
    canRunDuringStreaming: true,
    load: async () => (await import('../workspace/diffCommand.ts')).diff,
  },
  {
    name: 'dream',
    description: 'Tidy what the agent remembers of this project',
    supportedModes: ALL_MODES,
    load: async () => (await import('../workspace/dreamCommand.ts')).dream,
  },
  {
    name: 'forget',
    description: 'Take something out of the memory',
    argumentHint: '<memory text to remove>',
    supportedModes: ALL_MODES,
    load: async () => (await import('../workspace/forgetCommand.ts')).forget,
  },
  {
    name: 'export',
    description: 'Write this session to a file that others can read',
    argumentHint: '[html | md | json | jsonl] [folder]',
    supportedModes: ALL_MODES,
    load: async () => (await import('../session/exportCommand.ts')).exportSession,
  },
  {
    name: 'extensions',
    description: 'Install, switch and remove extensions',
    supportedModes: ALL_MODES,
    load: async () => (await import('../workspace/extensionsCommand.ts')).extensions,
  },
  {
    name: 'goal',
    description: 'Work on by itself until a goal is met',
    argumentHint: '<objective> | edit | pause | resume | clear',
    supportedModes: ALL_MODES,
    canRunDuringStreaming: true,
    load: async () => (await import('../work/goalCommand.ts')).goal,
  },
  {
    name: 'help',
    description: 'Show what tarn can do',
    supportedModes: ALL_MODES,
    canRunDuringStreaming: true,
    load: async () => (await import('../info/helpCommand.ts')).help,
  },
  {
    name: 'ide',
    description: 'Show and change the connection to your editor',
    supportedModes: ['interactive'],
    canRunDuringStreaming: true,
    load: async () => (await import('../workspace/ideCommand.ts')).ideStatus,
    subCommands: [
      {
        name: 'status',
        description: 'Show whether your editor is connected',
        supportedModes: ['interactive'],
        canRunDuringStreaming: true,
        load: async () => (await import('../workspace/ideCommand.ts')).ideStatus,
      },
      {
        name: 'enable',
        description: 'Connect to your editor',
        supportedModes: ['interactive'],
        load: async () => (await import('../workspace/ideCommand.ts')).ideEnable,
      },
      {
        name: 'disable',
        description: 'End the connection to your editor',
        supportedModes: ['interactive'],
        load: async () => (await import('../workspace/ideCommand.ts')).ideDisable,
      },
      {
        name: 'install',
        description: 'Tell about the companion for your editor',
        supportedModes: ['interactive'],
        load: async () => (await import('../workspace/ideCommand.ts')).ideInstall,
      },
    ],
  },
  {
    name: 'memory',
    description: 'Open what the agent remembers',
    supportedModes: ['interactive'],
    load: async () => (await import('../workspace/memoryCommand.ts')).memory,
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
  {
    name: 'skills',
    description: 'Show the skills, and switch them on and off',
    supportedModes: ALL_MODES,
    canRunDuringStreaming: true,
    load: async () => (await import('../workspace/skillsCommand.ts')).skills,
    subCommands: [
      {
        name: 'enable',
        description: 'Switch a skill on',
        argumentHint: '<name>',
        supportedModes: ALL_MODES,
        load: async () => (await import('../workspace/skillsCommand.ts')).enableSkill,
        loadCompletion: async () =>
          (await import('../workspace/skillsCommand.ts')).completeDisabledSkill,
      },
      {
        name: 'disable',
        description: 'Switch a skill off',
        argumentHint: '<name>',
        supportedModes: ALL_MODES,
        load: async () => (await import('../workspace/skillsCommand.ts')).disableSkill,
        loadCompletion: async () =>
          (await import('../workspace/skillsCommand.ts')).completeEnabledSkill,
      },
    ],
  },
  {
    name: 'tasks',
    description: 'Show and stop what runs in the background',
    supportedModes: ALL_MODES,
    canRunDuringStreaming: true,
    load: async () => (await import('../work/tasksCommand.ts')).tasks,
  },
  {
    name: 'reload',
    description: 'Load the extensions again, as they are now',
    supportedModes: ['interactive'],
    load: async () => (await import('../workspace/reloadCommand.ts')).reload,
  },
  {
    name: 'rename',
    description: 'Give this session a name',
    argumentHint: '[name | --auto]',
    supportedModes: ALL_MODES,
    load: async () => (await import('../session/renameCommand.ts')).rename,
  },
  {
    name: 'resume',
    description: 'Go on with another session',
    argumentHint: '[id | name]',
    supportedModes: ['interactive'],
    load: async () => (await import('../session/resumeCommand.ts')).resume,
  },
  {
    name: 'rewind',
    description: 'Take files and conversation back to before an earlier prompt',
    supportedModes: ['interactive'],
    load: async () => async () => ({ type: 'dialog', dialog: 'rewind' }),
  },
  {
    name: 'recap',
    description: 'Tell where the conversation stands',
    supportedModes: ALL_MODES,
    // It says itself that it has to wait.
    canRunDuringStreaming: true,
    load: async () => (await import('../session/recapCommand.ts')).recap,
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
