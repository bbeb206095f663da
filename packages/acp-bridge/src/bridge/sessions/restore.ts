import { LOAD_REPLAY_META_KEY } from '@tarn-code/core/sessions/updates/boundaryObservation';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { AgentRequestError } from '../../errors/agentRequestError.ts';
import {
  BridgeTimeoutError,
  RestoreInProgressError,
  SessionRestoreTimeoutError,
} from '../../errors/serveErrors.ts';
import type { DaemonEventEnvelope } from '../../events/eventTypes.ts';
import type { LiveReplayMode } from '../../events/turnCompaction.ts';
import { SESSION_META_KEYS } from '../../protocol/metaKeys.ts';
import { ensureChannel, settleChannelWork } from '../agentChannels.ts';
import { askAgent, type BridgeState, type ChannelInfo } from '../bridgeState.ts';
import { admitSession, keepAdmission } from './admission.ts';
import {
  createEventBus,
  createSessionEntry,
  registerClient,
  type SessionEntry,
} from './sessionEntries.ts';
import { removeSession } from './sessionRemoval.ts';
import { type SessionSummary, summarizeSession } from './sessionSummary.ts';
import { noteWorktree } from './sessionWorktree.ts';

export interface RestoreRequest {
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
  /** The event from which the client goes on: nothing lies between it and the two lists. */
  lastEventId: number;
  eventEpoch: string;
  /** The finished turns, then the one that runs. A client that resumes knows them. */
  compactedReplay?: DaemonEventEnvelope[];
  liveJournal?: DaemonEventEnvelope[];
  historyHasMore: boolean;
}

/** Opens a stored session, or joins it where it is live. */
export async function restoreSession(
  state: BridgeState,
  action: 'load' | 'resume',
  request: RestoreRequest,
): Promise<RestoredSession> {
  const { sessionId, clientId, liveReplayMode } = request;
  const live = state.byId.get(sessionId);
  const entry = live ?? (await joinRestore(state, action, request));
  if (live) live.attachCount++;
  if (clientId !== undefined) registerClient(entry, clientId);
  entry.sessionLastSeenAt = Date.now();
  state.options.onActivity?.();
  // Read in one step and as the last thing: an `await` between them would lose events or give them twice.
  const { compactedTurns, liveJournal } = entry.history.snapshot(liveReplayMode);
  return {
    ...summarizeSession(state, entry),
    attached: live !== undefined,
    ...(clientId !== undefined && { clientId }),
    historyHasMore: entry.historyHasMore,
    ...(action === 'load' && { compactedReplay: compactedTurns, liveJournal }),
    lastEventId: entry.events.lastEventId,
    eventEpoch: entry.events.epoch,
  };
}

function joinRestore(
  state: BridgeState,
  action: 'load' | 'resume',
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
  const entry = restoreStored(state, request).finally(() => {
    state.inFlightRestores.delete(sessionId);
    void settleChannelWork(state, 'session restore');
  });
  state.inFlightRestores.set(sessionId, { action, entry });
  return entry;
}

async function restoreStored(state: BridgeState, request: RestoreRequest): Promise<SessionEntry> {
  const releaseAdmission = admitSession(state);
  try {
    const channel = await ensureChannel(state);
    const entry = await loadInAgent(state, channel, request);
    keepAdmission(state, entry, releaseAdmission);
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
  { sessionId, historyPageSize }: RestoreRequest,
): Promise<SessionEntry> {
  const bus = createEventBus(state);
  const { client } = channel;
  channel.pendingRestoreIds.add(sessionId);
  client.inFlightRestoreIds.add(sessionId);
  try {
    const answer = await askForHistory(state, channel, sessionId, historyPageSize);
    // Nothing may wait from here to the end of the block: the agent goes on telling of the session.
    const entry = createSessionEntry(state, channel, sessionId, bus);
    const replay = readMember(readMember(answer, '_meta'), LOAD_REPLAY_META_KEY);
    const updates = readMember(replay, 'updates');
    entry.historyHasMore = readMember(replay, 'hasMore') === true;
    client.seedSessionUpdates(entry, Array.isArray(updates) ? updates : []);
    noteAgentChoices(entry, answer);
    state.byId.set(sessionId, entry);
    channel.sessionIds.add(sessionId);
    client.drainEarlyEvents(entry);
    const { workspaceCwd } = entry;
    state.options.onSessionLifecycle?.({ type: 'added', sessionId, workspaceCwd });
    return entry;
  } catch (error) {
    const registered = state.byId.get(sessionId);
    if (registered?.events === bus.events) removeSession(state, registered, 'restore_failed');
    bus.events.close();
    bus.history.close();
    throw error;
  } finally {
    channel.pendingRestoreIds.delete(sessionId);
    client.inFlightRestoreIds.delete(sessionId);
  }
}

/** A page that is too large for one answer is asked for again with a quarter of its records. */
export async function askForHistory(
  state: BridgeState,
  channel: ChannelInfo,
  sessionId: string,
  pageSize = DEFAULT_PAGE_SIZE,
): Promise<unknown> {
  const timeoutMs = state.limits.sessionRestoreTimeoutMs;
  const _meta = {
    [SESSION_META_KEYS.loadReplay]: true,
    [SESSION_META_KEYS.loadReplayPageSize]: pageSize,
  };
  const params = { sessionId, cwd: state.boundWorkspace, mcpServers: [], _meta };
  try {
    return await askAgent(state, channel, 'session/load', params, { timeoutMs });
  } catch (error) {
    if (error instanceof BridgeTimeoutError)
      throw new SessionRestoreTimeoutError(sessionId, timeoutMs);
    const isTooLarge =
      error instanceof AgentRequestError && error.code === 'history_replay_limit' && pageSize > 1;
    if (!isTooLarge) throw error;
    return askForHistory(state, channel, sessionId, Math.ceil(pageSize / 4));
  }
}

export function noteAgentChoices(entry: SessionEntry, answer: unknown): void {
  const modelId = readText(readMember(answer, 'models'), 'currentModelId');
  const modeId = readText(readMember(answer, 'modes'), 'currentModeId');
  if (modelId !== undefined) entry.currentModelId = modelId;
  if (modeId !== undefined) entry.currentApprovalMode = modeId;
  noteWorktree(entry, answer);
}

const DEFAULT_PAGE_SIZE = 200;
