import { LOAD_REPLAY_META_KEY } from '@tarn-code/core/sessions/updates/boundaryObservation';
import { readMember } from '@tarn-code/core/utils/json/members';
import { AgentRequestError } from '../../errors/agentRequestError.ts';
import { RestoreInProgressError } from '../../errors/serveErrors.ts';
import type { DaemonEventEnvelope } from '../../events/eventTypes.ts';
import type { LiveReplayMode } from '../../events/turnCompaction.ts';
import { sessionSourceRequestMeta } from '../../protocol/acpMeta.ts';
import { SESSION_META_KEYS } from '../../protocol/metaKeys.ts';
import { ensureChannel, settleChannelWork } from '../agentChannels.ts';
import type { BridgeState, ChannelInfo } from '../bridgeState.ts';
import { recalledTurnStatus, rememberTerminalTurnStatus } from '../turns/turnStatus.ts';
import { admitSession, keepAdmission } from './admission.ts';
import { describeAgentState, noteAgentState } from './agentState.ts';
import { startSessionReaper } from './autoClose.ts';
import { findCloseOutcome } from './closeState.ts';
import {
  bindConversationFolder,
  prepareConversationFolder,
  renewConversationFolder,
} from './conversationFolder.ts';
import { closeInAgent } from './endSession.ts';
import { findHistoryAnchor, isTruncated, resolveHistoryAnchorRecordId } from './historyPages.ts';
import { assertNotAbandoned, assertTakesSessions } from './quarantine.ts';
import { createSessionEntry, registerClient, type SessionEntry } from './sessionEntries.ts';
import { removeSession } from './sessionRemoval.ts';
import { applyRestoreSourceIfMissing, type RestoredSource } from './sessionSource.ts';
import { type SessionSummary, summarizeSession } from './sessionSummary.ts';
import { requestRestore } from './settlement.ts';

export type RestoreAction = 'load' | 'resume';

export interface RestoreRequest extends RestoredSource {
  sessionId: string;
  clientId?: string | undefined;
  /** How many of the newest records come at once; older ones can be asked for page by page. */
  historyPageSize?: number | undefined;
  liveReplayMode?: LiveReplayMode | undefined;
}

export interface RestoredSession extends SessionSummary {
  /** It was live already. */
  attached: boolean;
  clientId?: string;
  /** What the agent has said of it: models, modes, options. */
  state: Record<string, unknown>;
  /** The event from which the client goes on: nothing lies between it and the two lists. */
  lastEventId: number;
  eventEpoch: string;
  /** The finished turns, then the one that runs. A client that resumes knows them. */
  compactedReplay?: DaemonEventEnvelope[];
  liveJournal?: DaemonEventEnvelope[];
  /** There is more than the two lists hold: in the transcript, before the record of the anchor. */
  historyHasMore: boolean;
  historyAnchorRecordId?: string;
  /** The two lists may lack something. */
  replayDegraded?: true;
  /** There when the request has brought the source: whether the transcript holds it, too. */
  sourcePersisted?: boolean;
}

/** Opens a stored session, or joins it where it is live. */
export async function restoreSession(
  state: BridgeState,
  action: RestoreAction,
  request: RestoreRequest,
): Promise<RestoredSession> {
  const { clientId, liveReplayMode } = request;
  const sessionId = await findSpelling(state, request.sessionId);
  const closeOutcome = findCloseOutcome(state, sessionId);
  if (closeOutcome) await closeOutcome;
  const live = state.byId.get(sessionId);
  const entry = live ?? (await joinRestore(state, action, { ...request, sessionId }));
  if (live) {
    await renewConversationFolder(state, live);
    live.attachCount++;
  }
  if (clientId !== undefined) registerClient(entry, clientId);
  entry.sessionLastSeenAt = Date.now();
  state.options.onActivity?.();
  const sourcePersisted = await applyRestoreSourceIfMissing(entry, request, {
    initTimeoutMs: state.limits.initTimeoutMs,
    markSessionCatalogChanged: () => state.options.onCatalogChanged?.(),
  });
  const foreignAnchor = await findAnchorElsewhere(state, entry);
  // Read in one step and as the last thing: an `await` between them would lose events or give them twice.
  const { compactedTurns, liveJournal } = entry.history.snapshot(liveReplayMode);
  const historyHasMore = entry.historyHasMore || isTruncated(compactedTurns);
  const anchor = historyHasMore
    ? (findHistoryAnchor([...compactedTurns, ...liveJournal]) ?? foreignAnchor)
    : undefined;
  return {
    ...summarizeSession(state, entry),
    attached: live !== undefined,
    ...(clientId !== undefined && { clientId }),
    state: describeAgentState(entry),
    historyHasMore,
    ...(anchor !== undefined && { historyAnchorRecordId: anchor }),
    ...(action === 'load' && { compactedReplay: compactedTurns, liveJournal }),
    ...(entry.events.isCompactionDegraded && { replayDegraded: true }),
    ...(sourcePersisted !== undefined && { sourcePersisted }),
    lastEventId: entry.events.lastEventId,
    eventEpoch: entry.events.epoch,
  };
}

/** A client may write an id in other letters than the disk. The session is live under one of them only. */
async function findSpelling(state: BridgeState, sessionId: string): Promise<string> {
  const { findRestorable } = state.options.services ?? {};
  const isKnown = state.byId.has(sessionId) || state.inFlightSpawns.has(sessionId);
  return isKnown || !findRestorable ? sessionId : findRestorable(sessionId);
}

