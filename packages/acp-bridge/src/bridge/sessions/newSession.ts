/*
 * Gives a caller a session to work in: a live one that it may join, or else a new one opened in
 * the agent. A request is checked first, waits for a close that is under way, and then joins or
 * goes on to a start, which takes an admission, gets the channel, opens the session there and
 * registers it. The in-flight spawns and restores in the bridge state keep a second start of the
 * same id from running beside the first. Model and approval mode are applied last, and a failure
 * there undoes the start or the join.
 */
import { randomUUID } from 'node:crypto';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readText } from '@tarn-code/core/utils/json/members';
import {
  InvalidSessionScopeError,
  RestoreInProgressError,
  WorkspaceMismatchError,
} from '../../errors/serveErrors.ts';
import { SESSION_META_KEYS } from '../../protocol/metaKeys.ts';
import { ensureChannel, settleChannelWork } from '../agentChannels.ts';
import { type BridgeState, type ChannelInfo, isLive } from '../bridgeState.ts';
import { admitSession, keepAdmission } from './admission.ts';
import { noteAgentState } from './agentState.ts';
import { maybeCloseIdleSession, startSessionReaper } from './autoClose.ts';
import { findCloseOutcome } from './closeState.ts';
import {
  bindConversationFolder,
  type PreparedFolder,
  prepareConversationFolder,
} from './conversationFolder.ts';
import { closeInAgent } from './endSession.ts';
import { assertNotAbandoned, assertTakesSessions } from './quarantine.ts';
import { applyApprovalMode, changeModel } from './sessionChoices.ts';
import {
  createSessionEntry,
  registerClient,
  type SessionEntry,
  unregisterClient,
} from './sessionEntries.ts';
import { removeSession } from './sessionRemoval.ts';
import { type SessionSummary, summarizeSession } from './sessionSummary.ts';
import { requestNewSession } from './settlement.ts';

/**
 * A join uses the client id, the model and the approval mode; source, parent and worktree count
 * only when a session is created.
 */
export interface SpawnRequest {
  workspaceCwd: string;
  /** "single" joins the session that all such clients share. Without a scope, each gets its own. */
  sessionScope?: unknown;
  /** The id that the caller wants. If such a session is live, it is joined. */
  sessionId?: string | undefined;
  /** The caller's own name. Without one it stays anonymous. */
  clientId?: string | undefined;
  sourceType?: string | undefined;
  sourceId?: string | undefined;
  parentSessionId?: string | undefined;
  modelServiceId?: string | undefined;
  approvalMode?: string | undefined;
  /** It shall work in a worktree of this name, or of any. */
  worktree?: { slug?: string } | undefined;
}

export interface SpawnedSession extends SessionSummary {
  /** An existing session was joined. */
  attached: boolean;
  clientId?: string;
  eventEpoch: string;
  /** From here on the caller misses nothing, also when its first connection breaks. */
  lastEventId: number;
}

export async function spawnOrAttach(
  state: BridgeState,
  request: SpawnRequest,
): Promise<SpawnedSession> {
  const { workspaceCwd, sessionScope, sessionId, clientId } = request;
  if (sessionScope !== undefined && sessionScope !== 'single' && sessionScope !== 'thread') {
    throw new InvalidSessionScopeError(sessionScope);
  }
  // Compared as plain strings, so another spelling of the same folder is refused, too.
  if (workspaceCwd !== state.boundWorkspace) {
    throw new WorkspaceMismatchError(state.boundWorkspace, workspaceCwd);
  }
  const { entry, attached } = await findOrCreate(state, request);
  // Whoever starts the session isn't counted: one creator and two joiners make 2. The count goes
  // up before the choices are awaited, so a `killSession` with `requireZeroAttaches` that comes
  // meanwhile already sees the joiner.
  if (attached) entry.attachCount++;
  if (clientId !== undefined) registerClient(entry, clientId);
  // For a new session, `openSession` has applied the choices already.
  if (attached) await applyChoicesOfAttach(state, entry, request);
  entry.sessionLastSeenAt = Date.now();
  state.options.onActivity?.();
  return {
    ...summarizeSession(state, entry),
    attached,
    ...(clientId !== undefined && { clientId }),
    eventEpoch: entry.events.epoch,
    lastEventId: entry.events.lastEventId,
    ...(sessionId !== undefined && { sessionId }),
  };
}

