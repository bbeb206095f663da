/** What the daemon asks of the agent for the whole workspace. */
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { BridgeChannelClosedError, ServeError } from '../../errors/serveErrors.ts';
import { WORKSPACE_EVENTS } from '../../events/eventTypes.ts';
import { SERVE_CONTROL_EXT_METHODS, SERVE_STATUS_EXT_METHODS } from '../../protocol/extMethods.ts';
import { STATUS_SCHEMA_VERSION } from '../../protocol/protocolVersions.ts';
import {
  MCP_RESTART_SERVER_DEADLINE_MS,
  MCP_RESTART_TIMEOUT_MS,
} from '../../timeouts/mcpTimeouts.ts';
import { askAgent, type BridgeState, requireSession } from '../bridgeState.ts';
import type { LanguageRequest } from '../sessions/sessionSide.ts';
import type { StatusDocument } from './mcpMemory.ts';
import { broadcastWorkspaceEvent } from './workspaceBroadcast.ts';
import {
  AgentNotRunningError,
  withEnsuredWorkspaceControl,
  withLiveWorkspaceControl,
  withWorkspaceControl,
} from './workspaceControl.ts';
import { beginWorkspaceMcpDiscovery, requestWorkspaceStatus } from './workspaceMcpStatus.ts';

const {
  userLanguage,
  workspaceAgentGenerate,
  workspaceMcpInitialize,
  workspaceMcpReload,
  workspaceMcpRestart,
  workspaceMcpRuntimeAdd,
  workspaceMcpRuntimeRemove,
} = SERVE_CONTROL_EXT_METHODS;
const {
  workspaceMcp,
  workspaceMcpResource,
  workspaceMcpResources,
  workspaceMcpTools,
  workspaceTools,
} = SERVE_STATUS_EXT_METHODS;

/** Only the restart of a tool server is worth the start of an agent. */
export async function invokeWorkspaceCommand(
  state: BridgeState,
  method: string,
  params: object = {},
  { timeoutMs = state.limits.initTimeoutMs }: { timeoutMs?: number } = {},
): Promise<object> {
  // Any other method needs an agent that already runs; without one the call is rejected. The label
  // names the command for that case.
  if (method !== workspaceMcpRestart) {
    return withLiveWorkspaceControl(state, `workspace-command:${method}`, channel =>
      askAgent(state, channel, method, params, { timeoutMs }),
    );
  }
  // The restart and the refresh take workspace control one after the other, not nested. The
  // refresh is awaited, so if it fails the caller gets that error instead of the agent's answer.
  const answer = await withEnsuredWorkspaceControl(state, channel =>
    askAgent<object>(state, channel, method, params, { timeoutMs }),
  );
  const serverName = readText(params, 'serverName');
  if (serverName !== undefined) await refreshServer(state, serverName);
  return answer;
}

/**
 * Drops the remembered details first, so that a server which does not come back connected leaves
 * no old tools or resources behind. The status request then fetches them anew for the servers that
 * are connected.
 */
async function refreshServer(state: BridgeState, serverName: string): Promise<void> {
  state.workspaceMcp.tools.delete(serverName);
  state.workspaceMcp.resources.delete(serverName);
  // Called in place of an idle answer when the agent is gone or dying by now. A remembered status
  // would say nothing about the restart, so the refresh fails instead.
  const refuse = () => {
    throw new BridgeChannelClosedError('workspace MCP restart status refresh');
  };
  // Naming the server lets the new status be merged into the last complete one, so that the
  // servers not looked at are kept.
  const refreshedServers = new Set([serverName]);
  await requestWorkspaceStatus(state, workspaceMcp, refuse, { refreshedServers });
}

// Tool servers

export function initializeWorkspaceMcp(state: BridgeState): Promise<object> {
  return startDiscovery(state, workspaceMcpInitialize);
}

export interface McpReloadOptions {
  forceReconnectAll?: boolean;
  forceReconnectWhich?: readonly string[];
}

/** The agent takes over what the settings say by now. */
export function reloadWorkspaceMcp(
  state: BridgeState,
  options: McpReloadOptions = {},
): Promise<object> {
  return startDiscovery(state, workspaceMcpReload, options);
}

/**
 * Shared by initialize and reload. Resolves with the agent's answer and does not wait for
 * discovery to end; a workspace event tells of that later.
 */
