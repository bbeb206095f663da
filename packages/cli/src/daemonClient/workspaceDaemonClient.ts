/*
 * Describes the requests that concern one named workspace as a table, and turns that table into
 * the methods of a client. A row has a method with a path pattern and, where needed, a function
 * that maps the caller's arguments to path parameters, query, body and limits. Rows leave
 * `:workspace` out of their `params`, since the caller object holds it as `workspaceSelector`.
 * Those with the mode "rest" stay on plain HTTP even if the daemon client has another transport.
 * Rows that restart or reload tool servers bring a time-out of their own, because the daemon may
 * wait long for such a server.
 */
import { noContent } from './answers/readAnswer.ts';
import type { DaemonClient } from './daemonClient.ts';
import { urlEncode } from './queryStrings.ts';
import { channelRoutes } from './routes/channelRoutes.ts';
import {
  type CallOptions,
  ofNamedWorkspace,
  type RouteCaller,
  route,
  withRoutes,
} from './routes/route.ts';
import { scheduleRoutes } from './routes/scheduleRoutes.ts';
import { workspaceSessionRoutes } from './routes/sessionRoutes.ts';
import { terminalRoutes } from './routes/terminalRoutes.ts';
import { toolServerRoutes } from './routes/toolServerRoutes.ts';
import { voiceRoutes } from './routes/workspaceConfigRoutes.ts';
import type {
  AgentScope,
  FileBytesOptions,
  FileReadOptions,
} from './routes/workspaceServiceRoutes.ts';
import { DaemonTerminal, type TerminalListeners } from './session/daemonTerminal.ts';
import { MCP_RESTART_DEFAULT_TIMEOUT_MS } from './transport/timeouts.ts';

/** The routes of a workspace that is named. Each row is a method of its client. */
export const namedWorkspaceRoutes = {
  ...workspaceSessionRoutes,
  ...ofNamedWorkspace(channelRoutes),
  ...ofNamedWorkspace(voiceRoutes),
  ...ofNamedWorkspace(scheduleRoutes),
  ...ofNamedWorkspace(terminalRoutes),
  ...ofNamedWorkspace(toolServerRoutes),

  remove: route(
    'DELETE /workspaces/:workspace',
    ({ force, timeoutMs }: { force?: boolean; timeoutMs?: number } = {}) => ({
      body: force === undefined ? undefined : { force },
      timeoutMs,
      mode: 'rest',
    }),
  ),

  // Tool servers
  setMcpServer: route(
    'PUT /workspaces/:workspace/config/mcp/servers/:name',
    (name: string, config: object) => ({
      params: [name],
      body: { scope: 'workspace', config },
      mode: 'rest',
    }),
  ),
  /** The page of an app, which an event about a call has named. */
  workspaceMcpResource: route(
    'GET /workspaces/:workspace/mcp/:server/resource',
    (serverName: string, uri: string) => ({ params: [serverName], query: { uri } }),
  ),
  /** What the user has done in an interface that a tool has drawn. Gives what changes in it. */
  a2uiAction: route('POST /workspaces/:workspace/a2ui/action', (action: object) => ({
    body: { arguments: action },
  })),
  reloadRuntimeMcp: route(
    'POST /workspaces/:workspace/runtime/mcp/reload',
    (options: object = {}) => ({
      body: options,
      timeoutMs: MCP_RESTART_DEFAULT_TIMEOUT_MS,
      mode: 'rest',
    }),
  ),
  restartRuntimeMcpServer: route(
    'POST /workspaces/:workspace/runtime/mcp/:server/restart',
    (serverName: string) => ({
      params: [serverName],
      body: {},
      timeoutMs: MCP_RESTART_DEFAULT_TIMEOUT_MS,
      mode: 'rest',
    }),
  ),
  manageRuntimeMcpServer: route(
    'POST /workspaces/:workspace/runtime/mcp/:server/:action',
    (serverName: string, action: string) => ({
      params: [serverName, action],
      body: {},
      timeoutMs: MCP_RESTART_DEFAULT_TIMEOUT_MS,
      mode: 'rest',
    }),
  ),
  restartMcpServer: route(
    'POST /workspaces/:workspace/mcp/:server/restart',
    (serverName: string, options: CallOptions & { entryIndex?: number } = {}) => ({
      params: [serverName],
      query: { entryIndex: options.entryIndex },
      body: {},
      clientId: options.clientId,
      timeoutMs: options.timeoutMs ?? MCP_RESTART_DEFAULT_TIMEOUT_MS,
    }),
  ),

  // Git. `cwd` names a folder of the workspace that has a repository of its own.
  workspaceGit: route(
    'GET /workspaces/:workspace/git',
    ({ cwd, wait }: { cwd?: string; wait?: boolean } = {}) => ({
      query: { cwd: cwd || undefined, wait: wait ? 1 : undefined },
      mode: 'rest',
    }),
  ),
  workspaceGitDiff: route('GET /workspaces/:workspace/git/diff'),
  workspaceGitDiffFile: route(
    'GET /workspaces/:workspace/git/diff/file',
    (path: string, oldPath?: string | null, cwd?: string | null) => ({
      query: { path, oldPath, cwd },
      mode: 'rest',
    }),
  ),
  workspaceGitLog: route(
    'GET /workspaces/:workspace/git/log',
    (limit?: number, skip?: number, cwd?: string, range?: string) => ({
      query: { limit, skip, cwd, range: range || undefined },
      mode: 'rest',
    }),
  ),
  workspaceGitCheckout: route(
    'POST /workspaces/:workspace/git/checkout',
    (ref: string, cwd?: string) => ({ query: { cwd }, body: { ref }, mode: 'rest' }),
  ),
  workspaceGitCreateBranch: route(
    'POST /workspaces/:workspace/git/branch',
    (name: string, startPoint?: string, cwd?: string) => ({
      query: { cwd },
      body: { name, startPoint },
      mode: 'rest',
    }),
  ),
  workspaceGitPull: route(
    'POST /workspaces/:workspace/git/pull',
    (options: object = {}, cwd?: string, timeoutMs?: number) => ({
      query: { cwd },
      body: options,
      timeoutMs,
      mode: 'rest',
    }),
  ),
  workspaceGitCommit: route(
    'POST /workspaces/:workspace/git/commit',
    (message: string, options: object = {}, cwd?: string) => ({
      query: { cwd },
      body: { message, ...options },
      mode: 'rest',
    }),
  ),
  workspaceGitHubCreatePullRequest: route(
    'POST /workspaces/:workspace/github/prs/create',
    (options: object, cwd?: string) => ({ query: { cwd }, body: options, mode: 'rest' }),
  ),

  // Files
  readWorkspaceFile: route(
    'GET /workspaces/:workspace/file',
    (path: string, options: FileReadOptions = {}, clientId?: string) => {
      // Picks the fields by name, so whatever else the object has at run time stays out of the
      // query. With `{ line: 10, limit: 5 }` the query gets the path, 10 and 5, while `maxBytes`
      // and `cursor` stay undefined.
      const { maxBytes, line, limit, cursor } = options;
      // `clientId` stands beside the query, not in it, since it says who asks and not what is
      // read. No mode is set, so a read may go over another transport, unlike `workspaceGitLog`.
      return { query: { path, maxBytes, line, limit, cursor }, clientId };
    },
  ),
  readWorkspaceFileBytes: route(
    'GET /workspaces/:workspace/file/bytes',
    (path: string, { offset, maxBytes }: FileBytesOptions = {}, clientId?: string) => ({
      query: { path, offset, maxBytes },
      clientId,
    }),
  ),
  glob: route(
    'GET /workspaces/:workspace/glob',
    (pattern: string, { maxResults, signal }: CallOptions & { maxResults?: number } = {}) => ({
      query: { pattern, maxResults },
      signal,
    }),
  ),

  // Skills, agents, extensions
  setWorkspaceConfigSkillEnabled: route(
    'POST /workspaces/:workspace/config/skills/:name/enable',
    (skillName: string, enabled: boolean, { clientId }: CallOptions = {}) => ({
      params: [skillName],
      body: { enabled },
      clientId,
      mode: 'rest',
    }),
  ),
  deleteWorkspaceAgent: route(
    'DELETE /workspaces/:workspace/agents/:agentType',
    (agentType: string, { scope, clientId }: AgentScope & CallOptions = {}) => ({
      params: [agentType],
      query: { scope: scope || undefined },
      clientId,
    }),
    noContent('agent_not_found'),
  ),
  setExtensionActivation: route(
    'PUT /workspaces/:workspace/extensions/:extensionId/activation',
    (extensionId: string, state: string, clientId?: string) => ({
      params: [extensionId],
      body: { state },
      clientId,
      mode: 'rest',
    }),
  ),
  setExtensionActivations: route(
    'PUT /workspaces/:workspace/extensions/activation',
    (extensionNames: readonly string[], state: string, clientId?: string) => ({
      body: { extensionNames, state },
      clientId,
      mode: 'rest',
    }),
  ),
};

