/*
 * Governs the life of the agents behind a bridge: starting one, following its end, and ending it
 * when nothing needs it. `ensureChannel` gives the live agent or starts one, and `followEnd` then
 * watches it until its process has gone. Whoever finishes a piece of work calls
 * `settleChannelWork`, which ends retired agents that have become empty and arms the idle timer
 * for the live one. An agent leaves `liveChannel` as soon as it takes no new sessions, but stays
 * in `aliveChannels` until its process has exited.
 */
import { randomUUID } from 'node:crypto';
import { readMember } from '@tarn-code/core/utils/json/members';
import { BridgeClient } from '../client/bridgeClient.ts';
import { WorkspaceDrainingError, WorkspaceGenerationClosedError } from '../errors/serveErrors.ts';
import { SESSION_EVENTS } from '../events/eventTypes.ts';
import type { AgentChild } from '../process/agentChild.ts';
import { DAEMON_META_KEYS } from '../protocol/metaKeys.ts';
import type { BridgeState, ChannelInfo } from './bridgeState.ts';
import { clearSettlement, createSettlement, findQuarantineReason } from './sessions/quarantine.ts';
import { removeSession } from './sessions/sessionRemoval.ts';
import { flushPromptTerminals } from './turns/turnEnd.ts';

/** The agent that new sessions go to. Two first requests start one; a failed start leaves nothing behind. */
export function ensureChannel(state: BridgeState): Promise<ChannelInfo> {
  // Thrown directly, not as a rejected promise, because the function isn't async: a caller that
  // only attaches `.catch` would miss it.
  if (state.shuttingDown) throw refuseAtEnd(state);
  const { liveChannel } = state;
  if (liveChannel && !liveChannel.isDying) return Promise.resolve(liveChannel);
  // Nothing is awaited between the check and this assignment, so calls that overlap get the same
  // promise. It is cleared after success and failure alike; a failed start would otherwise be
  // handed to every later caller.
  state.inFlightChannelSpawn ??= startChannel(state).finally(() => {
    state.inFlightChannelSpawn = undefined;
  });
  return state.inFlightChannelSpawn;
}

async function startChannel(state: BridgeState): Promise<ChannelInfo> {
  // The client and the channel hold this same set, so it must be changed in place and never
  // replaced.
  const sessionIds = new Set<string>();
  // The handlers are needed to start the agent, and the channel can't be built before the agent is
  // there. This holder is filled in afterwards; until then `?? 1` makes the client treat a session
  // as being started.
  const startingOn: { channel?: ChannelInfo } = {};
  const client = new BridgeClient(state, sessionIds, {
    isStartingSession: () => (startingOn.channel?.sessionSpawnsInFlight ?? 1) > 0,
  });
  const child = await state.options.startAgent(client.createHandlers());
  const channel: ChannelInfo = {
    id: randomUUID().slice(0, 8),
    child,
    client,
    activeWork: readActiveWorkCapability(child),
    isDying: false,
    retireWhenSessionsDrain: false,
    emptyReapPending: false,
    sessionIds,
    sessionSpawnsInFlight: 0,
    pendingRestoreIds: new Set(),
    ...createSettlement(),
    workspaceControlInFlight: 0,
  };
  startingOn.channel = channel;
  // Registered and followed before the check for a shutdown, so that an agent killed there is also
  // tracked until its exit.
  state.aliveChannels.add(channel);
  state.runtimeEpoch = advanceEpoch(state);
  void followEnd(state, channel);
  // The shutdown may have begun while the agent was starting. Without this second look, a new
  // agent would become live after the end of the bridge.
  if (state.shuttingDown) {
    await killChannelWithLog(state, channel, 'shutdown');
    throw refuseAtEnd(state);
  }
  state.liveChannel = channel;
  return channel;
}

function refuseAtEnd({ boundWorkspace, isReplaced }: BridgeState): Error {
  return isReplaced
    ? new WorkspaceGenerationClosedError()
    : new WorkspaceDrainingError(boundWorkspace);
}

/**
 * Undefined means that the agent doesn't report its work at all; an empty list means that it does,
 * but names no kinds.
 */
