import { mkdir } from 'node:fs/promises';
import { devNull, tmpdir } from 'node:os';
import { runGit2 } from '../../git/gitRunner.ts';
import { scrubChildEnvironment } from '../../runtime/envKeys.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { readText } from '../../utils/json/members.ts';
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
  await git(destination, 'init', '--quiet', '--template=');
  await git(destination, 'fetch', '--depth=1', '--no-tags', '--', address, getRef(ref));
  await git(destination, 'checkout', '--quiet', '--detach', 'FETCH_HEAD');
  return (await git(destination, 'rev-parse', 'HEAD')).trim();
}

/** The commit that an install would bring now. */
export async function findRemoteCommit(source: string, ref: string | undefined): Promise<string> {
  const wanted = getRef(ref);
  if (/^[0-9a-f]{40,64}$/.test(wanted)) return wanted;
  const lines = (await git(tmpdir(), 'ls-remote', '--', getAddress(source), wanted, `${wanted}^{}`))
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
  if (/^[\w.][\w./+-]*$/.test(ref)) return ref;
  throw new Error(`"${ref}" is no branch, tag or commit.`);
}

/** Nothing that is fetched may start a program here, or bring in files of this machine. */
async function git(folder: string, ...gitArguments: string[]): Promise<string> {
  const settings = [
    'protocol.file.allow=never',
    'protocol.ext.allow=never',
    `core.hooksPath=${devNull}`,
    'submodule.recurse=false',
    'fetch.recurseSubmodules=no',
    ...(process.env['GITHUB_TOKEN'] ? GITHUB_CREDENTIAL : []),
  ].flatMap(setting => ['-c', setting]);
  try {
    return await runGit2(
      folder,
      [...settings, ...gitArguments],
      scrubChildEnvironment(process.env),
    );
  } catch (error) {
    const said = readText(error, 'stderr')?.trim() || getErrorMessage(error);
    throw new Error(redactUrlCredentials(`git ${gitArguments[0]} failed: ${said}`));
  }
}

/**
 * For private repositories: git asks for the token when GitHub wants to know who is there. It stands in
 * no list of processes, and the user's own helpers are left out, since they would store it for good.
 */
export const GITHUB_CREDENTIAL: readonly string[] = [
  'credential.https://github.com.helper=',
  'credential.https://github.com.helper=!f() { test "$1" = get && printf "username=%s\\npassword=\\n" "$GITHUB_TOKEN"; }; f',
];
