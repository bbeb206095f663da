/*
 * Puts together a workspace's runtime from what the daemon shares, the given place and the trust
 * policy. The callbacks look up their daemon-wide service at the moment they are called, whereas
 * the epoch counter is fetched during the build. An answer meant for a chat is shortened,
 * normalized and handed to the channel workers' manager, and a failed delivery is both logged and
 * passed on to the caller.
 */
import type { ChannelDeliveryRequest } from '@tarn-code/acp-bridge/client/channelDelivery';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { TrustPolicySnapshot } from '../../config/trust/trustPolicySnapshot.ts';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { channelWorkers } from '../channels/channelWorkers.ts';
import { agentPlaces } from '../runner/limits/agentPlaces.ts';
import { totalSessionAdmission } from '../runner/limits/totalSessionAdmission.ts';
import { hostedService } from '../services/hostedService.ts';
import { createWorkspaceRuntime, type RuntimePlace } from './runtimeFactory.ts';
import type { WorkspaceRuntime } from './workspaceRuntime.ts';

/** A runtime with all that the daemon shares among its workspaces. */
export function buildRuntime(
  daemon: ServeDaemon,
  place: RuntimePlace,
  policy: TrustPolicySnapshot,
): WorkspaceRuntime {
  const { options, log, agents, telemetry } = daemon;
  const { workspaceCwd } = place;
  return createWorkspaceRuntime({
    ...agents,
    ...place,
    policy,
    options,
    log,
    telemetry,
    followAgent: start => agentPlaces(daemon).start(workspaceCwd, start),
    channelDelivery: delivery => deliverAnswer(daemon, workspaceCwd, delivery),
    admission: () => totalSessionAdmission(daemon).admit(workspaceCwd),
    runtimeEpoch: getRuntimeEpoch(daemon, workspaceCwd),
  });
}

async function deliverAnswer(
  daemon: ServeDaemon,
  workspaceCwd: string,
  { deliveryId, target, text }: ChannelDeliveryRequest,
): Promise<object> {
  const { normalizeChannelDelivery, shortenAnswer } = await import(
    '../channels/channelDelivery.ts'
  );
  const manager = await channelWorkers(daemon).getManager();
  const delivery = normalizeChannelDelivery(target, shortenAnswer(text), deliveryId);
  await manager.deliverChannelMessage(delivery, workspaceCwd).catch(error => {
    // Nobody may be watching the session.
    daemon.log.warn(`an answer did not reach its chat: ${getErrorMessage(error)}`, {
      workspaceCwd,
    });
    // Thrown again after logging, since a swallowed failure would let the function go on and
    // report "delivered".
    throw error;
  });
  return { status: 'delivered' };
}

/** Clients compare it to find out that the agent is another one, also after a restart of the workspace. */
function getRuntimeEpoch(daemon: ServeDaemon, workspaceCwd: string): { current: number } {
  const epochs = runtimeEpochs(daemon);
  // A rebuilt runtime gets the very same object as the one before it, so its count goes on: if the
  // first one left it at 3, the next starts from 3 and not from 0.
  const epoch = epochs.get(workspaceCwd) ?? { current: 0 };
  epochs.set(workspaceCwd, epoch);
  return epoch;
}

/**
 * One map per daemon, keyed by the path exactly as given. Nothing here removes an entry, which is
 * how a count outlives its runtime.
 */
const runtimeEpochs = hostedService(
  'counts of agents',
  (_daemon: ServeDaemon) => new Map<string, { current: number }>(),
);
