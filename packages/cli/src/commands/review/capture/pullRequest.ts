/** Which pull request is meant, and through which remote it is reached. */

import { gitEnv } from '@tarn-code/core/git/gitRunner';
import { isDovaCanonicalHost } from '@tarn-code/core/git/platforms/platformHosts';
import { pullRequestKey } from '@tarn-code/core/git/platforms/pullRequestKeys';
import { findPullRequestRemote } from '@tarn-code/core/git/platforms/pullRequestRemotes';
import { readTarget } from '../lib/reviewArguments.ts';
import { ArgumentError } from '../lib/stepArguments.ts';
import { assertHost, assertOwnerRepo } from '../lib/validators.ts';

/**
 * Turns a number or an address into the repository, host and remote from which a pull request is
 * fetched. An address or a given repository sets what is expected; then a remote is looked up, and
 * its web page must agree with that before a place is returned. For a bare number without a
 * repository only the wanted host, if there is one, is compared.
 */
export interface PullRequestPlace {
  number: number;
  ownerRepo: string;
  host: string;
  remote: string;
}

export async function findPullRequest(
  root: string,
  reference: string | undefined,
  wanted: { repo?: string | undefined; host?: string | undefined },
): Promise<PullRequestPlace> {
  const target = reference === undefined ? undefined : readTarget(reference);
  // A missing reference ends here too, since its target is undefined.
  if (target?.type !== 'pr-number' && target?.type !== 'pr-url') {
    throw new ArgumentError('name a pull request by its number or address');
  }
  const { number } = target;
  if (wanted.host !== undefined) assertHost(wanted.host);
  const named = readNamed(target.type === 'pr-url' ? target.url : undefined, wanted);
  const isDova = named !== undefined && isDovaCanonicalHost(named.host, gitEnv());
  if (named) assertOwnerRepo(named.ownerRepo, isDova ? 'dova' : 'github');
  // Merge requests of Dova belong to the repository from which the user has cloned.
  const address =
    named && !isDova ? `https://${named.host}/${named.ownerRepo}/pull/${number}` : `${number}`;
  const remote = await findPullRequestRemote(root, address);
  const page = remote?.webUrl === undefined ? undefined : new URL(remote.webUrl);
  // The path of the page begins with a slash: `/team/app` becomes `team/app`.
  const ownerRepo = page?.pathname.slice(1);
  // Owner and repository are compared without regard to case, the host exactly.
  const isMeant = named
    ? page?.host === named.host && ownerRepo?.toLowerCase() === named.ownerRepo.toLowerCase()
    : wanted.host === undefined || page?.host === wanted.host;
  if (!remote || !page || !ownerRepo || !isMeant) {
    const place = named
      ? ` ${named.ownerRepo} on ${named.host}`
      : ` ${wanted.host ?? 'a code platform'}`;
    throw new Error(
      `no remote of this checkout leads to${place}, so the pull request ${number} can't be fetched. Start the review in a clone of its repository.`,
    );
  }
  return { number, ownerRepo, host: page.host, remote: remote.name };
}

function readNamed(
  url: string | undefined,
  { repo, host }: { repo?: string | undefined; host?: string | undefined },
): { ownerRepo: string; host: string } | undefined {
  // An address names its own repository and host, so those given as options do not replace them.
  if (url !== undefined) {
    const { host: ownHost, pathname } = new URL(url);
    const isPullRequest = pullRequestKey(url) !== undefined;
    // Everything from here on is cut off: `/team/app/pull/7` leaves `/team/app`, and
    // `/team/sub/app/-/merge_requests/7` leaves `/team/sub/app`.
    const end = isPullRequest ? /\/pull\/.*/ : /\/(?:-\/)?merge_requests?\/.*/;
    return { ownerRepo: pathname.replace(end, '').slice(1), host: ownHost.replace(/^www\./, '') };
  }
  return repo === undefined ? undefined : { ownerRepo: repo, host: host ?? 'github.com' };
}
