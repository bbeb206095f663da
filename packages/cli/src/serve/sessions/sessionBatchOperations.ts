/** The one way in which the daemon archives, brings back and deletes sessions. */
import { ServeError, SessionBusyError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { cleanupRemovedSessionStateForLifecycle } from '@tarn-code/core/sessions/lifecycle/sessionRemoval';
import { SessionWriterError } from '@tarn-code/core/sessions/lock/writerErrors';
import { SessionIdCaseConflictError } from '@tarn-code/core/sessions/store/sessionErrors';
import type { SessionService } from '@tarn-code/core/sessions/store/sessionService';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { assertNoLiveCall } from '../live/liveSessionSource.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';
import { archiveCoordinator } from './archiveCoordinator.ts';
import { type MaintenanceAction, updateScheduledTaskForMaintenance } from './sessionMaintenance.ts';
import { findSessionOwnerInAnyState } from './sessionOwner.ts';
import { storedSessions } from './storedSessions.ts';

export interface SessionBatchError {
  sessionId: string;
  code: string;
  message: string;
}

export interface SessionBatch {
  sessionIds: readonly string[];
  /** Without it, each session is looked for in all workspaces. */
  runtime?: WorkspaceRuntime | undefined;
  /** For sessions that are both active and archived. */
  resolveConflicts?: boolean;
}

/**
 * The keys of these three decide which lists a result has, both at run time and in its type. An
 * outcome of the store whose name is missing here is dropped from the answer. The arrays
 * themselves are never filled, as each result gets new ones.
 */
const NOTHING_DELETED = { removed: [], notFound: [], errors: [] };
const NOTHING_ARCHIVED = {
  archived: [],
  alreadyArchived: [],
  resolvedConflicts: [],
  notFound: [],
  errors: [],
};
const NOTHING_UNARCHIVED = {
  unarchived: [],
  alreadyActive: [],
  resolvedConflicts: [],
  notFound: [],
  errors: [],
};

export function deleteSessions(daemon: ServeDaemon, batch: SessionBatch) {
  return runResolvedSessionBatch(daemon, batch, 'delete', NOTHING_DELETED, removeTogetherWithLive);
}

export function archiveSessions(daemon: ServeDaemon, batch: SessionBatch) {
  const { resolveConflicts = false } = batch;
  return runResolvedSessionBatch(daemon, batch, 'archive', NOTHING_ARCHIVED, ({ store, ids }) =>
    store.archiveSessions(ids, { resolveConflicts }),
  );
}

export function unarchiveSessions(daemon: ServeDaemon, batch: SessionBatch) {
  const { resolveConflicts = false } = batch;
  return runResolvedSessionBatch(daemon, batch, 'unarchive', NOTHING_UNARCHIVED, ({ store, ids }) =>
    store.unarchiveSessions(ids, { resolveConflicts }),
  );
}

/**
 * What a batch hands to its store call once the sessions are closed. `ids` has only those whose
 * preparation did not fail.
 */
interface StoreWork {
  store: SessionService;
  ids: readonly string[];
  /** Those that have just been closed without having left a transcript. */
  unwritten: ReadonlySet<string>;
}

/**
 * The error is kept as it was thrown until the batch has logged it, and is then turned into a code
 * and a message.
 */
interface Failure {
  sessionId: string;
  error: unknown;
}

/** The ids by what has become of them. */
type Outcomes = Record<string, string[]>;

type BatchResult<Empty extends object> = Record<Exclude<keyof Empty, 'errors'>, string[]> & {
  errors: SessionBatchError[];
};

/**
 * Splits the ids by workspace, works on each group under its own locks, and joins the parts into
 * one answer. A failure of one session lands in `errors`, but if a whole group rejects, so does
 * the batch, while the other groups run on.
 */
async function runResolvedSessionBatch<Empty extends { notFound: never[]; errors: never[] }>(
  daemon: ServeDaemon,
  { sessionIds, runtime }: SessionBatch,
  action: MaintenanceAction,
  empty: Empty,
  work: (work: StoreWork) => Promise<object & { errors: Failure[] }>,
): Promise<BatchResult<Empty>> {
  // The set drops duplicates, so `['a', 'a']` is worked on once, though the log below still says
  // that 2 were requested.
  const { groups, notFound } = await groupByOwner(daemon, new Set(sessionIds), runtime);
  const parts = await Promise.all(
    [...groups].map(([owner, ids]) => runInWorkspace(daemon, owner, ids, action, work)),
  );
  const errors = parts.flatMap(part => part.errors);
  for (const { sessionId, error } of errors) {
    daemon.log.warn(`${action} session failed`, { sessionId, error: getErrorMessage(error) });
  }
  const names = Object.keys(empty).filter(name => name !== 'errors');
  // Each list is there even when no workspace had anything for it.
  const result = Object.fromEntries(
    names.map(name => [name, parts.flatMap(({ outcomes }) => outcomes[name] ?? [])]),
  );
  result['notFound']?.push(...notFound);
  const counts = Object.entries(result).map(([name, ids]) => [name, ids.length]);
  daemon.log.info(`sessions ${action} result`, {
    requested: sessionIds.length,
    ...Object.fromEntries(counts),
    errors: errors.length,
  });
  return { ...result, errors: errors.map(describeFailure) } as BatchResult<Empty>;
}

async function groupByOwner(
  { registry }: ServeDaemon,
  sessionIds: ReadonlySet<string>,
  runtime: WorkspaceRuntime | undefined,
) {
  const groups = new Map<WorkspaceRuntime, string[]>();
  const notFound: string[] = [];
  for (const sessionId of sessionIds) {
    // With a runtime given, nothing is looked up: an id unknown there goes to its store like the
    // others.
    const owner = runtime ?? (await findSessionOwnerInAnyState(registry, sessionId));
    if (owner) groups.set(owner, [...(groups.get(owner) ?? []), sessionId]);
    else notFound.push(sessionId);
  }
  return { groups, notFound };
}

async function runInWorkspace(
  daemon: ServeDaemon,
  runtime: WorkspaceRuntime,
  sessionIds: readonly string[],
  action: MaintenanceAction,
  work: (work: StoreWork) => Promise<object & { errors: Failure[] }>,
): Promise<{ outcomes: Outcomes; errors: Failure[] }> {
  const { bridge, generationGuard, workspaceCwd } = runtime;
  const { assertOpen } = generationGuard;
  const store = storedSessions(runtime);
  // The ids stay locked from the first check until the schedules are changed, so a session can't
  // be rearranged between its closing and its removal.
  return archiveCoordinator(daemon).runExclusiveMany(sessionIds, async () => {
    assertOpen();
    const unwritten = new Set<string>();
    // Catches its own errors, so one busy session doesn't keep the others of the group from being
    // handled.
    const prepare = async (sessionId: string): Promise<Failure[]> => {
      try {
        const isWritten = await store.sessionExistsInAnyState(sessionId);
        if (bridge.hasSession(sessionId) && !isWritten) {
          // There is nothing to archive yet, and it would be lost by being closed.
          if (action !== 'delete') return [];
          unwritten.add(sessionId);
        }
        // Bringing back closes nothing. The other two actions must close a session before the
        // store touches its files.
        if (action !== 'unarchive') await closeForMaintenance(runtime, sessionId, action);
        return [];
      } catch (error) {
        return [{ sessionId, error }];
      }
    };
    const failures = (await Promise.all(sessionIds.map(prepare))).flat();
    // A session that could not be closed is kept from the store. One that was skipped above for
    // having no transcript is still passed on, open.
    const free = sessionIds.filter(id => !failures.some(({ sessionId }) => sessionId === id));
    // Closing takes time, and the runtime may have been closed meanwhile, so this is checked again
    // just before the store changes anything.
    assertOpen();
    const { errors, ...outcomes } = await work({ store, ids: free, unwritten });
    // Those that were already in the wanted state count too: `archived: ['a'], alreadyArchived:
    // ['b'], notFound: ['c']` gives `['a', 'b']`, so the schedule of `b` is brought into line as
    // well.
    const settled = Object.entries(outcomes as Outcomes).flatMap(([name, ids]) =>
      name === 'notFound' ? [] : ids,
    );
    // The store has already done its work here, so trouble with the schedules is only logged and
    // the outcomes still reach the caller.
    try {
      await updateScheduledTaskForMaintenance(workspaceCwd, settled, action, {
        assertCanCommit: assertOpen,
      });
    } catch (error) {
      daemon.log.warn(`the schedules of sessions were not changed (${action})`, {
        workspaceCwd,
        error: getErrorMessage(error),
      });
    }
    bridge.markSessionCatalogChanged();
    return { outcomes: outcomes as Outcomes, errors: [...failures, ...errors] };
  });
}

async function closeForMaintenance(
  { bridge }: WorkspaceRuntime,
  sessionId: string,
  action: MaintenanceAction,
): Promise<void> {
  assertNoLiveCall([sessionId]);
  // The reason reads `archived` or `deleted`; `unarchive` never comes this far.
  const isClosed = await bridge.closeIdleSession(sessionId, `${action}d`);
  if (!isClosed) throw new SessionBusyError(sessionId);
}

/**
 * A session without a transcript may be unknown to the store although it was live a moment ago.
 * What else is kept of it is cleaned up here, and it then counts as removed. If that fails it goes
 * to `errors`, and in both cases it leaves `notFound`, so it isn't told twice.
 */
async function removeTogetherWithLive({ store, ids, unwritten }: StoreWork) {
  const { removed, notFound, errors } = await store.removeSessions(ids);
  for (const sessionId of notFound.filter(id => unwritten.has(id))) {
    try {
      await cleanupRemovedSessionStateForLifecycle(store, sessionId);
      removed.push(sessionId);
    } catch (error) {
      errors.push({ sessionId, error });
    }
  }
  return { removed, notFound: notFound.filter(id => !unwritten.has(id)), errors };
}

function describeFailure({ sessionId, error }: Failure): SessionBatchError {
  const { code, message } = readFailure(error);
  return { sessionId, code, message };
}

/**
 * Known errors keep a code of their own that clients can tell apart; what matches none of them
 * becomes `internal_error`.
 */
function readFailure(error: unknown): { code: string; message: string } {
  if (error instanceof ServeError) return error;
  if (error instanceof SessionWriterError) return { code: error.errorKind, message: error.message };
  if (error instanceof SessionIdCaseConflictError) {
    return { code: 'session_conflict', message: error.message };
  }
  return { code: 'internal_error', message: getErrorMessage(error) };
}