async function findOrCreate(
  state: BridgeState,
  request: SpawnRequest,
): Promise<{ entry: SessionEntry; attached: boolean }> {
  const { sessionId } = request;
  // Has to come before the lookups below, which would otherwise hand out an entry that is about to
  // be removed. After the wait the session may be gone, or still live if it wasn't closed after
  // all.
  const closeOutcome = findCloseOutcome(state, sessionId ?? state.defaultEntry?.sessionId);
  if (closeOutcome) await closeOutcome;
  // A request with an id goes by that id, even if its scope is "single".
  if (request.sessionScope === 'single' && sessionId === undefined) {
    // Only awaited when it is there: of two first requests, the second one has to find the start of the first.
    const { inFlightDefaultSpawn } = state;
    // If the awaited start fails, this request fails with the same error and doesn't try a start
    // of its own.
    const known = state.defaultEntry ?? (inFlightDefaultSpawn && (await inFlightDefaultSpawn));
    if (known) return { entry: known, attached: true };
    const spawn = createSession(state, request);
    state.inFlightDefaultSpawn = spawn;
    try {
      const entry = await spawn;
      // Set before `finally` clears the running start, so no request finds neither of the two and
      // opens a second shared session.
      state.defaultEntry = entry;
      return { entry, attached: false };
    } finally {
      state.inFlightDefaultSpawn = undefined;
    }
  }
  // An id whose start still waits for the agent isn't in `byId` yet. Such a request goes on to
  // `createSession`, which refuses it with `RestoreInProgressError`.
  const live = request.sessionId === undefined ? undefined : state.byId.get(request.sessionId);
  if (live) return { entry: live, attached: true };
  return { entry: await createSession(state, request), attached: false };
}

async function createSession(state: BridgeState, given: SpawnRequest): Promise<SessionEntry> {
  // The folder of a conversation is named after its id, and is there before the session.
  const needsId = state.options.services?.prepareConversationFolder !== undefined;
  const request = needsId ? { ...given, sessionId: given.sessionId ?? randomUUID() } : given;
  const wanted = request.sessionId;
  if (
    wanted !== undefined &&
    (state.inFlightSpawns.has(wanted) || state.inFlightRestores.has(wanted))
  ) {
    const active = state.inFlightSpawns.has(wanted) ? 'spawn' : 'load';
    throw new RestoreInProgressError(wanted, active, 'spawn');
  }
  if (wanted !== undefined) assertNotAbandoned(state.aliveChannels, wanted, 'spawn');
  // Each symbol is unique: two starts without an id hold two keys, and each deletes only its own.
  const inFlightKey = wanted ?? Symbol('session');
  const releaseAdmission = admitSession(state);
  // Nothing is awaited between the check for running starts and this line, so of two requests for
  // one id the second finds the first. If the admission throws, no key is left behind.
  state.inFlightSpawns.add(inFlightKey);
  try {
    const channel = await ensureChannel(state);
    assertTakesSessions(channel);
    const entry = await openSession(state, channel, request);
    keepAdmission(state, entry, releaseAdmission);
    startSessionReaper(state);
    return entry;
  } catch (error) {
    releaseAdmission();
    throw error;
  } finally {
    // Deleted before the channel's work is settled, so this start no longer counts as running
    // there.
    state.inFlightSpawns.delete(inFlightKey);
    void settleChannelWork(state, 'session start');
  }
}

