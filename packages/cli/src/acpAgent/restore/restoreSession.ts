/*
 * Reopens a session for a client, whether it is still running in this process or only stored.
 * Loading and resuming take the same path through a traced `restore` and differ in the `show`
 * callback, which replays the history or does nothing. A running session is checked against the
 * requested folder and replays while its turns are held back. A stored one is looked up first and
 * then started, with `show` handed to the start. Both ways end in the same answer, which describes
 * the session and adds its artifacts and a hint about open questions.
 */
import { resolve } from 'node:path';
import {
  type LoadSessionRequest,
  type LoadSessionResponse,
  RequestError,
  type ResumeSessionRequest,
} from '@agentclientprotocol/sdk';
import { DAEMON_META_KEYS } from '@tarn-code/acp-bridge/protocol/metaKeys';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { SessionWriterUnavailableError } from '@tarn-code/core/sessions/lock/writerErrors';
import { isValidSessionId, normalizeSessionIdForLookup } from '@tarn-code/core/sessions/sessionId';
import type { SessionService } from '@tarn-code/core/sessions/store/sessionService';
import { LOAD_REPLAY_META_KEY } from '@tarn-code/core/sessions/updates/boundaryObservation';
import { runInDaemonSpan } from '@tarn-code/core/telemetry/tracing/tracing';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { getRealPath } from '@tarn-code/core/utils/paths/paths';
import { runInRuntimeFolder } from '../../config/runtimeFolder.ts';
import { assertFolder } from '../extMethods/requestFields.ts';
import { invalidParams, toRequestError } from '../requestErrors.ts';
import type { Session } from '../session/acpSession.ts';
import {
  managedConversationBindingError,
  readManagedConversation,
} from '../session/daemon/managedConversation.ts';
import { readSessionSource, type SessionSource } from '../sessionSource.ts';
import { withSessionStore } from '../sessionStore.ts';
import { loadCachedSettings } from '../settingsCache.ts';
import type { TarnAgent } from '../tarnAgent.ts';
import { readTraceContext } from '../traceContext.ts';
import { SESSION_DRAIN_TIMEOUT_MS, waitForSessionDrain } from '../upkeep/sessionWaits.ts';
import { getOpenQuestions, type ReplayedHistory, replayUpdates } from './replayHistory.ts';
import {
  LoadReplayEnvelope,
  readLoadReplayOptions,
  resolvePersistedSessionIdForRestore,
  selectRecordsToShow,
} from './restoreOptions.ts';

/** Brings a stored session back, and shows what was said in it. */
export async function loadSession(
  agent: TarnAgent,
  request: LoadSessionRequest,
): Promise<LoadSessionResponse> {
  const options = readLoadReplayOptions(request);
  const envelope = options.isBulk ? new LoadReplayEnvelope(request.sessionId) : undefined;
  // Called from within the restore, once the session and its records are there. In bulk the
  // updates gather in `envelope`, otherwise they go out one after the other, each awaited so that
  // their order holds. The loop has to run to its end, because `replayUpdates` sets the session's
  // usage only after the last update.
  const show = async (session: Session, { records, gaps }: ReplayedHistory) => {
    const shown = { ...selectRecordsToShow(records, options), gaps };
    if (envelope) envelope.hasMore = shown.hasMore;
    for (const update of replayUpdates(session, shown)) {
      if (envelope) envelope.add(update);
      else await session.client.sendUpdate(session.id, update);
    }
  };
  const answer = await restoreTraced('load', agent, request, show);
  if (!envelope) return answer;
  // Read only after the restore has finished, since `show` fills the envelope on the way.
  const { updates, hasMore } = envelope;
  const replay = { updates, ...(hasMore && { hasMore }) };
  // The replay is added to the `_meta` that is already there, so that the hint about open
  // questions survives.
  return { ...answer, _meta: { ...answer._meta, [LOAD_REPLAY_META_KEY]: replay } };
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
  // A running session wins over the store: neither the folder check nor the lookup below happens
  // for it.
  const live = agent.sessions.get(wanted);
  // Only a parent that has proved itself can name a managed conversation. From other clients the
  // field is not even read.
  const expectation = agent.parent.isTrusted ? readManagedConversation(request._meta) : undefined;
  // All conversations are kept together, and the daemon wants to know what is wrong with a folder.
  const cwd = expectation?.root.canonicalPath ?? request.cwd;
  if (!live && !expectation) await assertFolder(cwd);
  const { sessionId, source } = live
    ? { sessionId: wanted, source: undefined }
    : await withSessionStore({ cwd }, undefined, async store => {
        const found = await findStored(store, wanted);
        // `found` may differ from `wanted` in its case. The stored spelling is the one to go on
        // with, for the start and for the artifacts.
        return { sessionId: found, source: await readSharedSource(agent, store, found) };
      });
  const session =
    live ?? (await agent.startSession(request, { sessionId, origin: 'resumed', show, source }));
  if (live) {
    // Comes before anything is shown, so a client that names another folder gets an error and none
    // of the history.
    assertLiveSessionScope(live, cwd);
    if (expectation) {
      if (!live.managedConversation) throw managedConversationBindingError();
      live.managedConversation.expectAgain(expectation);
    }
    // What fails in here may be a plain error. It is turned into a request error, so that the
    // client gets its message, or the code and kind of a writer error.
    await live
      .run(() => restoreLive(live, show))
      .catch(error => {
        throw toRequestError(error);
      });
    // Put off to a later round of the event loop and not awaited, so the answer does not depend on
    // it.
    setImmediate(() => void live.goalCards.tellCurrent());
  }
  // The id is taken out because the answer to a load has no such field.
  const { sessionId: _known, ...answer } = agent.describeSession(session);
  const artifacts = await session.config.getSessionService()?.readArtifactSnapshot(sessionId);
  return {
    ...withAskUserQuestionRestoreHint(session, answer),
    ...(artifacts?.snapshot && {
      artifactSnapshot: artifacts.snapshot,
      artifactWarnings: artifacts.warnings,
    }),
  };
}

