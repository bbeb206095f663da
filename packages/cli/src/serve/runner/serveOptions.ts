/*
 * Turns the command line and the environment into one checked `ServeOptions` record. `OPTION_ROWS`
 * is the table behind it all: `readArguments` derives the parser's options from it, the small
 * readers in `parseServeOptions` take names, variables and defaults from it, and
 * `describeServeOptions` prints it as help. Values are first read one by one, then ranges and
 * combinations are checked on the whole record. Input that is refused ends in a
 * `ServeOptionError`, which the command shows as one line.
 */
import { parseArgs } from 'node:util';
import {
  DEFAULT_PERMISSION_POLICY,
  PERMISSION_POLICIES,
  type PermissionPolicy,
  readPermissionPolicy,
} from '@tarn-code/acp-bridge/permissions/permissionPolicies';
import { EXTERNAL_TOOL_GUARD_TOKEN_ENV } from '@tarn-code/core/runtime/envKeys';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { ChildHeapMode } from './limits/childHeapPolicy.ts';
import { isValidMemoryBudgetMb, memoryBudgetRangeError } from './limits/memoryBudget.ts';

/** What `tarn serve` can be told, on the command line or by a variable. */
export interface ServeOptions {
  /**
   * From 0 to 65535; with 0 the real number is known only once the daemon listens.
   */
  port: number;
  hostname: string;
  /** The first one is the project of the daemon; without any, it is the current folder. */
  workspace: string[];
  /** Chats that the daemon looks after: names, or "all". */
  channel: string[];
  /**
   * Undefined if both the option and its variable are blank or not set.
   */
  token: string | undefined;
  requireAuth: boolean;
  sessionShell: boolean;
  allowOrigin: string[];
  frameAncestor: string[];
  /**
   * The path of a file, not the certificate itself. Set together with `tlsKey` or not at all.
   */
  tlsCert: string | undefined;
  tlsKey: string | undefined;
  /**
   * The type allows undefined, but the parser fills in the 20 of the table.
   */
  maxSessions: number | undefined;
  /**
   * Undefined when not given, as the table has no default; 0 is refused.
   */
  maxTotalSessions: number | undefined;
  maxPendingPrompts: number | undefined;
  initializeTimeoutMs: number | undefined;
  sessionRestoreTimeoutMs: number | undefined;
  promptDeadlineMs: number | undefined;
  permissionPolicy: PermissionPolicy;
  toolGuard: string | undefined;
  toolGuardTimeoutMs: number | undefined;
  mcpClientBudget: number | undefined;
  /**
   * Typed as plain text, though the parser lets only off, warn, enforce or undefined through.
   */
  mcpBudgetMode: string | undefined;
  allowPrivateProviders: boolean;
  memoryBudgetMb: number | undefined;
  childHeap: ChildHeapMode;
  rateLimit: boolean;
  /**
   * This and the other limits have a number even when `rateLimit` is false.
   */
  rateLimitPrompt: number;
  rateLimitMutation: number;
  rateLimitRead: number;
  /**
   * At least 1000, that is one second.
   */
  rateLimitWindowMs: number;
}

/** As the daemon keeps them: its token stands nowhere where it could be printed. */
export type DaemonOptions = Omit<ServeOptions, 'token'>;

interface OptionRow {
  /**
   * The option without its dashes. It is also the key under which the parser returns the value.
   */
  name: string;
  /**
   * The parser itself knows just booleans and strings: a flag is the former, the rest the latter.
   * That a count is a number is checked later, in `count`.
   */
  kind: 'text' | 'list' | 'flag' | 'count';
  description: string;
  /**
   * Takes effect through `readText`, which flags don't use. For a flag it only shows up in the
   * help, so `parseServeOptions` has to read TARN_SERVE_RATE_LIMIT by itself.
   */
  variable?: string;
  /** As the help shows it. */
  default?: string;
}

