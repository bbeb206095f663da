/*
 * Deletes sessions together with the files and records kept beside their transcripts. Direct
 * removal goes through removeSessionFiles, which holds a lifecycle lease while it books usage,
 * deletes the transcripts and clears the side files; groups and pins follow once that lease is
 * released. Callers with a lease of their own use the ForLifecycle functions instead, and pass
 * their ownership checks in as callbacks. Both ways share cleanupRemovedSessionFiles and
 * removeSessionOrganization, but direct removal only warns about most organization failures, while
 * the lifecycle cleanup passes them on.
 */
import { rmSync } from 'node:fs';
import { dirname } from 'node:path';
import {
  commitUsageBeforeTranscriptDeletion,
  prepareUsageBeforeTranscriptDeletion,
} from '../../telemetry/usage/usageHistory.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { getBackupFolder } from '../fileHistory/backups.ts';
import { SessionWriterError } from '../lock/writerErrors.ts';
import { Logger } from '../messageLog.ts';
import { acquireLifecycleLease } from '../store/sessionLeases.ts';
import { SessionOrganizationService } from '../store/sessionOrganization.ts';
import {
  ARCHIVE_STATES,
  type ArchiveState,
  getAgentFolder,
  getAttachmentFolder,
  getChatsDirForState,
  getSidecarPath,
  type ProjectStore,
  type Sidecar,
} from '../store/sessionPaths.ts';
import { getTodoFilePath } from '../store/todoPath.ts';
import {
  openDurableDirectory,
  PARENT_CHANGED_MESSAGE,
  sameTranscriptParentIdentity,
  syncDurableDirectory,
  type TranscriptParentIdentity,
  transcriptParentIdentity,
  withDurableDirectories,
} from './durableDirectory.ts';
import {
  assertMaintainableSessionUnchanged,
  getMaintainableSessionLocation,
  resolveMaintainableSessionSnapshot,
} from './maintenanceSnapshot.ts';

export interface RemovalResult {
  removed: string[];
  /** There was no such session in this project. */
  notFound: string[];
  /**
   * A session can land here with its transcripts already gone, when a later cleanup step threw.
   */
  errors: Array<{ sessionId: string; error: unknown }>;
}

/** Deletes a session and all that belongs to it. False when there is none. */
export async function removeSession(store: ProjectStore, sessionId: string): Promise<boolean> {
  const isRemoved = await removeSessionFiles(store, sessionId);
  if (isRemoved) await removeSessionOrganization(store, sessionId);
  return isRemoved;
}

/** What becomes of one session does not keep the others from being deleted. */
export async function removeSessions(
  store: ProjectStore,
  sessionIds: readonly string[],
): Promise<RemovalResult> {
  // A repeated id would make two removals of the same session run at once. For a, b, a the list is
  // a, b, and the outcome at index 1 belongs to b.
  const ids = [...new Set(sessionIds)];
  const outcomes = await Promise.allSettled(ids.map(id => removeSessionFiles(store, id)));
  const result: RemovalResult = { removed: [], notFound: [], errors: [] };
  for (const [index, outcome] of outcomes.entries()) {
    const sessionId = ids[index]!;
    if (outcome.status === 'rejected') result.errors.push({ sessionId, error: outcome.reason });
    else (outcome.value ? result.removed : result.notFound).push(sessionId);
  }
  // One call for the whole batch, made after all file removals have settled. If it fails there is
  // a warning, and the ids stay in removed.
  if (result.removed.length > 0) await removeSessionOrganizations(store, result.removed);
  return result;
}

