/*
 * Brings one commit of a repository into a folder, or asks the remote which commit a ref means at
 * present. Either way, `getAddress` first turns a GitHub source into its https form, and `getRef`
 * checks the ref before git sees it. Without a ref, the HEAD of the remote is meant.
 */
import { mkdir } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { fetchWithGit } from '../../git/fetchWithGit.ts';
import { redactUrlCredentials } from '../../utils/network/redactUrl.ts';
import { parseGitHubRepo } from './sourceForms.ts';

/** Brings one version without its history. Gives the commit. */
export async function cloneRepository(
  source: string,
  ref: string | undefined,
  destination: string,
): Promise<string> {
  await mkdir(destination, { recursive: true });
  const address = getAddress(source);
  await fetchWithGit(destination, ['init', '--quiet', '--template=']);
  await fetchWithGit(destination, ['fetch', '--depth=1', '--no-tags', '--', address, getRef(ref)]);
  await fetchWithGit(destination, ['checkout', '--quiet', '--detach', 'FETCH_HEAD']);
  return (await fetchWithGit(destination, ['rev-parse', 'HEAD'])).trim();
}

/** The commit that an install would bring now. */
export async function findRemoteCommit(source: string, ref: string | undefined): Promise<string> {
  const wanted = getRef(ref);
  // A full hash already names the commit, so the remote isn't asked whether it has it.
  if (/^[0-9a-f]{40,64}$/.test(wanted)) return wanted;
  // For an annotated tag `v1`, the line ending in `v1^{}` has the commit and the other one only
  // the tag object. A branch has no such line, so `lines[0]` counts.
  const lines = (
    await fetchWithGit(tmpdir(), ['ls-remote', '--', getAddress(source), wanted, `${wanted}^{}`])
  )
    .trim()
    .split('\n')
    .filter(Boolean);
  // Of a tag that has a message, the commit comes last.
  const line = lines.find(it => it.endsWith('^{}')) ?? lines[0];
  const [commit] = line?.split('\t') ?? [];
  if (commit) return commit;
  throw new Error(`${redactUrlCredentials(source)} has no "${wanted}".`);
}

function getAddress(source: string): string {
  const repository = parseGitHubRepo(source);
  return repository ? `https://github.com/${repository.owner}/${repository.repo}.git` : source;
}

function getRef(ref = 'HEAD'): string {
  // A leading dash is refused, since git could take `-x` for an option.
  if (/^[\w.][\w./+-]*$/.test(ref)) return ref;
  throw new Error(`"${ref}" is no branch, tag or commit.`);
}
