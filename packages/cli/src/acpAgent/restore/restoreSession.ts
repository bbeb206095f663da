import { resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type {
  LoadSessionRequest,
  LoadSessionResponse,
  ResumeSessionRequest,
} from '@agentclientprotocol/sdk';
import { DAEMON_META_KEYS, SESSION_META_KEYS } from '@tarn-code/acp-bridge/protocol/metaKeys';
import { isValidSessionId, normalizeSessionIdForLookup } from '@tarn-code/core/sessions/sessionId';
import { LOAD_REPLAY_META_KEY } from '@tarn-code/core/sessions/updates/boundaryObservation';
import type { SessionUpdate } from '@tarn-code/core/sessions/updates/sessionUpdate';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember } from '@tarn-code/core/utils/json/members';
import { invalidParams } from '../requestErrors.ts';
import type { Session } from '../session/acpSession.ts';
import type { TarnAgent } from '../tarnAgent.ts';
import { getOpenQuestionIds, type ReplayedHistory, replayUpdates } from './replayHistory.ts';

/** Brings a stored session back, and shows what was said in it. */
export async function loadSession(
  agent: TarnAgent,
  request: LoadSessionRequest,
): Promise<LoadSessionResponse> {
  const collected: SessionUpdate[] = [];
  // A daemon keeps the history for clients that come later, and wants it in one piece.
  const isBulk = readMember(request._meta, SESSION_META_KEYS.loadReplay) === true;
  const show = async (session: Session, history: ReplayedHistory) => {
    for (const update of replayUpdates(session, history)) {
      if (isBulk) collected.push(update);
      else await session.client.sendUpdate(session.id, update);
    }
  };
  const answer = await restore(agent, request, show);
  if (!isBulk) return answer;
  return { ...answer, _meta: { ...answer._meta, [LOAD_REPLAY_META_KEY]: { updates: collected } } };
}

/** The same for a client that knows already what was said. */
export function resumeSession(
  agent: TarnAgent,
  { mcpServers = [], ...request }: ResumeSessionRequest,
): Promise<LoadSessionResponse> {
  return restore(agent, { ...request, mcpServers }, async () => {});
}

type Show = (session: Session, history: ReplayedHistory) => Promise<void>;

async function restore(
  agent: TarnAgent,
  request: LoadSessionRequest,
  show: Show,
): Promise<LoadSessionResponse> {
  const sessionId = normalizeSessionIdForLookup(request.sessionId);
  // It becomes the name of a file.
  if (!isValidSessionId(sessionId))
    throw invalidParams(`${request.sessionId} is no id of a session.`);
  const live = agent.sessions.get(sessionId);
  const session =
    live ?? (await agent.startSession(request, { sessionId, origin: 'resumed', show }));
  if (live) await live.run(() => restoreLive(live, request.cwd, show));
  const { sessionId: _known, ...answer } = agent.describeSession(session);
  const artifactSnapshot = await session.config
    .getSessionService()
    ?.readArtifactSnapshot(sessionId);
  return {
    ...withAskUserQuestionRestoreHint(session, answer),
    ...(artifactSnapshot && { artifactSnapshot }),
  };
}

/** Another client of the same process, or the same one again. Turns wait meanwhile. */
async function restoreLive(session: Session, cwd: string, show: Show): Promise<void> {
  const { config, gates } = session;
  if (resolve(config.getProjectRoot()) !== resolve(cwd)) {
    throw invalidParams('The live session belongs to another workspace.');
  }
  await session.assertCanStartTurn();
  const release = gates.beginClose();
  const timer = new AbortController();
  try {
    const isLate = await Promise.race([
      gates.waitForActiveTurnsToSettle().then(() => false),
      sleep(SESSION_DRAIN_TIMEOUT_MS, true, { signal: timer.signal }),
    ]);
    if (isLate) throw new Error(`Session restore timed out after ${SESSION_DRAIN_TIMEOUT_MS}ms`);
    const recorder = config.getChatRecordingService();
    await recorder?.flush();
    await show(session, { records: (await recorder?.readActiveTranscriptChain()) ?? [] });
  } finally {
    timer.abort();
    release();
  }
}

function withAskUserQuestionRestoreHint(
  session: Session,
  answer: LoadSessionResponse,
): LoadSessionResponse {
  if (getOpenQuestionIds(session).length === 0) return answer;
  const meta = isRecord(answer._meta) ? answer._meta : {};
  return { ...answer, _meta: { ...meta, [DAEMON_META_KEYS.restoreAskUserQuestion]: true } };
}

const SESSION_DRAIN_TIMEOUT_MS = 30_000;
