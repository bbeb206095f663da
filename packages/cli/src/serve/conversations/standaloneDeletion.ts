/**
 * Deletes conversations with all their files. The folder is set aside first, then the transcript goes, then
 * the folder: so after a power cut each one is whole, or its deletion is brought to its end.
 */
import {
  cleanupRemovedSessionStateForLifecycle,
  confirmSessionTranscriptDeletionForLifecycle,
  getSessionTranscriptParentIdentityForLifecycle,
} from '@tarn-code/core/sessions/lifecycle/sessionRemoval';
import type { SessionService } from '@tarn-code/core/sessions/store/sessionService';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { DaemonLog } from '../log/daemonLog.ts';
import type { ArchiveCoordinator } from '../sessions/archiveCoordinator.ts';
import { storedSessions } from '../sessions/storedSessions.ts';
import type { ConversationDirectoryIdentity } from './conversationDirectoryIdentity.ts';
import type { Conversations } from './conversationRuntime.ts';
import type { DeletionPhase, DeletionRecord } from './deletionJournal.ts';
import {
  batchError,
  describeIdentityError,
  StandaloneSessionServiceError,
} from './standaloneErrors.ts';
import { isConversation } from './standaloneSummary.ts';
import { closeIfIdle, requireStoredStandalone, type StoredStandalone } from './storedStandalone.ts';

export interface BatchDeletion {
  removed: string[];
  notFound: string[];
  errors: Array<ReturnType<typeof batchError>>;
  /** Of those that were removed: files of them are still there, and go with the next deletion. */
  fileCleanupPending: string[];
}

export class StandaloneDeletions {
  private readonly holds: ArchiveCoordinator;
  private readonly log: DaemonLog;
  private settling: Promise<void> | undefined;
  private hasSettled = false;
  /** Deletions that this process could not settle. They must not keep it from the others. */
  private readonly stuck = new Set<string>();

  constructor(holds: ArchiveCoordinator, log: DaemonLog) {
    this.holds = holds;
    this.log = log;
  }

  async deleteMany(conversations: Conversations, ids: readonly string[]): Promise<BatchDeletion> {
    const result: BatchDeletion = { removed: [], notFound: [], errors: [], fileCleanupPending: [] };
    await this.reconcilePendingDeletions(conversations);
    for (const id of ids) {
      try {
        const isWhole = await this.holds.runExclusiveMany([id], () =>
          this.deleteUnderExclusive(conversations, id),
        );
        result.removed.push(id);
        if (!isWhole) result.fileCleanupPending.push(id);
      } catch (error) {
        const failure = batchError(id, error);
        if (failure.code === 'standalone_session_not_found') result.notFound.push(id);
        else {
          this.log.info(`conversation not deleted: ${getErrorMessage(error)}`, { sessionId: id });
          result.errors.push(failure);
        }
      }
    }
    return result;
  }

  /** What a daemon before this one has left. */
  async settleOnce(conversations: Conversations): Promise<void> {
    if (this.hasSettled) return;
    await this.reconcilePendingDeletions(conversations);
    this.hasSettled = true;
  }

  reconcilePendingDeletions(conversations: Conversations): Promise<void> {
    this.settling ??= this.reconcileAll(conversations).finally(() => {
      this.settling = undefined;
    });
    return this.settling;
  }

  private async reconcileAll(conversations: Conversations): Promise<void> {
    const { journal } = conversations;
    await journal.removeUnfinished();
    const known = await journal.listSessionIds(MAX_SETTLED + this.stuck.size);
    for (const id of known.filter(each => !this.stuck.has(each)).slice(0, MAX_SETTLED)) {
      try {
        await this.holds.runExclusiveMany([id], () => settleDeletion(conversations, id));
      } catch (error) {
        this.stuck.add(id);
        this.log.warn(`a deletion could not be settled: ${getErrorMessage(error)}`, {
          sessionId: id,
        });
      }
    }
  }

  /** False when files are left. */
  private async deleteUnderExclusive(conversations: Conversations, id: string): Promise<boolean> {
    const { runtime } = conversations;
    const stored = await requireStoredStandalone(runtime, id);
    await closeIfIdle(runtime, stored.storageSessionId);
    // Sessions that the agent of the conversation has started go with it. While one works, all stay.
    const children = await findDescendants(conversations, id);
    return this.holds.runExclusiveMany(children, async () => {
      for (const child of children) await closeIfIdle(runtime, child);
      try {
        for (const each of [id, ...children]) await prepareDeletion(conversations, each);
        await deletePrepared(conversations, stored);
      } catch (error) {
        // As long as the transcript is there, all of it comes back to its place.
        for (const each of [id, ...children]) await settleDeletion(conversations, each);
        throw error;
      }
      runtime.bridge.markSessionCatalogChanged();
      const settled = await Promise.allSettled(
        [id, ...children].map(each => settleDeletion(conversations, each)),
      );
      for (const outcome of settled) {
        if (outcome.status === 'fulfilled') continue;
        const reason = getErrorMessage(outcome.reason);
        this.log.warn(`files of a deleted conversation are left: ${reason}`, { sessionId: id });
      }
      return settled.every(({ status }) => status === 'fulfilled');
    });
  }
}