/**
 * Below a daemon, all clients of a session share it, whoever opens it first. One that was begun for a chat has to come
 * back as such: which tools and schedules it has is settled when it starts.
 */
async function readSharedSource(
  { parent }: Pick<TarnAgent, 'parent'>,
  store: SessionService,
  sessionId: string,
): Promise<SessionSource | undefined> {
  return parent.isTrusted
    ? readSessionSource(await store.readCreationMetadataIfReadable(sessionId, 'active'))
    : undefined;
}

/**
 * Returns the id as it is stored, or throws an error that tells the client why the session cannot
 * be opened here.
 */
async function findStored(store: SessionService, wanted: string): Promise<string> {
  const sessionId = await resolvePersistedSessionIdForRestore(store, wanted);
  const location = await store.getSessionLocation(sessionId);
  // Has to come before the general check of `location`, which would accept an archived session
  // like any other.
  if (location === 'archived') {
    const message = `The session ${wanted} is archived.`;
    throw invalidParams(message, { errorKind: 'session_archived', sessionId });
  }
  if (location) return sessionId;
  // Asked only when this folder does not have the session, so that the client learns where to open
  // it instead of hearing that it does not exist.
  const folder = await store.findFolderOfSession(sessionId);
  if (folder !== undefined) {
    throw invalidParams(
      `The session ${wanted} belongs to another folder. Open it there: ${folder}`,
    );
  }
  throw new RequestError(RESOURCE_NOT_FOUND, `There is no saved session ${wanted}.`, {
    errorKind: 'session_not_found',
    sessionId: wanted,
  });
}

const RESOURCE_NOT_FOUND = -32002;

/** Another client of the same process, or the same one again. Turns wait meanwhile. */
async function restoreLive(session: Session, show: Show): Promise<void> {
  const { config, gates } = session;
  // A session whose gate is not open is refused here, before this restore closes the gate itself.
  gates.assertOpen();
  await config.assertCanStartTurn();
  // The gate closes before the wait for running turns. The other way round, a new turn could begin
  // between the wait and the reading. From here on, `finally` opens it again on every way out, a
  // timeout of the wait included.
  const release = gates.beginClose();
  try {
    const ended = gates.waitForActiveTurnsToSettle();
    await waitForSessionDrain(ended, SESSION_DRAIN_TIMEOUT_MS, 'restore');
    const recorder = config.getChatRecordingService();
    const read = async () => config.getSessionService()?.loadSession(config.getSessionId());
    // What the recorder still holds has to be written first, or the newest records would be absent
    // from the replay. The read then runs behind the write barrier, or directly if there is no
    // recorder.
    await recorder?.flush();
    // Titles and news are written without a turn.
    const stored = await (recorder?.runWithWriteBarrier(read) ?? read());
    const { conversation, historyGaps: gaps } = stored ?? {};
    // Without a stored conversation an empty history is shown. The gate stays closed until `show`
    // is done, so no new turn starts in the middle of the replay.
    await show(session, { records: conversation?.messages ?? [], gaps });
  } finally {
    release();
  }
}

/** Whoever names the session from elsewhere means another one with the same id, if any. */
function assertLiveSessionScope({ config }: Session, cwd: string): void {
  // While it works in a worktree it still belongs to the project.
  if (getRealPath(config.getStorage().getProjectRoot()) !== getRealPath(resolve(cwd))) {
    throw invalidParams('The live session belongs to another workspace.');
  }
  // The same project can still keep its data elsewhere, depending on the settings. The folder
  // those give now has to be the one the session was started with.
  const place = runInRuntimeFolder(loadCachedSettings(cwd).merged, cwd, Storage.getRuntimeBaseDir);
  if (resolve(place) !== resolve(config.getSessionRuntimeBaseDir())) {
    // Converted on the spot, because this check runs outside the `catch` that converts errors for
    // a live session.
    throw toRequestError(new SessionWriterUnavailableError());
  }
}

function withAskUserQuestionRestoreHint(
  session: Session,
  answer: LoadSessionResponse,
): LoadSessionResponse {
  // Without an open question the answer stays as it is, and the key is left out rather than set to
  // false.
  if (getOpenQuestions(session).length === 0) return answer;
  const meta = isRecord(answer._meta) ? answer._meta : {};
  return { ...answer, _meta: { ...meta, [DAEMON_META_KEYS.restoreAskUserQuestion]: true } };
}
