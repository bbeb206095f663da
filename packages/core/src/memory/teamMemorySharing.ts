import { join, resolve } from 'node:path';
import { TARN_DIR } from '../config/storage/homeFolder.ts';
import { isGitIgnored } from '../git/gitProbe.ts';
import { findProjectRoot } from './contextFiles/contextFilePaths.ts';

/** Tells a user whose team memory would never reach the team. */
export async function getTeamMemoryShareabilityWarning(
  projectRoot: string,
): Promise<string | undefined> {
  const gitRoot = await findProjectRoot(projectRoot);
  const teamRoot = join(gitRoot ?? resolve(projectRoot), TARN_DIR, 'team-memory');
  if (!gitRoot) {
    return `Team memory is enabled, but ${teamRoot} is not inside a git repository, so saved memories stay local and are not shared with collaborators.`;
  }
  // An ignore rule may except the index, or only the index.
  const isIgnored = ['MEMORY.md', 'feedback.md'].some(name =>
    isGitIgnored(gitRoot, join(teamRoot, name)),
  );
  if (!isIgnored) return undefined;
  return `Team memory is enabled, but ${teamRoot} is git-ignored, so saved memories are not shared. If your .gitignore excludes '.tarn/' (directory form), change it to '.tarn/*' and re-include '.tarn/team-memory/' (and its contents, e.g. '!.tarn/team-memory/**').`;
}
