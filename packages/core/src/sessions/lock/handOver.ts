// How an owner takes its record away from the lock, or puts a sealed one in its place.
import { open, rm } from 'node:fs/promises';
import { installExclusively } from '../../utils/files/fileLock.ts';
import { removeExactRecord } from './lockFiles.ts';
import type { ActiveLockRecord, SealedLockRecord, SealedTranscriptProof } from './lockRecord.ts';
import {
  getRetiredPath,
  getTransitionClaimPath,
  linkClaimedPrimary,
  removeClaimedPrimary,
  removeTransitionClaimAfterFailure,
  rollbackExactTransition,
  takeTransitionClaim,
} from './transitionClaim.ts';

/** After it, the claim is still there: the caller releases it, as often as that takes. */
export async function removeLock(lockPath: string, record: ActiveLockRecord): Promise<void> {
  // The lock is compared by its exact text, so this has to give the same bytes that
  // `installLockRecord` wrote. A record rebuilt with its keys in another order would count as
  // somebody else's.
  const text = JSON.stringify(record);
  const claimPath = getTransitionClaimPath(lockPath);
  await underClaim(lockPath, record, () =>
    removeClaimedPrimary(lockPath, text, record.session_id, claimPath, text),
  );
}

/** As `removeLock`, but the next writer finds what the transcript has to look like. */
export async function sealLock(
  lockPath: string,
  record: ActiveLockRecord,
  transcript: SealedTranscriptProof,
): Promise<void> {
  const sealed: SealedLockRecord = {
    ...record,
    state: 'sealed',
    sealed_at: new Date().toISOString(),
    transcript,
  };
  const sealPath = `${lockPath}.${record.owner_id}.tmp`;
  try {
    // Written before the claim is taken, so that a full disk ends the hand-over while the lock is
    // still untouched.
    await writeDurably(sealPath, JSON.stringify(sealed));
    await underClaim(lockPath, record, () => replace(lockPath, record, sealPath, sealed));
  } finally {
    await rm(sealPath, { force: true }).catch(() => {});
  }
}

async function underClaim(
  lockPath: string,
  record: ActiveLockRecord,
  transition: () => Promise<void>,
): Promise<void> {
  const text = JSON.stringify(record);
  const claimPath = getTransitionClaimPath(lockPath);
  // Stays outside the `try`: a claim that could not be taken may be another process's, and the
  // clean-up below must not run for it.
  await takeTransitionClaim(claimPath, record);
  try {
    await transition();
  } catch (error) {
    await removeTransitionClaimAfterFailure(lockPath, text, claimPath, text);
    throw error;
  }
}

async function replace(
  lockPath: string,
  record: ActiveLockRecord,
  sealPath: string,
  sealed: SealedLockRecord,
): Promise<void> {
  const text = JSON.stringify(record);
  const sealedText = JSON.stringify(sealed);
  const retiredPath = getRetiredPath(lockPath, record.owner_id);
  const claim = [record.session_id, getTransitionClaimPath(lockPath), text] as const;
  // The old record gets a second name before it loses the first, so the rollback has something to
  // put back when linking the sealed record fails.
  await installExclusively(lockPath, retiredPath);
  try {
    await removeClaimedPrimary(lockPath, text, ...claim);
    try {
      await linkClaimedPrimary(lockPath, sealPath, sealedText, ...claim);
    } catch (error) {
      await rollbackExactTransition(lockPath, sealedText, retiredPath, text, ...claim);
      throw error;
    }
  } finally {
    // Runs after success and failure alike. An error here is dropped, so it neither turns a
    // finished seal into a failure nor hides the error that ended the transition.
    await removeExactRecord(retiredPath, text).catch(() => {});
  }
}

async function writeDurably(path: string, text: string): Promise<void> {
  const file = await open(path, 'wx', 0o600);
  try {
    await file.writeFile(text);
    // The bytes reach the disk before the file gets the lock's name; otherwise a power cut could
    // leave that name on an empty record.
    await file.sync();
  } finally {
    await file.close();
  }
}
