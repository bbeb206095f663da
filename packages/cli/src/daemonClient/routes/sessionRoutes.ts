import { readMember } from '@tarn-code/core/utils/json/members';
import { toBase64 } from '../answers/binary.ts';
import { readExport } from '../answers/documents.ts';
import type { ContentBlock, MidTurnMessages, PendingPrompt } from '../answers/prompts.ts';
import { failOnError, json, nothing } from '../answers/readAnswer.ts';
import type {
  CreateSessionRequest,
  DaemonSession,
  DaemonSessionSummary,
  RestoredDaemonSession,
  RestoreSessionRequest,
  SessionPage,
  TranscriptPage,
  TurnStatus,
} from '../answers/sessions.ts';
import { DaemonSessionIdProtocolError } from '../daemonClientErrors.ts';
import type { TranscriptPageOptions, TurnIndexPageOptions } from '../queryStrings.ts';
import { BRANCH_TIMEOUT_MS, SESSION_CREATION_TIMEOUT_MS } from '../transport/timeouts.ts';
import { resolveRestoreTimeoutMs } from './restoreTimeout.ts';
import { type BinaryData, type CallOptions, type Route, route } from './route.ts';

export interface SessionListOptions {
  pageSize?: number;
  cursor?: string;
  archiveState?: string;
  view?: string;
  group?: string;
  parentSessionId?: string;
  sourceType?: string;
  sourceId?: string;
}

export interface ArchiveOptions {
  resolveConflicts?: unknown;
}

export interface MidTurnMessageOptions extends CallOptions {
  /** The same message can be sent again under its id after an unclear answer. */
  messageId?: string;
  /** Pictures and files beside the text. */
  content?: readonly ContentBlock[];
}

export interface SessionAttachment {
  /** In Base64. */
  data: string;
  mimeType: string;
}

