// The one list of what the command line takes. Parser, help and the quick look at the arguments before
// anything is loaded all read it, so an option stands here as soon as it works, and not earlier.
import {
  APPROVAL_MODES,
  type ApprovalMode,
  parseApprovalModeValue,
} from '@tarn-code/core/config/approvalMode';
import type { AuthType } from '@tarn-code/core/models/authType';
import { SUBCOMMANDS } from './subcommands.ts';

export interface OptionDefinition {
  alias?: string;
  /** A "list" takes one value each time it is given; the value may hold several, with commas. */
  type: 'boolean' | 'string' | 'number' | 'list';
  /** The option may stand without its value, which is then empty. */
  isValueOptional?: boolean;
  choices?: readonly string[];
  /** Turns what people write into one of the choices. */
  normalize?: (text: string) => string;
  description: string;
  hidden?: boolean;
}

export type OptionTable = Readonly<Record<string, OptionDefinition>>;

export const AUTH_TYPE_CHOICES: readonly AuthType[] = [
  'openai',
  'anthropic',
  'tarn-oauth',
  'vururi',
  'vertex-ai',
];

export const APPROVAL_MODE_DESCRIPTIONS: Readonly<Record<ApprovalMode, string>> = {
  plan: 'Analyze only, do not modify files or execute commands',
  default: 'Require approval for file edits or shell commands',
  'auto-edit': 'Automatically approve file edits',
  auto: 'LLM classifier auto-approves safe actions, blocks risky ones',
  yolo: 'Automatically approve all tools',
};

/** Valid with every command. */
export const TOP_LEVEL_GLOBAL_OPTIONS = {
  debug: {
    alias: 'd',
    type: 'boolean',
    description: 'Tell more about what happens at the start',
  },
  proxy: {
    type: 'string',
    description: 'Proxy for all connections, like http://user:password@host:port',
  },
} as const satisfies OptionTable;

/** Valid when no subcommand is given. */
export const DEFAULT_COMMAND_OPTIONS = {
  prompt: {
    alias: 'p',
    type: 'string',
    description: 'Answer this prompt without the interactive interface, then exit',
  },
  acp: {
    type: 'boolean',
    description: 'Serve an editor that speaks the Agent Client Protocol, over standard streams',
  },
  'restore-ask-user-question': {
    type: 'boolean',
    description: 'With --acp, ask a question again that was open when the session ended',
    hidden: true,
  },
  'prompt-interactive': {
    alias: 'i',
    type: 'string',
    description: 'Start the interactive interface with this prompt',
  },
  'output-format': {
    alias: 'o',
    type: 'string',
    choices: ['text', 'json', 'stream-json'],
    description: 'How a non-interactive run writes its answer: for people, or for programs',
  },
  'input-format': {
    type: 'string',
    choices: ['text', 'stream-json'],
    description: 'With stream-json, a program sends prompts and requests, one a line',
  },
  'include-partial-messages': {
    type: 'boolean',
    description: 'With stream-json, also write the pieces of answers as they come',
  },
  resume: {
    type: 'string',
    isValueOptional: true,
    description: 'Go on with the saved session that has this id or name, or pick one',
  },
  worktree: {
    type: 'string',
    isValueOptional: true,
    description: 'Work on a branch of its own, in a git worktree of this name or for "#42"',
  },
  'session-id': { type: 'string', description: 'The id for the new session, a UUID' },
  model: { alias: 'm', type: 'string', description: 'The model to use' },
  'auth-type': {
    type: 'string',
    choices: AUTH_TYPE_CHOICES,
    description: 'How to sign in to the model provider',
  },
  'approval-mode': {
    type: 'string',
    choices: APPROVAL_MODES,
    normalize: parseApprovalModeValue,
    description: `What may run without a question. ${describeApprovalModes()}`,
  },
  yolo: { alias: 'y', type: 'boolean', description: 'Short for --approval-mode yolo' },
  'allow-tools': {
    type: 'list',
    description: 'Tools or rules that run without a question, such as "Bash(git log)"',
  },
  'exclude-tools': {
    type: 'list',
    description: 'Tools or rules that are never allowed',
  },
  extensions: {
    alias: 'e',
    type: 'list',
    description: 'Use only these extensions in this session, or "none"',
  },
  'mcp-config': {
    type: 'string',
    description: 'Further tool servers for this session: a JSON file, or the JSON text itself',
  },
  'json-schema': {
    type: 'string',
    description:
      'Have a non-interactive run answer with a value of this form: a JSON schema, or its file',
  },
  'max-wall-time': {
    type: 'string',
    description: 'Stop a non-interactive run after this time: 90s, 5m, 1h30m',
  },
  'max-tool-calls': {
    type: 'number',
    description: 'Stop a non-interactive run after this many tool calls',
  },
  'max-session-turns': {
    type: 'number',
    description: 'Stop the session after this many answers of the model',
  },
  'max-subagent-depth': {
    type: 'number',
    description: 'How deep agents may start further agents, 1 to 5',
  },
  bare: {
    type: 'boolean',
    description: 'Start without context files, extensions, hooks and tool servers',
  },
  'safe-mode': {
    type: 'boolean',
    description: 'Start without anything the user or the project has added, to find a fault',
  },
  'screen-reader': {
    type: 'boolean',
    description: 'Draw the interface for people who hear it',
  },
  'side-output': {
    type: 'string',
    description: 'Mirror an interactive session to this file, pipe or descriptor, as stream-json',
  },
  'remote-input': {
    type: 'string',
    description: 'Take prompts and answers for an interactive session from this file too',
  },
  sandbox: { type: 'boolean', description: 'Run in a container, or not at all' },
  'sandbox-image': { type: 'string', description: 'The image of the container' },
} as const satisfies OptionTable;