/**
 * The base that `withRoutes` extends with the rows above. It has what a row can't know by itself:
 * which workspace is meant and through which client to send. Both are set once in the constructor,
 * so an instance stays with one workspace, and another workspace needs another instance.
 */
class WorkspaceCaller implements RouteCaller {
  readonly client: DaemonClient;
  /**
   * Already encoded for a path. Put it into an address as it is: encoding it a second time would
   * turn each "%" into "%25" and name another workspace.
   */
  readonly workspaceSelector: string;

  /** `workspace` is the id of a workspace, or its folder. */
  constructor(client: DaemonClient, workspace: string) {
    this.client = client;
    // Encoded once here rather than at each use. A folder has slashes of its own, which would
    // otherwise read as further segments of the path and miss the route.
    this.workspaceSelector = urlEncode(workspace);
  }

  /**
   * `DaemonRequests` answers with itself here, but this class sends nothing on its own and hands
   * out the daemon's client. It is the same object and not a copy, so workspace clients that were
   * made from one daemon client also share what that client holds.
   */
  get requests(): DaemonClient {
    return this.client;
  }
}

/** One workspace of a daemon that serves several. */
export class WorkspaceDaemonClient extends withRoutes(WorkspaceCaller, namedWorkspaceRoutes) {
  /** One that `createWorkspaceTerminal` has started, also when another page did that. */
  openTerminal(terminalId: string, listeners: TerminalListeners): Promise<DaemonTerminal> {
    // The selector goes in as it stands and the terminal's id is encoded here, as it comes raw
    // from the caller. A selector "w1" and the id "7" give "/workspaces/w1/terminals/7". The path
    // begins with a slash and has no host, the form that `DaemonRequests.openSocket` appends to
    // its base address.
    const path = `/workspaces/${this.workspaceSelector}/terminals/${urlEncode(terminalId)}`;
    // Gets the daemon's client and not `this`, because the path already names the workspace. The
    // promise is passed on as it is, so a failure to open reaches whoever called `openTerminal`.
    return DaemonTerminal.open(this.client, path, listeners);
  }
}
