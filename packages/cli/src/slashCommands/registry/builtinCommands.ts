/*
 * Holds the table of built-in commands and turns it into the command tree that the parser and the
 * interface work with. Each row carries only plain data and small functions that import the code
 * behind it, so listing the commands loads none of their modules. The loader maps the rows to
 * commands, translating the texts and wrapping the import functions into actions and completions.
 * When a command runs, its wrapper first awaits the import and then hands context and arguments
 * on. Parent rows are converted recursively, and what they allow in chats is passed down to their
 * children.
 */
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
  /**
   * Compared with the typed word exactly, case included, and pushed onto the canonical path. The
   * lists that hide invocations hold these names as well, so a renamed command has to be renamed
   * there too.
   */
  name: string;
  /**
   * Tried only after no main name on the same level has matched. They never reach the canonical
   * path: `/settings` gives the path `config`.
   */
  altNames?: readonly string[];
  /** In English, like the next one; they are translated whenever the list is made. */
  description: string;
  /**
   * Besides being shown, a hint tells that more can be typed, so it switches `submitOnAccept` off.
   * Words named in it are not parsed as subcommands; they arrive in the argument string.
   */
  argumentHint?: string;
  /**
   * Takes the command out of the valid tokens at a line start, but the parser does not look at it:
   * a hidden command that is typed in full is still found.
   */
  hidden?: boolean;
  /** Every command that can answer in text has to be offered outside of the screen here. */
  supportedModes: readonly CommandExecutionMode[];
  /** Only for what reads, or what must not wait until the model has finished. */
  canRunDuringStreaming?: boolean;
  submitOnAccept?: boolean;
  /** Nothing in it, or in what lies below it, touches more than the conversation itself. */
  forChats?: boolean;
  /**
   * Searched one word at a time, and the first word that matches no child begins the arguments of
   * the parent. Modes and the streaming flag are not inherited, so each child has to state its
   * own.
   */
  subCommands?: readonly BuiltinCommandRow[];
  /**
   * Resolves to the action without running it. A parent may leave it out, as `language` does, and
   * then gets no action at all.
   */
  load?: () => Promise<CommandAction>;
  /**
   * Resolves to the function that proposes arguments. Its presence alone keeps the command from
   * being submitted as soon as it is accepted.
   */
  loadCompletion?: () => Promise<CommandCompletion>;
}

/**
 * Names and other names have to be unique within a level. With a duplicate, the parser would take
 * the first row, while the map that marks the tokens would keep the last. The same name on
 * different levels is fine, as with `memory` and `doctor memory`.
 */
