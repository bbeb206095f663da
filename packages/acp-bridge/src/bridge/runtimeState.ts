/*
 * Derives a snapshot of the agent's lifecycle from the bridge state and changes nothing. A live
 * channel makes the state active or idle, depending on work; without one, the channels that are
 * dying or being spawned decide.
 */
import { hasNoChannelWork } from './agentChannels.ts';
import type { BridgeState } from './bridgeState.ts';

export interface RuntimeLifecycleSnapshot {
  state: 'cold' | 'starting' | 'stopping' | 'idle' | 'active';
  /** There is an agent that takes work. */
  runtimeLive: boolean;
  runtimeEpoch: number;
  activeWork: boolean;
}

export function getWorkspaceRuntimeLifecycleSnapshot(state: BridgeState): RuntimeLifecycleSnapshot {
  const { liveChannel, runtimeEpoch: local, options } = state;
  const current = options.runtimeEpoch?.current ?? local;
  // An epoch source in `options` may be ahead of the local count but not behind it: local 3 with
  // current 2 throws.
  if (!Number.isSafeInteger(current) || current < local) {
    throw new Error(`Runtime epoch source regressed (local=${local}, current=${current}).`);
  }
  const isStarting = state.inFlightChannelSpawn !== undefined;
  const isStopping = [...state.aliveChannels].some(({ isDying }) => isDying);
  // Counts without a live channel too, so a "cold" runtime can still report `activeWork`.
  const hasReservedWork =
    state.runtimeOperationReservations > 0 ||
    state.inFlightSpawns.size > 0 ||
    state.inFlightRestores.size > 0 ||
    [...state.aliveChannels].some(each => each.unsettledAbandonedNewSessions.size > 0) ||
    state.pendingKeepAliveDeadlines.size > 0;
  const isWorking = liveChannel !== undefined && !hasNoChannelWork(state, liveChannel);
  const activeWork = isStarting || isStopping || hasReservedWork || isWorking;
  // Stopping goes first: while one agent dies and the next is being spawned, the state is
  // "stopping".
  const withoutAgent = isStopping ? 'stopping' : isStarting ? 'starting' : 'cold';
  return {
    state: liveChannel ? (activeWork ? 'active' : 'idle') : withoutAgent,
    runtimeLive: liveChannel !== undefined,
    runtimeEpoch: liveChannel ? local : current,
    activeWork,
  };
}