/** The sessions that one has started, and those that these have started. */
async function findDescendants({ runtime }: Conversations, id: string): Promise<string[]> {
  const parents = new Map<string, string>();
  let cursor: number | undefined;
  do {
    const position = cursor === undefined ? {} : { cursor };
    const page = await storedSessions(runtime).listSessions({ size: PAGE_SIZE, ...position });
    for (const item of page.items) {
      const { sessionId, parentSessionId } = item;
      if (parentSessionId === undefined || isConversation(item)) continue;
      parents.set(sessionId, parentSessionId.toLowerCase());
    }
    cursor = page.nextCursor;
  } while (cursor !== undefined);
  const found = [id];
  for (const parent of found) {
    for (const [child, its] of parents) {
      if (its === parent.toLowerCase() && !found.includes(child)) found.push(child);
    }
  }
  return found.slice(1);
}

/** From here on, the journal knows the folder. */
async function prepareDeletion(
  { workspace, folders, journal }: Conversations,
  id: string,
): Promise<void> {
  const paths = await workspace.inspectStandaloneDeletionPaths(id);
  // Where the folder was lost, an empty one stands for it.
  const found = paths.status === 'absent' ? await workspace.ensureStandaloneDirectory(id) : paths;
  if (found.status === 'compromised') {
    const path = folders.getPath(id) ?? workspace.root.canonicalRoot;
    throw describeIdentityError(found.error, id, path);
  }
  if (found.status === 'staged' || (await journal.hasRecord(id))) throw createRecoveryError(id);
  await journal.writePrepared(createRecord(id, 'prepared', found.identity), workspace.root);
}

async function deletePrepared(
  conversations: Conversations,
  stored: StoredStandalone,
): Promise<void> {
  const { workspace, journal } = conversations;
  const id = stored.storageSessionId.toLowerCase();
  const paths = await workspace.inspectStandaloneDeletionPaths(id);
  if (paths.status === 'normal') {
    const identity = await workspace.stageStandaloneDirectory(id, paths.identity);
    await journal.writeStaged(createRecord(id, 'staged', identity), workspace.root);
  }
  await removeTranscript(conversations, stored);
}

/**
 * Brings a deletion to its end, or takes it back: as long as the transcript is there, the conversation is
 * meant to be whole. One that another has started goes with that one.
 */
async function settleDeletion(conversations: Conversations, id: string): Promise<void> {
  const { runtime, workspace, folders, journal } = conversations;
  const pending = await journal.read(id, workspace.root);
  if (!pending) return;
  const { directory } = pending.prepared;
  const expected = await workspace.createStandaloneDeletionExpectation(id, directory);
  const paths = await workspace.inspectStandaloneDeletionPaths(id, expected);
  const store = storedSessions(runtime);
  const location = await store.getSessionLocation(id);
  if (location === 'conflict') throw createRecoveryError(id);
  const isWanted = location !== undefined && !(await isOrphan(store, id));
  if (paths.status === 'compromised' || (isWanted && paths.status === 'absent')) {
    throw createRecoveryError(id);
  }
  if (isWanted) {
    if (paths.status === 'staged') await workspace.restoreStagedStandaloneDirectory(id, expected);
  } else {
    if (paths.status === 'normal') await workspace.stageStandaloneDirectory(id, expected);
    if (location) await removeTranscript(conversations, { storageSessionId: id, location });
    // The deletion of the transcript may have been cut off before its other files were gone.
    else await cleanupRemovedSessionStateForLifecycle(store, id);
    if (paths.status !== 'absent') await workspace.removeStagedStandaloneDirectory(id, expected);
    folders.forget(id);
  }
  await workspace.confirmStandaloneRootDurability();
  await journal.clear(id, workspace.root);
}

/** Whether one of the sessions from which it comes is gone. */
async function isOrphan(store: SessionService, id: string): Promise<boolean> {
  const seen = new Set([id]);
  for (const each of seen) {
    const location = await store.getSessionLocation(each);
    if (location === undefined || location === 'conflict') return location === undefined;
    const metadata = await store.readCreationMetadataIfReadable(each, location);
    const parent = metadata?.parentSessionId;
    if (!metadata || parent === undefined || isConversation(metadata)) return false;
    seen.add(parent);
  }
  return false;
}

async function removeTranscript(
  { runtime }: Conversations,
  { storageSessionId, location }: StoredStandalone,
): Promise<void> {
  const store = storedSessions(runtime);
  const parent = await getSessionTranscriptParentIdentityForLifecycle(store, location);
  await store.removeSession(storageSessionId);
  await confirmSessionTranscriptDeletionForLifecycle(store, location, parent);
}

export function createRecord(
  sessionId: string,
  phase: DeletionPhase,
  { root, device, inode, inodeVerifiable }: ConversationDirectoryIdentity,
): DeletionRecord {
  const { canonicalRoot: canonicalPath } = root;
  return {
    version: 2,
    sessionId,
    phase,
    root: {
      canonicalPath,
      device: root.device,
      inode: root.inode,
      inodeVerifiable: root.inodeVerifiable,
    },
    directory: { device, inode, inodeVerifiable },
  };
}

function createRecoveryError(sessionId: string): StandaloneSessionServiceError {
  return new StandaloneSessionServiceError(
    'deletion_recovery_compromised',
    'An earlier deletion of this conversation was cut off, and its folder is not as it was left. The log of the daemon names it.',
    { sessionId },
  );
}

const MAX_SETTLED = 32;
const PAGE_SIZE = 200;