export const BUILTIN_COMMANDS: readonly BuiltinCommandRow[] = [
  {
    name: 'about',
    description: 'Show version, model and platform',
    supportedModes: ALL_MODES,
    canRunDuringStreaming: true,
    // Reached by `/about`, and also by `/about x` with `x` as the argument, because only `paths`
    // leads further down.
    load: async () => (await import('../info/aboutCommand.ts')).about,
    subCommands: [
      {
        name: 'paths',
        description: 'Show where the files of this session lie',
        supportedModes: ALL_MODES,
        canRunDuringStreaming: true,
        // Has no hint, no children and no completion, so `submitOnAccept` comes out true here and
        // false for its parent.
        load: async () => (await import('../info/aboutPathsCommand.ts')).aboutPaths,
      },
    ],
  },
  {
    name: 'advisor',
    description: 'Get a second opinion on the work so far',
    argumentHint: '[focus]',
    supportedModes: ALL_MODES,
    load: async () => (await import('../session/advisorCommand.ts')).advisor,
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
    name: 'arena',
    description: 'Let several models solve the same task, and take one result over',
    supportedModes: ['interactive'],
    canRunDuringStreaming: true,
    // The parent and its four children import the same module. It is evaluated once, so they all
    // work on the same module state.
    load: async () => (await import('../work/arenaCommand.ts')).arena,
    subCommands: [
      {
        name: 'start',
        description: 'Start the models',
        argumentHint: '--models <a>,<b> "<task>"',
        supportedModes: ['interactive'],
        // Everything behind `start` arrives as one string with quotes and inner blanks untouched.
        // Splitting off the models and the task is left to the action.
        load: async () => (await import('../work/arenaCommand.ts')).startArena,
      },
      {
        name: 'status',
        description: 'Show how far they are',
        supportedModes: ['interactive'],
        canRunDuringStreaming: true,
        load: async () => (await import('../work/arenaCommand.ts')).showArenaStatus,
      },
      {
        name: 'select',
        description: 'Compare the results and take one over',
        supportedModes: ['interactive'],
        // Taking a result over changes files, so this row has no streaming flag, unlike `status`,
        // which reads, and `stop`, which must not wait.
        load: async () => (await import('../work/arenaCommand.ts')).selectArenaResult,
      },
      {
        name: 'stop',
        description: 'End it and take nothing over',
        supportedModes: ['interactive'],
        canRunDuringStreaming: true,
        load: async () => (await import('../work/arenaCommand.ts')).stopArena,
      },
    ],
  },
  {
    name: 'auth',
    description: 'Connect a provider of models, or sign in with your account',
    supportedModes: ALL_MODES,
    // The invocation is hidden with or without arguments, because `auth` is in the list of roots
    // and not in the one for bare commands.
    load: async () => (await import('../settings/authCommand.ts')).auth,
  },
  {
    name: 'branch',
    description: 'Go on in a copy of this session',
    argumentHint: '[name]',
    supportedModes: ['interactive'],
    load: async () => (await import('../session/branchCommand.ts')).branch,
  },
  {
    name: 'bug',
    description: 'Open a bug report that is filled in already',
    argumentHint: '[title]',
    supportedModes: ALL_MODES,
    canRunDuringStreaming: true,
    load: async () => (await import('../info/bugCommand.ts')).bug,
  },
  {
    name: 'btw',
    description: 'Ask something on the side, without a trace in the conversation',
    argumentHint: '<question>',
    supportedModes: ALL_MODES,
    canRunDuringStreaming: true,
    // Also reached by `?btw why`: the matcher accepts both signs, and the parser cuts off the
    // first character whichever it is, which leaves the argument `why`.
    load: async () => (await import('../session/btwCommand.ts')).btw,
  },
  {
    name: 'cd',
    description: 'Work in another folder',
    argumentHint: '<folder>',
    supportedModes: ['interactive'],
    load: async () => (await import('../workspace/cdCommand.ts')).cd,
    // Lives in the module of the command, so the first completion already loads what `/cd` needs
    // to run.
    loadCompletion: async () => (await import('../workspace/cdCommand.ts')).completeFolder,
  },
  {
    name: 'clear',
    altNames: ['new'],
    description: 'Begin a new session; the old one can be resumed',
    supportedModes: ['interactive'],
    // `/new` ends up here with the path `clear`. Another name does not count as something more to
    // type, so the command is submitted on acceptance.
    load: async () => (await import('../work/clearCommand.ts')).clear,
  },
  {
    name: 'compress',
    description: 'Put a summary in the place of the conversation',
    argumentHint: '[what to keep]',
    supportedModes: ALL_MODES,
    forChats: true,
    // Offered to chats, but without the streaming flag: it replaces the conversation that a
    // running turn still works on.
    load: async () => (await import('../session/compressCommand.ts')).compress,
  },
  {
    name: 'config',
    altNames: ['settings'],
    description: 'Show and change the settings',
    argumentHint: '[list | <key> [value] [--project | --global]]',
    supportedModes: ALL_MODES,
    // Key, value and scope flags come as one string: `/config list` gives `list`, since there is
    // no child of that name. Telling `list` from a key is up to the action.
    load: async () => (await import('../settings/configCommand.ts')).config,
  },
  {
    name: 'context',
    description: "Show what fills the model's context window",
    argumentHint: '[detail]',
    supportedModes: ALL_MODES,
    forChats: true,
    canRunDuringStreaming: true,
    // `detail` is an argument, not a child: `/context detail` has the path `context` and the
    // arguments `detail`.
    load: async () => (await import('../info/contextCommand.ts')).context,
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
    // The same function as `status`, so the bare command shows the status. A mistyped child such
    // as `/curator pni x` lands here too, with `pni x` as its arguments.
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
        // Proposes the skills that are not pinned yet, the counterpart of what `unpin` proposes.
        // Swapping the two would offer only skills on which the command has nothing to change.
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
    name: 'delete',
    description: 'Delete saved sessions',
    supportedModes: ['interactive'],
    // The outer function is the load, the inner one the action that it resolves to. Both are
    // needed, because the wrapper awaits the first and then calls its result. There is nothing to
    // import, as the answer is just the request for a dialog, and for the same reason the command
    // is offered on a screen only.
    load: async () => async () => ({ type: 'dialog', dialog: 'delete-sessions' }),
  },
  {
    name: 'diff',
    description: 'Show what has changed in your files',
    supportedModes: ALL_MODES,
    canRunDuringStreaming: true,
    // Hidden from the conversation only when bare; with arguments the line stays, as for the other
    // commands of that list.
    load: async () => (await import('../workspace/diffCommand.ts')).diff,
  },
  {
    name: 'directory',
    description: 'Show, add and remove the folders that the agent may work in',
    argumentHint: 'add <path> | remove <path>',
    supportedModes: ALL_MODES,
    // `add` and `remove` are part of the arguments: `/directory add ../lib` calls this action with
    // `add ../lib`. A path with blanks keeps them, since the parser slices the original text
    // instead of joining words.
    load: async () => (await import('../workspace/directoryCommand.ts')).directory,
    loadCompletion: async () =>
      (await import('../workspace/directoryCommand.ts')).completeDirectory,
  },
  {
    name: 'docs',
    description: 'Open the documentation',
    supportedModes: ALL_MODES,
    canRunDuringStreaming: true,
    load: async () => (await import('../info/docsCommand.ts')).docs,
  },
  {
    name: 'doctor',
    description: 'Check whether the installation works',
    supportedModes: ALL_MODES,
    canRunDuringStreaming: true,
    load: async () => (await import('../info/doctorCommand.ts')).doctor,
    subCommands: [
      {
        name: 'memory',
        description: 'Show why the process is large',
        argumentHint: '[samples]',
        supportedModes: ALL_MODES,
        canRunDuringStreaming: true,
        // `/doctor memory 3` goes down two levels and leaves `3`. It has nothing to do with the
        // `memory` command at the top, which is searched for only as the first word.
        load: async () => (await import('../info/doctorCommand.ts')).doctorMemory,
      },
      {
        name: 'snapshot',
        description: 'Write the heap to a file for developers',
        supportedModes: ALL_MODES,
        // Writes a file, so it lacks the streaming flag that its sibling `memory` has.
        load: async () => (await import('../info/doctorCommand.ts')).doctorSnapshot,
      },
    ],
  },
  {
    name: 'dream',
    description: 'Tidy what the agent remembers of this project',
    supportedModes: ALL_MODES,
    load: async () => (await import('../workspace/dreamCommand.ts')).dream,
  },
  {
    name: 'editor',
    description: 'Choose the editor that opens files and long prompts',
    argumentHint: '[name]',
    supportedModes: ALL_MODES,
    // Shares its module with `output-style`, `theme` and `vim`; whichever runs first loads the
    // code for all four.
    load: async () => (await import('../settings/preferenceCommands.ts')).editor,
  },
  {
    name: 'effort',
    description: 'Choose how much the model thinks before it answers',
    argumentHint: '[low | medium | high | xhigh | max | none | default]',
    supportedModes: ALL_MODES,
    canRunDuringStreaming: true,
    load: async () => (await import('../settings/effortCommand.ts')).effort,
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
    name: 'forget',
    description: 'Take something out of the memory',
    argumentHint: '<memory text to remove>',
    supportedModes: ALL_MODES,
    load: async () => (await import('../workspace/forgetCommand.ts')).forget,
  },
  {
    name: 'goal',
    description: 'Work on by itself until a goal is met',
    argumentHint: '<objective> | edit | pause | resume | clear',
    supportedModes: ALL_MODES,
    forChats: true,
    canRunDuringStreaming: true,
    // `pause`, `resume` and the others come as plain text, just like an objective, so the action
    // has to tell them apart. The streaming flag matters here: a goal that could only be paused
    // after the model has finished could not be held up while it works.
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
    name: 'hooks',
    description: 'Show your hooks, and switch them on and off',
    supportedModes: ALL_MODES,
    load: async () => (await import('../workspace/hooksCommand.ts')).hooks,
  },
  {
    name: 'ide',
    description: 'Show and change the connection to your editor',
    supportedModes: ['interactive'],
    canRunDuringStreaming: true,
    // The bare command and `status` run the same function, so a change to it shows in both.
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
    name: 'import-mcp',
    description: 'Take over tool servers from Claude Code and Claude Desktop',
    argumentHint: '[claude-code|claude-desktop|all] [--scope user|project]',
    supportedModes: ALL_MODES,
    load: async () => (await import('../workspace/importMcpCommand.ts')).importMcp,
  },
  {
    name: 'insight',
    description: 'Make a report of how you work, from your past sessions',
    supportedModes: ALL_MODES,
    load: async () => (await import('../info/insightCommand.ts')).insight,
  },
  {
    name: 'language',
    description: 'Choose the language of the interface and of the answers',
    supportedModes: ALL_MODES,
    subCommands: [
      {
        name: 'ui',
        description: 'Choose the language of the interface',
        argumentHint: '[code] [--project | --global]',
        supportedModes: ALL_MODES,
        // The parent `language` has no action of its own. `/language de` stops at the parent, with
        // `de` as its arguments, and does not reach this row; the `ui` has to be typed.
        load: async () => (await import('../settings/languageCommand.ts')).uiLanguage,
      },
      {
        name: 'output',
        description: 'Choose the language in which the model answers',
        argumentHint: '[language]',
        supportedModes: ALL_MODES,
        load: async () => (await import('../settings/languageCommand.ts')).outputLanguage,
      },
    ],
  },
  {
    name: 'learn',
    description: 'Have the model learn from a video',
    argumentHint: '<video> [what to look for]',
    supportedModes: ALL_MODES,
    load: async () => (await import('../work/learnCommand.ts')).learn,
  },
  {
    name: 'mcp',
    description: 'Show and change tool servers, and sign in to them',
    supportedModes: ALL_MODES,
    canRunDuringStreaming: true,
    load: async () => (await import('../workspace/mcpCommand.ts')).mcp,
  },
  {
    name: 'memory',
    description: 'Open what the agent remembers',
    supportedModes: ALL_MODES,
    load: async () => (await import('../workspace/memoryCommand.ts')).memory,
  },
  {
    name: 'model',
    description: 'Choose the model that answers, or one for side tasks',
    argumentHint: '[--fast | --vision | --compaction | --image] [--project | --global] [model]',
    supportedModes: ALL_MODES,
    // The one command whose invocation is hidden by a test of its arguments: a separate function
    // decides whether the line only asks for the picker. New flags in the hint may concern that
    // function, too.
    load: async () => (await import('../settings/modelCommand.ts')).model,
    loadCompletion: async () => (await import('../settings/modelCommand.ts')).completeModel,
  },
  {
    name: 'output-style',
    description: 'Choose how the model phrases its answers',
    argumentHint: '[name]',
    supportedModes: ALL_MODES,
    load: async () => (await import('../settings/preferenceCommands.ts')).outputStyle,
  },
  {
    name: 'peers',
    description: 'Show what other sessions have written and waits for you',
    supportedModes: ['interactive'],
    canRunDuringStreaming: true,
    // Runs for the bare command and for any first word that names none of the children, which then
    // arrives as the argument.
    load: async () => (await import('../work/peersCommand.ts')).showHeld,
    subCommands: [
      {
        name: 'accept',
        description: 'Let the agent read a message that waits',
        argumentHint: '<id|all>',
        supportedModes: ['interactive'],
        canRunDuringStreaming: true,
        load: async () => (await import('../work/peersCommand.ts')).acceptHeld,
        // `accept` and `deny` share this completion, since both choose from the messages that
        // wait. `revoke` has another one, because its ids belong to programs.
        loadCompletion: async () => (await import('../work/peersCommand.ts')).completeHeld,
      },
      {
        name: 'deny',
        description: 'Drop a message that waits',
        argumentHint: '<id|all>',
        supportedModes: ['interactive'],
        canRunDuringStreaming: true,
        load: async () => (await import('../work/peersCommand.ts')).denyHeld,
        loadCompletion: async () => (await import('../work/peersCommand.ts')).completeHeld,
      },
      {
        name: 'controllers',
        description: 'Show the programs that may hand work to your sessions',
        supportedModes: ['interactive'],
        canRunDuringStreaming: true,
        load: async () => (await import('../work/peersCommand.ts')).showControllers,
      },
      {
        name: 'revoke',
        description: 'Trust such a program no longer',
        argumentHint: '<id>',
        supportedModes: ['interactive'],
        canRunDuringStreaming: true,
        load: async () => (await import('../work/peersCommand.ts')).revokeController,
        loadCompletion: async () => (await import('../work/peersCommand.ts')).completeController,
      },
    ],
  },
  {
    name: 'permissions',
    description: 'Show and change what the agent may do without asking',
    supportedModes: ALL_MODES,
    load: async () => (await import('../workspace/permissionsCommand.ts')).permissions,
  },
  {
    name: 'quit',
    altNames: ['exit'],
    description: 'End the session',
    supportedModes: ['interactive'],
    canRunDuringStreaming: true,
    // Flagged for streaming, so that the session can be ended in the middle of a turn.
    load: async () => (await import('../info/quitCommand.ts')).quit,
  },
  {
    name: 'recap',
    description: 'Tell where the conversation stands',
    supportedModes: ALL_MODES,
    forChats: true,
    // It says itself that it has to wait.
    canRunDuringStreaming: true,
    load: async () => (await import('../session/recapCommand.ts')).recap,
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
    name: 'restore',
    description: 'Begin with a conversation that was saved under a name',
    argumentHint: '[name]',
    supportedModes: ['interactive'],
    // A conversation saved under the name `save` or `delete` can't be restored by typing `/restore
    // save`: the word is taken for the child, and this action is not called.
    load: async () => (await import('../session/restoreCommand.ts')).restore,
    loadCompletion: async () => (await import('../session/restoreCommand.ts')).completion,
    subCommands: [
      {
        name: 'save',
        description: 'Save this conversation under a name',
        argumentHint: '<name>',
        supportedModes: ['interactive'],
        load: async () => (await import('../session/restoreCommand.ts')).saveCheckpoint,
      },
      {
        name: 'delete',
        description: 'Delete a saved conversation',
        argumentHint: '<name>',
        supportedModes: ['interactive'],
        load: async () => (await import('../session/restoreCommand.ts')).deleteCheckpoint,
        loadCompletion: async () => (await import('../session/restoreCommand.ts')).completion,
      },
    ],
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
    // Answers with a dialog and nothing else, so it is built in place like `delete`, without a
    // module.
    load: async () => async () => ({ type: 'dialog', dialog: 'rewind' }),
  },
  {
    name: 'setup-github',
    description: 'Set up GitHub workflows that triage issues and review pull requests',
    supportedModes: ['interactive', 'acp'],
    // The one row that is offered on a screen and in an editor, but not in a run without a screen.
    load: async () => (await import('../workspace/setupGithubCommand.ts')).setUpGithub,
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
        // Proposes only what is switched off, while `disable` proposes what is switched on.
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
    name: 'stats',
    description: 'Show what the session and you have used',
    supportedModes: ALL_MODES,
    canRunDuringStreaming: true,
    load: async () => (await import('../info/statsCommand.ts')).stats,
    subCommands: [
      {
        name: 'session',
        description: 'Show the figures of this session',
        supportedModes: ALL_MODES,
        canRunDuringStreaming: true,
        load: async () => (await import('../info/statsCommand.ts')).sessionStats,
      },
      {
        name: 'skills',
        description: 'Show how often skills were used',
        supportedModes: ALL_MODES,
        canRunDuringStreaming: true,
        load: async () => (await import('../info/statsCommand.ts')).skillStats,
      },
      {
        name: 'day',
        description: 'Show the tokens of a day',
        argumentHint: '[YYYY-MM-DD]',
        supportedModes: ALL_MODES,
        canRunDuringStreaming: true,
        // `/stats day` without a value calls this with an empty string, not with undefined, so the
        // default has to hang on that.
        load: async () => (await import('../info/statsCommand.ts')).dayStats,
      },
      {
        name: 'month',
        description: 'Show the tokens of a month',
        argumentHint: '[YYYY-MM]',
        supportedModes: ALL_MODES,
        canRunDuringStreaming: true,
        load: async () => (await import('../info/statsCommand.ts')).monthStats,
      },
      {
        name: 'export',
        description: 'Write the tokens of a day or month to a table',
        argumentHint: 'day|month [value] [file]',
        supportedModes: ALL_MODES,
        canRunDuringStreaming: true,
        // Here `day` and `month` are arguments, although `stats` has children of these names: once
        // the parser has gone down to `export`, it looks only at the children of `export`, and
        // there are none.
        load: async () => (await import('../info/statsCommand.ts')).exportStats,
      },
    ],
  },
  {
    name: 'statusline',
    description: 'Choose what the line below the prompt shows',
    supportedModes: ['interactive'],
    canRunDuringStreaming: true,
    // The action is made in place, because the dialog does all the work.
    load: async () => async () => ({ type: 'dialog', dialog: 'statusline' }),
  },
  {
    name: 'summary',
    description: 'Keep the state of the work in a file',
    argumentHint: '[file]',
    supportedModes: ALL_MODES,
    load: async () => (await import('../session/summaryCommand.ts')).summary,
  },
  {
    name: 'tasks',
    description: 'Show and stop what runs in the background',
    supportedModes: ALL_MODES,
    forChats: true,
    canRunDuringStreaming: true,
    load: async () => (await import('../work/tasksCommand.ts')).tasks,
  },
  {
    name: 'terminal-setup',
    description: 'Let Shift+Enter begin a new line in the terminal of your editor',
    supportedModes: ['interactive'],
    load: async () =>
      (await import('../settings/terminalSetup/terminalSetupCommand.ts')).setUpTerminal,
  },
  {
    name: 'theme',
    description: 'Choose the colours',
    argumentHint: '[name]',
    supportedModes: ALL_MODES,
    canRunDuringStreaming: true,
    // Its invocation is hidden, except when `NO_COLOR` is set: then the line stays, so that the
    // answer does not stand alone.
    load: async () => (await import('../settings/preferenceCommands.ts')).theme,
  },
  {
    name: 'tools',
    description: 'List the tools that the model has',
    argumentHint: '[desc]',
    supportedModes: ALL_MODES,
    canRunDuringStreaming: true,
    load: async () => (await import('../workspace/toolsCommand.ts')).tools,
  },
  {
    name: 'trust',
    description: 'Say whether what this folder brings may run',
    supportedModes: ALL_MODES,
    load: async () => (await import('../workspace/trustCommand.ts')).trust,
  },
  {
    name: 'vim',
    description: 'Switch the keys of vim on or off',
    supportedModes: ALL_MODES,
    // Has no hint, so accepting it in the list submits it at once, with empty arguments.
    load: async () => (await import('../settings/preferenceCommands.ts')).vim,
  },
  {
    name: 'voice',
    description: 'Dictate prompts: switch it on or off, or choose how the key works',
    argumentHint: '[on | off | tap | hold]',
    supportedModes: ALL_MODES,
    canRunDuringStreaming: true,
    load: async () => (await import('../settings/voiceCommand.ts')).voice,
  },
  {
    name: 'workflows',
    description: 'Show the workflows of this project, pause them and let them go on',
    argumentHint: '[<id> | pause, resume, cancel, retry, delete <id> | save <id> <name> [project]]',
    supportedModes: ALL_MODES,
    canRunDuringStreaming: true,
    // Ids and verbs share one argument string, so `/workflows pause 7` arrives as `pause 7` and
    // has to be taken apart by the action.
    load: async () => (await import('../work/workflowsCommand.ts')).workflows,
  },
];

