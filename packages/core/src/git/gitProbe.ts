/**
 * Questions to git that the program asks by itself. A repository's own settings can name a program
 * to run, so every call switches that off; it takes no locks, asks for no password and ends by
 * itself.
 */
import { execFile, spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { createDebugLogger } from '../log/debugLogger.ts';
import { findGitFolders } from './gitFolders.ts';
import { getCachedGitBranch } from './repository.ts';
import { findRepositoryPrograms } from './repositoryPrograms.ts';

export interface PushTarget {
  remote: string;
  mergeRef: string;
}

/** For every git that this program starts on its own. */
export const UNASKED_GIT_OPTIONS = ['--no-optional-locks', '-c', 'core.fsmonitor=false'] as const;

/** The output, or nothing when git fails. */
export function tryGit(
  workingDirectory: string,
  gitArguments: readonly string[],
  killSignal: NodeJS.Signals = 'SIGTERM',
  timeoutMs = RUNNER_TIMEOUT_MS,
): Promise<string | undefined> {
  return new Promise(resolve => {
    const options = {
      cwd: workingDirectory,
      encoding: 'utf8',
      env: getQuietEnvironment(),
      killSignal,
      timeout: timeoutMs,
      maxBuffer: MAX_OUTPUT_BYTES,
      windowsHide: true,
    } as const;
    execFile('git', [...UNASKED_GIT_OPTIONS, ...gitArguments], options, (error, output) => {
      if (error) debugLogger.debug(`git ${gitArguments[0]} failed`);
      resolve(error ? undefined : output);
    });
  });
}

/** Where `git push` would send a branch. */
export async function resolvePushTarget(
  gitRoot: string,
  branch: string,
): Promise<PushTarget | undefined> {
  const [remote, mergeRef] = await Promise.all(
    ['remote', 'merge'].map(async key => {
      const value = await tryGit(gitRoot, ['config', '--get', `branch.${branch}.${key}`]);
      return value?.trim();
    }),
  );
  return remote && mergeRef ? { remote, mergeRef } : undefined;
}

/** Blocks until git has answered. Without an answer, the path counts as not ignored. */
export function isGitIgnored(
  workTree: string,
  path: string,
  timeoutMs = IGNORE_TEST_TIMEOUT_MS,
): boolean {
  // A colon at the start would make a pattern of it.
  const probe = path.startsWith(':') ? `./${path}` : path;
  const environment = Object.entries(process.env).filter(([name]) => !name.startsWith('GIT_'));
  const { status } = spawnSync(
    'git',
    [...UNASKED_GIT_OPTIONS, '-C', workTree, 'check-ignore', '-q', '--', probe],
    {
      env: { ...Object.fromEntries(environment), GIT_CONFIG_NOSYSTEM: '1' },
      stdio: 'ignore',
      timeout: timeoutMs,
      windowsHide: true,
    },
  );
  return status === 0;
}

/** What the model is told of a repository when a session starts; nothing outside of one. */
export async function readGitOverview(directory: string): Promise<string | undefined> {
  const programs = findRepositoryPrograms(directory);
  const ask = async (...gitArguments: string[]) =>
    programs.fetchingObjects || (programs.readingFiles && gitArguments[0] === 'status')
      ? undefined
      : tryGit(directory, gitArguments, 'SIGTERM', OVERVIEW_TIMEOUT_MS);
  const [status, subjects] = await Promise.all([
    ask('status', '--short'),
    // Checking signatures would start a program that the repository may name.
    ask('log', '-5', '--no-show-signature', '--format=%h %s'),
  ]);
  const branch = getCachedGitBranch(directory);
  if (branch === undefined && status === undefined && subjects === undefined) return undefined;
  return [
    'Git status when the session started. It is not kept up to date.',
    `Current branch: ${branch ?? '(none: a commit is checked out)'}`,
    ...describeOpenOperation(directory),
    `Status:\n${cutStatus(status)}`,
    `Recent commits:\n${subjects?.trim() || '(none)'}`,
  ].join('\n\n');
}

/** Whoever commits in the middle of one should know it. */
function describeOpenOperation(directory: string): string[] {
  const [folder] = findGitFolders(directory);
  const open = OPEN_OPERATIONS.find(([file]) => folder && existsSync(join(folder.path, file)));
  return open ? [`In progress: ${open[1]}`] : [];
}

const OPEN_OPERATIONS = [
  ['rebase-merge', 'a rebase'],
  ['rebase-apply', 'a rebase, or patches of git am'],
  ['MERGE_HEAD', 'a merge'],
  ['CHERRY_PICK_HEAD', 'a cherry-pick'],
  ['REVERT_HEAD', 'a revert'],
] as const;

const RUNNER_TIMEOUT_MS = 10_000;
const IGNORE_TEST_TIMEOUT_MS = 2_000;
const OVERVIEW_TIMEOUT_MS = 2_000;
const MAX_STATUS_CHARS = 2_000;
const MAX_OUTPUT_BYTES = 64 * 1_024 * 1_024;

function cutStatus(status: string | undefined): string {
  if (status === undefined) return '(unknown)';
  const text = status.trimEnd();
  if (text.length <= MAX_STATUS_CHARS) return text || '(clean)';
  const kept = text.slice(0, text.lastIndexOf('\n', MAX_STATUS_CHARS));
  return `${kept}\n... (more; run "git status" to see all)`;
}

/** Missing credentials must fail at once. The user's own options come first, so they win. */
function getQuietEnvironment(): NodeJS.ProcessEnv {
  const ssh = process.env['GIT_SSH_COMMAND'] || 'ssh';
  return {
    ...process.env,
    GIT_TERMINAL_PROMPT: '0',
    GIT_SSH_COMMAND: `${ssh} -oBatchMode=yes -oConnectTimeout=5`,
  };
}

const debugLogger = createDebugLogger('GIT');
