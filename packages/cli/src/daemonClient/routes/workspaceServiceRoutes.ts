/*
 * Describes the daemon's workspace, extension, file, memory and agent requests as a table of
 * routes. Each entry pairs a method and path with, where there is something to send, a function
 * that turns the caller's arguments into the parts of a request. Values in `params` stand in the
 * order of the path's `:` placeholders; the rest goes into `query`, a `body` or raw `data`, beside
 * the client id. These functions only build descriptions, so checks on the values are left to
 * others. Two of the deletions also say how their answer is read, because an empty answer is a
 * success there.
 */
import { type DaemonRecord, json, noContent } from '../answers/readAnswer.ts';
import {
  EXTENSION_ARCHIVE_UPLOAD_TIMEOUT_MS,
  MCP_RESTART_DEFAULT_TIMEOUT_MS,
} from '../transport/timeouts.ts';
import { type BinaryData, type CallOptions, route } from './route.ts';

/**
 * All of these go into the query of `GET /file` beside the path. The client id is not among them:
 * `readWorkspaceFile` takes it as a third argument, so a caller without options passes `undefined`
 * or `{}` in between.
 */
export interface FileReadOptions {
  maxBytes?: number;
  line?: number;
  limit?: number;
  /**
   * Handed on as it is. Nothing here ties it to `line` or `limit`, so a caller may set them
   * together and the daemon decides what that means.
   */
  cursor?: string;
}

/**
 * Belongs to `GET /file/bytes`, which has neither lines nor a cursor. A range is chosen by
 * `offset` and `maxBytes` alone, and no default is filled in here for either.
 */
export interface FileBytesOptions {
  offset?: number;
  maxBytes?: number;
}

/** Where an agent is defined: in the project, or for all of the user's. */
export interface AgentScope {
  /**
   * Travels in the query when an agent is read, updated or deleted, also where the request has a
   * body of its own. Without it no default is chosen here. `createWorkspaceAgent` doesn't take
   * this type.
   */
  scope?: 'workspace' | 'global';
}

/**
 * Here the client id comes with the options, unlike in the file and agent routes, where it is an
 * argument of its own.
 */
export interface MemoryOptions extends CallOptions {
  /**
   * Any string is accepted. Whether it is set matters as well as its value: `undefined` switches
   * off the `feature` of the request, while every other value, even an empty string, names one.
   */
  scope?: string;
}