/** Fails when the session is open somewhere: its recording would end without a word. */
async function removeSessionFiles(store: ProjectStore, sessionId: string): Promise<boolean> {
  // An unknown id ends here, before a lease is taken for it.
  if (!(await getMaintainableSessionLocation(store, sessionId))) return false;
  const lease = await acquireLifecycleLease(store, sessionId);
  try {
    // Resolved again under the lease, because the first look was taken without one and may be
    // outdated by now.
    const snapshot = await resolveMaintainableSessionSnapshot(store, sessionId);
    const paths = snapshot.identities.map(({ filePath }) => filePath);
    // Usage has to be read while the transcripts still exist. This is also the last await before
    // the deletion.
    const usages = await Promise.all(paths.map(prepareUsageBeforeTranscriptDeletion));
    // From here to the end of the file cleanup nothing is awaited, so no other task of this
    // process can run between the two checks and the deletions. An await in between would make the
    // checks stale.
    lease.assertCleanupOwned();
    assertMaintainableSessionUnchanged(store, sessionId, snapshot);
    // Committed before the first transcript goes: if this throws, the transcripts are still there
    // to count from.
    for (const usage of usages) if (usage) commitUsageBeforeTranscriptDeletion(usage);
    for (const path of paths) rmSync(path, { force: true });
    cleanupRemovedSessionFiles(store, sessionId, {
      assertCleanupOwned: () => lease.assertCleanupOwned(),
    });
    await forgetPrompts(store, sessionId);
    return paths.length > 0;
  } finally {
    await lease.release();
  }
}

/** They are offered again in the prompt of every later session. */
async function forgetPrompts(store: ProjectStore, sessionId: string): Promise<void> {
  try {
    await new Logger(sessionId, store.storage).forgetSession(sessionId);
  } catch (error) {
    // The transcripts are gone by now, so a failure here must not turn the removal into an error.
    store.warn(`The prompts of ${sessionId} are still in the log: ${getErrorMessage(error)}`);
  }
}

export interface CleanupOptions {
  /** Throws when the caller doesn't own the session any more. */
  assertCleanupOwned?: () => void;
  /** The same for callers that have no lease of their own. */
  assertCanMutate?: () => void;
}

/** Asks before each step: a writer that takes the session back keeps what is still there. */
export function cleanupRemovedSessionFiles(
  store: ProjectStore,
  sessionId: string,
  options: CleanupOptions = {},
): void {
  // Gives back a function instead of deleting at once, so that the ownership check in the loop
  // comes before each kind of sidecar. All archive states are tried, and force lets missing files
  // pass.
  const removeSidecars = (sidecar: Sidecar) => () => {
    for (const state of ARCHIVE_STATES) {
      rmSync(getSidecarPath(store.storage, sidecar, sessionId, state), { force: true });
    }
  };
  const steps = [
    removeSidecars('worktree'),
    removeSidecars('pr'),
    removeSidecars('promptLedger'),
    () => rmSync(getBackupFolder(sessionId), { recursive: true, force: true }),
    () => rmSync(getAgentFolder(store.storage, sessionId), { recursive: true, force: true }),
    () => rmSync(getAttachmentFolder(store.storage, sessionId), { recursive: true, force: true }),
    () => rmSync(store.storage.getRuntimeStatusPath(sessionId), { force: true }),
    () => rmSync(getTodoFilePath(sessionId), { force: true }),
  ];
  // The first check or deletion that throws ends the loop. What earlier steps deleted stays
  // deleted.
  for (const step of steps) {
    assertOwned(options);
    step();
  }
}

async function cleanupRemovedSessionStateInternal(
  store: ProjectStore,
  sessionId: string,
  options: CleanupOptions,
): Promise<void> {
  cleanupRemovedSessionFiles(store, sessionId, options);
  // Asked once more, since the last file step may have been the moment ownership was lost.
  assertOwned(options);
  await removeSessionOrganization(store, sessionId, {
    assertOwned: () => assertOwned(options),
    propagateFailure: true,
  });
}

export interface OrganizationRemovalOptions {
  assertOwned?: () => void;
  propagateFailure?: boolean;
}

