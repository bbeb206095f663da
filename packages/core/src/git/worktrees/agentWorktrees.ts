/** The worktrees that a session has made or entered: only there may an agent be sent to work. */
import { keepForWindow } from '../../config/sessionState.ts';
import {
  canonicalizeWorkspacePath,
  isResolvedPathWithinDirectory,
} from '../../utils/paths/paths.ts';

export function registerAgentWorktree(config: object, path: string): void {
  worktreesOf(config).add(canonicalizeWorkspacePath(path));
}

export function unregisterAgentWorktree(config: object, path: string): void {
  worktreesOf(config).delete(canonicalizeWorkspacePath(path));
}

/** Also for folders inside of one. */
export function isRegisteredWorktree(config: object, path: string): boolean {
  const folder = canonicalizeWorkspacePath(path);
  return [...worktreesOf(config)].some(root => isResolvedPathWithinDirectory(folder, root));
}

const worktreesOf = keepForWindow(() => new Set<string>());
