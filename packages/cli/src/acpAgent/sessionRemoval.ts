import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { normalizeSessionIdForLookup } from '@tarn-code/core/sessions/sessionId';
import { readText } from '@tarn-code/core/utils/json/members';
import type { Session } from './session/acpSession.ts';
import { formatError } from './session/formatError.ts';

/** Ends a session and all that it has started. When this completes, others may open it. */
export async function endSession(session: Session): Promise<void> {
  await session.run(async () => {
    session.dispose();
    await session.gates.waitForActiveTurnsToSettle();
    await session.config
      .shutdown({ shutdownTelemetry: false, strictResourceCleanup: true })
      .catch(error => logger.warn(`A session has left something behind: ${formatError(error)}`));
  });
}

/**
 * At the wish of the client. Once this completes, the transcript is on the disk and others may open
 * it. A second close of the same session is no failure.
 */
export async function closeSession(
  agent: { sessions: Map<string, Session> },
  params: object,
): Promise<Record<string, never>> {
  const sessionId = normalizeSessionIdForLookup(readText(params, 'sessionId') ?? '');
  const session = agent.sessions.get(sessionId);
  if (!session) return {};
  session.gates.beginClose();
  await endSession(session);
  agent.sessions.delete(sessionId);
  return {};
}

const logger = createDebugLogger('ACP');
