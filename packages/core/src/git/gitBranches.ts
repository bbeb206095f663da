/** The branches of a repository: which there are, and how one is checked out, made and sent. */
import { runGit2 } from './gitRunner.ts';
import { parseRecentBranches } from './refNames.ts';

export interface GitBranches {
  /** Those with the newest commit first. */
  local: string[];
  /** With the name of the remote in front. */
  remote: string[];
  tags: string[];
  /** The ones that were checked out last, newest first. */
  recent: string[];
  /** The branch, or the short id of the commit that is checked out. */
  head: string;
  detached: boolean;
}

/** Fails with what git says. */
export async function fetchGitBranches(
  directory: string,
  env?: NodeJS.ProcessEnv,
): Promise<GitBranches> {
  const list = async (folder: string, depth: number, sort: string) => {
    const format = `--format=%(refname:lstrip=${depth})%00%(symref)`;
    const output = await runGit2(
      directory,
      ['for-each-ref', `--sort=${sort}`, format, folder],
      env,
    );
    const rows = output.split('\n').map(line => line.split('\0'));
    // `origin/HEAD` is another name of a branch that is listed, too.
    return rows.flatMap(([name, target]) => (name && !target ? [name] : []));
  };
  const [local, remote, tags, head] = await Promise.all([
    list('refs/heads', 2, '-committerdate'),
    list('refs/remotes', 2, 'refname'),
    list('refs/tags', 2, '-version:refname'),
    readCheckedOut(directory, env),
  ]);
  const reflog = ['log', '--walk-reflogs', '--max-count=500', '--format=%gs', 'HEAD', '--'];
  // Before the first commit there is none.
  const subjects = await runGit2(directory, reflog, env).catch(() => '');
  const known = new Set(local);
  const recent = parseRecentBranches(subjects, head.branch ?? undefined);
  return {
    local,
    remote,
    tags,
    recent: recent.filter(name => known.has(name)),
    head: head.branch ?? head.sha ?? '',
    detached: head.branch === null,
  };
}

export interface GitCheckedOut {
  /** Null when a commit is checked out. */
  branch: string | null;
  /** Its short id. Null before the first commit. */
  sha: string | null;
}

/** A name that only one remote has becomes a branch of its own. */
export async function gitCheckout(
  directory: string,
  ref: string,
  env?: NodeJS.ProcessEnv,
): Promise<GitCheckedOut> {
  // The dashes keep a file of the same name from being taken back to its last state. An ignored file, such as `.env`,
  // may have no other copy.
  await runGit2(directory, ['checkout', '--no-overwrite-ignore', ref, '--'], env);
  return readCheckedOut(directory, env);
}

/** Makes a branch and checks it out. Where the second fails, there is no new branch. */
export async function gitCreateBranch(
  directory: string,
  name: string,
  startPoint?: string,
  env?: NodeJS.ProcessEnv,
): Promise<GitCheckedOut> {
  // Without the flag, a branch that starts at `origin/main` would later be sent there.
  const start = startPoint ? [startPoint] : [];
  const command = ['checkout', '--no-overwrite-ignore', '--no-track', '-b', name, ...start, '--'];
  await runGit2(directory, command, env);
  return readCheckedOut(directory, env);
}

export interface GitPushOptions {
  /** For the first push of a branch. */
  setUpstream?: boolean;
  /** Replaces what the remote has, unless somebody has added to it since the last look. */
  force?: boolean;
}

export interface GitPushResult {
  success: true;
  output: string;
}

export async function gitPush(
  directory: string,
  { setUpstream = false, force = false }: GitPushOptions = {},
  env?: NodeJS.ProcessEnv,
): Promise<GitPushResult> {
  const { branch } = await readCheckedOut(directory, env);
  if (branch === null) {
    throw new Error('cannot push: detached HEAD; check out a branch or create one first');
  }
  const target = setUpstream
    ? ['--set-upstream', await findRemote(directory, branch, env), branch]
    : [];
  const flags = ['--porcelain', ...(force ? ['--force-with-lease'] : [])];
  const output = await runGit2(directory, ['push', ...flags, ...target], env);
  return { success: true, output: output.trim() };
}

/** The branch's own, the one for pushes, or the only one. */
async function findRemote(
  directory: string,
  branch: string,
  env: NodeJS.ProcessEnv | undefined,
): Promise<string> {
  for (const setting of [
    `branch.${branch}.pushRemote`,
    'remote.pushDefault',
    `branch.${branch}.remote`,
  ]) {
    const remote = await readGitAnswer(directory, ['config', '--get', setting], env);
    // A branch may follow another one of the same repository.
    if (remote && remote !== '.') return remote;
  }
  const remotes = (await readGitAnswer(directory, ['remote'], env)).split('\n');
  return remotes.length === 1 && remotes[0] ? remotes[0] : 'origin';
}

async function readCheckedOut(
  directory: string,
  env: NodeJS.ProcessEnv | undefined,
): Promise<GitCheckedOut> {
  // Fails outside of a repository, with git's own words.
  await runGit2(directory, ['rev-parse', '--git-dir'], env);
  const [branch, sha] = await Promise.all([
    readGitAnswer(directory, ['symbolic-ref', '--quiet', '--short', 'HEAD'], env),
    readGitAnswer(directory, ['rev-parse', '--verify', '--quiet', '--short', 'HEAD'], env),
  ]);
  return { branch: branch || null, sha: sha || null };
}

/** Empty when git has no answer. */
async function readGitAnswer(
  directory: string,
  gitArguments: readonly string[],
  env: NodeJS.ProcessEnv | undefined,
): Promise<string> {
  return (await runGit2(directory, gitArguments, env).catch(() => '')).trim();
}
