/**
 * Git for repositories and changes of strangers: nothing in the environment leads it elsewhere, and
 * no program starts that their files or settings name.
 */
import { devNull } from 'node:os';
import { readGitCall } from '../shell/lines/gitOptions.ts';
import { readMember } from '../utils/json/members.ts';
import { describeChildFailure } from '../utils/process/childFailure.ts';
import { type GitOptions, startGit, startGitForBytes, stayOutOfSubmodules } from './gitRunner.ts';
import { findRepositoryPrograms } from './repositoryPrograms.ts';

/** The environment without what redirects git, adds settings or names programs. */
export function sanitizedGitEnv(base: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv {
  const kept = Object.entries(base).filter(
    ([name]) => !REMOVED.has(name.toLowerCase()) && !/^git_config(?:_|$)/i.test(name),
  );
  return { ...Object.fromEntries(kept), GIT_NO_REPLACE_OBJECTS: '1' };
}

const REMOVED: ReadonlySet<string> = new Set([
  // Lead to another repository.
  'git_dir',
  'git_work_tree',
  'git_common_dir',
  'git_index_file',
  'git_object_directory',
  'git_alternate_object_directories',
  'git_namespace',
  'git_prefix',
  'git_shallow_file',
  'git_graft_file',
  'git_replace_ref_base',
  'git_ceiling_directories',
  'git_implicit_work_tree',
  'git_internal_super_prefix',
  'git_attr_source',
  // Start programs.
  'git_external_diff',
  'git_diff_opts',
  'git_exec_path',
  'git_template_dir',
  'git_pager',
  'git_editor',
  'git_sequence_editor',
  'git_ssh',
  'git_ssh_command',
  'git_askpass',
  'git_proxy_command',
  'git_alternate_refs_command',
  'ssh_askpass',
]);

/** Blanks the filter programs that these keys of a configuration name, such as `filter.lfs.smudge`. */
export function filterBlankEnv(keys: readonly string[]): Record<string, string> {
  const names = keys.flatMap(
    key => /^filter\.(.*)\.(?:smudge|clean|process)$/s.exec(key)?.[1] ?? [],
  );
  return toConfigVariables(
    [...new Set(names)].flatMap(name => [
      [`filter.${name}.clean`, ''],
      [`filter.${name}.smudge`, ''],
      [`filter.${name}.process`, ''],
      [`filter.${name}.required`, 'false'],
    ]),
  );
}

function toConfigVariables(settings: readonly (readonly string[])[]): Record<string, string> {
  if (settings.length === 0) return {};
  const numbered = settings.flatMap(([key = '', value = ''], index) => [
    [`GIT_CONFIG_KEY_${index}`, key],
    [`GIT_CONFIG_VALUE_${index}`, value],
  ]);
  return { GIT_CONFIG_COUNT: String(settings.length), ...Object.fromEntries(numbered) };
}

/** The keys of all settings that apply to a folder and name a filter program, the user's own included. */
export function listFilterKeys(directory: string): string[] {
  const query = ['config', '--null', '--name-only', '--get-regexp', FILTER_PROGRAMS];
  const { out } = gitProbe(directory, query);
  return [...new Set((out ?? '').split('\0').filter(Boolean))];
}

const FILTER_PROGRAMS = '^filter\\..*\\.(clean|smudge|process)$';

/**
 * For commands that read the user's files. His own filters stay where the repository names none, and where they
 * don't take their code from strangers.
 */
export function blankForeignFilters(directory: string, isTrusted = true): Record<string, string> {
  const isForeign = !isTrusted || FETCHED_TREE.test(directory);
  const hasPrograms = findRepositoryPrograms(directory, isForeign).readingFiles;
  return hasPrograms ? filterBlankEnv(listFilterKeys(directory)) : {};
}

/** Of a pull request: `.tarn/tmp/review-pr-7`, `.tarn/worktrees/pr-7`. */
const FETCHED_TREE = /[\\/]\.tarn[\\/](?:tmp[\\/]|worktrees[\\/]pr-\d)/i;

/** For all calls of the toolkit to a repository. */
export function gitOpts(variables: Readonly<Record<string, string>> = {}): GitOptions {
  return {
    env: sanitizedGitEnv(),
    variables: { GIT_NO_REPLACE_OBJECTS: '1', ...variables },
    timeoutMs: GIT_TIMEOUT_MS,
    maxOutputBytes: MAX_OUTPUT_BYTES,
  };
}

/** For talking to a remote, as a partial clone does at any time: the user's own ways to sign in count. */
export function fetchOpts(): GitOptions {
  return { env: process.env, timeoutMs: FETCH_TIMEOUT_MS, mayFetchObjects: true };
}

export interface GitProbe {
  out?: string;
  status?: number;
}

/** Asks a question and never fails. */
export function gitProbe(
  directory: string,
  gitArguments: readonly string[],
  options: GitOptions = {},
): GitProbe {
  try {
    const output = startStrictGit(directory, gitArguments, options).toString('utf8');
    return { out: output.replaceAll('\r\n', '\n').trim(), status: 0 };
  } catch (error) {
    const status = readMember(error, 'status');
    return typeof status === 'number' ? { status } : {};
  }
}

/** The output byte for byte. Fails with what git has said. */
export function readGit(
  directory: string,
  gitArguments: readonly string[],
  options: GitOptions & { input?: string | Uint8Array } = {},
): Buffer {
  try {
    return startStrictGit(directory, gitArguments, options);
  } catch (error) {
    throw describeFailure(error);
  }
}

/** What git prints with `-z`, such as paths. Nothing when it fails. */
export function listGit(
  directory: string,
  gitArguments: readonly string[],
  options: GitOptions & { input?: string } = {},
): string[] | undefined {
  try {
    return readGit(directory, gitArguments, options).toString('utf8').split('\0').filter(Boolean);
  } catch {
    return undefined;
  }
}

/** On one line: the cause would add the whole command and all that git has printed. */
function describeFailure(error: unknown): Error {
  return new Error(describeChildFailure(error, 'git'));
}

/** Changes a repository, without waiting for it in the way of others. */
export async function runStrictGit(
  directory: string,
  gitArguments: readonly string[],
  options: GitOptions = {},
): Promise<string> {
  try {
    const call = guardCall(directory, gitArguments, options);
    return await startGit(directory, call.gitArguments, call.options);
  } catch (error) {
    throw describeFailure(error);
  }
}

/**
 * What the user himself would see: also what `git replace` has put in the place of something else, such as an older
 * history that goes on where this one begins.
 */
export async function readAsUser(
  directory: string,
  gitArguments: readonly string[],
  options: GitOptions,
): Promise<string> {
  const call = guardCall(directory, gitArguments, options);
  const { GIT_NO_REPLACE_OBJECTS: _, ...variables } = call.options.variables ?? {};
  return startGit(directory, call.gitArguments, { ...call.options, variables });
}

/** Fails with git's own error, which has its exit status. */
export function startStrictGit(
  directory: string,
  gitArguments: readonly string[],
  options: GitOptions & { input?: string | Uint8Array } = {},
): Buffer {
  const call = guardCall(directory, gitArguments, options);
  return startGitForBytes(directory, call.gitArguments, call.options);
}

function guardCall<Options extends GitOptions>(
  directory: string,
  gitArguments: readonly string[],
  { variables, ...options }: Options,
) {
  // A test of the change may have made a repository in the place of a submodule, with filters of its own.
  const command = [...NO_HOOKS, '-c', 'submodule.recurse=false'];
  return {
    gitArguments: [...command, ...stayOutOfSubmodules(gitArguments)],
    options: {
      ...gitOpts({ ...blankReviewFilters(directory, gitArguments), ...variables }),
      ...options,
    },
  };
}

/** Trees of reviews are made without filters, so later commands need none either. */
function blankReviewFilters(
  directory: string,
  gitArguments: readonly string[],
): Record<string, string> {
  const subcommand = gitArguments[readGitCall(gitArguments).subcommand] ?? '';
  const isHarmless = !REVIEW_TREE.test(directory) || WITHOUT_FILTERS.test(subcommand);
  return isHarmless ? {} : filterBlankEnv(listFilterKeys(directory));
}

const REVIEW_TREE = /[\\/]\.tarn[\\/]tmp[\\/]/i;
const WITHOUT_FILTERS = /^(?:cat-file|config|init|ls-files|ls-tree|merge-base|rev-parse)$/;

export const NO_HOOKS = ['-c', `core.hooksPath=${devNull}`] as const;
const GIT_TIMEOUT_MS = 120_000;
const FETCH_TIMEOUT_MS = 10 * 60_000;
const MAX_OUTPUT_BYTES = 512 * 1_024 * 1_024;