/** Sessions begin, come back, are listed and end. */
export const sessionRoutes = {
  /** Begins a session, or joins one that fits. */
  createOrAttachSession: route(
    'POST /session',
    (request: CreateSessionRequest = {}, clientId?: string) => ({
      body: request,
      clientId,
      usualTimeoutMs: SESSION_CREATION_TIMEOUT_MS,
    }),
    json<DaemonSession>,
  ),
  /** With its history. */
  loadSession: restoreRoute('POST /session/:id/load'),
  /** Without its history. */
  resumeSession: restoreRoute('POST /session/:id/resume'),
  closeSession: aboutSession('DELETE /session/:id', nothing(204, 404)),
  /** `detachSession` asks whether there is a client id at all. */
  detachClient: aboutSession('POST /session/:id/detach', nothing(204, 404)),
  listWorkspaceSessionsPage: route(
    ['GET /workspace/sessions', '/workspace/:cwd/sessions'],
    (workspaceCwd: string, options: SessionListOptions = {}) => ({
      params: [workspaceCwd],
      ...describeSessionList(options),
    }),
    json<SessionPage>,
  ),
  searchWorkspaceSessions: route(
    ['GET /workspace/sessions/search', '/workspace/:cwd/sessions/search'],
    (
      workspaceCwd: string,
      text: string,
      { maxResults, signal }: CallOptions & { maxResults?: number } = {},
    ) => ({ params: [workspaceCwd], query: { q: text, maxResults }, signal }),
  ),
  getSessionTranscriptPage: route(
    'GET /workspaces/:workspace/session/:id/transcript',
    (
      workspaceCwd: string,
      sessionId: string,
      options: TranscriptPageOptions & CallOptions = {},
    ) => ({ ...describeTranscriptPage(options), params: [workspaceCwd, sessionId] }),
    json<TranscriptPage>,
  ),
  exportSession: route(
    'GET /session/:id/export',
    (sessionId: string, { format, clientId }: CallOptions & { format?: string } = {}) => ({
      params: [sessionId],
      query: { format },
      clientId,
      mode: 'rest',
    }),
    (response, label, [, options]) => readExport(response, label, options?.format),
  ),
  deleteSessionsData: route(
    'POST /sessions/delete',
    (sessionIds: readonly string[], clientId?: string) => ({ body: { sessionIds }, clientId }),
  ),
  archiveSessionsData: route('POST /sessions/archive', describeArchiving),
  unarchiveSessionsData: route('POST /sessions/unarchive', describeArchiving),

  // One session
  setSessionApprovalMode: route(
    'POST /session/:id/approval-mode',
    (sessionId: string, mode: string, clientId?: string) => ({
      params: [sessionId],
      body: { mode },
      clientId,
    }),
  ),
  /** Where the session stands in lists. Null takes it out of its group, or takes its colour away. */
  organizeSession: route(
    'PATCH /session/:id/organization',
    (
      sessionId: string,
      changes: { isPinned?: boolean; groupId?: string | null; color?: string | null },
      clientId?: string,
    ) => ({ params: [sessionId], body: changes, clientId }),
  ),
  branchSession: route(
    'POST /session/:id/branch',
    (
      sessionId: string,
      request: { name?: string; atRecordId?: string | null } = {},
      clientId?: string,
    ) => {
      const { name, atRecordId } = request;
      return {
        params: [sessionId],
        body: { name, ...('atRecordId' in request && { atRecordId }) },
        clientId,
        timeoutMs: BRANCH_TIMEOUT_MS,
      };
    },
  ),
  createSideTaskSession: route(
    'POST /session/:id/side-task',
    (sessionId: string, { name }: { name?: string } = {}, clientId?: string) => ({
      params: [sessionId],
      body: { name },
      clientId,
    }),
  ),
  forkSession: route(
    'POST /session/:id/fork',
    (sessionId: string, { directive }: { directive: string }, clientId?: string) => ({
      params: [sessionId],
      body: { directive },
      clientId,
    }),
  ),
  sessionContext: aboutSession('GET /session/:id/context'),
  sessionStatus: aboutSession('GET /session/:id/status', json<DaemonSessionSummary>),
  sessionContextUsage: route(
    'GET /session/:id/context-usage',
    (sessionId: string, { detail }: { detail?: boolean } = {}, clientId?: string) => ({
      params: [sessionId],
      query: { detail: detail === true || undefined },
      clientId,
    }),
  ),
  sessionSupportedCommands: aboutSession('GET /session/:id/supported-commands'),
  sessionHooks: route('GET /session/:id/hooks', (sessionId: string) => ({ params: [sessionId] })),
  sessionTasks: aboutSession('GET /session/:id/tasks'),
  sessionWorkflowTasks: route('GET /session/:id/tasks', (sessionId: string, clientId?: string) => ({
    params: [sessionId],
    query: { includeWorkflows: true },
    clientId,
  })),
  sessionAgents: route(
    'GET /session/:id/agents',
    (sessionId: string, clientId?: string, signal?: AbortSignal) => ({
      params: [sessionId],
      clientId,
      signal,
    }),
  ),
  sessionAgentTrace: route(
    'GET /session/:id/agent-trace',
    (sessionId: string, options: CallOptions & { rootAgentId?: string } = {}) => ({
      ...pickCall(options),
      params: [sessionId],
      query: { rootAgentId: options.rootAgentId || undefined },
    }),
  ),
  sessionSavedWorkflow: route(
    'GET /session/:id/saved-workflows/:name',
    (sessionId: string, name: string, clientId?: string) => ({
      params: [sessionId, name],
      clientId,
    }),
  ),
  sessionLspStatus: aboutSession('GET /session/:id/lsp'),
  sessionTaskMutation: route(
    'POST /session/:id/tasks/:taskId/{action}',
    (
      sessionId: string,
      taskId: string,
      action: 'cancel' | 'workflow-action',
      body: object,
      clientId?: string,
    ) => ({ params: [sessionId, taskId], action, body, clientId }),
  ),
  sessionStats: aboutSession('GET /session/:id/stats'),
  getRewindSnapshots: route('GET /session/:id/rewind/snapshots', (sessionId: string) => ({
    params: [sessionId],
    mode: 'rest',
  })),
  rewindSession: route(
    'POST /session/:id/rewind',
    (
      sessionId: string,
      promptId: string,
      { rewindFiles, clientId }: CallOptions & { rewindFiles?: boolean } = {},
    ) => ({ params: [sessionId], body: { promptId, rewindFiles }, clientId, mode: 'rest' }),
  ),
  /** A question beside the conversation. */
  btwSession: route(
    'POST /session/:id/btw',
    (sessionId: string, question: string, options: CallOptions = {}) => ({
      ...pickCall(options),
      params: [sessionId],
      body: { question },
      timeoutMs: 0,
    }),
  ),

  // Attachments
  uploadSessionAttachment: route(
    'POST /session/:id/attachments',
    (
      sessionId: string,
      bytes: BinaryData,
      name: string,
      mimeType: string,
      options: CallOptions = {},
    ) => ({
      ...pickCall(options),
      params: [sessionId],
      query: { name },
      data: { bytes, mimeType },
    }),
  ),
  readSessionAttachment: route(
    'GET /session/:id/attachments/:attachmentId',
    describeAttachment,
    async (response, label): Promise<SessionAttachment> => {
      if (!response.ok) throw await failOnError(response, label);
      return {
        data: toBase64(new Uint8Array(await response.arrayBuffer())),
        mimeType: response.headers.get('Content-Type') ?? 'application/octet-stream',
      };
    },
  ),
  listSessionAttachments: route(
    'GET /session/:id/attachments',
    (sessionId: string, options: CallOptions = {}) => ({
      ...pickCall(options),
      params: [sessionId],
    }),
    async (response, label): Promise<unknown[]> => {
      const attachments = readMember(await json(response, label), 'attachments');
      return Array.isArray(attachments) ? attachments : [];
    },
  ),
  removeSessionAttachment: route(
    'DELETE /session/:id/attachments/:attachmentId',
    describeAttachment,
    async (response, label) => readMember(await json(response, label), 'removed') === true,
  ),

  // Turns
  enqueueMidTurnMessage: route(
    'POST /session/:id/mid-turn-message',
    (
      sessionId: string,
      message: string,
      { messageId, content, ...options }: MidTurnMessageOptions = {},
    ) => ({
      ...pickCall(options),
      params: [sessionId],
      body: {
        message,
        messageId: messageId || undefined,
        content: content?.length ? content : undefined,
      },
    }),
    json<{ accepted: boolean; messageId: string; queued: boolean }>,
  ),
  removeMidTurnMessage: route(
    'DELETE /session/:id/mid-turn-messages/:messageId',
    (sessionId: string, messageId: string, { clientId }: CallOptions = {}) => ({
      params: [sessionId, messageId],
      clientId,
    }),
    json<{ removed: boolean }>,
  ),
  getMidTurnMessages: route(
    'GET /session/:id/mid-turn-messages',
    (sessionId: string, options: CallOptions = {}) => ({
      ...pickCall(options),
      params: [sessionId],
    }),
    json<MidTurnMessages>,
  ),
  getPendingPrompts: route(
    'GET /session/:id/pending-prompts',
    (sessionId: string, { clientId }: CallOptions = {}) => ({ params: [sessionId], clientId }),
    json<{ pendingPrompts: PendingPrompt[] }>,
  ),
  /** A waiting prompt is withdrawn, a running one is ended. */
  removePendingPrompt: route(
    'DELETE /session/:id/pending-prompts/:promptId',
    (sessionId: string, promptId: string, { clientId }: CallOptions = {}) => ({
      params: [sessionId, promptId],
      clientId,
    }),
    json<{ removed: boolean }>,
  ),
  getTurnStatus: route(
    'GET /session/:id/turns/:promptId',
    (sessionId: string, promptId: string, options: CallOptions = {}) => ({
      ...pickCall(options),
      params: [sessionId, promptId],
    }),
    json<TurnStatus>,
  ),
  /** Lets the agent go on by itself, if there is something left to do. */
  continueSession: route('POST /session/:id/continue', (sessionId: string, clientId?: string) => ({
    params: [sessionId],
    body: {},
    clientId,
  })),
};

