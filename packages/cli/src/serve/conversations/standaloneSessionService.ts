/** Conversations that belong to no project: the one place by which clients make, open and change them. */
import { randomUUID } from 'node:crypto';
import type { RestoreAction, RestoreRequest } from '@tarn-code/acp-bridge/bridge/sessions/restore';
import { SERVE_STATUS_EXT_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { hasControlCharacter } from '@tarn-code/core/git/platforms/pullRequestKeys';
import { parseCallerSuppliedSessionId } from '@tarn-code/core/sessions/sessionId';
import type { ArchiveState } from '@tarn-code/core/sessions/store/sessionPaths';
import { readText } from '@tarn-code/core/utils/json/members';
import type { SessionExportFormat } from '../../export/exportFormats.ts';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { RequestError } from '../http/requestParsing.ts';
import { hostedService } from '../services/hostedService.ts';
import { type ArchiveCoordinator, archiveCoordinator } from '../sessions/archiveCoordinator.ts';
import { setPromptDispatcher } from '../sessions/promptAdmission.ts';
import { type ExportedSession, exportSessionTranscript } from '../sessions/sessionExport.ts';
import { storedSessions } from '../sessions/storedSessions.ts';
import { disposeRuntime } from '../workspaces/disposeRuntime.ts';
import { type Conversations, conversationRuntime } from './conversationRuntime.ts';
import { type CreationRequest, createConversation } from './standaloneCreation.ts';
import { type BatchDeletion, StandaloneDeletions } from './standaloneDeletion.ts';
import {
  batchError,
  createNotFoundError,
  createOwnershipError,
  describeIdentityError,
  StandaloneSessionServiceError,
} from './standaloneErrors.ts';
import {
  isConversation,
  mergeLiveStandaloneSummary,
  STANDALONE,
  type StandaloneSummary,
  toStandaloneSummary,
} from './standaloneSummary.ts';
import { closeIfIdle, requireStoredStandalone } from './storedStandalone.ts';

export const standaloneSessions = hostedService(
  'sessions without a project',
  (daemon: ServeDaemon) => new StandaloneSessionService(daemon),
);

export interface StandaloneListOptions {
  size: number;
  /** From an earlier page of the same list. */
  cursor?: unknown;
  archiveState: ArchiveState;
}

/**
 * `restore`, `export`, `rename` and `dispatchPrompt` take a shared hold on an id, while creating,
 * archiving and deleting take an exclusive one. So no folder or transcript is moved away while one
 * of the first four works with it. The runtime is reached through `open`, which refuses everything
 * once the service is quarantined.
 */
export class StandaloneSessionService {
  private readonly daemon: ServeDaemon;
  private readonly holds: ArchiveCoordinator;
  private readonly deletions: StandaloneDeletions;
  /** Those whose creation has not ended yet. */
  private readonly creating = new Set<string>();
  /**
   * Set once and not cleared again in this class. From then on, `open` throws this same error.
   */
  private quarantined: Error | undefined;

  constructor(daemon: ServeDaemon) {
    this.daemon = daemon;
    this.holds = archiveCoordinator(daemon);
    // The deletions must get the same coordinator, or their exclusive holds would not keep out the
    // shared ones taken here.
    this.deletions = new StandaloneDeletions(this.holds, daemon.log);
  }

  async create(request: CreationRequest) {
    const sessionId = parseId(request.sessionId ?? randomUUID());
    if (this.creating.has(sessionId)) {
      const message = 'The conversation is being made by another request.';
      const details = { sessionId, isRetryable: true };
      throw new StandaloneSessionServiceError('standalone_session_conflict', message, details);
    }
    // There is no `await` between the check above and this line, so two requests for one id cannot
    // both get past it. It also comes before `open`, which may take a while, so `get` can already
    // answer `creating`.
    this.creating.add(sessionId);
    try {
      const conversations = await this.open();
      return await this.holds.runExclusiveMany([sessionId], async () => {
        const { registry } = this.daemon;
        // The parsed id comes after the spread of the request, so it replaces whatever the client
        // wrote there.
        const session = await createConversation(conversations, registry, {
          ...request,
          sessionId,
        });
        return { ...session, ...this.describeFolder(conversations, sessionId) };
      });
    } finally {
      // Also after a failure, or the id would be reported as being created for as long as the
      // daemon runs.
      this.creating.delete(sessionId);
    }
  }

  /** What a conversation can be begun with. */
  async getOptions(): Promise<object> {
    const { runtime } = await this.open();
    const { bridge, workspaceCwd } = runtime;
    // Only the agent knows the models.
    await bridge.preheat();
    const { workspaceProviders } = SERVE_STATUS_EXT_METHODS;
    const idle = { v: 1, workspaceCwd, initialized: false, providers: [] };
    return bridge.requestWorkspaceStatus(workspaceProviders, () => idle);
  }

  async list({ size, cursor, archiveState }: StandaloneListOptions): Promise<{
    sessions: StandaloneSummary[];
    nextCursor?: string;
  }> {
    const position = cursor === undefined ? {} : { cursor: parseCursor(cursor, archiveState) };
    const { runtime } = await this.open();
    const page = await storedSessions(runtime).listSessions({ size, archiveState, ...position });
    // Other sessions are filtered out after the page was read, so a page may hold fewer than
    // `size` entries, or none, and still have a next one. With a size of 20 and 5 sub-sessions
    // among them, 15 come back. Clients must go by `nextCursor` and not by the count.
    const sessions = page.items
      .filter(isConversation)
      .map(item => this.mergeLive(runtime, toStandaloneSummary(item, runtime.workspaceCwd)));
    const { nextCursor } = page;
    // The cursor carries the list from which it comes: position 1700 of the archive becomes
    // `archived-1700`, which `parseCursor` takes apart again.
    const next = nextCursor !== undefined && { nextCursor: `${archiveState}-${nextCursor}` };
    return { sessions, ...next };
  }

  async get(given: unknown): Promise<StandaloneSummary | { sessionId: string; state: 'creating' }> {
    const sessionId = parseId(given);
    // Asked before the store is, since a conversation that is still being made may not have a
    // transcript yet.
    if (this.creating.has(sessionId)) return { sessionId, state: 'creating' };
    const { runtime } = await this.open();
    const { storageSessionId } = await requireStoredStandalone(runtime, sessionId);
    const item = await storedSessions(runtime).getSessionListItem(storageSessionId);
    // No hold is taken here, so the conversation may go between the two reads.
    if (!item) throw createNotFoundError(sessionId);
    return this.mergeLive(runtime, toStandaloneSummary(item, runtime.workspaceCwd));
  }

  async restore(action: RestoreAction, given: unknown, request: Omit<RestoreRequest, 'sessionId'>) {
    const id = parseId(given);
    const conversations = await this.open();
    const { runtime } = conversations;
    return this.holds.runSharedMany([id], async () => {
      const { storageSessionId } = await requireStoredStandalone(runtime, id);
      // The bridge is asked for the id under which the session is stored. The answer then puts the
      // parsed id of the request over it.
      const restoring = { ...request, sessionId: storageSessionId };
      const session = await runtime.bridge.restoreSession(action, restoring);
      return {
        ...session,
        sessionId: id,
        ...STANDALONE,
        ...this.describeFolder(conversations, id),
      };
    });
  }

  /** Makes a lost folder anew, for a session that may be live. */
  async repairDirectory(given: unknown) {
    // A client made up for this one call. It is detached again below, or the conversation would
    // seem to be open and could not count as idle.
    const clientId = randomUUID();
    const session = await this.restore('resume', given, { clientId });
    const { runtime } = await this.open();
    const { sessionId, projectlessOutputDirectory, workingDirectory } = session;
    runtime.bridge.detachClient(sessionId, clientId);
    return { sessionId, projectlessOutputDirectory, workingDirectory };
  }

  /** Also of an archived one. While a deletion is being settled, nobody can say what is still there. */
  async export(given: unknown, format: SessionExportFormat): Promise<ExportedSession> {
    const sessionId = parseId(given);
    const { runtime, journal } = await this.open();
    return this.holds.runSharedMany([sessionId], async () => {
      // Asked under the hold: a deletion of this id needs the exclusive one, so a record found now
      // was left by a deletion that has not been settled.
      if (await journal.hasRecord(sessionId)) {
        const message = 'The conversation is being deleted.';
        const details = { sessionId, isRetryable: true };
        throw new StandaloneSessionServiceError('standalone_session_conflict', message, details);
      }
      const { storageSessionId, location } = await requireStoredStandalone(runtime, sessionId);
      // The location tells the export in which of the two lists the transcript lies.
      const options = { format, archiveState: location };
      return exportSessionTranscript(storedSessions(runtime), storageSessionId, options);
    });
  }

  /** For a client that has gone before it had its answer: else it would seem to be there for ever. */
  async releaseClient({ sessionId, clientId }: { sessionId: string; clientId?: string }) {
    const { runtime } = await this.open();
    runtime.bridge.detachClient(sessionId, clientId);
  }

  async rename(given: unknown, name: unknown, clientId: string | undefined) {
    const sessionId = parseId(given);
    const displayName = assertDisplayName(name);
    const { runtime } = await this.open();
    return this.holds.runSharedMany([sessionId], async () => {
      const { storageSessionId } = await requireStoredStandalone(runtime, sessionId);
      const { bridge } = runtime;
      // A live session is renamed through the bridge. For any other, the store is written
      // directly, and the bridge then has to be told that the catalog changed.
      if (bridge.hasSession(storageSessionId)) {
        await bridge.updateSessionMetadata(storageSessionId, { displayName }, { clientId });
      } else {
        await storedSessions(runtime).renameSession(storageSessionId, displayName, 'manual');
        bridge.markSessionCatalogChanged();
      }
      return { sessionId, displayName };
    });
  }

  async archive(given: unknown, state: ArchiveState) {
    const { runtime } = await this.open();
    const changed: string[] = [];
    const notFound: string[] = [];
    const errors: Array<ReturnType<typeof batchError>> = [];
    // The list is parsed as a whole before the first conversation is touched, so one malformed id
    // refuses the request with nothing moved.
    for (const sessionId of parseSessionIds(given)) {
      try {
        await this.holds.runExclusiveMany([sessionId], async () => {
          const { storageSessionId } = await requireStoredStandalone(runtime, sessionId);
          // The session has to be closed before its transcript moves. If it is busy, this throws
          // and only this id ends up in `errors`.
          await closeIfIdle(runtime, storageSessionId);
          const store = storedSessions(runtime);
          const move = state === 'archived' ? 'archiveSessions' : 'unarchiveSessions';
          // The store reports failures in a list and does not throw them. With one id passed, the
          // first entry is the one that matters, and throwing it lets the `catch` below sort it
          // like the others.
          const [failure] = (await store[move]([storageSessionId])).errors;
          if (failure) throw failure.error;
        });
        changed.push(sessionId);
      } catch (error) {
        const failure = batchError(sessionId, error);
        if (failure.code === 'standalone_session_not_found') notFound.push(sessionId);
        else errors.push(failure);
      }
    }
    runtime.bridge.markSessionCatalogChanged();
    return { [state === 'archived' ? 'archived' : 'unarchived']: changed, notFound, errors };
  }

  async deleteMany(given: unknown): Promise<BatchDeletion> {
    const ids = parseSessionIds(given);
    const { activity } = conversationRuntime(this.daemon);
    // `open` is called within the activity, so settling what earlier deletions left behind belongs
    // to it too.
    return activity.run(async () => this.deletions.deleteMany(await this.open(), ids));
  }

  /**
   * Sends a prompt or a continuation. Until it is admitted, nobody deletes the conversation; later on, a
   * deletion finds it at work.
   */
  async dispatchPrompt<Result>(given: string, send: () => Promise<Result>): Promise<Result> {
    // Holds and folders go by the lower-case id, while the bridge is asked with the id as it was
    // given.
    const id = given.toLowerCase();
    const { runtime, folders } = await this.open();
    const { turn } = await this.holds.runSharedMany([id], async () => {
      // Only a live session takes a prompt. A stored one has to be restored first.
      if (!runtime.bridge.hasSession(given)) throw createNotFoundError(id);
      await folders.assertReady(id);
      // With no close under way, a prompt is admitted before the call returns.
      await runtime.bridge.findCloseOutcome(given);
      // The promise is wrapped in an object on purpose. Returned bare from an async function, it
      // would be awaited, and the hold would last for the whole turn instead of ending once the
      // prompt is admitted.
      return { turn: send() };
    });
    return turn;
  }

  /**
   * The gate before any work on the disk. The order counts: ownership and the root are checked
   * first, and only then are old deletions settled, because settling removes folders and must not
   * do so in a root that is not the expected one.
   */
  private async open(): Promise<Conversations> {
    if (this.quarantined) throw this.quarantined;
    const conversations = await conversationRuntime(this.daemon).ensure();
    const { workspace, runtime, ownership } = conversations;
    setPromptDispatcher(runtime, this);
    if (ownership.isLost) {
      const cause = new Error('another process may have taken them over');
      const error = createOwnershipError(Storage.getConversationsDir(), cause);
      this.beginTerminalQuarantine(conversations, error);
      throw error;
    }
    try {
      await workspace.assertExactRoot(runtime.workspaceCwd);
    } catch (caught) {
      const error = describeIdentityError(caught, '', '');
      // A failed read may pass, so an `io_error` fails this call only and the next one checks
      // again. Any other reason closes the service until the daemon restarts.
      const isForeign = readText(caught, 'reason') !== 'io_error';
      if (isForeign && error instanceof Error) this.beginTerminalQuarantine(conversations, error);
      throw error;
    }
    // Counts as done only after it has succeeded, so a failure here fails this call and the next
    // one tries again. Calls that arrive meanwhile wait for the same run.
    await this.deletions.settleOnce(conversations);
    return conversations;
  }

  /**
   * The folder of all conversations is another one, or others can enter it. Until the daemon starts again,
   * nothing works there any more; projects go on.
   */
  private beginTerminalQuarantine({ runtime }: Conversations, error: Error): void {
    // Several calls may find the damage at the same time. The first error stays, and the runtime
    // is disposed of once.
    if (this.quarantined) return;
    // Set before the disposal starts, so that calls arriving while it runs are refused already.
    this.quarantined = error;
    const { log, registry } = this.daemon;
    log.error(error.message);
    const entry = registry.getManagedEntryByWorkspaceId(runtime.workspaceId);
    if (entry) entry.state = 'blocked';
    // Not awaited, so the client gets its error without waiting for the disposal. The entry is
    // blocked at once, but lets go of its runtime only when the disposal has ended.
    void disposeRuntime(this.daemon, runtime, 'workspace_removed').then(() => {
      if (entry) entry.current = undefined;
    });
  }

  private describeFolder({ folders, runtime }: Conversations, sessionId: string) {
    return {
      workspaceCwd: runtime.workspaceCwd,
      projectlessOutputDirectory: folders.getPath(sessionId) ?? '',
      workingDirectory: { state: folders.takeState(sessionId) },
    };
  }

  private mergeLive(
    { bridge }: Conversations['runtime'],
    stored: StandaloneSummary,
  ): StandaloneSummary {
    // The bridge is asked for a summary only if the session is live. Otherwise the stored one
    // stands as it is.
    if (!bridge.hasSession(stored.sessionId)) return stored;
    return mergeLiveStandaloneSummary(stored, bridge.getSessionSummary(stored.sessionId));
  }
}

/**
 * Callers go on with the returned id and not with the given one, so that `creating` and the holds
 * compare ids in one form.
 */
function parseId(given: unknown): string {
  const parsed = parseCallerSuppliedSessionId(given);
  if (parsed.kind === 'valid') return parsed.sessionId;
  throw new StandaloneSessionServiceError('invalid_request', 'The id of a conversation is a UUID.');
}

/** One of the archive would skip conversations in the other list. */
function parseCursor(given: unknown, archiveState: ArchiveState): number {
  // `archived-1700.5` gives the state `archived` and the position `1700.5`. Without a match both
  // are undefined, and the comparison below fails. The pattern also lets `1.2.3` through, which
  // `Number` turns into NaN, hence the test for a finite number.
  const [, state, position] = /^(\w+)-(\d[\d.]*)$/.exec(String(given)) ?? [];
  if (state === archiveState && Number.isFinite(Number(position))) return Number(position);
  throw new RequestError('The cursor is none of this list.', 'invalid_cursor');
}

/** Each once, in the order in which they were given. */
function parseSessionIds(given: unknown): string[] {
  const isList = Array.isArray(given) && given.length >= 1 && given.length <= MAX_BATCH;
  // Duplicates are dropped after parsing, so two spellings that parse to the same id count once.
  // The limit applies before that: 101 entries are refused even if some are the same.
  if (isList && given.every(id => typeof id === 'string')) return [...new Set(given.map(parseId))];
  throw new StandaloneSessionServiceError(
    'invalid_request',
    '`sessionIds` must contain between 1 and 100 session id strings.',
  );
}

function assertDisplayName(given: unknown): string {
  if (typeof given !== 'string') {
    throw new StandaloneSessionServiceError('invalid_request', '`displayName` must be a string.');
  }
  // The length is that of the untrimmed name: 255 letters with two spaces around them make 257 and
  // are refused. Control characters are looked for in the untrimmed name too.
  const isName = given.trim() !== '' && given.length <= MAX_NAME_LENGTH;
  if (isName && !hasControlCharacter(given)) return given.trim();
  throw new StandaloneSessionServiceError(
    'invalid_request',
    '`displayName` must be a non-empty string of at most 256 characters without control characters.',
  );
}

/**
 * The messages above spell out 100 and 256, so they have to change together with these two.
 */
const MAX_BATCH = 100;
const MAX_NAME_LENGTH = 256;
