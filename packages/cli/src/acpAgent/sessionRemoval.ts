import type { ActiveWorkHold } from '@tarn-code/acp-bridge/protocol/activeWork';
import { normalizeSessionIdForLookup } from '@tarn-code/core/sessions/sessionId';
import { readText } from '@tarn-code/core/utils/json/members';
import { toRequestError } from './requestErrors.ts';
import type { Session } from './session/acpSession.ts';
import { findHolds } from './upkeep/activeWorkReporter.ts';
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
export async function closeSession(agent: SessionHolder, params: object): Promise<object> {
  const session = findSession(agent, params);
  if (!session) return {};
  const release = await beginSessionCloseAfterCurrentGate(
    session.gates,
    SESSION_DRAIN_TIMEOUT_MS,
  ).catch(throwRequestError);
  // Somebody else may have closed it meanwhile.
  if (findSession(agent, params) === session) await endClosedSession(agent, session, release);
  else release();
  return {};
}

/** For a daemon that tidies up by itself: nothing that still goes on is ended. */
export async function closeIdleSession(
  agent: SessionHolder,
  params: object,
): Promise<{ closed: true } | { closed: false; holds: ActiveWorkHold[] }> {
  const session = findSession(agent, params);
  if (!session) return { closed: true };
  const { gates } = session;
  const isFree = gates.waitForCloseGateToRelease();
  await waitForSessionDrain(isFree, SESSION_DRAIN_TIMEOUT_MS, 'close').catch(throwRequestError);
  if (findSession(agent, params) !== session) return { closed: true };
  // Between the look and the shut gate nothing may wait: what came then would be lost.
  const holds = findHolds(session);
  const release = holds.length === 0 ? gates.beginCloseIfAvailable() : undefined;
  if (!release) return { closed: false, holds };
  await endClosedSession(agent, session, release);
  return { closed: true };
}

interface SessionHolder {
  sessions: Map<string, Session>;
}

function findSession({ sessions }: SessionHolder, params: object): Session | undefined {
  return sessions.get(normalizeSessionIdForLookup(readText(params, 'sessionId') ?? ''));
}

/** The session ends all the same when the client is told that this takes too long. */
async function endClosedSession(
  { sessions }: SessionHolder,
  session: Session,
  release: () => void,
): Promise<void> {
  const ended = endSession(session).finally(() => {
    if (sessions.get(session.id) === session) sessions.delete(session.id);
    release();
  });
  await waitForSessionDrain(ended, SESSION_DRAIN_TIMEOUT_MS, 'close').catch(throwRequestError);
}

function throwRequestError(error: unknown): never {
  throw toRequestError(error);
}
