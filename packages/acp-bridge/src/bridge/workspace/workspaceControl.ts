import { BridgeTimeoutError } from '../../errors/serveErrors.ts';
import {
  cancelIdleTimer,
  ensureChannel,
  hasNoChannelWork,
  reapPendingEmptyChannel,
  retireChannelAfterSessionsDrain,
  startIdleTimer,
} from '../agentChannels.ts';
import type { BridgeState, ChannelInfo } from '../bridgeState.ts';

/** Asks the agent about its workspace. It doesn't count as idle meanwhile. */
export async function withWorkspaceControl<Result>(
  state: BridgeState,
  channel: ChannelInfo,
  request: (channel: ChannelInfo) => Promise<Result>,
): Promise<Result> {
  if (channel === state.liveChannel) cancelIdleTimer(state);
  channel.workspaceControlInFlight++;
  try {
    return await request(channel);
  } catch (error) {
    await retireChannelOnTimeout(state, channel, error, 'workspace control timeout');
    throw error;
  } finally {
    channel.workspaceControlInFlight--;
    await reapPendingEmptyChannel(state, channel);
    const isIdle = channel === state.liveChannel && hasNoChannelWork(state, channel);
    if (isIdle) startIdleTimer(state, channel, 'workspace control');
  }
}

/** Starts an agent where there is none. */
export async function withEnsuredWorkspaceControl<Result>(
  state: BridgeState,
  request: (channel: ChannelInfo) => Promise<Result>,
): Promise<Result> {
  return withWorkspaceControl(state, await ensureChannel(state), request);
}

/** An agent that doesn't answer is not trusted with new work. */
export async function retireChannelOnTimeout(
  state: BridgeState,
  channel: ChannelInfo,
  error: unknown,
  context: string,
): Promise<void> {
  if (error instanceof BridgeTimeoutError) {
    await retireChannelAfterSessionsDrain(state, channel, context);
  }
}
