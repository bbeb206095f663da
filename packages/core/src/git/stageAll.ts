import type { GitClient } from './gitClient.ts';
import { listInnerRepositories } from './worktrees/unseenChanges.ts';

/** Stages all files from the client's folder on. */
export async function stageAll(
  client: Pick<GitClient, 'raw'>,
  variables: Record<string, string> = {},
): Promise<void> {
  // Of a repository within, git would stage no file, and it fails for one without a commit.
  const inner = await listInnerRepositories(client);
  const left = inner.map(path => `:(exclude,literal)${path.replace(/\/$/, '')}`);
  const stage = (...options: string[]) =>
    client.raw(['add', '-A', ...options, '--', '.', ...left], variables);
  const query = ['config', '--type=bool', '--get', 'core.sparseCheckout'];
  const isSparse = (await client.raw(query).catch(() => '')).trim() === 'true';
  // What is written outside of the folders that are checked out is work, too. Before 2.34, git staged it anyway,
  // and did not know the option.
  if (isSparse) await stage('--sparse').catch(() => stage());
  else await stage();
}
