import { defineServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { deleteSessions } from '../sessions/sessionBatchOperations.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';

interface Place {
  daemon: ServeDaemon;
  runtime: WorkspaceRuntime;
}

/** For clients that name a single one: a failure is an error then. */
export async function deleteSession(
  { daemon, runtime }: Place,
  sessionId: string,
): Promise<object> {
  const { errors } = await deleteSessions(daemon, { sessionIds: [sessionId], runtime });
  const [failure] = errors;
  if (failure) throw new SessionNotDeletedError(sessionId, failure.message);
  return {};
}

class SessionNotDeletedError extends defineServeError(
  { name: 'SessionNotDeletedError', status: 409, code: 'session_not_deleted' },
  (sessionId: string, message: string) => ({ message, fields: { sessionId } }),
) {}

/** Its maker never heard of it. Never fails. One that another client has found meanwhile stays. */
export async function removeOrphanSession(
  { daemon, runtime }: Place,
  sessionId: string,
): Promise<void> {
  const { bridge } = runtime;
  try {
    if (bridge.hasSession(sessionId) && bridge.getSessionSummary(sessionId).clientCount > 0) return;
    await deleteSessions(daemon, { sessionIds: [sessionId], runtime });
  } catch (error) {
    daemon.log.warn(`/acp orphan killSession(${sessionId}) failed: ${getErrorMessage(error)}`);
  }
}
