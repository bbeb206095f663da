import { SESSION_EVENTS } from '../events/eventTypes.ts';
import { cancelIdleTimer, killChannelWithLog } from './agentChannels.ts';
import type { BridgeState } from './bridgeState.ts';
import { stopSessionReaper } from './sessions/autoClose.ts';
import { removeSession } from './sessions/sessionRemoval.ts';
import { flushPromptTerminals } from './turns/turnEnd.ts';
import { SHUTDOWN_CODE } from './turns/turnStatus.ts';

export interface ShutdownOptions {
  /** Given when only this workspace ends. Without it clients try to come back to the same sessions. */
  closeReason?: string;
  timeoutMs?: number;
}

/** Lets each agent store its sessions, and ends by force what doesn't end in time. */
export async function shutdownBridge(
  state: BridgeState,
  { closeReason, timeoutMs = 30_000 }: ShutdownOptions = {},
): Promise<void> {
  state.isReplaced = closeReason === 'workspace_changed';
  endSessions(state, closeReason);
  await state.inFlightChannelSpawn?.catch(() => {});
  const channels = [...state.aliveChannels];
  let timer: NodeJS.Timeout | undefined;
  const isLate = new Promise<true>(resolve => {
    timer = setTimeout(() => resolve(true), timeoutMs);
  });
  const ends = channels.map(channel => killChannelWithLog(state, channel, 'shutdown'));
  if ((await Promise.race([Promise.all(ends), isLate])) === true) killAgents(state);
  clearTimeout(timer);
}

/** For an exit that waits for nothing. One agent that can't be ended must not save the others. */
export function killAllSync(state: BridgeState): void {
  endSessions(state, undefined);
  killAgents(state);
}

function killAgents({ aliveChannels, log }: BridgeState): void {
  for (const { child } of aliveChannels) {
    try {
      child.killSync();
    } catch (error) {
      log(`an agent could not be ended: ${String(error)}`);
    }
  }
}

function endSessions(state: BridgeState, closeReason: string | undefined): void {
  state.shuttingDown = true;
  cancelIdleTimer(state);
  stopSessionReaper(state);
  for (const entry of [...state.byId.values()]) {
    const { sessionId } = entry;
    if (closeReason === undefined) {
      flushPromptTerminals(state, entry, SHUTDOWN_CODE, 'The daemon is ending.');
    } else {
      const message = 'The session was closed: its workspace is restarted or removed.';
      flushPromptTerminals(state, entry, 'session_closed', message);
    }
    // Open questions end with their agents: an answer now would be taken for the user's.
    if (closeReason !== undefined) {
      const data = { sessionId, reason: closeReason };
      entry.events.publish({ type: SESSION_EVENTS.closed, data });
    }
    removeSession(state, entry, closeReason ?? 'kill_all');
  }
}