/** A new option is a row here and a member above. */
const OPTION_ROWS: { [Name in keyof ServeOptions]: OptionRow } = {
  port: {
    name: 'port',
    kind: 'count',
    description: 'The port to listen on; 0 takes any free one.',
    default: '7420',
  },
  hostname: {
    name: 'hostname',
    kind: 'text',
    description: 'The address to listen on. Others than this machine need a token.',
    default: '127.0.0.1',
  },
  workspace: {
    name: 'workspace',
    kind: 'list',
    description:
      'The absolute path of a project that is served; without it, the current folder. May be given several times.',
  },
  channel: {
    name: 'channel',
    kind: 'list',
    description:
      'A chat channel of your settings or of a served project to run, or all. May be given several times. Without it, those that the settings name in serve.channels.',
  },
  token: {
    name: 'token',
    kind: 'text',
    description:
      'What clients have to show. Other users of this machine can read it here; set the variable instead.',
    variable: 'TARN_SERVER_TOKEN',
  },
  requireAuth: {
    name: 'require-auth',
    kind: 'flag',
    description: 'Refuses to start without a token.',
  },
  sessionShell: {
    name: 'session-shell',
    kind: 'flag',
    description: 'Lets clients run commands in a session without a question.',
  },
  allowOrigin: {
    name: 'allow-origin',
    kind: 'list',
    description: 'A web page that may use the daemon, such as http://localhost:5173.',
  },
  frameAncestor: {
    name: 'frame-ancestor',
    kind: 'list',
    description: 'A web page that may show that of the daemon in a frame: https://desk.example.',
  },
  tlsCert: { name: 'tls-cert', kind: 'text', description: 'A certificate, to serve over HTTPS.' },
  tlsKey: { name: 'tls-key', kind: 'text', description: 'The key of the certificate.' },
  maxSessions: {
    name: 'max-sessions',
    kind: 'count',
    description: 'How many sessions of a workspace may be open.',
    default: '20',
  },
  maxTotalSessions: {
    name: 'max-total-sessions',
    kind: 'count',
    description: 'How many sessions of all workspaces together may be open.',
  },
  maxPendingPrompts: {
    name: 'max-pending-prompts',
    kind: 'count',
    description: 'How many prompts of a session may wait.',
    default: '10',
  },
  initializeTimeoutMs: {
    name: 'initialize-timeout-ms',
    kind: 'count',
    description: 'How long an agent may take to start or to answer.',
    default: '60000',
  },
  sessionRestoreTimeoutMs: {
    name: 'session-restore-timeout-ms',
    kind: 'count',
    description: 'How long a stored session may take to open.',
    default: '120000',
  },
  promptDeadlineMs: {
    name: 'prompt-deadline-ms',
    kind: 'count',
    description: 'How long a prompt may run. Without it there is no limit.',
  },
  permissionPolicy: {
    name: 'permission-policy',
    kind: 'text',
    description: `Who may allow what an agent asks for: any client (first-responder), the one that has sent the prompt (designated), or those on this machine (local-only).`,
    default: DEFAULT_PERMISSION_POLICY,
  },
  toolGuard: {
    name: 'tool-guard',
    kind: 'text',
    description: `The address of a service of yours on this machine that decides on each tool call, such as http://127.0.0.1:9000. Its key stands in ${EXTERNAL_TOOL_GUARD_TOKEN_ENV}.`,
  },
  toolGuardTimeoutMs: {
    name: 'tool-guard-timeout-ms',
    kind: 'count',
    description: 'How long it may take. No answer means no.',
    default: '5000',
  },
  mcpClientBudget: {
    name: 'mcp-client-budget',
    kind: 'count',
    description: 'How many tool servers the agent of a workspace may be connected to.',
  },
  mcpBudgetMode: {
    name: 'mcp-budget-mode',
    kind: 'text',
    description: 'What happens to more of them: off, warn or enforce.',
  },
  allowPrivateProviders: {
    name: 'allow-private-providers',
    kind: 'flag',
    description: 'Clients on other machines may connect models of your own network.',
  },
  memoryBudgetMb: {
    name: 'memory-budget-mb',
    kind: 'count',
    description:
      'The memory for the daemon and its agents together. Without it, half of what the machine has.',
  },
  childHeap: {
    name: 'child-heap',
    kind: 'text',
    description: 'What happens to agents for which that memory has no room: off or limit.',
    default: 'off',
  },
  rateLimit: {
    name: 'rate-limit',
    kind: 'flag',
    description: 'Slows clients down that send too much.',
    variable: 'TARN_SERVE_RATE_LIMIT',
  },
  rateLimitPrompt: {
    name: 'rate-limit-prompt',
    kind: 'count',
    description: 'How many prompts a client may send in one window.',
    variable: 'TARN_SERVE_RATE_LIMIT_PROMPT',
    default: '10',
  },
  rateLimitMutation: {
    name: 'rate-limit-mutation',
    kind: 'count',
    description: 'How many other changes it may ask for.',
    variable: 'TARN_SERVE_RATE_LIMIT_MUTATION',
    default: '30',
  },
  rateLimitRead: {
    name: 'rate-limit-read',
    kind: 'count',
    description: 'How often it may read.',
    variable: 'TARN_SERVE_RATE_LIMIT_READ',
    default: '120',
  },
  rateLimitWindowMs: {
    name: 'rate-limit-window-ms',
    kind: 'count',
    description: 'How long a window is.',
    variable: 'TARN_SERVE_RATE_LIMIT_WINDOW_MS',
    default: '60000',
  },
};

