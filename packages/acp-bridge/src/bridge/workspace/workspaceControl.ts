import { BridgeTimeoutError, SessionNotFoundError } from '../../errors/serveErrors.ts';
import {
  cancelIdleTimer,
  ensureChannel,
  hasNoChannelWork,
  reapPendingEmptyChannel,
  retireChannelAfterSessionsDrain,
  startIdleTimer,
} from '../agentChannels.ts';
import type { BridgeState, ChannelInfo } from '../bridgeState.ts';

/** Runs a request about the whole workspace. Until it ends, the agent doesn't count as idle. */
export async function withWorkspaceControl<Result>(
  state: BridgeState,
  channel: ChannelInfo,
  request: () => Promise<Result>,
): Promise<Result> {
  if (channel === state.liveChannel) cancelIdleTimer(state);
  channel.workspaceControlInFlight++;
  try {
    return await request();
  } catch (error) {
    await retireChannelOnTimeout(state, channel, error, 'workspace control timeout');
    throw error;
  } finally {
    channel.workspaceControlInFlight--;
    await reapPendingEmptyChannel(state, channel);
    const isIdle = channel === state.liveChannel && hasNoChannelWork(state, channel);
    if (isIdle && !channel.isDying) startIdleTimer(state, channel, 'workspace control');
  }
}

/** Starts an agent where none is running. */
export async function withEnsuredWorkspaceControl<Result>(
  state: BridgeState,
  request: (channel: ChannelInfo) => Promise<Result>,
): Promise<Result> {
  const channel = await ensureChannel(state);
  return withWorkspaceControl(state, channel, () => request(channel));
}

/** For requests that are of no use without an agent. `operation` names them in the error. */
export async function withLiveWorkspaceControl<Result>(
  state: BridgeState,
  operation: string,
  request: (channel: ChannelInfo) => Promise<Result>,
): Promise<Result> {
  const channel = state.liveChannel;
  if (!channel || channel.isDying) throw new AgentNotRunningError(operation);
  return withWorkspaceControl(state, channel, () => request(channel));
}

/** An agent that doesn't answer gets nothing new to do, but its sessions may come to their end. */
export async function retireChannelOnTimeout(
  state: BridgeState,
  channel: ChannelInfo,
  error: unknown,
  context: string,
): Promise<void> {
  if (!(error instanceof BridgeTimeoutError)) return;
  await retireChannelAfterSessionsDrain(state, channel, context);
}

/**
 * Callers in the daemon treat it like a session that is gone. Clients must not: they would take it for
 * the loss of their own.
 */
export class AgentNotRunningError extends SessionNotFoundError {
  override readonly name = 'AgentNotRunningError';
  override readonly status = 409;
  override readonly code = 'agent_not_running';
  override readonly message = 'No agent is running in this workspace. Open a session first.';
}
