/** Changes a repository for somebody who sees only the outcome. What fails leaves things as they were. */
import { existsSync } from 'node:fs';
import { mkdtemp, readFile, rename, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { readEntryStatus } from '../utils/files/fileStatus.ts';
import { readText } from '../utils/json/members.ts';
import { redactUrlCredentials } from '../utils/network/redactUrl.ts';
import { writeStderrLine } from '../utils/process/standardStreams.ts';
import { findFilesInTheWay, listComingFiles, type UpdateKind } from './filesInTheWay.ts';
import { findGitRoot } from './gitFolders.ts';
import { runGit2 } from './gitRunner.ts';
import { copyIndex } from './indexCopy.ts';
import { stageAll } from './stageAll.ts';
import { detectGitOperation } from './workingTreeStatus.ts';

export interface GitPullOptions {
  /** Asks all remotes what is new, and changes no file. */
  fetchOnly?: boolean;
  /** Puts the local changes away, and back on top afterwards. */
  stash?: boolean;
  /** Makes the branch what its upstream is. */
  force?: boolean;
  rebase?: boolean;
}

export interface GitPullResult {
  success: true;
  output: string;
}

/** A message for people, which says whether anything was changed. */
export class GitPullFailure extends Error {
  override readonly name = 'GitPullFailure';
  readonly code = 'pull_failed';
}

export async function gitPull(
  directory: string,
  { fetchOnly = false, stash = false, force = false, rebase }: GitPullOptions = {},
  env?: NodeJS.ProcessEnv,
): Promise<GitPullResult> {
  if (stash && force) throw new Error('stash and force are mutually exclusive');
  if (fetchOnly && (stash || force)) {
    throw new Error('fetchOnly cannot be combined with stash or force');
  }
  const run = async (...gitArguments: string[]): Promise<GitPullResult> => {
    const output = await runGit2(directory, gitArguments, env);
    return { success: true, output: output.trim() };
  };
  const pull = async () => {
    await refuseIgnoredInTheWay(directory, rebase, env);
    return run('pull', ...(rebase === undefined ? [] : [rebase ? '--rebase' : '--no-rebase']));
  };
  if (fetchOnly) return run('fetch', '--all', '--prune');
  if (force) return forceUpdate(directory, run, env);
  if (stash) return pullWithStash(directory, pull, env);
  const result = await pull();
  // Git puts local changes away by itself where the user wants that, and calls it a success when they don't fit.
  if (!(await runGit2(directory, ['ls-files', '--unmerged'], env))) return result;
  throw new GitPullFailure(
    'the branch was updated, but your local changes conflict with what is new: the files show both, and the entry labelled "autostash" in git stash list keeps yours',
  );
}

type Run = (...gitArguments: string[]) => Promise<GitPullResult>;

/** Files that git does not know stay. It would overwrite those that are in the way. */
async function forceUpdate(
  directory: string,
  run: Run,
  env: NodeJS.ProcessEnv | undefined,
): Promise<GitPullResult> {
  await validatedUpstream(directory, env);
  await refuseOperationInProgress(directory);
  await refuseHiddenChanges(directory, env);
  await run('fetch', '--prune');
  // It may be gone since.
  const upstream = await validatedUpstream(directory, env);
  await refuseUnknownInTheWay(directory, upstream, env, 'checkout');
  return run('reset', '--hard', upstream);
}

async function pullWithStash(
  directory: string,
  pull: () => Promise<GitPullResult>,
  env: NodeJS.ProcessEnv | undefined,
): Promise<GitPullResult> {
  await validatedUpstream(directory, env);
  const stashed = await pushAutoStash(directory, env);
  let result: GitPullResult;
  try {
    result = await pull();
  } catch (error) {
    const status = readExitStatus(error);
    await abortOwnPullState(directory, status, env);
    if (!stashed) throw error;
    const left = await restoreStash(directory, stashed, env);
    const fate = left ? `${STASH_KEPT}:` : 'your local changes are back in place:';
    throw new GitPullFailure(`the update failed; ${fate}\n${gitDetail(error)}`);
  }
  const left = stashed && (await restoreStash(directory, stashed, env));
  if (!left) return result;
  throw new GitPullFailure(
    `the branch was updated, but your local changes conflict with what is new; ${STASH_KEPT}:\n${left}`,
  );
}

/** Gives why it could not be done. The changes then stay in the stash, and the files as git had them. */
async function restoreStash(
  directory: string,
  stashId: string,
  env: NodeJS.ProcessEnv | undefined,
): Promise<string | undefined> {
  const before = await readStatus(directory, env);
  // What was staged can't always be staged again on top of the new commits.
  for (const how of [['--index'], []]) {
    try {
      await runGit2(directory, ['stash', 'apply', ...how, stashId], env);
      await dropStash(directory, stashId, env);
      return undefined;
    } catch (error) {
      const hasChangedFiles = (await readStatus(directory, env)) !== before;
      if (how.length > 0 && !hasChangedFiles) continue;
      // Nothing was there before, so all that is there now came out of the stash.
      if (hasChangedFiles && before === '') await undoHalfRestored(directory, stashId, env);
      return gitDetail(error);
    }
  }
  return undefined;
}

async function undoHalfRestored(
  directory: string,
  stashId: string,
  env: NodeJS.ProcessEnv | undefined,
): Promise<void> {
  await runGit2(directory, ['reset', '--hard'], env);
  const untracked = await runGit2(
    directory,
    ['ls-tree', '-r', '-z', '--name-only', '--full-tree', `${stashId}^3`],
    env,
  ).catch(() => '');
  const names = untracked.split('\0').filter(Boolean);
  if (names.length === 0) return;
  const root = findGitRoot(directory) ?? directory;
  const variables = { GIT_LITERAL_PATHSPECS: '1' };
  await runGit2(root, ['clean', '--force', '--quiet', '--', ...names], env, variables);
}

function readStatus(directory: string, env: NodeJS.ProcessEnv | undefined): Promise<string> {
  // The user's own git may be set to leave new files out.
  return runGit2(directory, ['status', '--porcelain', '--untracked-files=normal'], env);
}

/** Entries are known by their place only, and that may have changed: so it is looked up last. */
async function dropStash(
  directory: string,
  stashId: string,
  env: NodeJS.ProcessEnv | undefined,
): Promise<void> {
  const entries = await listStash(directory, env);
  const index = entries.findIndex(({ id }) => id === stashId);
  if (index >= 0) await runGit2(directory, ['stash', 'drop', `stash@{${index}}`], env);
}

/** The commit to which an update would lead. Asked before anything is changed. */
export async function validatedUpstream(
  directory: string,
  env?: NodeJS.ProcessEnv,
): Promise<string> {
  const upstream = await resolveCommit(directory, '@{upstream}', env);
  if (upstream) return upstream;
  const branch = await readGitAnswer(
    directory,
    ['symbolic-ref', '--quiet', '--short', 'HEAD'],
    env,
  );
  if (!branch) {
    throw new GitPullFailure(
      'cannot update: HEAD is detached; check out a branch from a terminal first',
    );
  }
  const query = ['for-each-ref', '--format=%(upstream)', `refs/heads/${branch}`];
  if (await readGitAnswer(directory, query, env)) {
    throw new GitPullFailure(
      'cannot update: the upstream branch no longer exists on the remote; nothing was changed',
    );
  }
  // Git says best what is missing.
  await runGit2(directory, ['rev-parse', '--abbrev-ref', '@{upstream}'], env);
  throw new GitPullFailure(
    'cannot update: the upstream branch could not be resolved; nothing was changed',
  );
}

/** Gives the id of the new entry; nothing when there was nothing to put away. */
export async function pushAutoStash(
  directory: string,
  env?: NodeJS.ProcessEnv,
): Promise<string | undefined> {
  const before = new Set((await listStash(directory, env)).map(({ id }) => id));
  await refuseOperationInProgress(directory);
  await refuseHiddenChanges(directory, env);
  try {
    await runGit2(
      directory,
      ['stash', 'push', '--include-untracked', '-m', AUTO_STASH_MESSAGE],
      env,
    );
  } catch (error) {
    throw new GitPullFailure(
      `cannot stash the local changes, so the update was not attempted:\n${gitDetail(error)}`,
    );
  }
  try {
    const created = (await listStash(directory, env)).filter(
      ({ id, subject }) => !before.has(id) && subject.endsWith(AUTO_STASH_MESSAGE),
    );
    return created.at(-1)?.id;
  } catch (error) {
    throw new GitPullFailure(
      `cannot identify the auto-stash entry, so the update was not attempted; your changes are in the entry labelled "${AUTO_STASH_MESSAGE}" in git stash list:\n${gitDetail(error)}`,
    );
  }
}

export const AUTO_STASH_MESSAGE = 'tarn-auto-stash';
const STASH_KEPT = `they are kept in the entry labelled "${AUTO_STASH_MESSAGE}" in git stash list`;

async function listStash(
  directory: string,
  env: NodeJS.ProcessEnv | undefined,
): Promise<Array<{ id: string; subject: string }>> {
  const output = await runGit2(directory, ['stash', 'list', '--format=%H %gs'], env);
  return output
    .split('\n')
    .filter(Boolean)
    .map(line => ({ id: line.slice(0, line.indexOf(' ')), subject: line }));
}

async function refuseOperationInProgress(directory: string): Promise<void> {
  const operation = await detectGitOperation(findGitRoot(directory) ?? directory);
  if (!operation || operation === 'bisect') return;
  throw new GitPullFailure(
    `cannot update: a ${operation} is in progress; finish or abort it first, nothing was changed`,
  );
}

/**
 * Where a user has told git to take a file for unchanged, it puts its own text in the place of his, and keeps
 * that nowhere.
 */
async function refuseHiddenChanges(
  directory: string,
  env: NodeJS.ProcessEnv | undefined,
): Promise<void> {
  const root = findGitRoot(directory) ?? directory;
  const list = async (...command: string[]) => {
    const output = await runGit2(root, command, env, { GIT_LITERAL_PATHSPECS: '1' });
    return output.split('\0').filter(Boolean);
  };
  const marked = (await list('ls-files', '-v', '-z')).filter(line => /^[a-z] /.test(line));
  if (marked.length === 0) return;
  const entries = await list('ls-files', '-s', '-z', '--', ...marked.map(line => line.slice(2)));
  // Regular files: "100644 <id> 0<tab>name".
  const files = entries.flatMap(entry => {
    const [, id, file = ''] = /^100\d+ (\w+) \d\t(.*)$/s.exec(entry) ?? [];
    return id && readEntryStatus(join(root, file))?.isFile() ? [{ id, file }] : [];
  });
  if (files.length === 0) return;
  const hashed = await runGit2(root, ['hash-object', '--', ...files.map(it => it.file)], env);
  const ids = hashed.trim().split('\n');
  const changed = files.filter(({ id }, index) => id !== ids[index]).map(it => it.file);
  if (changed.length === 0) return;
  throw new GitPullFailure(
    `cannot update: git takes these files for unchanged, and what you have written there would be lost: ${changed.join(', ')}; nothing was changed`,
  );
}

/** Git spares new files that are in the way, but no ignored ones, such as a `.env` of which there is no other copy. */
async function refuseIgnoredInTheWay(
  directory: string,
  rebase: boolean | undefined,
  env: NodeJS.ProcessEnv | undefined,
): Promise<void> {
  // What fails here also fails in the pull, which says why.
  await readGitAnswer(directory, ['fetch'], env);
  const upstream = await resolveCommit(directory, '@{upstream}', env);
  if (!upstream) return;
  const isRebase = rebase ?? (await isSetToRebase(directory, env));
  await refuseUnknownInTheWay(directory, upstream, env, isRebase ? 'rebase' : 'merge');
}

async function isSetToRebase(
  directory: string,
  env: NodeJS.ProcessEnv | undefined,
): Promise<boolean> {
  const read = (...query: string[]) => readGitAnswer(directory, query, env);
  const branch = await read('symbolic-ref', '--quiet', '--short', 'HEAD');
  const setting =
    (await read('config', `branch.${branch}.rebase`)) || (await read('config', 'pull.rebase'));
  return !/^(?:|false|no|off|0)$/i.test(setting);
}

async function refuseUnknownInTheWay(
  directory: string,
  upstream: string,
  env: NodeJS.ProcessEnv | undefined,
  kind: UpdateKind,
): Promise<void> {
  const root = findGitRoot(directory) ?? directory;
  const list = async (...command: string[]) => {
    const output = await runGit2(root, command, env, { GIT_LITERAL_PATHSPECS: '1' });
    return output.split('\0').filter(Boolean);
  };
  const coming = await listComingFiles(upstream, kind, list);
  // Merges and rebases refuse to replace the others by themselves.
  const onlyIgnored = kind !== 'checkout';
  const unknown = await findFilesInTheWay(root, coming, list, { onlyIgnored });
  if (unknown.length === 0) return;
  const names = unknown.length > 5 ? [...unknown.slice(0, 5), '…'] : unknown;
  throw new GitPullFailure(
    `cannot update: git does not know these files, and would overwrite them: ${names.join(', ')}; move them away first, no file was changed`,
  );
}

/** Ends the merge or rebase that a failed pull has left, and no other one. Never fails. */
export async function abortOwnPullState(
  directory: string,
  exitStatus: number | undefined,
  env?: NodeJS.ProcessEnv,
): Promise<void> {
  if (exitStatus !== 1) return;
  try {
    const names = ['MERGE_HEAD', 'rebase-merge', 'rebase-apply'];
    const query = ['rev-parse', ...names.flatMap(name => ['--git-path', name])];
    const paths = (await runGit2(directory, query, env)).trim().split('\n');
    const [mergeHead = '', ...rebases] = paths.map(path => resolve(directory, path));
    if (existsSync(mergeHead)) {
      const merged = (await readFile(mergeHead, 'utf8')).trim();
      if (merged === (await resolveCommit(directory, '@{upstream}', env))) {
        await runGit2(directory, ['merge', '--abort'], env);
      }
      return;
    }
    const rebase = rebases.find(existsSync);
    if (rebase === undefined) return;
    const branch = (await readFile(join(rebase, 'head-name'), 'utf8'))
      .trim()
      .replace(/^refs\/heads\//, '');
    const upstream = branch && (await resolveCommit(directory, `${branch}@{upstream}`, env));
    const onto = (await readFile(join(rebase, 'onto'), 'utf8')).trim();
    if (upstream && onto === upstream) await runGit2(directory, ['rebase', '--abort'], env);
  } catch {
    // The failure of the pull is what the user has to hear of.
  }
}

export interface GitCommitResult {
  sha: string;
  subject: string;
}

/**
 * With `all`, every change is staged before, but for repositories within: git would keep no file of them. A commit
 * that fails leaves the index as it was.
 */
export async function gitCommit(
  directory: string,
  message: string,
  { all = false }: { all?: boolean } = {},
  env?: NodeJS.ProcessEnv,
): Promise<GitCommitResult> {
  const root = findGitRoot(directory) ?? directory;
  const snapshot = all ? await snapshotIndex(directory, env) : undefined;
  try {
    if (all) await stageAll({ raw: words => runGit2(root, words, env) });
    await runGit2(directory, ['commit', '-m', message], env);
  } catch (error) {
    await snapshot
      ?.restore()
      .catch(failure => writeStderrLine(`git index rollback failed: ${failure}`));
    throw error;
  } finally {
    await snapshot?.discard();
  }
  // The commit is there, whether or not git can say more of it.
  const [sha, subject] = await Promise.all([
    readGitAnswer(directory, ['rev-parse', '--short', 'HEAD'], env),
    readGitAnswer(directory, ['log', '-1', '--format=%s'], env),
  ]);
  return { sha, subject: subject || (message.split('\n', 1)[0] ?? '') };
}

interface IndexSnapshot {
  restore(): Promise<void>;
  discard(): Promise<void>;
}

/**
 * A copy of the file, since a tree does not say which files are hidden from git: what a user keeps out of his
 * commits that way would be in the next one.
 */
async function snapshotIndex(
  directory: string,
  env: NodeJS.ProcessEnv | undefined,
): Promise<IndexSnapshot> {
  if (!(await readGitAnswer(directory, ['write-tree'], env))) {
    const unmerged = await readGitAnswer(directory, ['ls-files', '--unmerged'], env);
    throw new Error(
      unmerged
        ? 'cannot stage all changes: unresolved merge conflicts in the index'
        : 'cannot stage all changes: failed to snapshot index (write-tree failed)',
    );
  }
  const path = await runGit2(directory, ['rev-parse', '--git-path', 'index'], env);
  const index = resolve(directory, path.replace(/\n$/, ''));
  const folder = await mkdtemp(join(tmpdir(), 'tarn-index-'));
  const copy = join(folder, 'index');
  const isThere = existsSync(index);
  if (isThere) await copyIndex(index, copy);
  return {
    async restore() {
      if (!isThere) return void (await runGit2(directory, ['read-tree', '--empty'], env));
      // The name that keeps other git processes away meanwhile.
      await copyIndex(copy, `${index}.lock`);
      await rename(`${index}.lock`, index);
    },
    discard: () => rm(folder, { recursive: true, force: true }),
  };
}

/** What git had to say about its failure. */
export function gitDetail(error: unknown): string {
  const stdout = readText(error, 'stdout');
  const stderr = readText(error, 'stderr');
  if (stdout === undefined && stderr === undefined) {
    return error instanceof Error ? error.message : String(error);
  }
  return (
    [stdout, stderr].filter(Boolean).join('\n').trim() ||
    'git exited without diagnostic output; a stale lock file (e.g. .git/index.lock) or another git process is the usual cause'
  );
}

/** For people who may not know where the repository lies, nor how it signs in. */
export function redactGitMessage(text: string, directory: string): string {
  return redactUrlCredentials(text.replaceAll(directory, '.'));
}

async function resolveCommit(
  directory: string,
  revision: string,
  env: NodeJS.ProcessEnv | undefined,
): Promise<string> {
  return readGitAnswer(
    directory,
    ['rev-parse', '--verify', '--quiet', `${revision}^{commit}`],
    env,
  );
}

/** Empty when git fails. */
async function readGitAnswer(
  directory: string,
  gitArguments: readonly string[],
  env: NodeJS.ProcessEnv | undefined,
): Promise<string> {
  return (await runGit2(directory, gitArguments, env).catch(() => '')).trim();
}

function readExitStatus(error: unknown): number | undefined {
  const code = error instanceof Error && 'code' in error ? error.code : undefined;
  return typeof code === 'number' ? code : undefined;
}