/**
 * Marks a mistake in what the operator has given. `runServeCommand` prints the message of such an
 * error and sets exit code 1, but throws others on.
 */
export class ServeOptionError extends Error {
  override readonly name = 'ServeOptionError';
}

/** Fails with a sentence that names the option. */
export function parseServeOptions(argv: readonly string[], env: NodeJS.ProcessEnv): ServeOptions {
  const given = readArguments(argv);
  // The command line comes before the variable, and that before the default. Blank text counts as
  // not given: `--token ""` with a variable holding "abc" gives "abc".
  const readText = ({ name, variable, default: fallback }: OptionRow) => {
    // `--token "$UNSET"` must not take the place of a token that the variable holds.
    const value = [given[name], variable && env[variable]].find(
      each => typeof each === 'string' && each.trim() !== '',
    );
    return typeof value === 'string' ? value.trim() : fallback;
  };
  const text = (option: keyof ServeOptions) => readText(OPTION_ROWS[option]);
  const count = (option: keyof ServeOptions) => {
    const value = text(option);
    if (value === undefined) return undefined;
    // Digits only, so "-1", "1.5" and "1e3" are refused although `Number` could read them. The
    // highest value let through is 2147483647, which is also the longest delay a Node timer takes.
    if (/^\d+$/.test(value) && Number(value) < 2 ** 31) return Number(value);
    throw new ServeOptionError(
      `--${OPTION_ROWS[option].name} must be a whole number, not "${value}".`,
    );
  };
  const atLeast = (option: keyof ServeOptions, least: number) => {
    // A default in the table is used before `least`: without any setting `rateLimitPrompt` is 10,
    // not 1. A window of 500 is refused because its least is 1000.
    const value = count(option) ?? least;
    if (value >= least) return value;
    throw new ServeOptionError(`--${OPTION_ROWS[option].name} must be at least ${least}.`);
  };
  // Lists come from the command line alone, without variable or default. The order given is kept,
  // and an option that is absent gives an empty list.
  const list = (option: keyof ServeOptions) => {
    const values = given[OPTION_ROWS[option].name];
    return Array.isArray(values) ? values.map(String) : [];
  };
  // The readers throw while this object is built, so of several bad values the first in this order
  // is the one told.
  const options: ServeOptions = {
    port: count('port') ?? 0,
    hostname: text('hostname') ?? '',
    workspace: list('workspace').filter(path => path.trim() !== ''),
    channel: list('channel'),
    token: text('token'),
    requireAuth: given['require-auth'] === true,
    sessionShell: given['session-shell'] === true,
    allowOrigin: list('allowOrigin'),
    frameAncestor: list('frameAncestor'),
    tlsCert: text('tlsCert'),
    tlsKey: text('tlsKey'),
    maxSessions: count('maxSessions'),
    maxTotalSessions: count('maxTotalSessions'),
    maxPendingPrompts: count('maxPendingPrompts'),
    initializeTimeoutMs: count('initializeTimeoutMs'),
    sessionRestoreTimeoutMs: count('sessionRestoreTimeoutMs'),
    promptDeadlineMs: count('promptDeadlineMs'),
    permissionPolicy: choosePermissionPolicy(text('permissionPolicy') ?? ''),
    toolGuard: text('toolGuard'),
    toolGuardTimeoutMs: count('toolGuardTimeoutMs'),
    mcpClientBudget: count('mcpClientBudget'),
    mcpBudgetMode: text('mcpBudgetMode'),
    allowPrivateProviders: given['allow-private-providers'] === true,
    memoryBudgetMb: count('memoryBudgetMb'),
    childHeap: text('childHeap') === 'limit' ? 'limit' : 'off',
    rateLimit: given['rate-limit'] === true || isTruthy(env['TARN_SERVE_RATE_LIMIT']),
    rateLimitPrompt: atLeast('rateLimitPrompt', 1),
    rateLimitMutation: atLeast('rateLimitMutation', 1),
    rateLimitRead: atLeast('rateLimitRead', 1),
    rateLimitWindowMs: atLeast('rateLimitWindowMs', 1_000),
  };
  const wrongAncestor = options.frameAncestor.find(
    origin => !/^https?:\/\/[\w.:[\]-]+$/.test(origin),
  );
  // Compared with undefined because an empty origin is wrong, too, and a plain truth test would
  // overlook it.
  if (wrongAncestor !== undefined) {
    throw new ServeOptionError(
      `--frame-ancestor must be an origin such as https://desk.example, not "${wrongAncestor}".`,
    );
  }
  // Needed besides `count`, which lets far higher numbers pass.
  if (options.port > 65_535) throw new ServeOptionError('--port must be at most 65535.');
  // A token from the variable is enough, since `text` has looked there as well.
  if (options.requireAuth && options.token === undefined) {
    throw new ServeOptionError('--require-auth needs a token. Set TARN_SERVER_TOKEN.');
  }
  if (options.mcpClientBudget === 0) {
    throw new ServeOptionError('--mcp-client-budget must be at least 1.');
  }
  // Undefined is in the list because this option has no default.
  if (!['off', 'warn', 'enforce', undefined].includes(options.mcpBudgetMode)) {
    throw new ServeOptionError('--mcp-budget-mode must be off, warn or enforce.');
  }
  // The text is read again, because `options.childHeap` has already turned any unknown word into
  // off. Looking there, `--child-heap on` would pass without a word.
  if (!['off', 'limit'].includes(text('childHeap') ?? 'off')) {
    throw new ServeOptionError('--child-heap must be off or limit.');
  }
  if (options.memoryBudgetMb !== undefined && !isValidMemoryBudgetMb(options.memoryBudgetMb)) {
    throw new ServeOptionError(memoryBudgetRangeError(options.memoryBudgetMb));
  }
  if (options.maxTotalSessions === 0) {
    throw new ServeOptionError('--max-total-sessions must be at least 1.');
  }
  // True when exactly one of the two is set. `createListener` would then fall back to plain HTTP,
  // though the operator had asked for HTTPS.
  if ((options.tlsCert === undefined) !== (options.tlsKey === undefined)) {
    throw new ServeOptionError('--tls-cert and --tls-key go together.');
  }
  return options;
}

