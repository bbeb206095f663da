/*
 * Runs resets of one worktree in sequence and tells callers when a session can't be used because
 * of a reset. A reset enters its session in a set and its worktree path in a map of promise
 * chains, and leaves both when it ends. For a later request, `assertNotSuperseded` works from disk
 * alone: it compares the session's sidecar with the marker in the worktree and tells a finished
 * reset from one that was cut off. The allowed roots bound where a worktree may lie if it is to be
 * reset.
 */
import { isAbsolute, join } from 'node:path';
import { SessionResetPendingError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { GitWorktreeService } from '@tarn-code/core/git/worktrees/gitWorktreeService';
import { readWorktreeSessionMarker } from '@tarn-code/core/git/worktrees/worktreeMarker';
import { USER_WORKTREES_FOLDER } from '@tarn-code/core/git/worktrees/worktreeNames';
import { readWorktreeSession } from '@tarn-code/core/sessions/sidecars/worktreeSession';
import type { SessionService } from '@tarn-code/core/sessions/store/sessionService';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { hostedService } from '../services/hostedService.ts';
import {
  WorktreeResetInterruptedError,
  WorktreeSessionSupersededError,
} from './worktreeSessionErrors.ts';

/** Work on worktrees: one thing after the other on each of them. */
export const worktreeOwnership = hostedService(
  'work on worktrees',
  (_daemon: ServeDaemon) => new WorktreeOwnership(),
);

/**
 * Both collections live in memory, so they order work within this process; what must outlast it is
 * in the sidecars and the marker.
 */
export class WorktreeOwnership {
  /**
   * By worktree path, the end of the last work queued there. These promises never reject.
   */
  private readonly tails = new Map<string, Promise<unknown>>();
  private readonly resetting = new Set<string>();

  /** The session takes no prompts meanwhile. */
  async runReset<Result>(
    sessionId: string,
    worktreePath: string,
    reset: () => Promise<Result>,
  ): Promise<Result> {
    // Added before the wait, so the session is already barred while its reset is still queued
    // behind another.
    this.resetting.add(sessionId);
    const before = this.tails.get(worktreePath) ?? Promise.resolve();
    const result = before.then(reset);
    // The caller gets the failure through `result`; the tail swallows it, or one failed reset
    // would make every later one on this path fail too.
    const tail = result.catch(() => {});
    this.tails.set(worktreePath, tail);
    try {
      return await result;
    } finally {
      this.resetting.delete(sessionId);
      // A later reset may have put its own tail here by now. Deleting that one would let a third
      // reset start beside the second.
      if (this.tails.get(worktreePath) === tail) this.tails.delete(worktreePath);
    }
  }

  assertNotResetting(sessionId: string): void {
    if (this.resetting.has(sessionId)) throw new SessionResetPendingError(sessionId);
  }
}

/** Whoever asks for a session whose task was begun anew is sent to the one that goes on there. */
export async function assertNotSuperseded(
  store: SessionService,
  sessionId: string,
  isLive: (sessionId: string) => boolean,
): Promise<void> {
  // A sidecar that can't be read counts as no worktree, so the session stays usable.
  const worktree = await readWorktreeSession(store.getWorktreeSessionPath(sessionId)).catch(
    () => null,
  );
  if (!worktree) return;
  const { supersededBy, worktreePath } = worktree;
  if (supersededBy !== undefined) {
    // The successor is recorded before it is spawned. If it is neither live nor stored, the reset
    // stopped in between and there is no session to send the client to.
    const isThere = isLive(supersededBy) || (await store.sessionExistsInAnyState(supersededBy));
    if (isThere) throw new WorktreeSessionSupersededError(sessionId, supersededBy);
    throw new WorktreeResetInterruptedError(sessionId);
  }
  // The sidecar names no successor, but the marker changes hands earlier than that entry is
  // written. A foreign owner whose own sidecar says it supersedes this session therefore means a
  // reset cut off halfway.
  const owner = await readWorktreeSessionMarker(worktreePath);
  if (owner === null || owner === sessionId) return;
  const other = await readWorktreeSession(store.getWorktreeSessionPath(owner)).catch(() => null);
  if (other?.supersedes === sessionId) throw new WorktreeResetInterruptedError(sessionId);
}

/** The folders in which the worktrees of sessions lie. Nothing elsewhere is ever set back. */
export async function worktreeAllowedRoots(
  workspaceCwd: string,
  originalCwd: string,
): Promise<string[]> {
  // A set, since both bases, or a base and its repository's top, are often the same folder.
  const roots = new Set<string>();
  for (const base of [workspaceCwd, originalCwd].filter(isAbsolute)) {
    roots.add(join(base, USER_WORKTREES_FOLDER));
    // A base may lie below the top of its repository: for `/repo/pkg` the folders under
    // `/repo/pkg` and under `/repo` both count. Without a repository the base's own folder
    // remains.
    const top = await new GitWorktreeService(base).getRepoTopLevel().catch(() => null);
    if (top !== null) roots.add(join(top, USER_WORKTREES_FOLDER));
  }
  return [...roots];
}
