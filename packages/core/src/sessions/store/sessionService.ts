/*
 * Offers all work on one project's stored sessions through a single object. Most methods hand this
 * object, as the ProjectStore, or a path made from its storage to a function of another module and
 * return what that gives. Loading is put together here: the id is checked, the transcript read,
 * its head compared with the id and the project, and after that the resumed data is built.
 * Restoring a live session goes another way, through the index of transcriptReader. The fields are
 * set once, in the constructor.
 */
import { stat } from 'node:fs/promises';
import { Storage } from '../../config/storage/storage.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { read } from '../../utils/files/jsonl.ts';
import { type FoldedArtifacts, readArtifactSnapshot } from '../artifactRecords/foldRecords.ts';
import * as archive from '../lifecycle/sessionArchive.ts';
import { type ForkedSession, type ForkOptions, forkSession } from '../lifecycle/sessionFork.ts';
import { type RemovalResult, removeSession, removeSessions } from '../lifecycle/sessionRemoval.ts';
import type { SessionWriterLease } from '../lock/sessionWriterLease.ts';
import { offerFreshIndexToCache } from '../reader/indexCache.ts';
import {
  SessionTranscriptNotFoundError,
  SessionTranscriptSnapshotUnavailableError,
  SessionTranscriptTooLargeError,
} from '../reader/readerErrors.ts';
import {
  type LiveRestoreProjection,
  type ReplayRequest,
  readRestoreProjection,
} from '../reader/restoreProjection.ts';
import { SessionTranscriptReader } from '../reader/sessionTranscriptReader.ts';
import type { ChatRecord, HistoryGap, ResumedSessionData } from '../records/chatRecord.ts';
import type { TitleSource } from '../records/recordKinds.ts';
import {
  type ContentMatch,
  type ContentSearchOptions,
  searchSessionContent,
} from './contentSearch.ts';
import {
  type CreationMetadata,
  readCreationMetadataIfReadable,
  readCreationMetadataInternal,
} from './creationMetadata.ts';
import { sessionBelongsToProject, toSessionHead } from './projectMembership.ts';
import {
  listSessionIdsWithPrSidecar,
  sessionPrSidecarBelongsToCurrentProject,
} from './prSidecars.ts';
import { countSessionMessagesFromPath, findSessionTitlesByPrefix } from './sessionLabels.ts';
import {
  acquireMaintenanceLease,
  acquireWriterLease,
  type CallerLeaseOptions,
} from './sessionLeases.ts';
import {
  findSessionsByTitle,
  getSessionListItem,
  listSessions,
  type SessionListItem,
  type SessionListOptions,
  type SessionListPage,
} from './sessionList.ts';
import {
  createResumedSessionData,
  type HistoryOptions,
  reconstructHistory,
} from './sessionLoading.ts';
import {
  findFolderOfSession,
  findSessionIdIgnoringCase,
  getSessionInfoCounts,
  getSessionLocation,
  type SessionInfoCounts,
  type SessionLocation,
  sessionExists,
} from './sessionLocation.ts';
import {
  ARCHIVE_STATES,
  type ArchiveState,
  getChatsDirForState,
  getSessionFilePath,
  getSidecarPath,
  isSessionFileName,
  type ProjectStore,
} from './sessionPaths.ts';
import { renameSession } from './sessionRename.ts';
import { readSessionTitleInfoFromFileSync } from './titleTail.ts';

export interface SessionServiceOptions {
  /** Where the project's sessions lie, when not in the user's usual place. */
  runtimeBaseDir?: string;
  /**
   * Takes the place of the debug logger: a message goes to one of the two, not to both.
   */
  onWarning?: (message: string) => void;
}

/** The sessions of one project, as they are on the disk at the moment of each call. */
export class SessionService implements ProjectStore {
  readonly storage: Storage;
  /** For clients that read a session page by page. */
  readonly transcriptReader: SessionTranscriptReader;
  private readonly onWarning: ((message: string) => void) | undefined;

  constructor(cwd: string, { runtimeBaseDir, onWarning }: SessionServiceOptions = {}) {
    this.storage = new Storage(cwd, runtimeBaseDir);
    // Both get the same cwd and base folder; otherwise the reader could look for a session in
    // another place than the methods that go by storage.
    this.transcriptReader = new SessionTranscriptReader(cwd, undefined, runtimeBaseDir);
    this.onWarning = onWarning;
  }

  // Places

  getProjectRoot(): string {
    return this.storage.getProjectRoot();
  }

  getChatsDir(): string {
    return getChatsDirForState(this.storage, 'active');
  }

  getSessionTranscriptPath(sessionId: string): string {
    return getSessionFilePath(this.storage, sessionId);
  }

  getWorktreeSessionPath(sessionId: string, state?: ArchiveState): string {
    return getSidecarPath(this.storage, 'worktree', sessionId, state);
  }

  getPrSessionPath(sessionId: string, state?: ArchiveState): string {
    return getSidecarPath(this.storage, 'pr', sessionId, state);
  }

