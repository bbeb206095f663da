import { gitCommitContext, isAmendCommit } from '../../attribution/shellGitCommands.ts';
import { getGitHead, getGitHeadSync, runGitCount } from '../../git/gitHead.ts';
import { recordSessionCommit } from '../../git/sessionCommits.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';

/**
 * Call it right before a command starts, and what it gives when the command has ended: a commit that
 * the command made is then known as the agent's own, and says how much of it the agent has written.
 */
export function watchForCommit(
  command: string,
  directory: string,
  { writesNote }: { writesNote: boolean },
): () => Promise<void> {
  const { hasCommit, attributableInCwd } = gitCommitContext(command, directory);
  if (!hasCommit) return async () => {};
  const before = getGitHeadSync(directory);
  const startedAt = Math.floor(Date.now() / 1000);
  return async () => {
    const after = await getGitHead(directory);
    if (!after || after === before) return;
    // A checkout moves HEAD too, to a commit that another person may have made.
    const query = ['rev-list', '--count', '--no-walk', `--since=${startedAt}`, after];
    if ((await runGitCount(directory, query)) === 0) return;
    recordSessionCommit(after);
    if (!attributableInCwd || !writesNote) return;
    try {
      const { attributeCommit } = await import('../../attribution/commitNote.ts');
      await attributeCommit(
        directory,
        after,
        isAmendCommit(command, directory) ? before : undefined,
      );
    } catch (error) {
      // The commit is as good without it.
      log.warn('The share in a commit could not be noted:', error);
    }
  };
}

const log = createDebugLogger('SHELL');