function readActiveWorkCapability({ capabilities }: AgentChild): ChannelInfo['activeWork'] {
  const categories = readMember(capabilities._meta, DAEMON_META_KEYS.activeWorkCategories);
  return Array.isArray(categories) ? { categories: categories.map(String) } : undefined;
}

/**
 * A counter from the options is raised in place, so the next bridge of the workspace goes on from
 * it: 4 becomes 5 there and here. Without one, the bridge counts for itself.
 */
function advanceEpoch({ options: { runtimeEpoch }, runtimeEpoch: own }: BridgeState): number {
  if (!runtimeEpoch) return own + 1;
  runtimeEpoch.current++;
  return runtimeEpoch.current;
}

/** Tells the clients of each session, in an order in which nothing is told after the end. */
async function followEnd(state: BridgeState, channel: ChannelInfo): Promise<void> {
  // A broken transport counts as the end although the process may still run; a plain exit gives no
  // failure and leads to the default reason.
  const failure = await Promise.race([
    channel.child.exited.then(() => undefined),
    channel.child.transportFailed,
  ]);
  // Read before the flag is set below: an end that was asked for isn't logged as a loss.
  const wasDying = channel.isDying;
  clearSettlement(channel);
  channel.isDying = true;
  // Done before the clients are told, so that a request made in answer to the news starts a new
  // agent.
  if (state.liveChannel === channel) state.liveChannel = undefined;
  const reason = failure?.message ?? 'The agent has ended.';
  if (!wasDying) state.log(`the agent of ${state.boundWorkspace} is gone: ${reason}`);
  // A copy, so that the loop stays whole if removing a session changes the set.
  for (const sessionId of [...channel.sessionIds]) {
    const entry = state.byId.get(sessionId);
    if (!entry) continue;
    // Ends of prompts come first, then the news of the death, then the removal. The mediator finds
    // a session's event stream through `byId`, so what it emits after the removal would reach
    // nobody.
    flushPromptTerminals(state, entry, 'channel_closed', reason);
    state.permissions.forgetSession(sessionId);
    entry.events.publish({ type: SESSION_EVENTS.died, data: { sessionId, reason } });
    removeSession(state, entry, 'agent_died');
  }
  // After a transport failure the process can outlive its sessions; until it exits it still counts
  // as alive.
  await channel.child.exited;
  state.aliveChannels.delete(channel);
}

/** What needs the agent for the sake of a session. */
export function hasNoSessionWork(
  state: BridgeState,
  channel: ChannelInfo,
  { ignoreCurrentSessionSpawn = false, ignoreRestoreId }: WorkOptions = {},
): boolean {
  const isIgnored = (id: string) =>
    id === ignoreRestoreId || channel.unsettledAbandonedRestores.has(id);
  // A caller that is itself making a session can leave out its own: a count of 1 then means no
  // work, while 2 still does. Restores are taken from the whole bridge, so one that has no agent
  // yet keeps each of them in use.
  return (
    channel.sessionIds.size === 0 &&
    channel.sessionSpawnsInFlight - (ignoreCurrentSessionSpawn ? 1 : 0) <= 0 &&
    [...channel.pendingRestoreIds, ...state.inFlightRestores.keys()].every(isIgnored)
  );
}

interface WorkOptions {
  ignoreCurrentSessionSpawn?: boolean;
  ignoreRestoreId?: string;
}

export function hasNoChannelWork(
  state: BridgeState,
  channel: ChannelInfo,
  options: WorkOptions = {},
): boolean {
  // Requests for the workspace count here as well; retirement asks the narrower question about
  // sessions.
  return channel.workspaceControlInFlight === 0 && hasNoSessionWork(state, channel, options);
}

/** Called whenever the last work of an agent may have ended. */
export async function settleChannelWork(
  state: BridgeState,
  context: string,
  { armIdleTimer = true } = {},
): Promise<void> {
  // Over a copy, because agents may leave the set while one is awaited. `liveChannel` is read only
  // afterwards, since this loop can clear it.
  for (const channel of [...state.aliveChannels]) await reapPendingEmptyChannel(state, channel);
  const { liveChannel } = state;
  if (armIdleTimer && liveChannel && hasNoChannelWork(state, liveChannel)) {
    startIdleTimer(state, liveChannel, context);
  }
}