/** Option name to what to use instead. */
export const TOP_LEVEL_DEPRECATED_OPTIONS: Readonly<Record<string, string>> = {};

/** In the order of the help. */
export const TOP_LEVEL_HELP_OPTIONS: ReadonlyArray<readonly [string, OptionDefinition]> =
  Object.freeze([
    ...Object.entries(TOP_LEVEL_GLOBAL_OPTIONS),
    ...Object.entries(DEFAULT_COMMAND_OPTIONS),
  ]);

/** Subcommand and description, as the help lists them. */
export const TOP_LEVEL_COMMANDS: ReadonlyArray<readonly [string, string]> = SUBCOMMANDS.map(
  ({ name, description }) => [name, description],
);

export const TOP_LEVEL_USAGE =
  'Usage: tarn [options] [command]\n\nTarn Code - Launch an interactive CLI, use -p/--prompt for non-interactive mode';
export const DEFAULT_COMMAND = '$0 [query..]';
export const DEFAULT_COMMAND_DESC = 'Launch Tarn Code CLI';
export const QUERY_POSITIONAL =
  'Positional prompt. Defaults to one-shot; use -i/--prompt-interactive for interactive.';

const TOKENS: ReadonlyMap<string, OptionDefinition> = new Map(
  TOP_LEVEL_HELP_OPTIONS.flatMap(([name, definition]) => [
    [`--${name}`, definition] as const,
    ...(definition.alias ? [[`-${definition.alias}`, definition] as const] : []),
  ]),
);

/** Every token that may stand beside `--help`. */
export const KNOWN_FAST_PATH_FLAGS: ReadonlySet<string> = new Set([
  ...TOKENS.keys(),
  '--help',
  '-h',
  '--version',
  '-v',
]);

/** Their value is the next argument, whatever it looks like. */
export const BASE_VALUE_FLAGS: ReadonlySet<string> = new Set(
  [...TOKENS].filter(([, it]) => it.type !== 'boolean' && !it.isValueOptional).map(([it]) => it),
);

/** The index of the last argument that belongs to the option at `index`. */
export function skipOptionValues(argv: readonly string[], index: number): number {
  const token = argv[index] ?? '';
  const next = argv[index + 1];
  if (next === undefined) return index;
  if (BASE_VALUE_FLAGS.has(token)) return index + 1;
  return TOKENS.get(token)?.isValueOptional && !next.startsWith('-') ? index + 1 : index;
}

function describeApprovalModes(): string {
  return APPROVAL_MODES.map(mode => `${mode}: ${APPROVAL_MODE_DESCRIPTIONS[mode]}`).join('. ');
}
