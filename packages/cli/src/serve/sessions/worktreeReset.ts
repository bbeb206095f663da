/*
 * Replaces a session by a fresh one in the same worktree, after putting the worktree back to its
 * start. The successor's id is derived from the old one, and progress is kept in two sidecars and
 * the worktree's marker, so a repeated request can tell which steps are done. Checks run before
 * and after the old session is closed; then the records and the worktree are changed in a fixed
 * order, and the new session is spawned last. The whole run holds both session ids in the archive
 * coordinator and the worktree's place in the queue.
 */
import { createHash } from 'node:crypto';
import { dirname } from 'node:path';
import type { SpawnedSession } from '@tarn-code/acp-bridge/bridge/sessions/newSession';
import { defineServeError, SessionBusyError } from '@tarn-code/acp-bridge/errors/serveErrors';
import {
  countWorktreeLosses,
  describeLosses,
  hasLosses,
} from '@tarn-code/core/git/worktrees/worktreeLosses';
import {
  readWorktreeSessionMarker,
  writeWorktreeSessionMarker,
} from '@tarn-code/core/git/worktrees/worktreeMarker';
import { resetWorktree } from '@tarn-code/core/git/worktrees/worktreeReset';
import {
  readWorktreeSession,
  type WorktreeSession,
  writeWorktreeSession,
} from '@tarn-code/core/sessions/sidecars/worktreeSession';
import { getRealPath } from '@tarn-code/core/utils/paths/paths';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { archiveCoordinator } from './archiveCoordinator.ts';
import type { SessionCall } from './sessionGuards.ts';
import { storedSessions } from './storedSessions.ts';
import { worktreeAllowedRoots, worktreeOwnership } from './worktreeOwnership.ts';
import {
  WorktreeResetInvalidStateError,
  WorktreeSessionSupersededError,
} from './worktreeSessionErrors.ts';

/**
 * Begins the task of a worktree anew: a new session without a word, in the same worktree, which is as at
 * its beginning. When it was cut off, the same request finishes it.
 */
export async function resetSessionWorktree(
  daemon: ServeDaemon,
  call: SessionCall,
  { discard }: { discard: boolean },
): Promise<SpawnedSession & { supersedes: string }> {
  const { runtime, sessionId, context, assertOpen } = call;
  const { bridge, workspaceCwd } = runtime;
  // A stranger resets nothing. A session that isn't live has no clients.
  if (bridge.hasSession(sessionId)) await bridge.updateSessionMetadata(sessionId, {}, context);
  const store = storedSessions(runtime);
  const sidecar = store.getWorktreeSessionPath(sessionId);
  const found = await readWorktreeSession(sidecar);
  if (!found) throw new NoWorktreeError(sessionId);
  // The recorded successor wins. Otherwise the derived id is the one an earlier, interrupted
  // attempt would have used as well.
  const newSessionId = found.supersededBy ?? deriveSuccessorId(sessionId);

  const run = async (): Promise<SpawnedSession & { supersedes: string }> => {
    // Read again, since another reset may have finished while this one waited for its turn.
    const worktree = (await readWorktreeSession(sidecar)) ?? found;
    const hasSuccessor =
      bridge.hasSession(newSessionId) || (await store.sessionExistsInAnyState(newSessionId));
    // Once the successor exists, the reset is complete, and a repeat must not wipe what has been
    // done there since.
    if (hasSuccessor) throw new WorktreeSessionSupersededError(sessionId, newSessionId);
    const item = await store.getSessionListItem(sessionId);
    // A recorded successor means the worktree has already been set back. Such a retry skips to the
    // spawn.
    if (worktree.supersededBy === undefined) {
      const assertNothingLost = async () => {
        // The successor is accepted as owner too, because a reset that was cut off may have handed
        // it the marker already.
        const owner = await assertResettable(workspaceCwd, worktree, [sessionId, newSessionId]);
        // Of a reset that was cut off, the work is half gone already: the user has agreed to that.
        if (!discard && owner !== newSessionId) await assertNoWork(sessionId, worktree);
      };
      // A refusal leaves the session open for its clients.
      await assertNothingLost();
      if (!(await bridge.closeIdleSession(sessionId, 'worktree_reset'))) {
        throw new SessionBusyError(sessionId);
      }
      // The agent may have written until then.
      await assertNothingLost();
      // Asked again right before the first write, as the steps above may have taken a while.
      assertOpen();
      const next = store.getWorktreeSessionPath(newSessionId);
      // Written before the marker, so that whoever finds the new owner there also finds
      // `supersedes` in its sidecar. `assertNotSuperseded` recognizes an interrupted reset by
      // that.
      await writeWorktreeSession(next, { ...worktree, supersedes: sessionId });
      // Must precede the reset: with the successor as owner, a retry no longer counts losses in a
      // half-reset worktree and refuses because of them.
      await writeWorktreeSessionMarker(worktree.worktreePath, newSessionId);
      await resetWorktree(worktree);
      // Comes after the reset, because this entry makes a retry skip it. Written earlier, a
      // failure in `resetWorktree` would leave the worktree half reset for good.
      await writeWorktreeSession(sidecar, { ...worktree, supersededBy: newSessionId });
      bridge.markSessionCatalogChanged();
    }
    assertOpen();
    // If this fails, the records stay. The next request finds `supersededBy`, sees no such session
    // and tries the spawn again with the same id.
    const session = await bridge.spawnOrAttach({
      workspaceCwd,
      sessionId: newSessionId,
      clientId: context.clientId,
      sourceType: item?.sourceType,
      sourceId: item?.sourceId,
    });
    return { ...session, supersedes: sessionId };
  };
  // Both ids are taken first, then the queue of the worktree. `found` is used for its path here;
  // `run` reads the sidecar anew.
  return archiveCoordinator(daemon).runExclusiveMany([sessionId, newSessionId], () =>
    worktreeOwnership(daemon).runReset(sessionId, found.worktreePath, run),
  );
}