async function openSession(
  state: BridgeState,
  channel: ChannelInfo,
  request: SpawnRequest,
): Promise<SessionEntry> {
  const { sourceType, sourceId, parentSessionId, modelServiceId, approvalMode } = request;
  // Raised before the first `await` and lowered only when the id is in `sessionIds` or the start
  // has failed. In between, the channel always shows that a session is on its way.
  channel.sessionSpawnsInFlight++;
  let folder: PreparedFolder;
  let entry: SessionEntry;
  let answer: unknown;
  try {
    folder = await prepareConversationFolder(
      state,
      request.sessionId ?? '',
      'new',
      parentSessionId,
    );
    // The deadline is taken after the folder is ready, so preparing it uses up none of the time:
    // with a timeout of 30000, a request built at 1000000 carries 1030000.
    const params = {
      cwd: state.boundWorkspace,
      mcpServers: [],
      _meta: {
        ...(request.sessionId !== undefined && {
          [SESSION_META_KEYS.sessionId]: request.sessionId,
        }),
        ...(sourceType !== undefined && {
          [SESSION_META_KEYS.source]: { sourceType, sourceId, parentSessionId },
        }),
        ...(request.worktree && { [SESSION_META_KEYS.worktree]: request.worktree }),
        ...folder.meta,
        [SESSION_META_KEYS.initializationDeadline]: Date.now() + state.limits.initTimeoutMs,
      },
    };
    answer = await requestNewSession(state, channel, params, request.sessionId);
    // Nothing may wait from here to the end of the block: the agent goes on telling of the session.
    const sessionId = readText(answer, 'sessionId') ?? '';
    // Goes by the id in the answer, as a request without a wanted id learns it only here.
    entry = createSessionEntry(state, channel, sessionId);
    state.byId.set(sessionId, entry);
    channel.sessionIds.add(sessionId);
    channel.client.drainEarlyEvents(entry);
  } finally {
    channel.sessionSpawnsInFlight--;
  }
  if (sourceType !== undefined) entry.sourceType = sourceType;
  if (sourceId !== undefined) entry.sourceId = sourceId;
  if (parentSessionId !== undefined) entry.parentSessionId = parentSessionId;
  noteAgentState(entry, answer);
  try {
    // The binding comes first, because changing the mode or the model may already make the agent
    // work in the folder.
    await bindConversationFolder(state, entry, folder);
    await applyChoices(state, entry, { modelServiceId, approvalMode });
  } catch (error) {
    // The caller has no session then, so none may stay behind.
    await closeInAgent(state, entry).catch(() => {});
    removeSession(state, entry, 'start_failed');
    throw error;
  }
  const { sessionId, workspaceCwd } = entry;
  // Told only now, so a start that fails at the binding or the choices is never announced as
  // added.
  state.options.onSessionLifecycle?.({ type: 'added', sessionId, workspaceCwd });
  state.options.onCatalogChanged?.();
  return entry;
}

/** Who can't have the session as wanted doesn't join it, and leaves it as it was. */
async function applyChoicesOfAttach(
  state: BridgeState,
  entry: SessionEntry,
  { clientId, modelServiceId, approvalMode }: SpawnRequest,
): Promise<void> {
  const { currentModelId, currentApprovalMode } = entry;
  // Only what differs is asked for: if the session has model A and mode X, a request for A and Y
  // changes just the mode.
  const change = {
    modelServiceId: modelServiceId === currentModelId ? undefined : modelServiceId,
    approvalMode: approvalMode === currentApprovalMode ? undefined : approvalMode,
  };
  try {
    await applyChoices(state, entry, change);
  } catch (error) {
    // The joiner still counts while this waits for the agent, so the session isn't free of
    // attaches before its mode is back.
    await rollbackApprovalModeForRejectedAttach(state, entry, currentApprovalMode);
    if (clientId !== undefined) unregisterClient(entry, clientId);
    entry.attachCount--;
    // Only an end that had to wait for those who joined may come now.
    if (entry.spawnOwnerWantedKill) void maybeCloseIdleSession(state, entry, 'attach_rejected');
    throw error;
  }
}

async function rollbackApprovalModeForRejectedAttach(
  state: BridgeState,
  entry: SessionEntry,
  previous: string | undefined,
): Promise<void> {
  if (!isLive(state, entry) || previous === undefined || entry.currentApprovalMode === previous) {
    return;
  }
  // A failure is only logged, so that the caller gets the error that made its attach fail.
  await applyChoices(state, entry, { approvalMode: previous }).catch(error =>
    state.log(
      `attach: failed to restore approval mode for session ${entry.sessionId}: ${getErrorMessage(error)}`,
    ),
  );
}

/** The mode first: it can be taken back without a trace. */
async function applyChoices(
  state: BridgeState,
  entry: SessionEntry,
  { modelServiceId, approvalMode }: Pick<SpawnRequest, 'modelServiceId' | 'approvalMode'>,
): Promise<void> {
  // One after the other: if the mode is refused, the model is never asked for.
  if (approvalMode !== undefined) await applyApprovalMode(state, entry, approvalMode);
  if (modelServiceId !== undefined) {
    await changeModel(state, entry, { modelId: modelServiceId });
  }
}
