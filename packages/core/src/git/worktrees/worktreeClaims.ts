/** A worktree belongs to one session at a time. */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Storage } from '../../config/storage/storage.ts';
import { getSessionLockPath, inspectLock } from '../../sessions/lock/lockFiles.ts';
import { deriveSessionName, listLiveSessions } from '../../sessions/sidecars/sessionRegistry.ts';
import { withFileLock } from '../../utils/files/fileLock.ts';
import { WorktreeError } from './projectWorktrees.ts';

interface ClaimingSession {
  readonly storage: Storage;
  getSessionId(): string;
}

export async function assertOwnerIsGone(
  session: ClaimingSession,
  owner: string | null,
  slug: string,
): Promise<void> {
  if (owner === null || owner === session.getSessionId()) return;
  const live = await findLiveSession(owner);
  if (!live && !(await isWritten(session.storage.getRuntimeBaseDir(), owner))) return;
  const name = live?.name ?? deriveSessionName(session.storage.getProjectRoot(), owner);
  throw new WorktreeError(
    `The session "${name}" (${owner}) works in the worktree "${slug}" at the moment. Choose another name, or end that session first.`,
  );
}

/**
 * Several sessions may want the same one at the same time. A session that is only starting can't be seen
 * by the others yet, so they have to wait until it can.
 */
export function claimWorktree<Result>(
  session: ClaimingSession,
  path: string,
  enter: () => Promise<Result>,
): Promise<Result> {
  return new Promise((resolve, reject) => {
    const claim = withFileLock(path, async () => {
      resolve(await enter());
      const endsAt = performance.now() + MAX_START_MS;
      while (performance.now() < endsAt && !(await isKnown(session))) {
        await sleep(START_POLL_MS, undefined, { ref: false });
      }
    });
    claim.catch(reject);
  });
}

/** Shorter than others wait for a lock. */
const MAX_START_MS = 8_000;
const START_POLL_MS = 50;

async function isKnown(session: ClaimingSession): Promise<boolean> {
  return isSessionAlive(session.storage.getRuntimeBaseDir(), session.getSessionId());
}

/** Whether some process on this machine has the session open. */
export async function isSessionAlive(runtimeBaseDir: string, sessionId: string): Promise<boolean> {
  return (await findLiveSession(sessionId)) !== undefined || isWritten(runtimeBaseDir, sessionId);
}

async function findLiveSession(sessionId: string) {
  const live = await listLiveSessions().catch(() => []);
  return live.find(session => session.sessionId === sessionId);
}

/** Runs without a screen are in no list, but hold the lock of their transcript. */
async function isWritten(runtimeBaseDir: string, sessionId: string): Promise<boolean> {
  try {
    const lock = getSessionLockPath(runtimeBaseDir, sessionId);
    return (await inspectLock(lock, sessionId)).state === 'live';
  } catch {
    return false;
  }
}
