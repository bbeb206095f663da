import { existsSync, statSync } from 'node:fs';
import path from 'node:path';
import { resolveGitDirFromRoot } from '../../git/gitFolders.ts';
import { tryGit } from '../../git/gitProbe.ts';

/** What git knows of a folder. Nothing, instead of an empty list, when git has failed. */
export type GitListing = readonly string[] | undefined;

export interface GitListings {
  tracked: GitListing;
  untracked: GitListing;
  deleted: GitListing;
}

/** All by one git: starting three takes longer than most lists. */
export async function listWorkingTree(
  gitRoot: string,
  relativeToGitRoot: string,
  useGitignore: boolean,
): Promise<GitListings | undefined> {
  const kinds = ['-t', '--cached', '--deleted', '--others'];
  if (useGitignore) kinds.push('--exclude-standard');
  const rows = await listFiles(gitRoot, relativeToGitRoot, kinds);
  if (!rows) return undefined;
  // "? new.ts", "R deleted.ts"; a deleted file stands among the tracked ones, too: "H deleted.ts".
  const listings = { tracked: [] as string[], untracked: [] as string[], deleted: [] as string[] };
  for (const row of rows) {
    const kind = row[0] === '?' ? 'untracked' : row[0] === 'R' ? 'deleted' : 'tracked';
    listings[kind].push(row.slice(2));
  }
  return listings;
}

export function listUntrackedFiles(
  gitRoot: string,
  relativeToGitRoot: string,
  useGitignore: boolean,
): Promise<GitListing> {
  const kinds = useGitignore ? ['--others', '--exclude-standard'] : ['--others'];
  return listFiles(gitRoot, relativeToGitRoot, kinds);
}

export function listDeletedTrackedFiles(
  gitRoot: string,
  relativeToGitRoot: string,
): Promise<GitListing> {
  return listIndex(gitRoot, relativeToGitRoot, ['--deleted']);
}

export function listTrackedFiles(gitRoot: string, relativeToGitRoot: string): Promise<GitListing> {
  return listIndex(gitRoot, relativeToGitRoot, ['--cached', '--deduplicate']);
}

/** A new repository has no index yet, and looking is quicker than starting git. */
async function listIndex(...listing: Parameters<typeof listFiles>): Promise<GitListing> {
  const folder = resolveGitDirFromRoot(listing[0]);
  // It names a place that must not be looked at.
  if (folder === undefined) return undefined;
  return existsSync(path.join(folder, 'index')) ? listFiles(...listing) : [];
}

async function listFiles(
  gitRoot: string,
  relativeToGitRoot: string,
  kinds: readonly string[],
): Promise<GitListing> {
  const folder = relativeToGitRoot === '' || relativeToGitRoot === '.' ? [] : [relativeToGitRoot];
  const output = await tryGit(
    gitRoot,
    ['--literal-pathspecs', 'ls-files', '-z', ...kinds, ...folder],
    'SIGKILL',
    GIT_TIMEOUT_MS,
  );
  return output?.split('\0').filter(Boolean);
}

const GIT_TIMEOUT_MS = 10_000;

/**
 * When the list of tracked files was last written, as every checkout and commit does. Nothing
 * outside of git.
 */
export function readGitRootMtimeMs(gitRoot: string | undefined): number | undefined {
  if (gitRoot === undefined) return undefined;
  const gitPath = path.join(gitRoot, '.git');
  const status = statSync(gitPath, { throwIfNoEntry: false });
  if (!status) return undefined;
  const folder = resolveGitDirFromRoot(gitRoot);
  const index = folder && statSync(path.join(folder, 'index'), { throwIfNoEntry: false });
  return (index || status).mtimeMs;
}