/** The ones that a named workspace offers, too. */
export const workspaceSessionRoutes = {
  listWorkspaceSessionsPage: route(
    'GET /workspaces/:workspace/sessions',
    (options: SessionListOptions = {}) => describeSessionList(options),
    json<SessionPage>,
  ),
  getSessionTranscriptPage: route(
    'GET /workspaces/:workspace/session/:id/transcript',
    (sessionId: string, options: TranscriptPageOptions & CallOptions = {}) => ({
      ...describeTranscriptPage(options),
      params: [sessionId],
    }),
    json<TranscriptPage>,
  ),
  getSessionTurnIndexPage: route(
    'GET /workspaces/:workspace/session/:id/turn-index',
    (sessionId: string, options: TurnIndexPageOptions & CallOptions = {}) => {
      const { snapshot, start, limit } = options;
      return {
        ...pickCall(options),
        params: [sessionId],
        query: { snapshot, start, limit },
        mode: 'rest',
      };
    },
  ),
  archiveSessionsData: route('POST /workspaces/:workspace/sessions/archive', describeArchiving),
  unarchiveSessionsData: route('POST /workspaces/:workspace/sessions/unarchive', describeArchiving),
};

function aboutSession<Answer = Readonly<Record<string, unknown>>>(
  label: string,
  read?: Route<[sessionId: string, clientId?: string], Answer>['read'],
) {
  return route(
    label,
    (sessionId: string, clientId?: string) => ({ params: [sessionId], clientId }),
    read,
  );
}