export async function reapPendingEmptyChannel(
  state: BridgeState,
  channel: ChannelInfo,
  options: Pick<WorkOptions, 'ignoreRestoreId'> = {},
): Promise<void> {
  // `emptyReapPending` is enough by itself; a retired or quarantined agent must also have no work
  // left.
  const isDue =
    channel.emptyReapPending ||
    ((channel.retireWhenSessionsDrain || findQuarantineReason(channel) !== undefined) &&
      hasNoChannelWork(state, channel, options));
  if (isDue) await killChannelWithLog(state, channel, 'no sessions left');
}

/** A new agent takes its place; what runs in this one may come to its end. */
export async function retireChannelAfterSessionsDrain(
  state: BridgeState,
  channel: ChannelInfo,
  context: string,
): Promise<void> {
  if (channel.isDying) return;
  if (hasNoSessionWork(state, channel)) {
    await killChannelWithLog(state, channel, context);
    return;
  }
  // Not marked as dying, because its sessions go on. Leaving `liveChannel` sends new sessions
  // elsewhere, and `reapPendingEmptyChannel` ends it once it is empty.
  channel.retireWhenSessionsDrain = true;
  if (state.liveChannel === channel) state.liveChannel = undefined;
  state.log(
    `${context}; deferring channel retirement until ${channel.sessionIds.size} active session(s) drain`,
  );
}

export function startIdleTimer(state: BridgeState, channel: ChannelInfo, context: string): void {
  if (channel.isDying || channel !== state.liveChannel) return;
  const timeoutMs = resolvedChannelIdleTimeoutMs(state);
  // A repeated call starts the full wait again, so two timers never run side by side.
  cancelIdleTimer(state);
  if (timeoutMs <= 0) {
    void killChannelWithLog(state, channel, context);
    return;
  }
  // Work may have come since the timer was set, so this is checked again; if there is some, the
  // next `settleChannelWork` arms a new timer. `unref` keeps the timer from holding up the exit of
  // the daemon.
  state.idleTimer = setTimeout(() => {
    state.idleTimer = undefined;
    if (!hasNoChannelWork(state, channel)) return;
    state.log(`idle timeout (${timeoutMs}ms) expired, killing channel`);
    void killChannelWithLog(state, channel, 'idle timeout');
  }, timeoutMs).unref();
}

export function cancelIdleTimer(state: BridgeState): void {
  clearTimeout(state.idleTimer);
  state.idleTimer = undefined;
}

function resolvedChannelIdleTimeoutMs(state: BridgeState): number {
  const now = Date.now();
  const deadlines = [state.keepAliveUntil, ...state.pendingKeepAliveDeadlines.values()];
  // The longest wait wins: with a limit of 10 minutes and a deadline 15 minutes ahead it is 15.
  // Deadlines that have passed, and the initial 0, come out negative and lose to the limit.
  return Math.max(state.limits.channelIdleTimeoutMs, ...deadlines.map(deadline => deadline - now));
}

/** Never fails: the agent counts as gone, whatever became of its end. */
export async function killChannelWithLog(
  state: BridgeState,
  channel: ChannelInfo,
  context?: string,
): Promise<void> {
  // Set before the first `await`, so that `ensureChannel` doesn't hand out this agent while it is
  // being ended. `followEnd` takes it out of `aliveChannels` when it exits.
  channel.isDying = true;
  if (state.liveChannel === channel) state.liveChannel = undefined;
  try {
    await terminateChannel(channel.child, context ?? 'channel kill');
  } catch (error) {
    state.log(`channel kill failed${context ? ` (${context})` : ''}: ${String(error)}`);
  }
}

/** `kill` has time limits of its own; by force, where it fails. */
async function terminateChannel(child: AgentChild, context: string): Promise<void> {
  try {
    await child.kill();
  } catch (error) {
    try {
      child.killSync();
    } catch (forced) {
      throw new AggregateError([error, forced], `ACP channel teardown failed (${context})`);
    }
    // Thrown even when force has worked, so that the failed orderly end still reaches the log.
    throw error;
  }
}
