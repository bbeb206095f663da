import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import {
  findGitRoot,
  getCommonFolder,
  resolveGitDirFromRoot,
} from '@tarn-code/core/git/gitFolders';

/**
 * One change at a time for a repository and all its worktrees. A second one is refused and never waits: a
 * commit may run hooks for minutes, its client gives up and asks again, and both would be made.
 */
export async function changeRepository<Result>(
  folder: string,
  name: string,
  change: () => Promise<Result>,
): Promise<Result> {
  const key = findRepository(folder);
  const running = runningChanges.get(key);
  if (running) throw new GitBusyError(running.name, Date.now() - running.since);
  runningChanges.set(key, { name, since: Date.now() });
  try {
    return await change();
  } finally {
    runningChanges.delete(key);
  }
}

const runningChanges = new Map<string, { name: string; since: number }>();

class GitBusyError extends ServeError {
  override readonly name = 'GitBusyError';

  constructor(running: string, ageMs: number) {
    const seconds = Math.round(ageMs / 1_000);
    const message = `git ${running} has been running in this repository for ${seconds} seconds. Try again when it has ended.`;
    super(message, { status: 409, code: 'git_busy', fields: { running, message } });
  }
}

function findRepository(folder: string): string {
  const root = findGitRoot(folder);
  const gitFolder = root && resolveGitDirFromRoot(root);
  return gitFolder ? getCommonFolder(gitFolder) : folder;
}
