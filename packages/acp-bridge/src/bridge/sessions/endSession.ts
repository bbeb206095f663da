import { SESSION_EVENTS } from '../../events/eventTypes.ts';
import { SERVE_CONTROL_EXT_METHODS } from '../../protocol/extMethods.ts';
import { settleChannelWork } from '../agentChannels.ts';
import {
  askAgent,
  type BridgeState,
  type ClientContext,
  isLive,
  requireSession,
} from '../bridgeState.ts';
import { flushPromptTerminals } from '../turns/turnEnd.ts';
import { runClose } from './closeState.ts';
import type { SessionEntry } from './sessionEntries.ts';
import { removeSession } from './sessionRemoval.ts';

export interface CloseOptions {
  /** What clients read as the reason. */
  reason?: string;
  agentCloseTimeoutMs?: number;
}

/** Ends the session for all of its clients. What was said stays on the disk. */
export async function closeSession(
  state: BridgeState,
  sessionId: string,
  context: ClientContext = {},
  { reason = 'client', agentCloseTimeoutMs }: CloseOptions = {},
): Promise<void> {
  const { entry, clientId } = requireSession(state, sessionId, context);
  // Another client closes it just now, or the daemon is about to find out whether it can be closed.
  if (entry.closeOutcome) await entry.closeOutcome;
  if (!isLive(state, entry)) return;
  entry.closing = true;
  await runClose(entry, async () => {
    try {
      await closeInAgent(state, entry, agentCloseTimeoutMs);
    } catch (error) {
      // Gone for its clients all the same: the agent closes it at the latest when it ends.
      state.log(`the agent did not close session ${sessionId}: ${String(error)}`);
    }
    if (isLive(state, entry)) finishClose(state, entry, reason, clientId);
  });
}

/** The agent has closed the session. */
export function finishClose(
  state: BridgeState,
  entry: SessionEntry,
  reason: string,
  clientId?: string,
): void {
  const { sessionId } = entry;
  flushPromptTerminals(state, entry, 'session_closed', 'The session was closed.');
  state.permissions.forgetSession(sessionId);
  entry.events.publish({
    type: SESSION_EVENTS.closed,
    data: { sessionId, reason },
    ...(clientId !== undefined && { originatorClientId: clientId }),
  });
  removeSession(state, entry, reason);
  void settleChannelWork(state, 'session close');
}

/** Whether the session is gone. With `requireZeroAttaches` it stays while others have joined it. */
export async function killSession(
  state: BridgeState,
  sessionId: string,
  { requireZeroAttaches = false } = {},
): Promise<boolean> {
  const { entry } = requireSession(state, sessionId);
  if (requireZeroAttaches && entry.attachCount > 0) {
    entry.spawnOwnerWantedKill = true;
    return false;
  }
  await closeSession(state, sessionId, {}, { reason: 'killed' });
  return !isLive(state, entry);
}

export function closeInAgent(
  state: BridgeState,
  { channel, sessionId }: Pick<SessionEntry, 'channel' | 'sessionId'>,
  timeoutMs = state.limits.initTimeoutMs,
): Promise<unknown> {
  const method = SERVE_CONTROL_EXT_METHODS.sessionClose;
  return askAgent(state, channel, method, { sessionId }, { timeoutMs });
}