/** Brings commands of one origin into the list. */
export interface CommandLoader {
  /**
   * The signal is offered for origins that take time to read; an implementation may leave the
   * parameter out, as the built-in one does.
   */
  loadCommands(_signal: AbortSignal): Promise<SlashCommand[]>;
}

export class BuiltinCommandLoader implements CommandLoader {
  async loadCommands(): Promise<SlashCommand[]> {
    // Makes new objects on every call and translates again, so a changed language shows after the
    // next load. The new array also matters to the token matcher, which caches its names by the
    // identity of the list.
    return BUILTIN_COMMANDS.map(toCommand);
  }
}

/**
 * Takes out the fields that must not be copied as they stand: the import functions, the raw
 * children and the untranslated texts. Whatever else a row holds reaches the command through
 * `row`, so a new plain field needs no change here.
 */
function toCommand({
  load,
  loadCompletion,
  subCommands,
  description,
  argumentHint,
  ...row
}: BuiltinCommandRow): SlashCommand {
  // The row is spread first, so the derived values win over fields of the same name. The
  // conditional spreads leave a key out instead of setting it to undefined. For `quit`,
  // `submitOnAccept` is true; for `cd`, the hint makes it false. `forChats` is set on the children
  // before they are converted, so it goes down through every level, and a child can't take it
  // back. The action calls `load` at each run, but a module that is already imported is not
  // evaluated again. If the import fails, the action rejects.
  return {
    ...row,
    kind: 'built-in',
    // Nothing more is to be typed for them.
    submitOnAccept: !argumentHint && !subCommands && !loadCompletion,
    description: t(description),
    ...(argumentHint && { argumentHint: t(argumentHint) }),
    ...(subCommands && {
      subCommands: subCommands.map(each =>
        toCommand({ ...each, ...(row.forChats && { forChats: true }) }),
      ),
    }),
    ...(load && { action: async (context, args) => (await load())(context, args) }),
    ...(loadCompletion && {
      // Loads on the first request for proposals, not when the list is made. A failed import
      // rejects this promise as well, so the caller has to reckon with that.
      completion: async (context, partial) => (await loadCompletion())(context, partial),
    }),
  };
}