function startDiscovery(state: BridgeState, method: string, options: object = {}): Promise<object> {
  return withEnsuredWorkspaceControl(state, async channel => {
    const params = { ...options, cwd: state.boundWorkspace };
    const answer = await askAgent<object>(state, channel, method, params);
    // Beginning a discovery throws away all that is remembered of the servers. An answer that does
    // not say `accepted: true` therefore leaves the memory and any running poll alone.
    if (readMember(answer, 'accepted') === true) beginWorkspaceMcpDiscovery(state, channel);
    return answer;
  });
}

/** Of all servers. Without an agent, what the last one has told. */
export function getWorkspaceMcpStatus(state: BridgeState): Promise<StatusDocument> {
  // A remembered status still says `acpChannelLive: true` from the time it was asked for, so the
  // idle answer has to override the flag.
  const { status } = state.workspaceMcp;
  return requestWorkspaceStatus(state, workspaceMcp, () =>
    status
      ? { ...status, acpChannelLive: false }
      : describeIdle(state, 'mcp_discovery', { discoveryState: 'not_started', servers: [] }),
  );
}

export function getWorkspaceMcpToolsStatus(
  state: BridgeState,
  serverName: string,
): Promise<StatusDocument> {
  return readServerStatus(state, serverName, 'tools', workspaceMcpTools);
}

export function getWorkspaceMcpResourcesStatus(
  state: BridgeState,
  serverName: string,
): Promise<StatusDocument> {
  return readServerStatus(state, serverName, 'resources', workspaceMcpResources);
}

/** Asked of the running agent alone: without one there is no server that could give it. */
export function readWorkspaceMcpResource(
  state: BridgeState,
  serverName: string,
  uri: string,
): Promise<object> {
  return withLiveWorkspaceControl(state, 'mcp:resource', channel =>
    askAgent(state, channel, workspaceMcpResource, { serverName, uri, cwd: state.boundWorkspace }),
  );
}

/**
 * `what` names three things at once: the map in the memory, the list in the answer and the kind of
 * the error. For `tools`, an idle server nobody has asked about gives `tools: []` and an error of
 * kind `mcp_tools`.
 */
async function readServerStatus(
  state: BridgeState,
  serverName: string,
  what: 'tools' | 'resources',
  method: string,
): Promise<StatusDocument> {
  const known = state.workspaceMcp[what].get(serverName);
  const answerWhenIdle = () =>
    known
      ? { ...known, acpChannelLive: false }
      : describeIdle(state, `mcp_${what}`, { serverName, [what]: [] });
  const params = { serverName };
  const status = await requestWorkspaceStatus(state, method, answerWhenIdle, { params });
  // Only an answer from a live agent is remembered. Storing an idle one would put an empty
  // placeholder into the memory, to be given out later as if it were known.
  if (status['acpChannelLive'] === true) state.workspaceMcp[what].set(serverName, status);
  return status;
}

/**
 * The fixed fields come after `fields`, so a caller cannot change `initialized` or `errors`
 * through it. One that needs other values spreads the result and sets them afterwards, as the
 * tools status does.
 */
function describeIdle({ boundWorkspace }: BridgeState, kind: string, fields: object) {
  return {
    v: STATUS_SCHEMA_VERSION,
    workspaceCwd: boundWorkspace,
    ...fields,
    initialized: false,
    acpChannelLive: false,
    errors: [{ kind, status: 'not_started', hint: 'initialize MCP discovery to populate' }],
  };
}

/**
 * Unlike the status of the servers, this one is not remembered: without an agent the list is
 * empty, whatever an earlier agent has told.
 */
export function getWorkspaceToolsStatus(state: BridgeState): Promise<StatusDocument> {
  return requestWorkspaceStatus(state, workspaceTools, () => ({
    ...describeIdle(state, 'tools', { tools: [] }),
    initialized: true,
    errors: [{ kind: 'tools', status: 'not_started', hint: 'spawn a session to populate' }],
  }));
}

/** For a server that lives no longer than the agent, such as one that a client hosts itself. */
export function addRuntimeMcpServer(
  state: BridgeState,
  name: string,
  config: object,
  originatorClientId: string,
): Promise<object> {
  const params = { name, config, originatorClientId };
  return changeRuntimeServer(state, workspaceMcpRuntimeAdd, params, 'add', answer => ({
    type: WORKSPACE_EVENTS.mcpServerAdded,
    data: pick(answer, 'name', 'transport', 'replaced', 'shadowedSettings', 'toolCount', CLIENT),
  }));
}