/** Takes the session out of the user's groups and pins. */
export async function removeSessionOrganization(
  store: ProjectStore,
  sessionId: string,
  { assertOwned: assertStillOwned, propagateFailure = false }: OrganizationRemovalOptions = {},
): Promise<void> {
  try {
    await createOrganization(store).removeSession(sessionId, {
      assertCanCommit: assertStillOwned,
    });
  } catch (error) {
    // Passed on even when propagateFailure is false, so callers that otherwise get only warnings
    // must still expect this one.
    if (error instanceof SessionWriterError) throw error;
    // Comes before the choice between throwing and warning: when ownership is lost, that error
    // replaces the original one.
    assertStillOwned?.();
    if (propagateFailure) throw error;
    store.warn(
      `removeSession: failed to clear session organization for ${sessionId}: ${getErrorMessage(error)}`,
    );
  }
}

async function removeSessionOrganizations(
  store: ProjectStore,
  sessionIds: readonly string[],
): Promise<void> {
  try {
    await createOrganization(store).removeSessions(sessionIds);
  } catch (error) {
    store.warn(
      `removeSessions: failed to clear session organization for ${sessionIds.join(', ')}: ${getErrorMessage(error)}`,
    );
  }
}

function createOrganization(store: ProjectStore): SessionOrganizationService {
  return new SessionOrganizationService(store.storage, message => store.warn(message));
}

// For owners of a lease who delete the transcript themselves: first the identity of its folder, then
// the deletion and its confirmation, at last the rest of the session.

export async function getSessionTranscriptParentIdentityForLifecycle(
  store: ProjectStore,
  location: ArchiveState,
): Promise<TranscriptParentIdentity> {
  const parent = await openDurableDirectory(getChatsDirForState(store.storage, location));
  try {
    return transcriptParentIdentity(parent);
  } finally {
    // A failed close is ignored, as it would otherwise hide the result or the first error.
    await parent.handle.close().catch(() => {});
  }
}

/** Whether a deletion will outlive a power cut is unknown. */
export class SessionTranscriptDurabilityError extends Error {
  override name = 'SessionTranscriptDurabilityError';

  constructor(cause: unknown) {
    super('The deletion of the session transcript could not be confirmed.', { cause });
  }
}

export async function confirmSessionTranscriptDeletionForLifecycle(
  store: ProjectStore,
  location: ArchiveState,
  expected: TranscriptParentIdentity,
): Promise<void> {
  try {
    const parent = await openDurableDirectory(getChatsDirForState(store.storage, location));
    try {
      // Compared before syncing: if the folder was replaced since its identity was taken, syncing
      // the new one would say nothing about the deletion in the old one.
      if (!sameTranscriptParentIdentity(transcriptParentIdentity(parent), expected)) {
        throw new Error(PARENT_CHANGED_MESSAGE);
      }
      await syncDurableDirectory(parent);
    } finally {
      await parent.handle.close().catch(() => {});
    }
  } catch (error) {
    // Opening, comparing and syncing all fail with this one type; the reason is in its cause.
    throw new SessionTranscriptDurabilityError(error);
  }
}

export async function cleanupRemovedSessionStateForLifecycle(
  store: ProjectStore,
  sessionId: string,
  options: CleanupOptions = {},
): Promise<void> {
  const parents = [
    ...ARCHIVE_STATES.map(state => getChatsDirForState(store.storage, state)),
    dirname(getBackupFolder(sessionId)),
    store.storage.getProjectDir(),
  ];
  await withDurableDirectories(parents, async () => {
    await cleanupRemovedSessionStateInternal(store, sessionId, options);
    // Removing the organization is asynchronous, so ownership may have been lost in the meantime.
    // Throwing here makes the callback fail rather than finish as if all went well.
    assertOwned(options);
  });
}

function assertOwned({ assertCleanupOwned, assertCanMutate }: CleanupOptions): void {
  // Only one check is asked: with both given, assertCanMutate is never called. With neither, this
  // does nothing and the cleanup runs unchecked.
  (assertCleanupOwned ?? assertCanMutate)?.();
}
