/** Looks where a stored session lies before something is done with it. */
import { existsSync } from 'node:fs';
import {
  defineServeError,
  SessionConflictError,
  SessionNotFoundError,
} from '@tarn-code/acp-bridge/errors/serveErrors';
import { SessionIdCaseConflictError } from '@tarn-code/core/sessions/store/sessionErrors';
import { ARCHIVE_STATES } from '@tarn-code/core/sessions/store/sessionPaths';
import type { SessionService } from '@tarn-code/core/sessions/store/sessionService';

type Store = Pick<SessionService, 'findSessionIdIgnoringCase' | 'getSessionLocation'>;

/** For a new session whose id the client has chosen. */
export async function assertSessionIdIsFree(
  store: SessionService,
  sessionId: string,
): Promise<void> {
  if (await requestedSessionIdPersistenceExists(store, sessionId)) {
    throw new SessionIdTakenError(sessionId);
  }
}

async function requestedSessionIdPersistenceExists(
  store: SessionService,
  sessionId: string,
): Promise<boolean> {
  try {
    if ((await store.findSessionIdIgnoringCase(sessionId)) !== undefined) return true;
  } catch (error) {
    if (error instanceof SessionIdCaseConflictError) return true;
    throw error;
  }
  // Before its first words a session has nothing but its worktree.
  return ARCHIVE_STATES.some(state => existsSync(store.getWorktreeSessionPath(sessionId, state)));
}

/** Gives the id as it is spelled on the disk. One that is not there is left to the agent to refuse. */
export async function findRestorableSession(store: Store, requested: string): Promise<string> {
  const resolved = (await resolveSessionIdForRestore(store, requested)) ?? requested;
  await assertSessionRestorable(store, resolved, requested);
  return resolved;
}

export async function resolveSessionIdForRestore(
  store: Store,
  sessionId: string,
): Promise<string | undefined> {
  try {
    return await store.findSessionIdIgnoringCase(sessionId);
  } catch (error) {
    if (!(error instanceof SessionIdCaseConflictError)) throw error;
    if (error.candidateSessionId === sessionId) return sessionId;
    throw new SessionConflictError(sessionId);
  }
}

/** One that lies in both places under the very id that is wanted is opened where it is active. */
export async function assertSessionRestorable(
  store: Store,
  resolved: string,
  requested: string,
): Promise<'active' | undefined> {
  const location = await store.getSessionLocation(resolved);
  if (location === 'archived') throw new SessionArchivedError(requested);
  if (location !== 'conflict') return location;
  if (resolved !== requested) throw new SessionConflictError(requested);
  return 'active';
}

export async function assertSessionLoadable(
  store: Store,
  sessionId: string,
  { allowActiveConflict = false } = {},
): Promise<'active' | undefined> {
  const location = await store.getSessionLocation(sessionId);
  if (location === 'archived') throw new SessionArchivedError(sessionId);
  if (location !== 'conflict') return location;
  if (allowActiveConflict && (await isConflictOfOneSpelling(store, sessionId))) return 'active';
  throw new SessionConflictError(sessionId);
}

async function isConflictOfOneSpelling(store: Store, sessionId: string): Promise<boolean> {
  try {
    await store.findSessionIdIgnoringCase(sessionId);
    return false;
  } catch (error) {
    if (!(error instanceof SessionIdCaseConflictError)) throw error;
    return error.reason === 'case_conflict' && error.candidateSessionId === sessionId;
  }
}

export async function assertSessionArchived(store: Store, sessionId: string): Promise<void> {
  const location = await store.getSessionLocation(sessionId);
  if (location === 'active') throw new SessionNotArchivedError(sessionId);
  if (location === 'conflict') throw new SessionConflictError(sessionId);
  if (location === undefined) throw new SessionNotFoundError(sessionId);
}

class SessionIdTakenError extends defineServeError(
  { name: 'SessionIdTakenError', status: 409, code: 'session_exists' },
  (sessionId: string) => ({
    message: `There is a session "${sessionId}" already. Load it, or choose another id.`,
    fields: { sessionId },
  }),
) {}

export class SessionArchivedError extends defineServeError(
  { name: 'SessionArchivedError', status: 409, code: 'session_archived' },
  (sessionId: string) => ({
    message: `Session "${sessionId}" is archived. Take it out of the archive before opening it.`,
    fields: { sessionId },
  }),
) {}

export class SessionNotArchivedError extends defineServeError(
  { name: 'SessionNotArchivedError', status: 409, code: 'session_not_archived' },
  (sessionId: string) => ({
    message: `Session "${sessionId}" is not archived.`,
    fields: { sessionId },
  }),
) {}