  getPromptLedgerPath(sessionId: string, state?: ArchiveState): string {
    return getSidecarPath(this.storage, 'promptLedger', sessionId, state);
  }

  /** What its clients can list, show and open. Nothing when there never was anything. */
  readArtifactSnapshot(sessionId: string): Promise<FoldedArtifacts> {
    return readArtifactSnapshot(this.getSessionTranscriptPath(sessionId));
  }

  // Finding

  listSessions(options?: SessionListOptions): Promise<SessionListPage> {
    // The bare name is the imported function, not this method, which is reached through an object
    // alone. So nothing here calls itself, and the same goes for the other methods of this
    // pattern.
    return listSessions(this, options);
  }

  getSessionListItem(sessionId: string): Promise<SessionListItem | undefined> {
    return getSessionListItem(this, sessionId);
  }

  findSessionsByTitle(title: string): Promise<SessionListItem[]> {
    return findSessionsByTitle(this, title);
  }

  searchSessionContent(query: string, options?: ContentSearchOptions): Promise<ContentMatch[]> {
    return searchSessionContent(this, query, options);
  }

  findSessionTitlesByPrefix(prefix: string): Promise<string[]> {
    return findSessionTitlesByPrefix(this, prefix);
  }

  /**
   * Rejects instead of choosing when two transcripts have ids that differ in case alone, when one
   * id is both active and archived, or when the matching transcript cannot be read.
   */
  findSessionIdIgnoringCase(sessionId: string): Promise<string | undefined> {
    return findSessionIdIgnoringCase(this, sessionId);
  }

  /**
   * Besides the two states the answer can be 'conflict', when the id has a transcript in both
   * folders. Undefined means no session, and an id such as ../../x gives that too.
   */
  getSessionLocation(sessionId: string): Promise<SessionLocation | undefined> {
    return getSessionLocation(this, sessionId);
  }

  findFolderOfSession(sessionId: string): Promise<string | undefined> {
    return findFolderOfSession(this, sessionId);
  }

  /** Archived sessions don't count. */
  sessionExists(sessionId: string, options?: { signal?: AbortSignal }): Promise<boolean> {
    return sessionExists(this, sessionId, options);
  }

  async sessionExistsInAnyState(sessionId: string): Promise<boolean> {
    // A conflict counts as existing as well, since undefined alone means that there is nothing.
    return (await getSessionLocation(this, sessionId)) !== undefined;
  }

  getSessionInfoCounts(): Promise<SessionInfoCounts> {
    return getSessionInfoCounts(this);
  }

  sessionBelongsToCurrentProject(
    sessionId: string,
    recordCwd: string,
    signal?: AbortSignal,
  ): Promise<boolean> {
    return sessionBelongsToProject(this.storage, { sessionId, cwd: recordCwd }, signal);
  }

  // What is known of a session

  readCreationMetadataIfReadable(
    sessionId: string,
    state: ArchiveState,
  ): Promise<CreationMetadata | undefined> {
    return readCreationMetadataIfReadable(this, sessionId, state);
  }

  async readParentSessionId(sessionId: string): Promise<string | undefined> {
    // ARCHIVE_STATES lets the parent be read for archived sessions too. Undefined means either
    // that no metadata was found or that it names no parent.
    const metadata = await readCreationMetadataInternal(this, sessionId, ARCHIVE_STATES);
    return metadata?.parentSessionId;
  }

  /** How many things user and model have said. */
  countSessionMessages(sessionId: string, state?: ArchiveState): Promise<number> {
    return countSessionMessagesFromPath(getSessionFilePath(this.storage, sessionId, state));
  }

  listSessionIdsWithPrSidecar(state: ArchiveState): string[] {
    return listSessionIdsWithPrSidecar(this, state);
  }

  sessionPrSidecarBelongsToCurrentProject(
    sessionId: string,
    state: ArchiveState,
  ): Promise<boolean> {
    return sessionPrSidecarBelongsToCurrentProject(this, sessionId, state);
  }

  // Loading

  /** What the session goes on from; nothing when this project has no such session. */
  async loadSession(sessionId: string): Promise<ResumedSessionData | undefined> {
    return this.loadSessionFromState(sessionId, 'active');
  }

  /** For reading only: the session stays archived. */
  async loadArchivedSession(
    sessionId: string,
    { maxBytes = Infinity }: { maxBytes?: number } = {},
  ): Promise<ResumedSessionData | undefined> {
    // The id becomes part of a path, so one that forms no session file name ends here, before
    // stat. loadSessionFromState repeats the test because loadSession comes to it directly.
    if (!isSessionFileName(`${sessionId}.jsonl`)) return undefined;
    try {
      // Asked before the file is read, so that a transcript over the limit is not taken into
      // memory. The limit itself is allowed: with maxBytes 100 a file of 100 bytes passes and one
      // of 101 throws. Without the option, Infinity lets every size through.
      const { size } = await stat(getSessionFilePath(this.storage, sessionId, 'archived'));
      if (size > maxBytes) throw new SessionTranscriptTooLargeError(sessionId, size, maxBytes);
    } catch (error) {
      if (hasErrorCode(error, 'ENOENT')) return undefined;
      throw error;
    }
    return this.loadSessionFromState(sessionId, 'archived');
  }