/** Always the same, so that a second attempt goes on with what the first one has left. */
function deriveSuccessorId(sessionId: string): string {
  // Shapes the hash as a version 4 UUID of 8-4-4-4-12 digits. The digits at positions 12 and 16
  // are replaced by `4` and `8`, the version and the variant, which is why the slices skip them.
  const hex = createHash('sha256').update(`worktree reset ${sessionId}`).digest('hex');
  const parts = [hex.slice(0, 8), hex.slice(8, 12), `4${hex.slice(13, 16)}`];
  return [...parts, `8${hex.slice(17, 20)}`, hex.slice(20, 32)].join('-');
}

/** Gives the owner that the worktree names. */
async function assertResettable(
  workspaceCwd: string,
  { worktreePath, originalCwd, originalHeadCommit, worktreeBranch }: WorktreeSession,
  owners: readonly string[],
): Promise<string | null> {
  // Null stands for a worktree without a marker and is accepted like an own one.
  const owner = await readWorktreeSessionMarker(worktreePath);
  const roots = await worktreeAllowedRoots(workspaceCwd, originalCwd);
  const isOwn = owner === null || owners.includes(owner);
  // Real paths on both sides, so a symbolic link can't pass off a folder elsewhere as a worktree.
  // The parent must be a root itself: `<root>/a` passes, `<root>/a/b` and the root don't.
  const isInPlace = roots.map(getRealPath).includes(dirname(getRealPath(worktreePath)));
  // A commit must be a full hash, 40 digits for SHA-1 and 64 for SHA-256, not a name such as
  // `HEAD`. A branch with a leading dash could be taken for an option by git.
  const isKnown = /^[0-9a-f]{40,64}$/.test(originalHeadCommit) && !worktreeBranch.startsWith('-');
  if (isOwn && isInPlace && isKnown) return owner;
  throw new WorktreeResetInvalidStateError(owners[0] ?? '');
}

/**
 * Refuses with a description of what would be lost, so the user can decide whether to repeat the
 * request with `discard`.
 */
async function assertNoWork(sessionId: string, worktree: WorktreeSession): Promise<void> {
  const losses = await countWorktreeLosses(worktree);
  if (hasLosses(losses)) throw new WorktreeHasWorkError(sessionId, describeLosses(losses));
}

class WorktreeHasWorkError extends defineServeError(
  { name: 'WorktreeHasWorkError', status: 409, code: 'worktree_has_work' },
  (sessionId: string, losses: string) => ({
    message: `The worktree has ${losses}. Send \`discard\` to give that up.`,
    fields: { sessionId },
  }),
) {}

class NoWorktreeError extends defineServeError(
  { name: 'NoWorktreeError', status: 409, code: 'no_worktree' },
  (sessionId: string) => ({
    message: 'The session has no worktree of its own.',
    fields: { sessionId },
  }),
) {}