function isTruthy(value: string | undefined): boolean {
  // " Yes " counts as true; "0", "false" and a variable that is not set do not.
  return ['1', 'true', 'yes', 'on'].includes(value?.trim().toLowerCase() ?? '');
}

function choosePermissionPolicy(name: string): PermissionPolicy {
  let policy: PermissionPolicy | undefined;
  try {
    // A bad name may show itself in two ways, by an error or by no result; both end in a
    // `ServeOptionError`.
    policy = readPermissionPolicy(name);
  } catch (error) {
    throw new ServeOptionError(getErrorMessage(error));
  }
  if (policy) return policy;
  throw new ServeOptionError(`--permission-policy must be ${PERMISSION_POLICIES.join(', ')}.`);
}

export function describeServeOptions(): string {
  const rows = Object.values(OPTION_ROWS).map(
    ({ name, kind, description, variable, default: value }) => {
      // What a row lacks is filtered out, so that no empty brackets appear. For `rate-limit-read`
      // both notes are there: "(variable TARN_SERVE_RATE_LIMIT_READ, default 120)".
      const notes = [variable && `variable ${variable}`, value && `default ${value}`].filter(
        Boolean,
      );
      const usage = `  --${name}${kind === 'flag' ? '' : ` <${kind === 'count' ? 'n' : 'value'}>`}`;
      // The padding lines up the descriptions: `  --port <n>` has 12 characters and is filled up
      // to 40. A longer usage would not be cut, only push its description to the right.
      return `${usage.padEnd(40)}${description}${notes.length > 0 ? ` (${notes.join(', ')})` : ''}`;
    },
  );
  return [
    'tarn serve [options]',
    '',
    'Serves the sessions of a project to programs of yours, over HTTP on this machine.',
    'On macOS and Windows (also below WSL), other users of this machine can use it, too: set TARN_SERVER_TOKEN where there are any.',
    '',
    ...rows,
  ].join('\n');
}

function readArguments(argv: readonly string[]): Record<string, unknown> {
  // The keys are the names on the command line, not the members of `ServeOptions`. That is why
  // flags are looked up as `given['require-auth']`.
  const options = Object.fromEntries(
    Object.values(OPTION_ROWS).map(({ name, kind }) => [
      name,
      {
        type: kind === 'flag' ? ('boolean' as const) : ('string' as const),
        multiple: kind === 'list',
      },
    ]),
  );
  try {
    // `parseArgs` is strict unless told otherwise: an unknown option, a missing value or a bare
    // word makes it throw. It gets a copy, as `argv` is read-only here.
    return parseArgs({ args: [...argv], options, allowPositionals: false }).values;
  } catch (error) {
    throw new ServeOptionError(getErrorMessage(error));
  }
}
