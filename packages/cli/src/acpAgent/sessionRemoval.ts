import { normalizeSessionIdForLookup } from '@tarn-code/core/sessions/sessionId';
import { readText } from '@tarn-code/core/utils/json/members';
import { toRequestError } from './requestErrors.ts';
import type { Session } from './session/acpSession.ts';
import { shutDownSession } from './upkeep/sessionShutdown.ts';
import {
  beginSessionCloseAfterCurrentGate,
  SESSION_DRAIN_TIMEOUT_MS,
  waitForSessionDrain,
} from './upkeep/sessionWaits.ts';

/** Ends a session and all that it has started. When this completes, others may open it. */
export async function endSession(session: Session): Promise<void> {
  await session.run(async () => {
    session.dispose();
    await session.gates.waitForActiveTurnsToSettle();
    await shutDownSession(session.config);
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
  const release = await beginSessionCloseAfterCurrentGate(
    session.gates,
    SESSION_DRAIN_TIMEOUT_MS,
  ).catch(fail);
  // Somebody else may have closed it meanwhile.
  if (agent.sessions.get(sessionId) !== session) {
    release();
    return {};
  }
  // It ends all the same when the client is told that this takes too long.
  const ended = endSession(session).finally(() => {
    agent.sessions.delete(sessionId);
    release();
  });
  await waitForSessionDrain(ended, SESSION_DRAIN_TIMEOUT_MS, 'close').catch(fail);
  return {};
}

function fail(error: unknown): never {
  throw toRequestError(error);
}