/** The same for one session. Others don't hear of it. */
export async function addSessionMcpServer(
  state: BridgeState,
  sessionId: string,
  { name, config }: { name: string; config: object },
): Promise<object> {
  // Asks the channel of the session itself, not the live one of the workspace, since a session may
  // still run on an agent that takes no new work. It takes no workspace control and sends no
  // event.
  const { entry } = requireSession(state, sessionId);
  const params = { sessionId, name, config, originatorClientId: 'daemon' };
  return askAgent(state, entry.channel, workspaceMcpRuntimeAdd, params, {
    timeoutMs: MCP_RESTART_SERVER_DEADLINE_MS,
  });
}

export function removeRuntimeMcpServer(
  state: BridgeState,
  name: string,
  originatorClientId: string,
): Promise<object> {
  const params = { name, originatorClientId };
  return changeRuntimeServer(state, workspaceMcpRuntimeRemove, params, 'remove', answer => ({
    type: WORKSPACE_EVENTS.mcpServerRemoved,
    data: pick(answer, 'name', 'wasShadowingSettings', CLIENT),
  }));
}

/**
 * Stands below the functions that use it. They read it only when called, after the module has been
 * evaluated.
 */
const CLIENT = 'originatorClientId';

/**
 * Adding and removing both need a live agent and never start one, for a runtime server would have
 * no earlier agent to join. The caller's `describe` turns the answer into an event, and is not run
 * for a skipped change.
 */
async function changeRuntimeServer(
  state: BridgeState,
  method: string,
  params: { name: string; originatorClientId: string },
  verb: 'add' | 'remove',
  describe: (answer: object) => { type: string; data: object },
): Promise<object> {
  const channel = state.liveChannel;
  if (!channel || channel.isDying) throw new AcpChannelUnavailableError(verb, params.name);
  const answer = await withWorkspaceControl(state, channel, () =>
    askAgent<object>(state, channel, method, params, { timeoutMs: MCP_RESTART_SERVER_DEADLINE_MS }),
  );
  // A skipped change goes back to the caller but is not announced to the sessions.
  if (readMember(answer, 'skipped') === true) return answer;
  const { originatorClientId } = params;
  // The originator of the event is taken from the request and set last, so it does not depend on
  // what the agent sends back.
  broadcastWorkspaceEvent(state, { ...describe(answer), originatorClientId });
  return answer;
}

/**
 * Only the members named here reach the event, so anything else in the agent's answer stays with
 * the caller.
 */
function pick(answer: object, ...names: string[]): object {
  return Object.fromEntries(names.map(name => [name, readMember(answer, name)]));
}

/**
 * Carries the same code in two places: as `code` with status 409, and as `errorKind` in `data`.
 * The server's name goes along in `fields`.
 */
class AcpChannelUnavailableError extends ServeError {
  override readonly name = 'AcpChannelUnavailableError';
  readonly data = { errorKind: 'acp_channel_unavailable' };

  constructor(verb: string, name: string) {
    super(`No live ACP channel for runtime MCP ${verb}: ${name}`, {
      status: 409,
      code: 'acp_channel_unavailable',
      fields: { name },
    });
  }
}

// Agents and language

export function generateWorkspaceAgent(state: BridgeState, description: string): Promise<object> {
  // Generating gets the timeout of a tool server restart instead of the default one.
  const params = { description, cwd: state.boundWorkspace };
  return withLiveWorkspaceControl(state, 'agents:generate', channel =>
    askAgent(state, channel, workspaceAgentGenerate, params, { timeoutMs: MCP_RESTART_TIMEOUT_MS }),
  );
}

export async function setUserLanguage(
  state: BridgeState,
  request: LanguageRequest,
): Promise<object> {
  // Checked by hand because this request goes to the agent without workspace control. A dying
  // channel counts as no agent.
  const channel = state.liveChannel;
  if (!channel || channel.isDying) throw new AgentNotRunningError('user-language');
  return askAgent(state, channel, userLanguage, { ...request, cwd: state.boundWorkspace });
}
