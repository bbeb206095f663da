/** What is known of the workspace's tool servers, also while no agent runs. */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { WORKSPACE_EVENTS } from '../../events/eventTypes.ts';
import { SERVE_STATUS_EXT_METHODS } from '../../protocol/extMethods.ts';
import { retireChannelAfterSessionsDrain } from '../agentChannels.ts';
import { askAgent, type BridgeState, type ChannelInfo } from '../bridgeState.ts';
import { createMcpMemory, type StatusDocument } from './mcpMemory.ts';
import { broadcastWorkspaceEvent } from './workspaceBroadcast.ts';
import { retireChannelOnTimeout, withWorkspaceControl } from './workspaceControl.ts';

export interface StatusQuery {
  params?: object;
  /** The status was refreshed for these servers only; of the others, the last complete one still holds. */
  refreshedServers?: ReadonlySet<string>;
}

/** Asks the agent that runs. Never starts one: a page that asks again and again must not keep it busy. */
export async function requestWorkspaceStatus(
  state: BridgeState,
  method: string,
  answerWhenIdle: () => StatusDocument,
  { params, refreshedServers }: StatusQuery = {},
): Promise<StatusDocument> {
  const channel = state.liveChannel;
  if (!channel || channel.isDying) return answerWhenIdle();
  const ask = () => askAboutWorkspace(state, channel, method, params);
  return withWorkspaceControl(state, channel, async () => {
    const current = await ask();
    if (method !== SERVE_STATUS_EXT_METHODS.workspaceMcp) return current;
    const { workspaceMcp: memory } = state;
    const status = refreshedServers
      ? mergeScopedStatus(refreshedServers, memory.status, current)
      : current;
    memory.status = status;
    await keepServerDetails(state, channel, status);
    return status;
  });
}

async function askAboutWorkspace(
  state: BridgeState,
  channel: ChannelInfo,
  method: string,
  params: object = {},
  timeoutMs = state.limits.initTimeoutMs,
): Promise<StatusDocument> {
  const { boundWorkspace: cwd, runtimeEpoch } = state;
  const answer = await askAgent(state, channel, method, { ...params, cwd }, { timeoutMs });
  return { ...(isRecord(answer) && answer), runtimeEpoch, acpChannelLive: true };
}

/** Tools and resources of each server that is connected, for the time after the agent has ended. */
async function keepServerDetails(
  state: BridgeState,
  channel: ChannelInfo,
  status: StatusDocument,
): Promise<void> {
  const { tools, resources } = state.workspaceMcp;
  const connected = listServers(status).flatMap(server =>
    readText(server, 'mcpStatus') === 'connected' ? (readText(server, 'name') ?? []) : [],
  );
  const keep = async (
    serverName: string,
    method: string,
    known: Map<string, StatusDocument>,
  ): Promise<void> => {
    try {
      known.set(serverName, await askAboutWorkspace(state, channel, method, { serverName }));
    } catch (error) {
      const context = `workspace MCP detail timeout for ${serverName}`;
      await retireChannelOnTimeout(state, channel, error, context);
    }
  };
  await Promise.all(
    connected.flatMap(name => [
      keep(name, SERVE_STATUS_EXT_METHODS.workspaceMcpTools, tools),
      keep(name, SERVE_STATUS_EXT_METHODS.workspaceMcpResources, resources),
    ]),
  );
}

/** An agent that was only asked to restart one server has not looked at the others. */
export function mergeScopedStatus(
  refreshed: ReadonlySet<string>,
  previous: StatusDocument | undefined,
  current: StatusDocument,
): StatusDocument {
  const isPartial =
    Array.isArray(current['servers']) &&
    previous?.['discoveryState'] === 'completed' &&
    previous['runtimeEpoch'] === current['runtimeEpoch'] &&
    current['discoveryState'] === 'not_started';
  if (!isPartial) return current;
  const { runtimeEpoch, source } = current;
  const merged = { ...previous, runtimeEpoch, source };
  const now = new Map(
    listServers(current).flatMap(server => {
      const name = readText(server, 'name') ?? '';
      return refreshed.has(name) ? [[name, server] as const] : [];
    }),
  );
  if (listServers(current).length === 0) return merged;
  const before = listServers(previous).map(server => {
    const name = readText(server, 'name') ?? '';
    const newer = now.get(name);
    now.delete(name);
    return newer ?? server;
  });
  return { ...merged, discoveryState: 'completed', servers: [...before, ...now.values()] };
}

function listServers(status: StatusDocument): unknown[] {
  const servers = status['servers'];
  return Array.isArray(servers) ? servers : [];
}

/**
 * The agent looks for the tools of all servers and sends no word when it has finished, so it is asked. One
 * that never finishes gets no new work.
 */
export function beginWorkspaceMcpDiscovery(state: BridgeState, channel: ChannelInfo): void {
  state.workspaceMcp = createMcpMemory();
  clearTimeout(channel.workspaceMcpDiscoveryTimer);
  const deadline = Date.now() + state.limits.mcpDiscoveryTimeoutMs;
  const lookAgain = () => {
    const delay = Math.min(DISCOVERY_POLL_MS, Math.max(0, deadline - Date.now()));
    const timer = setTimeout(() => void look(), delay).unref();
    channel.workspaceMcpDiscoveryTimer = timer;
    const look = async () => {
      const isOver = await hasDiscoveryEnded(state, channel);
      // Meanwhile another discovery may have begun.
      if (channel.isDying || channel.workspaceMcpDiscoveryTimer !== timer) return;
      if (isOver) {
        channel.workspaceMcpDiscoveryTimer = undefined;
        const data = { workspaceCwd: state.boundWorkspace };
        broadcastWorkspaceEvent(state, { type: WORKSPACE_EVENTS.mcpDiscoveryCompleted, data });
      } else if (Date.now() < deadline) lookAgain();
      else {
        channel.workspaceMcpDiscoveryTimer = undefined;
        await retireChannelAfterSessionsDrain(state, channel, 'workspace MCP discovery timeout');
      }
    };
  };
  lookAgain();
}

async function hasDiscoveryEnded(state: BridgeState, channel: ChannelInfo): Promise<boolean> {
  if (channel.isDying) return true;
  try {
    const method = SERVE_STATUS_EXT_METHODS.workspaceMcp;
    const status = await askAboutWorkspace(state, channel, method, {}, DISCOVERY_ANSWER_MS);
    // A round that has failed leaves servers that were never looked at.
    return readMember(status, 'discoveryState') !== 'in_progress';
  } catch {
    return false;
  }
}

const DISCOVERY_POLL_MS = 3_000;
const DISCOVERY_ANSWER_MS = 10_000;
