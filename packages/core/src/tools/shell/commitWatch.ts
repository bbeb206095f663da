import { getGitHead, getGitHeadSync, runGitCount } from '../../git/gitHead.ts';
import { recordSessionCommit } from '../../git/sessionCommits.ts';
import { parseShellSegment } from '../../shell/commands/commandSplitting.ts';
import {
  commandArguments,
  getCommandSegments,
  normalizeExecutableName,
  unwrapExecutionPrefixes,
} from '../../shell/commands/commandWrappers.ts';

/**
 * Call it right before a command starts, and what it gives when the command has ended: a commit that
 * the command made is then known as the agent's own.
 */
export function watchForCommit(command: string, directory: string): () => Promise<void> {
  if (!getCommandSegments(command).some(isGitCommit)) return async () => {};
  const before = getGitHeadSync(directory);
  const startedAt = Math.floor(Date.now() / 1000);
  return async () => {
    const after = await getGitHead(directory);
    if (!after || after === before) return;
    // A checkout moves HEAD too, to a commit that may be somebody else's.
    const query = ['rev-list', '--count', '--no-walk', `--since=${startedAt}`, after];
    if ((await runGitCount(directory, query)) > 0) recordSessionCommit(after);
  };
}

export function isGitCommit(segment: string): boolean {
  const words = unwrapExecutionPrefixes(parseShellSegment(segment) ?? []);
  if (normalizeExecutableName(words[0] ?? '') !== 'git') return false;
  return commandArguments(words, GIT_OPTIONS_WITH_VALUE)[0] === 'commit';
}

const GIT_OPTIONS_WITH_VALUE: ReadonlySet<string> = new Set([
  '-C',
  '-c',
  '--git-dir',
  '--work-tree',
  '--namespace',
  '--exec-path',
  '--config-env',
]);
