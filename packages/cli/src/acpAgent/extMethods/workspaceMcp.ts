/*
 * Maps the control and status methods for a workspace's MCP servers to functions of the agent and
 * the request's raw parameters. Control entries act on `agent.workspaceMcp`, status entries report
 * on its servers. A name or address that is required goes through `readRequiredString` before the
 * servers are asked for anything.
 */
import {
  SERVE_CONTROL_EXT_METHODS,
  SERVE_STATUS_EXT_METHODS,
} from '@tarn-code/acp-bridge/protocol/extMethods';
import {
  buildMcpResourcesStatus,
  buildMcpToolsStatus,
  buildWorkspaceMcpStatus,
} from '../status/mcpStatus.ts';
import type { ExtHandlers } from './extHandler.ts';
import { readRequiredString, readStringArray } from './requestFields.ts';

const { workspaceMcpInitialize, workspaceMcpReload, workspaceMcpRestart } =
  SERVE_CONTROL_EXT_METHODS;
const { workspaceMcp, workspaceMcpTools, workspaceMcpResource, workspaceMcpResources } =
  SERVE_STATUS_EXT_METHODS;

export const WORKSPACE_MCP_HANDLERS: ExtHandlers = {
  [workspaceMcpInitialize]: async agent => agent.workspaceMcp.initialize(),
  // Only a literal `true` reconnects everything; a 1 or the text "true" leaves `all` false.
  [workspaceMcpReload]: async (agent, { forceReconnectAll, forceReconnectWhich }) =>
    agent.workspaceMcp.reload({
      all: forceReconnectAll === true,
      names: readStringArray(forceReconnectWhich, 'forceReconnectWhich'),
    }),
  async [workspaceMcpRestart](agent, params) {
    const serverName = readRequiredString(params['serverName'], 'serverName');
    await agent.workspaceMcp.restart(serverName);
    // Asked after the restart has been awaited, so it tells whether the name is known by then.
    return { serverName, restarted: agent.workspaceMcp.isKnown(serverName) };
  },
  [workspaceMcp]: agent => buildWorkspaceMcpStatus(agent, agent.workspaceMcp.config, 'workspace'),
  [workspaceMcpTools]: async (agent, { serverName }) =>
    buildMcpToolsStatus(
      agent,
      agent.workspaceMcp.config,
      readRequiredString(serverName, 'serverName'),
    ),
  async [workspaceMcpResource](agent, params) {
    const serverName = readRequiredString(params['serverName'], 'serverName');
    const uri = readRequiredString(params['uri'], 'uri');
    // The spread stands last: a `serverName` or `uri` in the answer would replace the one asked
    // for.
    return { serverName, uri, ...(await agent.workspaceMcp.readAppResource(serverName, uri)) };
  },
  [workspaceMcpResources]: async (agent, { serverName }) =>
    buildMcpResourcesStatus(
      agent,
      agent.workspaceMcp.config,
      readRequiredString(serverName, 'serverName'),
    ),
};
