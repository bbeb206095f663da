// An owner replaces or removes its record in several steps, between which the lock's name is free for
// a moment. The claim beside the lock tells others that it isn't: who installs a record meanwhile (a
// "candidate") finds the claim and withdraws.
import { unlink } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { installExclusively } from '../../utils/files/fileLock.ts';
import {
  assertPathMissing,
  encodeOwnerId,
  inspectExactRecord,
  installLockRecord,
  readRecordText,
  removeExactRecord,
} from './lockFiles.ts';
import { type ActiveLockRecord, LOCK_SCHEMA_VERSION, parseLockRecord } from './lockRecord.ts';
import {
  createUnavailableError,
  SessionWriterLostError,
  SessionWriterUnavailableError,
} from './writerErrors.ts';

/** The claim holds the owner's own record, so that others can tell whether the claimant still runs. */
export async function takeTransitionClaim(
  claimPath: string,
  record: ActiveLockRecord,
): Promise<void> {
  // Left by an earlier attempt of this owner.
  if (inspectExactRecord(claimPath, JSON.stringify(record)).state === 'exact') return;
  await assertPathMissing(claimPath);
  if (!(await installLockRecord(claimPath, record))) {
    throw createUnavailableError('Session writer transition claim already exists');
  }
}

export function getTransitionClaimPath(lockPath: string): string {
  return `${lockPath}.claim`;
}

/** Where an owner's record waits while something else takes its place. */
export function getRetiredPath(lockPath: string, ownerId: string): string {
  return `${lockPath}.released.${encodeOwnerId(ownerId)}`;
}

export type ClaimedPrimaryState =
  { state: 'source' | 'candidate' | 'other' | 'missing' } | { state: 'unknown'; cause: unknown };

export function inspectClaimedPrimary(
  lockPath: string,
  sourceText: string,
  sessionId: string,
): ClaimedPrimaryState {
  const found = readRecordText(lockPath);
  if (found.state !== 'text') return found;
  if (found.text === sourceText) return { state: 'source' };
  // Where hard links are missing, a candidate's record is seen while it is being written.
  if (isUnfinished(found.text)) return { state: 'candidate' };
  const record = parseLockRecord(found.text);
  const isCandidate =
    record?.schema_version === LOCK_SCHEMA_VERSION &&
    record.state === 'active' &&
    record.session_id === sessionId;
  return { state: isCandidate ? 'candidate' : 'other' };
}

function isUnfinished(text: string): boolean {
  return text === '' || (text.startsWith('{') && !text.endsWith('}'));
}

/** Gives a finished record the name of the lock. */
export async function linkClaimedPrimary(
  lockPath: string,
  sourcePath: string,
  sourceText: string,
  sessionId: string,
  claimPath: string,
  claimText: string,
): Promise<void> {
  for (let waits = 1; ; waits++) {
    assertClaimHeld(claimPath, claimText);
    let failure: { error: unknown } | undefined;
    try {
      if (await installExclusively(sourcePath, lockPath)) return;
    } catch (error) {
      failure = { error };
    }
    const found = inspectClaimedPrimary(lockPath, sourceText, sessionId);
    if (found.state === 'source') return;
    if (found.state === 'other') throw new SessionWriterLostError();
    if (found.state === 'unknown') throw createUnavailableError(failure?.error ?? found.cause);
    if (found.state === 'missing' && failure) throw createUnavailableError(failure.error);
    // Without a failure, a missing record is that of a candidate who has just withdrawn.
    if (found.state === 'candidate') await waitForOther(waits);
  }
}

export async function removeClaimedPrimary(
  lockPath: string,
  sourceText: string,
  sessionId: string,
  claimPath: string,
  claimText: string,
): Promise<void> {
  for (let waits = 1; ; waits++) {
    assertClaimHeld(claimPath, claimText);
    let found = inspectClaimedPrimary(lockPath, sourceText, sessionId);
    let failure: unknown;
    if (found.state === 'source') {
      try {
        return await unlink(lockPath);
      } catch (error) {
        failure = error;
        found = inspectClaimedPrimary(lockPath, sourceText, sessionId);
      }
    }
    if (found.state === 'missing') return;
    if (found.state === 'other') throw new SessionWriterLostError();
    if (found.state === 'unknown') throw createUnavailableError(failure ?? found.cause);
    if (found.state === 'source') throw createUnavailableError(failure);
    await waitForOther(waits);
  }
}

/** Puts the owner's earlier record back after a transition that failed. */
export async function rollbackExactTransition(
  lockPath: string,
  replacementText: string,
  retiredPath: string,
  expectedText: string,
  sessionId: string,
  claimPath: string,
  claimText: string,
): Promise<void> {
  await removeClaimedPrimary(lockPath, replacementText, sessionId, claimPath, claimText);
  const retired = inspectExactRecord(retiredPath, expectedText);
  if (retired.state === 'other') throw new SessionWriterLostError();
  if (retired.state !== 'exact') {
    throw createUnavailableError('cause' in retired ? retired.cause : `'${retiredPath}' is gone.`);
  }
  try {
    await linkClaimedPrimary(lockPath, retiredPath, expectedText, sessionId, claimPath, claimText);
    await removeExactRecord(retiredPath, expectedText);
  } catch (error) {
    throw createUnavailableError(error);
  }
}

/** No process may take the session over while its owner is unclear, so the claim stays then. */
export async function removeTransitionClaimAfterFailure(
  lockPath: string,
  expectedPrimaryText: string,
  claimPath: string,
  claimText: string,
): Promise<void> {
  if (inspectExactRecord(lockPath, expectedPrimaryText).state !== 'exact') {
    throw createUnavailableError(
      'Session writer primary was not restored; transition claim retained',
    );
  }
  await removeExactRecord(claimPath, claimText);
}

export async function releaseTransitionClaim(claimPath: string, claimText: string): Promise<void> {
  const found = inspectExactRecord(claimPath, claimText);
  if (found.state === 'unknown') throw createUnavailableError(found.cause);
  if (found.state !== 'exact') return;
  try {
    await unlink(claimPath);
  } catch (error) {
    const { state } = inspectExactRecord(claimPath, claimText);
    if (state !== 'missing' && state !== 'other') throw createUnavailableError(error);
  }
}

/** Waits longer each time, about nine seconds in all. */
export async function waitForOther(waits: number): Promise<void> {
  if (waits > MAX_WAITS) throw new SessionWriterUnavailableError();
  await sleep(Math.min(waits * 25, 250));
}

const MAX_WAITS = 40;

function assertClaimHeld(claimPath: string, claimText: string): void {
  const found = inspectExactRecord(claimPath, claimText);
  if (found.state === 'unknown') throw createUnavailableError(found.cause);
  if (found.state !== 'exact') throw new SessionWriterLostError();
}
