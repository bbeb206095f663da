/** Git in one folder, for work of this program that takes several steps. */
import { getRealPath } from '../utils/paths/paths.ts';
import { splitPieces } from './diffParser.ts';
import { runGit2 } from './gitRunner.ts';
import { NO_HOOKS } from './strictGit.ts';
import { type GitEntryCounts, parseStatusEntries } from './workingTreeStatus.ts';

export interface GitClient {
  readonly folder: string;
  /** The output of any command. Fails when git does. */
  raw(gitArguments: readonly string[], variables?: Record<string, string>): Promise<string>;
  /** Whether the folder is the top of a repository. */
  isRoot(): Promise<boolean>;
  status(): Promise<GitEntryCounts>;
}

export function createGitClient(folder: string): GitClient {
  const raw: GitClient['raw'] = (gitArguments, variables) =>
    // A model can ask for a worktree at any time, and the user is not asked whether hooks may run for it.
    runGit2(folder, [...NO_HOOKS, ...gitArguments], undefined, variables);
  return {
    folder,
    raw,
    async isRoot() {
      const top = await raw(['rev-parse', '--show-toplevel']);
      return getRealPath(top.replace(/\n$/, '')) === getRealPath(folder);
    },
    async status() {
      // The user's own git may be set to leave new files out.
      const command = [
        '--no-optional-locks',
        'status',
        '--porcelain=v1',
        '-z',
        '--untracked-files=normal',
        // What is changed within them is counted by itself, whatever the repository wants to see of it.
        '--ignore-submodules=dirty',
      ];
      return parseStatusEntries(splitPieces(await raw(command)));
    },
  };
}
