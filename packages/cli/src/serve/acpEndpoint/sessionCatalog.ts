import { defineServeError, SessionNotFoundError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { SessionOrganizationService } from '@tarn-code/core/sessions/store/sessionOrganization';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { assertNoLiveCall } from '../live/liveSessionSource.ts';
import { archiveCoordinator } from '../sessions/archiveCoordinator.ts';
import { storedSessions } from '../sessions/storedSessions.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';
import type { AcpParams } from './acpParams.ts';

/** What clients of ACP may do with stored sessions. */
export type CatalogAction = 'archive' | 'unarchive' | 'delete';

/** Beside the failures: the ids by what has become of them. */
export interface CatalogResult {
  errors: Array<{ sessionId: string; error: string; code?: string }>;
}

interface Place {
  daemon: ServeDaemon;
  runtime: WorkspaceRuntime;
}

/** One that works stays as it is, and is told as a failure. */
export function changeStoredSessions(
  { daemon, runtime }: Place,
  action: CatalogAction,
  sessionIds: readonly string[],
): Promise<CatalogResult> {
  assertNoLiveCall(sessionIds);
  return archiveCoordinator(daemon).runExclusiveMany(sessionIds, async () => {
    const { bridge } = runtime;
    const store = storedSessions(runtime);
    const busy = sessionIds.filter(id => bridge.hasSession(id) && isBusy(runtime, id));
    const free = sessionIds.filter(id => !busy.includes(id));
    for (const id of free) if (bridge.hasSession(id)) await bridge.closeSession(id);
    const { errors, ...result } = await {
      archive: () => store.archiveSessions(free),
      unarchive: () => store.unarchiveSessions(free),
      delete: () => store.removeSessions(free),
    }[action]();
    bridge.markSessionCatalogChanged();
    return {
      ...result,
      errors: [
        ...errors.map(({ sessionId, error }) => ({ sessionId, error: getErrorMessage(error) })),
        ...busy.map(sessionId => ({
          sessionId,
          error: 'The session is working. Stop it first.',
          code: 'session_busy',
        })),
      ],
    };
  });
}

/** For clients that name a single one: a failure is an error then. */
export async function deleteSession(place: Place, sessionId: string): Promise<object> {
  const result = await changeStoredSessions(place, 'delete', [sessionId]);
  const [failure] = result.errors;
  if (failure) throw new SessionNotDeletedError(sessionId, failure.error);
  return {};
}

class SessionNotDeletedError extends defineServeError(
  { name: 'SessionNotDeletedError', status: 409, code: 'session_not_deleted' },
  (sessionId: string, message: string) => ({ message, fields: { sessionId } }),
) {}

/** Its maker never heard of it. Never fails. One that another client has found meanwhile stays. */
export async function removeOrphanSession(place: Place, sessionId: string): Promise<void> {
  const { bridge } = place.runtime;
  try {
    if (bridge.hasSession(sessionId) && bridge.getSessionSummary(sessionId).clientCount > 0) return;
    await changeStoredSessions(place, 'delete', [sessionId]);
  } catch (error) {
    const reason = getErrorMessage(error);
    place.daemon.log.warn(`/acp orphan killSession(${sessionId}) failed: ${reason}`);
  }
}

function isBusy({ bridge }: WorkspaceRuntime, sessionId: string): boolean {
  const { activeWorkState, pendingInteractionCount } = bridge.getSessionSummary(sessionId);
  return activeWorkState === 'active' || pendingInteractionCount > 0;
}

/** Pins, groups and colours. */
export function organizeSession(
  { daemon, runtime }: Place,
  sessionId: string,
  params: AcpParams,
): Promise<object> {
  return archiveCoordinator(daemon).runSharedMany([sessionId], async () => {
    const { bridge } = runtime;
    const store = storedSessions(runtime);
    const isKnown = bridge.hasSession(sessionId) || (await store.getSessionLocation(sessionId));
    if (!isKnown) throw new SessionNotFoundError(sessionId);
    const { isPinned, groupId, color } = params;
    const organization = await new SessionOrganizationService(
      store.storage,
    ).updateSessionOrganization(sessionId, {
      ...(typeof isPinned === 'boolean' && { isPinned }),
      ...(isTextOrNull(groupId) && { groupId }),
      ...(isTextOrNull(color) && { color }),
    });
    bridge.markSessionCatalogChanged();
    return { sessionId, ...organization };
  });
}

const isTextOrNull = (value: unknown): value is string | null =>
  value === null || typeof value === 'string';
