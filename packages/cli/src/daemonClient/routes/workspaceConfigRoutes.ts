import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { type DaemonSessionPrInfo, isDaemonSessionPrInfo } from '../answers/pullRequestBindings.ts';
import { type DaemonRecord, json, jsonWithStatus } from '../answers/readAnswer.ts';
import {
  DEFAULT_PROVIDER_MUTATION_TIMEOUT_MS,
  MCP_RESTART_DEFAULT_TIMEOUT_MS,
  VOICE_TRANSCRIPTION_DEFAULT_TIMEOUT_MS,
} from '../transport/timeouts.ts';
import { type BinaryData, type CallOptions, route } from './route.ts';

/** For each scope, the rules by their type: `rules.project.allow`. */
export interface PermissionRulesSnapshot {
  [scope: string]: unknown;
}

export interface SessionMetadata {
  displayName?: string;
  prs?: DaemonSessionPrInfo[];
}

/** How daemon, project and sessions are set up. */
export const workspaceConfigRoutes = {
  // Tools and skills
  setWorkspaceToolEnabled: route(
    'POST /workspace/tools/:name/enable',
    (toolName: string, enabled: boolean, { clientId }: CallOptions = {}) => ({
      params: [toolName],
      body: { enabled },
      clientId,
    }),
  ),
  setWorkspaceSkillEnabled: route(
    'POST /workspace/skills/:name/enable',
    (skillName: string, enabled: boolean, { clientId }: CallOptions = {}) => ({
      params: [skillName],
      body: { enabled },
      clientId,
    }),
  ),
  setWorkspaceSkillsEnabled: route(
    'POST /workspace/skills/enable',
    (skillNames: readonly string[], enabled: boolean, { clientId }: CallOptions = {}) => ({
      body: { skillNames, enabled },
      clientId,
    }),
  ),

  // Settings
  workspaceSettings: route('GET /workspace/settings', ({ clientId }: CallOptions = {}) => ({
    clientId,
  })),
  setWorkspaceSetting: route(
    'POST /workspace/settings',
    (
      scope: string,
      key: string,
      value: unknown,
      { mcpServerMutation, clientId }: CallOptions & { mcpServerMutation?: unknown } = {},
    ) => ({ body: { scope, key, value, mcpServerMutation }, clientId }),
  ),
  deleteModel: route(
    'DELETE /workspace/models',
    (target: object, { clientId }: CallOptions = {}) => ({
      body: target,
      clientId,
      usualTimeoutMs: DEFAULT_PROVIDER_MUTATION_TIMEOUT_MS,
    }),
  ),
  workspaceTrust: route(
    'GET /workspace/trust',
    ({ statusVersion, clientId }: CallOptions & { statusVersion?: number } = {}) => ({
      query: { statusVersion: statusVersion === 2 ? 2 : undefined },
      clientId,
    }),
  ),
  workspacePermissions: route(
    'GET /workspace/permissions',
    ({ clientId }: CallOptions = {}) => ({ clientId }),
    json<PermissionRulesSnapshot>,
  ),
  /** Replaces the whole list; with `known`, the list as it was read, only what the caller has changed. */
  setWorkspacePermissionRules: route(
    'POST /workspace/permissions',
    (
      scope: string,
      ruleType: string,
      rules: readonly string[],
      { clientId, known }: CallOptions & { known?: readonly string[] } = {},
    ) => ({ body: { scope, ruleType, rules, known }, clientId }),
    json<PermissionRulesSnapshot>,
  ),
  reload: route('POST /workspace/reload', ({ clientId, timeoutMs }: CallOptions = {}) => ({
    body: {},
    clientId,
    timeoutMs,
  })),
  initWorkspace: route(
    'POST /workspace/init',
    ({ force, clientId }: CallOptions & { force?: boolean } = {}) => ({
      body: force === true ? { force } : {},
      clientId,
    }),
  ),

  // Tool servers
  addRuntimeMcpServer: route(
    'POST /workspace/mcp/servers',
    (request: { name: string; config: object }, { clientId, timeoutMs }: CallOptions = {}) => ({
      body: request,
      clientId,
      timeoutMs: timeoutMs ?? MCP_RESTART_DEFAULT_TIMEOUT_MS,
    }),
  ),
  removeRuntimeMcpServer: route(
    'DELETE /workspace/mcp/servers/:name',
    (name: string, { clientId, timeoutMs }: CallOptions = {}) => ({
      params: [name],
      clientId,
      timeoutMs: timeoutMs ?? MCP_RESTART_DEFAULT_TIMEOUT_MS,
    }),
  ),

  // Workspaces
  addWorkspace: route(
    'POST /workspaces',
    (cwd: string, { persist, displayName }: { persist?: boolean; displayName?: string } = {}) => ({
      body: { cwd, persist: persist === true || undefined, displayName },
    }),
  ),
  listWorkspaces: route('GET /workspaces'),
  /** Without a name it is called by its folder. */
  renameWorkspace: route('PATCH /workspaces/:workspace', (id: string, displayName: string) => ({
    params: [id],
    body: { displayName },
  })),
  /** An empty folder that lives as long as the daemon. */
  addScratchWorkspace: route('POST /workspaces', () => ({ body: { kind: 'scratch' } })),

  // Sessions
  /** Runs a command of the user's, if the daemon allows that at all. */
  shellCommand: route(
    'POST /session/:id/shell',
    (sessionId: string, command: string, { clientId, signal }: CallOptions = {}) => ({
      params: [sessionId],
      body: { command },
      clientId,
      signal,
      timeoutMs: 0,
    }),
  ),
  setSessionModel: route(
    'POST /session/:id/model',
    (sessionId: string, modelId: string, clientId?: string) => ({
      params: [sessionId],
      body: { modelId },
      clientId,
    }),
  ),
  setSessionConfigOption: route(
    'POST /session/:id/config-option',
    (
      sessionId: string,
      configId: string,
      value: unknown,
      clientOrOptions: string | (CallOptions & { persist?: boolean }) = {},
    ) => {
      const { clientId, persist } =
        typeof clientOrOptions === 'string'
          ? { clientId: clientOrOptions, persist: undefined }
          : clientOrOptions;
      return { params: [sessionId], body: { configId, value, persist }, clientId };
    },
  ),
  setSessionLanguage: route(
    'POST /session/:id/language',
    (
      sessionId: string,
      language: string,
      { syncOutputLanguage = false, clientId }: CallOptions & { syncOutputLanguage?: boolean } = {},
    ) => ({ params: [sessionId], body: { language, syncOutputLanguage }, clientId }),
  ),
  updateSessionMetadata: route(
    'PATCH /session/:id/metadata',
    (sessionId: string, metadata: object, clientId?: string) => ({
      params: [sessionId],
      body: metadata,
      clientId,
    }),
    async (response, label) =>
      pickMetadata(await jsonWithStatus<DaemonRecord>(200)(response, label)),
  ),
};

/** These exist for each workspace. */
export const voiceRoutes = {
  /** Whether one can speak here, and which model listens. */
  workspaceVoice: route('GET /workspace/voice'),
  transcribeVoice: route(
    'POST /workspace/voice/transcribe',
    (audio: BinaryData, options: CallOptions & { mimeType: string; voiceModel?: string }) => ({
      query: { voiceModel: options.voiceModel },
      data: { bytes: audio, mimeType: options.mimeType },
      clientId: options.clientId,
      signal: options.signal,
      timeoutMs: options.timeoutMs ?? VOICE_TRANSCRIPTION_DEFAULT_TIMEOUT_MS,
      mode: 'rest',
    }),
  ),
};

function pickMetadata(answer: DaemonRecord): SessionMetadata {
  const { displayName, prs } = isRecord(answer) ? answer : {};
  const good = Array.isArray(prs) ? prs.filter(isDaemonSessionPrInfo) : [];
  return {
    ...(typeof displayName === 'string' && { displayName }),
    ...(good.length > 0 && { prs: good }),
  };
}