function restoreRoute(label: string) {
  return route(
    label,
    (
      sessionId: string,
      { timeoutMs, ...request }: RestoreSessionRequest = {},
      clientId?: string,
    ) => ({
      params: [sessionId],
      body: request,
      clientId,
      timeoutMs: client => resolveRestoreTimeoutMs(client, timeoutMs),
    }),
    async (response, answerLabel, [sessionId]) => {
      const session = await json<RestoredDaemonSession>(response, answerLabel);
      if (session.sessionId === sessionId) return session;
      throw new DaemonSessionIdProtocolError(sessionId, String(session.sessionId));
    },
  );
}

function describeSessionList(options: SessionListOptions) {
  const { pageSize, cursor, archiveState, view, group, parentSessionId } = options;
  const { sourceType, sourceId } = options;
  const hasSource = sourceType !== undefined || sourceId !== undefined;
  return {
    feature: hasSource && 'session_source_metadata',
    query: {
      size: clampPageSize(pageSize),
      cursor,
      archiveState,
      view,
      group,
      parentSessionId,
      sourceType,
      sourceId,
    },
  };
}

export function clampPageSize(size = DEFAULT_SESSION_LIST_PAGE_SIZE): number {
  const wanted = Number.isFinite(size) ? size : DEFAULT_SESSION_LIST_PAGE_SIZE;
  return Math.min(Math.max(Math.round(wanted), 1), 1_000);
}

const DEFAULT_SESSION_LIST_PAGE_SIZE = 50;

function describeTranscriptPage(options: TranscriptPageOptions & CallOptions) {
  const { cursor, direction, atRecordId, snapshot, beforeRecordId, limit } = options;
  return {
    ...pickCall(options),
    query: { cursor, direction, atRecordId, snapshot, beforeRecordId, limit },
    mode: 'rest' as const,
  };
}

/** The second argument may be the client's id alone. */
function describeArchiving(
  sessionIds: readonly string[],
  options: string | ArchiveOptions = {},
  clientId?: string,
) {
  return typeof options === 'string'
    ? { body: { sessionIds }, clientId: options }
    : { body: { sessionIds, resolveConflicts: options.resolveConflicts }, clientId };
}

function describeAttachment(sessionId: string, attachmentId: string, options: CallOptions = {}) {
  return { ...pickCall(options), params: [sessionId, attachmentId] };
}

function pickCall({ clientId, signal, timeoutMs }: CallOptions): CallOptions {
  return { clientId, signal, timeoutMs };
}
