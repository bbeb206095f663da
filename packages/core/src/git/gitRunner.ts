/**
 * The one place that starts git: one environment, one time limit, one way to fail. Nobody types into
 * a git that this program starts, so it asks for no password, and it never stands in for a repository
 * that a variable of the surrounding process names.
 */
import { execFileSync } from 'node:child_process';
import { devNull } from 'node:os';
import { createDebugLogger } from '../log/debugLogger.ts';
import { scrubChildEnvironment } from '../runtime/envKeys.ts';
import { readGitCall } from '../shell/lines/gitOptions.ts';
import { execCommand } from '../utils/process/processRunner.ts';
import { findRepositoryPrograms } from './repositoryPrograms.ts';
import { findForeignTree } from './worktrees/worktreeNames.ts';

export interface GitOptions {
  /** The environment to start from: that of the process if not given. */
  env?: NodeJS.ProcessEnv;
  /** Set for this run only, such as another index. */
  variables?: Readonly<Record<string, string>>;
  timeoutMs?: number;
  killSignal?: NodeJS.Signals;
  /** How much git may print before it is stopped. */
  maxOutputBytes?: number;
  /** A partial clone brings what it lacks, also where the command only reads. */
  mayFetchObjects?: boolean;
}

/**
 * Gives the output. Fails with an error that has git's `stdout` and `stderr`, and its exit status as
 * `code`.
 */
export async function startGit(
  directory: string,
  gitArguments: readonly string[],
  options: GitOptions = {},
): Promise<string> {
  const startOptions = getStartOptions(directory, gitArguments, options);
  const { stdout } = await execCommand('git', gitArguments, startOptions);
  return stdout;
}

/** Blocks until git has answered. */
export function startGitSync(
  directory: string,
  gitArguments: readonly string[],
  options: GitOptions = {},
): string {
  return startGitForBytes(directory, gitArguments, options).toString('utf8');
}

