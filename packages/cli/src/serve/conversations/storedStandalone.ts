/*
 * Guards what may be done with a conversation kept on disk. One step turns the id that a caller
 * gives into the spelling and place under which the session is stored, and refuses ids that are
 * missing, ambiguous or no conversation. The other closes a running session unless it is in use.
 * Both report refusal by throwing, so a normal return lets the caller go on.
 */
import { SessionIdCaseConflictError } from '@tarn-code/core/sessions/store/sessionErrors';
import type { ArchiveState } from '@tarn-code/core/sessions/store/sessionPaths';
import { storedSessions } from '../sessions/storedSessions.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';
import {
  createBusyError,
  createNotFoundError,
  StandaloneSessionServiceError,
} from './standaloneErrors.ts';
import { isConversation } from './standaloneSummary.ts';

export interface StoredStandalone {
  /** As it is spelled on the disk. */
  storageSessionId: string;
  location: ArchiveState;
}

/** Fails for whatever is no conversation, or lies in two places. */
export async function requireStoredStandalone(
  runtime: WorkspaceRuntime,
  sessionId: string,
): Promise<StoredStandalone> {
  const store = storedSessions(runtime);
  // Summaries give ids in lower case while the disk may spell them otherwise, so the match ignores
  // case. A clash between spellings becomes a conflict for the caller; other errors pass through
  // unchanged.
  const storageSessionId = await store.findSessionIdIgnoringCase(sessionId).catch(error => {
    throw error instanceof SessionIdCaseConflictError ? createConflictError(sessionId) : error;
  });
  if (storageSessionId === undefined) throw createNotFoundError(sessionId);
  const location = await store.getSessionLocation(storageSessionId);
  if (location === undefined) throw createNotFoundError(sessionId);
  if (location === 'conflict') throw createConflictError(sessionId);
  const metadata = await store.readCreationMetadataIfReadable(storageSessionId, location);
  // Metadata that can't be read gives a conflict, not "not found", because something does hold
  // this id.
  if (!metadata || !isConversation(metadata)) throw createConflictError(sessionId);
  return { storageSessionId, location };
}

export function createConflictError(sessionId: string): StandaloneSessionServiceError {
  return new StandaloneSessionServiceError(
    'standalone_session_conflict',
    'There is another session of this id, or this one lies in two places.',
    { sessionId },
  );
}

/** Somebody has it open, or it works: then it stays. */
export async function closeIfIdle({ bridge }: WorkspaceRuntime, sessionId: string): Promise<void> {
  // Without a live session there is nothing to close, which counts as success.
  if (!bridge.hasSession(sessionId)) return;
  const { clientCount, hasActivePrompt } = bridge.getSessionSummary(sessionId);
  const isAtWork = hasActivePrompt || bridge.getPendingPrompts(sessionId, {}).length > 0;
  if (clientCount > 0 || isAtWork) throw createBusyError(sessionId);
  // Its agent may still have a command or another agent in the background.
  if (!(await bridge.closeIdleSession(sessionId, 'closed'))) throw createBusyError(sessionId);
}
