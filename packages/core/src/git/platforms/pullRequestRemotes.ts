/** The remote at which a pull request can be fetched. */
import { runGit2 } from '../gitRunner.ts';
import { pullRequestKey } from './pullRequestKeys.ts';
import { normalizeRemoteToWebUrl, repoKeyFromWebUrl } from './remoteUrls.ts';

export interface PullRequestRemote {
  name: string;
  /** The page of its repository, if it has one. */
  webUrl?: string;
}

/** An address names its repository. A number alone means that from which the user has cloned. */
export async function findPullRequestRemote(
  root: string,
  reference: string,
): Promise<PullRequestRemote | undefined> {
  const remotes = await listRemotes(root);
  const wanted = pullRequestKey(reference.trim());
  if (wanted) {
    return remotes.find(({ webUrl }) => webUrl && repoKeyFromWebUrl(webUrl) === wanted.repo);
  }
  return remotes.find(({ name }) => name === 'origin') ?? remotes[0];
}

async function listRemotes(root: string): Promise<PullRequestRemote[]> {
  // As the user has written them: what git makes of an address may be a way around a wall.
  const query = ['config', '--null', '--get-regexp', '^remote\\..*\\.url$'];
  const output = await runGit2(root, query).catch(() => '');
  return output
    .split('\0')
    .filter(Boolean)
    .map(entry => {
      const [key = '', url = ''] = entry.split('\n');
      const webUrl = normalizeRemoteToWebUrl(url);
      return { name: key.slice('remote.'.length, -'.url'.length), ...(webUrl && { webUrl }) };
    });
}