/** What the project of the daemon has and can do. */
export const workspaceServiceRoutes = {
  reloadWorkspaceMcp: route(
    'POST /workspace/mcp/reload',
    (options: { forceReconnectAll?: boolean; forceReconnectWhich?: string[] } = {}) => ({
      body: options,
    }),
  ),
  workspaceMcpResources: route('GET /workspace/mcp/:server/resources', (serverName: string) => ({
    params: [serverName],
  })),
  /** The page of an app, which an event about a call has named. */
  workspaceMcpResource: route(
    'GET /workspace/mcp/:server/resource',
    (serverName: string, uri: string) => ({ params: [serverName], query: { uri } }),
  ),
  workspaceGitLog: route(
    'GET /workspace/git/log',
    (limit?: number, skip?: number, range?: string) => ({
      query: { limit, skip, range: range || undefined },
      mode: 'rest',
    }),
  ),
  workspaceSkills: route('GET /workspace/skills'),
  /** Starts the agent before somebody needs it. The daemon may take `timeoutMs` for that. */
  workspaceAcpPreheat: route('POST /workspace/acp/preheat', (timeoutMs?: number) => ({
    query: { timeoutMs },
    timeoutMs: (timeoutMs ?? 5_000) + 2_000,
    mode: 'rest',
  })),
  workspaceProviders: route('GET /workspace/providers'),
  workspacePreflight: route('GET /workspace/preflight'),

  // Extensions
  installExtensionArchive: route(
    'POST /workspace/extensions/install-archive',
    (
      { archive, filename, consent }: { archive: BinaryData; filename: string; consent?: boolean },
      clientId?: string,
    ) => ({
      query: { filename, consent: consent === true },
      data: { bytes: archive, mimeType: 'application/octet-stream' },
      clientId,
      timeoutMs: EXTENSION_ARCHIVE_UPLOAD_TIMEOUT_MS,
      mode: 'rest',
    }),
  ),
  respondToExtensionInteraction: route(
    'POST /workspace/extensions/operations/:operationId/interactions/:interactionId',
    (operationId: string, interactionId: string, response: object, clientId?: string) => ({
      params: [operationId, interactionId],
      body: response,
      clientId,
      mode: 'rest',
    }),
  ),
  uninstallUserExtension: route(
    'DELETE /extensions/:extensionId',
    (extensionId: string, clientId?: string) => ({ params: [extensionId], clientId, mode: 'rest' }),
    async (response, label): Promise<DaemonRecord | undefined> =>
      response.status === 204
        ? noContent()(response, label).then(() => undefined)
        : json(response, label),
  ),
  setExtensionDefaultActivations: route(
    'PUT /extensions/activation',
    (extensionNames: readonly string[], state: string, clientId?: string) => ({
      body: { extensionNames, state },
      clientId,
      mode: 'rest',
    }),
  ),

  // Files
  readWorkspaceFile: route(
    'GET /file',
    (path: string, options: FileReadOptions = {}, clientId?: string) => {
      // Taking the fields one by one keeps other properties of the caller's object out of the
      // query. A new option must therefore be added here and in the returned query, not only in
      // the interface.
      const { maxBytes, line, limit, cursor } = options;
      return { query: { path, maxBytes, line, limit, cursor }, clientId };
    },
  ),
  readWorkspaceFileBytes: route(
    'GET /file/bytes',
    (path: string, { offset, maxBytes }: FileBytesOptions = {}, clientId?: string) => ({
      query: { path, offset, maxBytes },
      clientId,
    }),
  ),
  fileStat: route('GET /stat', (path: string) => ({ query: { path } })),
  dirList: route('GET /list', (path: string) => ({ query: { path } })),
  glob: route('GET /glob', (pattern: string) => ({ query: { pattern } })),
  /** Folders whose absolute path begins so, also outside of all workspaces. */
  workspacePathSuggestions: route('GET /workspace-path-suggestions', (prefix: string) => ({
    query: { prefix },
  })),
  writeWorkspaceFile: route('POST /file/write', (request: object, clientId?: string) => ({
    body: request,
    clientId,
  })),
  editWorkspaceFile: route('POST /file/edit', (request: object, clientId?: string) => ({
    body: request,
    clientId,
  })),

  // Memory
  workspaceMemory: route('GET /workspace/memory'),
  writeWorkspaceMemory: route('POST /workspace/memory', (request: object, clientId?: string) => ({
    body: request,
    clientId,
  })),
  rememberWorkspaceMemory: route(
    'POST /workspace/memory/remember',
    (content: string, options: MemoryOptions & { contextMode?: string } = {}) => {
      // `contextMode` gets its default here and so is part of every body. `scope` deliberately
      // stays `undefined` when it is left out, since the `feature` below depends on that.
      const { scope, contextMode = 'workspace', clientId } = options;
      // Chooses only the name of the feature; the body keeps the scope as it was given. With
      // 'project' the name is `workspace_memory_remember_project_scope`. Another value, say
      // 'global', gives `workspace_memory_remember_user_scope` while 'global' itself is sent.
      // Without a scope this is 'user' too, but then it isn't used.
      const kind = scope === 'project' ? 'project' : 'user';
      // `feature` is `false` without a scope, so a plain call names no feature at all. Forgetting
      // works alike, but has one feature name for all scopes.
      return {
        feature: scope !== undefined && `workspace_memory_remember_${kind}_scope`,
        body: { content, contextMode, scope },
        clientId,
      };
    },
  ),
  forgetWorkspaceMemory: route(
    'POST /workspace/memory/forget',
    (query: string, { scope, clientId }: MemoryOptions = {}) => ({
      feature: scope !== undefined && 'workspace_memory_forget_scope',
      body: { query, scope },
      clientId,
    }),
  ),

  // Agents
  listWorkspaceAgents: route('GET /workspace/agents'),
  createWorkspaceAgent: route('POST /workspace/agents', (request: object, clientId?: string) => ({
    body: request,
    clientId,
  })),
  generateWorkspaceAgent: route(
    'POST /workspace/agents/generate',
    (description: string, clientId?: string) => ({
      body: { description },
      clientId,
      timeoutMs: MCP_RESTART_DEFAULT_TIMEOUT_MS,
    }),
  ),
  getWorkspaceAgent: route(
    'GET /workspace/agents/:agentType',
    (agentType: string, { scope }: AgentScope = {}) => ({ params: [agentType], query: { scope } }),
  ),
  updateWorkspaceAgent: route(
    'POST /workspace/agents/:agentType',
    (agentType: string, request: object, { scope }: AgentScope = {}, clientId?: string) => ({
      params: [agentType],
      query: { scope },
      body: request,
      clientId,
    }),
  ),
  /** One that is gone already is no error. */
  deleteWorkspaceAgent: route(
    'DELETE /workspace/agents/:agentType',
    (agentType: string, { scope }: AgentScope = {}, clientId?: string) => ({
      params: [agentType],
      query: { scope },
      clientId,
    }),
    noContent('agent_not_found'),
  ),
};