/** Likewise, for output that may be no UTF-8, and for commands that read their standard input. */
export function startGitForBytes(
  directory: string,
  gitArguments: readonly string[],
  { input, ...options }: GitOptions & { input?: string | Uint8Array } = {},
): Buffer {
  return execFileSync('git', gitArguments, {
    ...getStartOptions(directory, gitArguments, options),
    stdio: [input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
    ...(input !== undefined && { input }),
  });
}

/** For git that changes a repository, or talks to another one: that takes as long as it takes. */
export function runGit2(
  directory: string,
  gitArguments: readonly string[],
  env?: NodeJS.ProcessEnv,
  variables?: Readonly<Record<string, string>>,
): Promise<string> {
  return startGit(directory, gitArguments, {
    ...(env && { env }),
    ...(variables && { variables }),
    timeoutMs: GIT_WORK_TIMEOUT_MS,
  });
}

export interface GitReadOptions {
  /**
   * The user trusts the folder. Without that nothing is read where the repository's own settings
   * would have git start a program for it.
   */
  isTrusted?: boolean;
}

/** Asks a question. Null when git fails, or must not be asked. Paths are no patterns. */
export async function runGit(
  gitArguments: readonly string[],
  directory: string,
  { isTrusted = false }: GitReadOptions = {},
): Promise<string | null> {
  // Who trusts a project has said nothing of the pull requests that lie in it.
  const isOwn = isTrusted && findForeignTree(directory) === undefined;
  if (!isOwn && startsForeignProgram(directory, gitArguments)) return null;
  const command = isOwn ? gitArguments : stayOutOfSubmodules(gitArguments);
  try {
    return await startGit(directory, [...READABLE_OUTPUT, ...command], {
      variables: { GIT_LITERAL_PATHSPECS: '1' },
    });
  } catch (error) {
    debugLogger.debug(`git ${gitArguments.join(' ')} failed:`, error);
    return null;
  }
}

/** In each of them, git would look for changes as its settings say. */
export function stayOutOfSubmodules(gitArguments: readonly string[]): readonly string[] {
  const { subcommand } = readGitCall(gitArguments);
  return /^(?:diff|status)$/.test(gitArguments[subcommand] ?? '')
    ? gitArguments.toSpliced(subcommand + 1, 0, '--ignore-submodules=dirty')
    : gitArguments;
}

/** Whatever the user has set for his own eyes: programs read this. */
const READABLE_OUTPUT = [
  'core.quotepath=false',
  'color.ui=false',
  'color.diff=false',
  'color.status=false',
  'diff.noprefix=false',
  'diff.mnemonicPrefix=false',
].flatMap(setting => ['-c', setting]);

/**
 * Without the variables that would lead git to another repository, or to other settings, and without
 * the secrets of this system: a commit starts hooks, and those belong to the repository.
 */
export function gitEnv(base: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv {
  const kept = Object.entries(scrubChildEnvironment(base)).filter(
    ([name]) => !isCleared(name.toUpperCase()),
  );
  return { ...Object.fromEntries(kept), LC_ALL: 'C', LANG: 'C' };
}

export const GIT_TIMEOUT_MS = 10_000;
/** For what changes a repository, or talks with another one. */
export const GIT_WORK_TIMEOUT_MS = 10 * 60_000;
const MAX_OUTPUT_BYTES = 64 * 1_024 * 1_024;

function getStartOptions(
  directory: string,
  gitArguments: readonly string[],
  {
    env,
    variables,
    timeoutMs = GIT_TIMEOUT_MS,
    killSignal = 'SIGTERM',
    maxOutputBytes = MAX_OUTPUT_BYTES,
    mayFetchObjects = mayReachRemotes(gitArguments),
  }: GitOptions,
) {
  // What a partial clone lacks, git would fetch on its own: with the user's login, by whatever proxy the
  // repository names.
  const protocols = mayFetchObjects ? {} : { GIT_ALLOW_PROTOCOL: 'none' };
  return {
    cwd: directory,
    env: addVariables({ ...getQuietEnvironment(directory, env), ...protocols }, variables),
    timeout: timeoutMs,
    killSignal,
    maxBuffer: maxOutputBytes,
    windowsHide: true,
  };
}

/** Talking to others is what these are for, and those that write files need all of them. */
function mayReachRemotes(gitArguments: readonly string[]): boolean {
  const [subcommand = '', action] = gitArguments.slice(readGitCall(gitArguments).subcommand);
  return REACHING_REMOTES.test(subcommand) && action !== 'list';
}

const REACHING_REMOTES =
  /^(?:am|apply|checkout|cherry-pick|clone|fetch|ls-remote|merge|pull|push|read-tree|rebase|reset|restore|revert|stash|submodule|switch|worktree)$/;

/** Missing credentials must fail at once. The user's own options come first, so they win. */
function getQuietEnvironment(directory: string, base?: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const env = gitEnv(base);
  const switchedOff = {
    ...SWITCHED_OFF,
    // Hooks that are checked in would be those of the pull request.
    ...(findForeignTree(directory) && { 'core.hooksPath': devNull }),
  };
  const settings = Object.entries(switchedOff).flatMap(([name, value], index) => [
    [`GIT_CONFIG_KEY_${index}`, name],
    [`GIT_CONFIG_VALUE_${index}`, value],
  ]);
  return {
    ...env,
    GIT_TERMINAL_PROMPT: '0',
    GIT_SSH_COMMAND: `${env['GIT_SSH_COMMAND'] || 'ssh'} -oBatchMode=yes -oConnectTimeout=5`,
    GIT_CONFIG_COUNT: String(Object.keys(switchedOff).length),
    ...Object.fromEntries(settings),
  };
}

/** Both number their settings from 0, so those of the caller move behind the others. */
function addVariables(
  env: NodeJS.ProcessEnv,
  variables: Readonly<Record<string, string>> = {},
): NodeJS.ProcessEnv {
  const count = Number(env['GIT_CONFIG_COUNT']);
  const moved = Object.entries(variables).map(([name, value]) => {
    const [, kind, index] = /^(GIT_CONFIG_(?:KEY|VALUE)_)(\d+)$/.exec(name) ?? [];
    return [kind === undefined ? name : `${kind}${count + Number(index)}`, value];
  });
  const added = Number(variables['GIT_CONFIG_COUNT'] ?? 0);
  return { ...env, ...Object.fromEntries(moved), GIT_CONFIG_COUNT: String(count + added) };
}

/** Each would start a program that the repository may name. */
const SWITCHED_OFF = {
  'core.fsmonitor': 'false',
  'log.showSignature': 'false',
  // Submodules would show what has changed in them, each by programs of its own.
  'diff.submodule': 'short',
  'status.submoduleSummary': 'false',
} as const;

/** What `git rev-parse --local-env-vars` lists, and more. */
const GIT_ENV_VARS_TO_CLEAR: ReadonlySet<string> = new Set([
  'GIT_ALTERNATE_OBJECT_DIRECTORIES',
  'GIT_COMMON_DIR',
  'GIT_CONFIG',
  'GIT_DIR',
  'GIT_EXTERNAL_DIFF',
  'GIT_GRAFT_FILE',
  'GIT_IMPLICIT_WORK_TREE',
  'GIT_INDEX_FILE',
  'GIT_INTERNAL_SUPER_PREFIX',
  'GIT_NAMESPACE',
  'GIT_NO_REPLACE_OBJECTS',
  'GIT_OBJECT_DIRECTORY',
  'GIT_PREFIX',
  'GIT_REPLACE_REF_BASE',
  'GIT_SHALLOW_FILE',
  'GIT_WORK_TREE',
]);
const GIT_ENV_PREFIXES_TO_CLEAR = ['GIT_CONFIG_', 'GIT_TRACE'];

function isCleared(name: string): boolean {
  return (
    GIT_ENV_VARS_TO_CLEAR.has(name) ||
    GIT_ENV_PREFIXES_TO_CLEAR.some(prefix => name.startsWith(prefix))
  );
}

function startsForeignProgram(directory: string, gitArguments: readonly string[]): boolean {
  const programs = findRepositoryPrograms(directory, true);
  const readsFiles = gitArguments.some(argument => READING_FILES.has(argument));
  return programs.fetchingObjects || (programs.readingFiles && readsFiles);
}

/** The commands that compare the files with what git knows of them. */
const READING_FILES: ReadonlySet<string> = new Set(['status', 'diff', 'ls-files']);

const debugLogger = createDebugLogger('GIT');
