import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { createDebugLogger } from '../log/debugLogger.ts';
import { findGitFolders, getCommonFolder } from './gitFolders.ts';
import { GIT_TIMEOUT_MS, type GitReadOptions, startGit, startGitSync } from './gitRunner.ts';
import { getCachedGitBranch } from './repository.ts';
import { findRepositoryPrograms } from './repositoryPrograms.ts';

export interface PushTarget {
  remote: string;
  mergeRef: string;
}

/** The output, or nothing when git fails. */
export async function tryGit(
  workingDirectory: string,
  gitArguments: readonly string[],
  killSignal?: NodeJS.Signals,
  timeoutMs = GIT_TIMEOUT_MS,
): Promise<string | undefined> {
  try {
    return await startGit(workingDirectory, ['--no-optional-locks', ...gitArguments], {
      ...(killSignal && { killSignal }),
      timeoutMs,
    });
  } catch {
    debugLogger.debug(`git ${gitArguments[0]} failed`);
    return undefined;
  }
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
  try {
    startGitSync(workTree, ['--no-optional-locks', 'check-ignore', '-q', '--', probe], {
      // What an installation ignores everywhere is no wish of the team.
      variables: { GIT_CONFIG_NOSYSTEM: '1' },
      timeoutMs,
    });
    return true;
  } catch {
    return false;
  }
}

/** What the model is told of a repository when a session starts; nothing outside of one. */
export async function readGitOverview(
  directory: string,
  { isTrusted = false }: GitReadOptions = {},
): Promise<string | undefined> {
  // Starting a process takes longer than looking.
  const folders = findGitFolders(directory);
  if (folders.length === 0) return undefined;
  const branch = getCachedGitBranch(directory);
  const isNew = folders.every(({ path }) => hasNoCommit(path, branch));
  const programs = findRepositoryPrograms(directory, !isTrusted);
  const ask = async (...gitArguments: string[]) =>
    programs.fetchingObjects || (programs.readingFiles && gitArguments[0] === 'status')
      ? undefined
      : tryGit(directory, gitArguments, 'SIGTERM', OVERVIEW_TIMEOUT_MS);
  const [status, subjects] = await Promise.all([
    // Within submodules, git would follow the settings of each.
    ask('status', '--short', '--ignore-submodules=dirty'),
    // Checking signatures would start a program that the repository may name.
    isNew ? undefined : ask('log', '-5', '--no-show-signature', '--format=%h %s'),
  ]);
  if (branch === undefined && status === undefined && subjects === undefined) return undefined;
  return [
    'Git status when the session started. It is not kept up to date.',
    `Current branch: ${branch ?? '(none: a commit is checked out)'}`,
    ...describeOpenOperation(directory),
    `Status:\n${cutStatus(status)}`,
    `Recent commits:\n${subjects?.trim() || '(none)'}`,
  ].join('\n\n');
}

/** True before the first commit of a branch in a new repository, where git could only fail. */
function hasNoCommit(gitFolder: string, branch: string | undefined): boolean {
  const common = getCommonFolder(gitFolder);
  const places = [`refs/heads/${branch}`, 'packed-refs', 'reftable'];
  return branch !== undefined && !places.some(name => existsSync(join(common, name)));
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

const IGNORE_TEST_TIMEOUT_MS = 2_000;
const OVERVIEW_TIMEOUT_MS = 2_000;
const MAX_STATUS_CHARS = 2_000;

function cutStatus(status: string | undefined): string {
  if (status === undefined) return '(unknown)';
  const text = status.trimEnd();
  if (text.length <= MAX_STATUS_CHARS) return text || '(clean)';
  const kept = text.slice(0, text.lastIndexOf('\n', MAX_STATUS_CHARS));
  return `${kept}\n... (more; run "git status" to see all)`;
}

const debugLogger = createDebugLogger('GIT');