  private async loadSessionFromState(
    sessionId: string,
    state: ArchiveState,
  ): Promise<ResumedSessionData | undefined> {
    if (!isSessionFileName(`${sessionId}.jsonl`)) return undefined;
    const path = getSessionFilePath(this.storage, sessionId, state);
    return this.readSession(sessionId, await read(path, { throwOnNonEnoentError: true }));
  }

  /** The same from records that were read already. */
  async readSession(
    sessionId: string,
    records: readonly unknown[],
  ): Promise<ResumedSessionData | undefined> {
    // The first record that yields a head speaks for the whole transcript. Records that yield none
    // are passed over, so a damaged first line does not hide the session.
    const head = records.map(toSessionHead).find(found => found !== undefined);
    // Case is ignored, so ABC loads a transcript recorded as abc. Without a head the left side is
    // undefined, which equals no string, so this test also covers a transcript that is empty or
    // has no usable record.
    if (head?.sessionId.toLowerCase() !== sessionId.toLowerCase()) return undefined;
    // Lying in this project's folder is not enough: the cwd of the head must belong to the
    // project. The warning tells this apart from a missing session, as the caller gets undefined
    // for both.
    if (!(await sessionBelongsToProject(this.storage, head))) {
      this.warn(`Session "${sessionId}" belongs to a different workspace.`);
      return undefined;
    }
    return createResumedSessionData(sessionId, records);
  }

  /** For a session that goes on in a running process, and for its client. */
  async readLiveRestoreProjection(
    sessionId: string,
    { replay = { kind: 'all' } }: { replay?: ReplayRequest } = {},
  ): Promise<LiveRestoreProjection | undefined> {
    try {
      const { transcriptReader } = this;
      const index = await transcriptReader.getIndex(sessionId, undefined, offerFreshIndexToCache);
      // The title comes from the end of the file and not from the index, whose filePath is needed
      // first. The read is synchronous and gives an empty object when it finds no title.
      const titleInfo = readSessionTitleInfoFromFileSync(index.filePath);
      // Without await a rejection would leave the method past the catch below, and a transcript
      // that is gone by now would surface as an error instead of undefined.
      return await readRestoreProjection(index, replay, titleInfo);
    } catch (error) {
      const isGone =
        error instanceof SessionTranscriptNotFoundError ||
        error instanceof SessionTranscriptSnapshotUnavailableError;
      if (isGone) return undefined;
      throw error;
    }
  }

  reconstructHistory(
    records: readonly unknown[],
    options?: HistoryOptions,
  ): { messages: ChatRecord[]; gaps: HistoryGap[] } {
    // Works on the given records alone: unlike readSession it compares neither id nor project.
    return reconstructHistory(records, options);
  }

  // Changing. A session that is open somewhere is refused.

  /** Makes the caller the only writer of the session. */
  acquireSessionWriterLease(
    sessionId: string,
    options?: CallerLeaseOptions,
  ): Promise<SessionWriterLease> {
    // The caller has to release the lease. Until then renameSession rejects for that session with
    // a SessionWriterConflictError.
    return acquireWriterLease(this, sessionId, options);
  }

  /** For work on a session's files that writes no records. */
  acquireSessionMaintenanceLease(
    sessionId: string,
    options?: CallerLeaseOptions,
  ): Promise<SessionWriterLease> {
    return acquireMaintenanceLease(this, sessionId, options);
  }

  renameSession(
    sessionId: string,
    title: string,
    source: TitleSource,
    state?: ArchiveState,
  ): Promise<boolean> {
    // Takes a lease of its own, so a caller that already holds the session's writer lease is
    // refused here as well. Without a state the active transcript is meant; false says that there
    // was no such session.
    return renameSession(this, sessionId, { title, source }, state);
  }

  removeSession(sessionId: string): Promise<boolean> {
    return removeSession(this, sessionId);
  }

  removeSessions(sessionIds: readonly string[]): Promise<RemovalResult> {
    return removeSessions(this, sessionIds);
  }

  archiveSessions(
    sessionIds: readonly string[],
    options?: archive.ArchiveOptions,
  ): Promise<archive.ArchiveResult> {
    return archive.archiveSessions(this, sessionIds, options);
  }

  unarchiveSessions(
    sessionIds: readonly string[],
    options?: archive.ArchiveOptions,
  ): Promise<archive.UnarchiveResult> {
    return archive.unarchiveSessions(this, sessionIds, options);
  }

  forkSession(sessionId: string, options?: ForkOptions): Promise<ForkedSession> {
    return forkSession(this, sessionId, options);
  }

  warn(message: string): void {
    if (this.onWarning) this.onWarning(message);
    else logger.warn(message);
  }
}

/**
 * May stand below the class because warn reads it when called and not while the class is being
 * defined.
 */
const logger = createDebugLogger('SESSION_STORE');
