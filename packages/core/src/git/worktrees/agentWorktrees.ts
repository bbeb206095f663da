/** The worktrees that a session has made or entered: only there may an agent be sent to work. */
import { keepForWindow } from '../../config/sessionState.ts';
import {
  canonicalizeWorkspacePath,
  isResolvedPathWithinDirectory,
} from '../../utils/paths/paths.ts';
import { type LeaseHolder, listOwnLeases } from './reviewLeases.ts';

export function registerAgentWorktree(config: object, path: string): void {
  worktreesOf(config).add(canonicalizeWorkspacePath(path));
}

export function unregisterAgentWorktree(config: object, path: string): void {
  worktreesOf(config).delete(canonicalizeWorkspacePath(path));
}

/** Also for folders inside of one, and for the tree of a change that the session reviews. */
export function isRegisteredWorktree(config: LeaseHolder, path: string): boolean {
  const folder = canonicalizeWorkspacePath(path);
  const isInside = (root: string) => isResolvedPathWithinDirectory(folder, root);
  if ([...worktreesOf(config)].some(isInside)) return true;
  return listOwnLeases(config).some(it => isInside(canonicalizeWorkspacePath(it.worktreePath)));
}

const worktreesOf = keepForWindow(() => new Set<string>());
