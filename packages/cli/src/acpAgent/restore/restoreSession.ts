import { resolve } from 'node:path';
import type {
  LoadSessionRequest,
  LoadSessionResponse,
  ResumeSessionRequest,
} from '@agentclientprotocol/sdk';
import { DAEMON_META_KEYS } from '@tarn-code/acp-bridge/protocol/metaKeys';
import { isValidSessionId, normalizeSessionIdForLookup } from '@tarn-code/core/sessions/sessionId';
import { LOAD_REPLAY_META_KEY } from '@tarn-code/core/sessions/updates/boundaryObservation';
import type { SessionUpdate } from '@tarn-code/core/sessions/updates/sessionUpdate';
import { runInDaemonSpan } from '@tarn-code/core/telemetry/tracing/tracing';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { invalidParams, toRequestError } from '../requestErrors.ts';
import type { Session } from '../session/acpSession.ts';
import { readManagedConversation } from '../session/daemon/managedConversation.ts';
import { withSessionStore } from '../sessionStore.ts';
import type { TarnAgent } from '../tarnAgent.ts';
import { readTraceContext } from '../traceContext.ts';
import { SESSION_DRAIN_TIMEOUT_MS, waitForSessionDrain } from '../upkeep/sessionWaits.ts';
import { getOpenQuestions, type ReplayedHistory, replayUpdates } from './replayHistory.ts';
import {
  readLoadReplayOptions,
  resolvePersistedSessionIdForRestore,
  selectRecordsToShow,
  validateLoadReplay,
} from './restoreOptions.ts';

/** Brings a stored session back, and shows what was said in it. */
export async function loadSession(
  agent: TarnAgent,
  request: LoadSessionRequest,
): Promise<LoadSessionResponse> {
  const options = readLoadReplayOptions(request);
  const collected: SessionUpdate[] = [];
  const show = async (session: Session, { records, gaps }: ReplayedHistory) => {
    const shown = { records: selectRecordsToShow(records, options), gaps };
    for (const update of replayUpdates(session, shown)) {
      if (options.isBulk) collected.push(update);
      else await session.client.sendUpdate(session.id, update);
    }
    if (options.isBulk) validateLoadReplay(session.id, collected);
  };
  const answer = await restoreTraced('load', agent, request, show);
  if (!options.isBulk) return answer;
  return { ...answer, _meta: { ...answer._meta, [LOAD_REPLAY_META_KEY]: { updates: collected } } };
}

/** The same for a client that knows already what was said. */
export function resumeSession(
  agent: TarnAgent,
  { mcpServers = [], ...request }: ResumeSessionRequest,
): Promise<LoadSessionResponse> {
  return restoreTraced('resume', agent, { ...request, mcpServers }, async () => {});
}

type Show = (session: Session, history: ReplayedHistory) => Promise<void>;

function restoreTraced(
  action: 'load' | 'resume',
  agent: TarnAgent,
  request: LoadSessionRequest,
  show: Show,
): Promise<LoadSessionResponse> {
  const operation = {
    name: 'tarn-code.daemon.session_restore',
    sessionId: normalizeSessionIdForLookup(request.sessionId),
    attributes: {
      'tarn-code.daemon.operation': `acp_session_${action}`,
      'tarn-code.daemon.session_restore.action': action,
    },
    parent: readTraceContext(request),
  };
  return runInDaemonSpan(operation, () => restore(agent, request, show));
}

async function restore(
  agent: TarnAgent,
  request: LoadSessionRequest,
  show: Show,
): Promise<LoadSessionResponse> {
  const wanted = normalizeSessionIdForLookup(request.sessionId);
  // It becomes the name of a file.
  if (!isValidSessionId(wanted)) throw invalidParams(`${request.sessionId} is no id of a session.`);
  const live = agent.sessions.get(wanted);
  const sessionId = live
    ? wanted
    : await withSessionStore({ cwd: request.cwd }, undefined, store =>
        resolvePersistedSessionIdForRestore(store, wanted),
      );
  const session =
    live ?? (await agent.startSession(request, { sessionId, origin: 'resumed', show }));
  if (live) {
    const expectation = agent.parent.isTrusted && readManagedConversation(request._meta);
    if (expectation) live.managedConversation?.expectAgain(expectation);
    await live.run(() => restoreLive(live, request.cwd, show));
    setImmediate(() => void live.goalCards.tellCurrent());
  }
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
  gates.assertOpen();
  await config.assertCanStartTurn().catch(error => {
    throw toRequestError(error);
  });
  const release = gates.beginClose();
  try {
    const ended = gates.waitForActiveTurnsToSettle();
    await waitForSessionDrain(ended, SESSION_DRAIN_TIMEOUT_MS, 'restore');
    const recorder = config.getChatRecordingService();
    await recorder?.flush();
    await show(session, { records: (await recorder?.readActiveTranscriptChain()) ?? [] });
  } finally {
    release();
  }
}

function withAskUserQuestionRestoreHint(
  session: Session,
  answer: LoadSessionResponse,
): LoadSessionResponse {
  if (getOpenQuestions(session).length === 0) return answer;
  const meta = isRecord(answer._meta) ? answer._meta : {};
  return { ...answer, _meta: { ...meta, [DAEMON_META_KEYS.restoreAskUserQuestion]: true } };
}