/** Asked only where the history itself names no record: that of an agent of an older version. */
async function findAnchorElsewhere(
  state: BridgeState,
  { history, sessionId }: SessionEntry,
): Promise<string | undefined> {
  if (!history.isTruncated || history.hasRecordIds) return undefined;
  return resolveHistoryAnchorRecordId(state, sessionId);
}

function joinRestore(
  state: BridgeState,
  action: RestoreAction,
  request: RestoreRequest,
): Promise<SessionEntry> {
  const { sessionId } = request;
  if (state.inFlightSpawns.has(sessionId)) {
    throw new RestoreInProgressError(sessionId, 'spawn', action);
  }
  const known = state.inFlightRestores.get(sessionId);
  if (known && known.action !== action) {
    throw new RestoreInProgressError(sessionId, known.action, action);
  }
  if (known) return known.entry;
  assertNotAbandoned(state.aliveChannels, sessionId, action);
  const entry = restoreStored(state, action, request).finally(() => {
    state.inFlightRestores.delete(sessionId);
    void settleChannelWork(state, 'session restore');
  });
  state.inFlightRestores.set(sessionId, { action, entry });
  return entry;
}

async function restoreStored(
  state: BridgeState,
  action: RestoreAction,
  request: RestoreRequest,
): Promise<SessionEntry> {
  const releaseAdmission = admitSession(state);
  try {
    const channel = await ensureChannel(state);
    assertTakesSessions(channel);
    const entry = await loadInAgent(state, channel, action, request);
    keepAdmission(state, entry, releaseAdmission);
    startSessionReaper(state);
    return entry;
  } catch (error) {
    releaseAdmission();
    throw error;
  }
}

/** Always asks for the history, also to resume: the next client may need it. */
async function loadInAgent(
  state: BridgeState,
  channel: ChannelInfo,
  action: RestoreAction,
  { sessionId, historyPageSize, sourceType, sourceId }: RestoreRequest,
): Promise<SessionEntry> {
  const { client } = channel;
  channel.pendingRestoreIds.add(sessionId);
  client.inFlightRestoreIds.add(sessionId);
  let entry: SessionEntry | undefined;
  try {
    const folder = await prepareConversationFolder(state, sessionId, 'restored');
    const answer = await askForHistory(state, channel, action, sessionId, {
      pageSize: historyPageSize,
      // Where the transcript lacks it, the agent has to know it from the start.
      meta: { ...folder.meta, ...sessionSourceRequestMeta(sourceType, sourceId) },
    });
    // Nothing may wait from here to the end of the block: the agent goes on telling of the session.
    entry = createSessionEntry(state, channel, sessionId);
    const replay = readMember(readMember(answer, '_meta'), LOAD_REPLAY_META_KEY);
    const updates = readMember(replay, 'updates');
    entry.historyHasMore = readMember(replay, 'hasMore') === true;
    const artifacts = readMember(answer, 'artifactSnapshot');
    if (artifacts !== undefined) {
      entry.artifacts?.restore(artifacts, readMember(answer, 'artifactWarnings'));
    }
    client.seedSessionUpdates(entry, Array.isArray(updates) ? updates : [], {
      isListed: artifacts !== undefined,
    });
    noteAgentState(entry, answer);
    noteEarlierPrompts(state, entry);
    state.byId.set(sessionId, entry);
    channel.sessionIds.add(sessionId);
    client.drainEarlyEvents(entry);
    const opened = entry;
    await bindConversationFolder(state, opened, folder).catch(async error => {
      await closeInAgent(state, opened).catch(() => {});
      throw error;
    });
    const { workspaceCwd } = entry;
    state.options.onSessionLifecycle?.({ type: 'added', sessionId, workspaceCwd });
    return entry;
  } catch (error) {
    if (entry) removeSession(state, entry, 'restore_failed');
    client.dropEarlyEvents(sessionId);
    throw error;
  } finally {
    channel.pendingRestoreIds.delete(sessionId);
    client.inFlightRestoreIds.delete(sessionId);
  }
}

/** Of a prompt whose agent or daemon has died, the transcript tells no end. Clients may still wait for it. */
function noteEarlierPrompts({ options }: BridgeState, entry: SessionEntry): void {
  const { sessionId } = entry;
  for (const ended of options.services?.promptLedger?.recallEnded(sessionId) ?? []) {
    rememberTerminalTurnStatus(entry, recalledTurnStatus(sessionId, ended));
  }
}

interface HistoryRequest {
  pageSize?: number | undefined;
  meta?: Record<string, unknown> | undefined;
}

/** A page that is too large for one answer is asked for again with a quarter of its records. */
export async function askForHistory(
  state: BridgeState,
  channel: ChannelInfo,
  action: RestoreAction,
  sessionId: string,
  { pageSize = DEFAULT_PAGE_SIZE, meta }: HistoryRequest = {},
  deadline = Date.now() + state.limits.sessionRestoreTimeoutMs,
): Promise<unknown> {
  const params = {
    sessionId,
    cwd: state.boundWorkspace,
    mcpServers: [],
    _meta: {
      ...meta,
      [SESSION_META_KEYS.loadReplay]: true,
      [SESSION_META_KEYS.loadReplayPageSize]: pageSize,
      [SESSION_META_KEYS.initializationDeadline]: deadline,
    },
  };
  try {
    return await requestRestore(state, channel, params, action, deadline - Date.now());
  } catch (error) {
    const isTooLarge =
      error instanceof AgentRequestError && error.code === 'history_replay_limit' && pageSize > 1;
    if (!isTooLarge) throw error;
    const smaller = Math.ceil(pageSize / 4);
    const request = { pageSize: smaller, meta };
    return askForHistory(state, channel, action, sessionId, request, deadline);
  }
}

const DEFAULT_PAGE_SIZE = 200;
