import { findPullRequestFolder, opensPullRequest } from '../../attribution/shellGitCommands.ts';
import type { Config } from '../../config/config.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getSidecarPath } from '../../sessions/store/sessionPaths.ts';
import type { ShellExecutionResult } from '../../shell/execution/executionTypes.ts';

/** Remembers the pull request that a finished command has opened, with the session. */
export async function notePullRequest(
  config: Pick<Config, 'getStorage' | 'getSessionId'>,
  command: string,
  directory: string,
  { output, exitCode }: Pick<ShellExecutionResult, 'output' | 'exitCode'>,
): Promise<void> {
  if (exitCode !== 0 || !opensPullRequest(command)) return;
  try {
    const [{ pullRequestKey }, { upsertSessionPr }] = await Promise.all([
      import('../../git/platforms/pullRequestKeys.ts'),
      import('../../git/platforms/sessionPullRequests.ts'),
    ]);
    const urls = output.match(/https?:\/\/[^\s"'<>]{1,500}\/pull\/\d+/g) ?? [];
    // Above its own address the program may print others.
    const url = urls.findLast(each => pullRequestKey(each)) ?? (await askForAddress());
    const key = url && pullRequestKey(url);
    if (!url || !key) return;
    const sidecar = getSidecarPath(config.getStorage(), 'pr', config.getSessionId());
    await upsertSessionPr(sidecar, { number: key.number, url, state: 'open', source: 'create' });
  } catch (error) {
    log.warn('A pull request could not be kept with the session:', error);
  }

  /** The line may have kept the address for itself, as in `url=$(gh pr create --fill)`. */
  async function askForAddress(): Promise<string | undefined> {
    const folder = findPullRequestFolder(command, directory);
    if (folder === undefined) return undefined;
    const { fetchCurrentBranchPullRequest } = await import('../../git/platforms/github.ts');
    const found = await fetchCurrentBranchPullRequest(folder);
    return found.status === 'pr' && found.state === 'open' ? found.url : undefined;
  }
}

const log = createDebugLogger('SHELL');
