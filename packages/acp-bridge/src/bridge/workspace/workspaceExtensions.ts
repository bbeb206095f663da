/*
 * Has the running agents read the extensions of their sessions anew and adds up how many sessions
 * succeeded and failed. The agents are asked in parallel, each under workspace control so that it
 * doesn't count as idle meanwhile. A failed request becomes a count, so it doesn't spoil the sum
 * of the others.
 */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readMember } from '@tarn-code/core/utils/json/members';
import { SERVE_CONTROL_EXT_METHODS } from '../../protocol/extMethods.ts';
import { askAgent, type BridgeState, type ChannelInfo } from '../bridgeState.ts';
import { withWorkspaceControl } from './workspaceControl.ts';

export interface RefreshedSessions {
  refreshed: number;
  failed: number;
}

/** After an extension was installed, changed or removed. Also for sessions of an agent that takes nothing new. */
export async function refreshExtensionsForAllSessions(
  state: BridgeState,
): Promise<RefreshedSessions> {
  // This goes through all alive channels, not just the live one, and leaves out those without
  // sessions, which have nothing to refresh.
  const channels = [...state.aliveChannels].filter(({ sessionIds }) => sessionIds.size > 0);
  const counts = await Promise.all(channels.map(channel => refreshExtensions(state, channel)));
  return counts.reduce(
    (sum, { refreshed, failed }) => ({
      refreshed: sum.refreshed + refreshed,
      failed: sum.failed + failed,
    }),
    { refreshed: 0, failed: 0 },
  );
}

async function refreshExtensions(
  state: BridgeState,
  channel: ChannelInfo,
): Promise<RefreshedSessions> {
  const params = { cwd: state.boundWorkspace };
  try {
    const answer = await withWorkspaceControl(state, channel, () =>
      askAgent(state, channel, SERVE_CONTROL_EXT_METHODS.workspaceExtensionsRefresh, params),
    );
    const [refreshed, failed] = [readMember(answer, 'refreshed'), readMember(answer, 'failed')];
    // A missing or non-numeric count becomes NaN and then 0, which keeps the sums numeric.
    return { refreshed: Number(refreshed) || 0, failed: Number(failed) || 0 };
  } catch (error) {
    state.log(`the extensions of the sessions were not read anew: ${getErrorMessage(error)}`);
    // Without an answer all sessions of the channel count as failed. If one agent reports 3 and 1,
    // and another with 2 sessions fails, the total is 3 refreshed and 3 failed.
    return { refreshed: 0, failed: channel.sessionIds.size };
  }
}
