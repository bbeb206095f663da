import { keepForWindow } from '../../config/sessionState.ts';
import type { WorktreeSession } from '../../sessions/sidecars/worktreeSession.ts';

/** The worktree in which the window works. Nothing while it works in the user's own checkout. */
export function getActiveWorktree(config: object): WorktreeSession | undefined {
  return activeOf(config).worktree;
}

export function setActiveWorktree(config: object, worktree: WorktreeSession | undefined): void {
  activeOf(config).worktree = worktree;
}

const activeOf = keepForWindow<{ worktree: WorktreeSession | undefined }>(() => ({
  worktree: undefined,
}));
