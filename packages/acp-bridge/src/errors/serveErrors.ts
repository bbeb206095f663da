/**
 * The expected failures of the daemon and its agents. Each one says itself how a request is answered,
 * so a room with failures of its own makes subclasses there, and no table has to know them.
 */
export class ServeError extends Error {
  override readonly name: string = 'ServeError';
  /** As in HTTP. */
  readonly status: number;
  readonly code: string;
  /** What the body of the answer holds beside message and code. */
  readonly fields: Readonly<Record<string, unknown>>;
  readonly retryAfterSeconds: number | undefined;

  constructor(message: string, answer: ServeErrorAnswer) {
    super(message, answer.cause === undefined ? undefined : { cause: answer.cause });
    this.status = answer.status;
    this.code = answer.code;
    this.fields = answer.fields ?? {};
    this.retryAfterSeconds = answer.retryAfterSeconds;
  }
}

export interface ServeErrorAnswer {
  status: number;
  code: string;
  fields?: Readonly<Record<string, unknown>>;
  retryAfterSeconds?: number | undefined;
  cause?: unknown;
}

export const RESTORE_IN_PROGRESS_RETRY_AFTER_SECONDS = 5;
export const MAX_WORKSPACE_PATH_LENGTH = 4_096;

// Sessions

export class SessionNotFoundError extends ServeError {
  override readonly name = 'SessionNotFoundError';
  readonly sessionId: string;

  constructor(sessionId: string, extra?: string, code = 'session_not_found') {
    const message = `No session with id ${JSON.stringify(sessionId)}`;
    super(extra ? `${message}. ${extra}` : message, { status: 404, code, fields: { sessionId } });
    this.sessionId = sessionId;
  }
}

export class SessionConflictError extends ServeError {
  override readonly name = 'SessionConflictError';
  readonly sessionId: string;

  constructor(sessionId: string) {
    super(
      `Session "${sessionId}" exists in both active and archived directories. Delete the session with POST /sessions/delete before loading.`,
      { status: 409, code: 'session_conflict', fields: { sessionId } },
    );
    this.sessionId = sessionId;
  }
}

export class SessionArchivingError extends ServeError {
  override readonly name = 'SessionArchivingError';
  readonly sessionId: string;
  readonly lockKind: string;

  constructor(sessionId: string, lockKind = 'exclusive') {
    super(`Session "${sessionId}" is being archived or unarchived; retry later.`, {
      status: 409,
      code: 'session_archiving',
      fields: { sessionId, lockKind },
      retryAfterSeconds: RESTORE_IN_PROGRESS_RETRY_AFTER_SECONDS,
    });
    this.sessionId = sessionId;
    this.lockKind = lockKind;
  }
}

/** "spawn", or the method of the protocol by which a stored session comes back. */
export type SessionStartAction = 'spawn' | 'load' | 'resume';
export type RestoreInProgressReason = 'restore_in_progress' | 'awaiting_abandoned_cleanup';

export class RestoreInProgressError extends ServeError {
  override readonly name = 'RestoreInProgressError';
  readonly sessionId: string;
  readonly activeAction: SessionStartAction;
  readonly requestedAction: SessionStartAction;
  readonly reason: RestoreInProgressReason;

  constructor(
    sessionId: string,
    activeAction: SessionStartAction,
    requestedAction: SessionStartAction,
    {
      reason = 'restore_in_progress',
      retryAfterSeconds = RESTORE_IN_PROGRESS_RETRY_AFTER_SECONDS,
    }: { reason?: RestoreInProgressReason; retryAfterSeconds?: number } = {},
  ) {
    super(describeRestore(sessionId, activeAction, requestedAction, reason), {
      status: 409,
      code: 'restore_in_progress',
      fields: { sessionId, activeAction, requestedAction, reason },
      retryAfterSeconds,
    });
    this.sessionId = sessionId;
    this.activeAction = activeAction;
    this.requestedAction = requestedAction;
    this.reason = reason;
  }
}

function describeRestore(
  sessionId: string,
  activeAction: SessionStartAction,
  requestedAction: SessionStartAction,
  reason: RestoreInProgressReason,
): string {
  const retry = requestedAction === 'spawn' ? 'the spawn' : `session/${requestedAction}`;
  const active =
    activeAction === 'spawn' ? 'a caller-supplied-id spawn' : `session/${activeAction}`;
  if (reason === 'awaiting_abandoned_cleanup') {
    return `Session "${sessionId}" timed out during ${active} and its abandoned registration has not settled yet; retry ${retry} once cleanup completes`;
  }
  const state = activeAction === 'spawn' ? 'being registered by' : 'being restored via';
  return `Session "${sessionId}" is already ${state} ${active}; retry ${retry} after it completes`;
}

export class SessionRestoreTimeoutError extends ServeError {
  override readonly name = 'SessionRestoreTimeoutError';
  readonly sessionId: string;
  readonly timeoutMs: number;

  constructor(sessionId: string, timeoutMs: number) {
    super(`Session "${sessionId}" was not restored within ${timeoutMs}ms`, {
      status: 504,
      code: 'restore_timeout',
      fields: { sessionId, timeoutMs },
    });
    this.sessionId = sessionId;
    this.timeoutMs = timeoutMs;
  }
}

export class SessionResetPendingError extends ServeError {
  override readonly name = 'SessionResetPendingError';
  readonly sessionId: string;

  constructor(sessionId: string) {
    super(
      `Session ${sessionId} is mid worktree reset; prompt admission is closed until the reset completes`,
      { status: 409, code: 'session_reset_pending', fields: { sessionId } },
    );
    this.sessionId = sessionId;
  }
}

export class InvalidSessionScopeError extends ServeError {
  override readonly name = 'InvalidSessionScopeError';
  readonly sessionScope: unknown;

  constructor(sessionScope: unknown) {
    super(`Invalid sessionScope: ${JSON.stringify(sessionScope)}. Expected 'single' or 'thread'.`, {
      status: 400,
      code: 'invalid_session_scope',
      fields: { sessionScope },
    });
    this.sessionScope = sessionScope;
  }
}

export class InvalidClientIdError extends ServeError {
  override readonly name = 'InvalidClientIdError';
  readonly sessionId: string;
  readonly clientId: string;

  constructor(sessionId: string, clientId: string) {
    super(`Client id "${clientId}" is not registered for session ${sessionId}`, {
      status: 400,
      code: 'invalid_client_id',
      fields: { sessionId, clientId },
    });
    this.sessionId = sessionId;
    this.clientId = clientId;
  }
}

export class PromptQueueFullError extends ServeError {
  override readonly name = 'PromptQueueFullError';
  readonly limit: number;
  readonly pendingCount: number;
  readonly sessionId: string;

  constructor(limit: number, pendingCount: number, sessionId: string) {
    super(`Prompt queue full for session "${sessionId}" (${pendingCount}/${limit} pending)`, {
      status: 429,
      code: 'prompt_queue_full',
      fields: { limit, pendingCount, sessionId },
    });
    this.limit = limit;
    this.pendingCount = pendingCount;
    this.sessionId = sessionId;
  }
}

// Questions of the agent

export class InvalidPermissionOptionError extends ServeError {
  override readonly name = 'InvalidPermissionOptionError';
  readonly requestId: string;
  readonly optionId: string;

  constructor(requestId: string, optionId: string) {
    super(
      `Permission ${requestId}: optionId "${optionId}" is not in the set of options the agent offered.`,
      { status: 400, code: 'invalid_option_id', fields: { requestId, optionId } },
    );
    this.requestId = requestId;
    this.optionId = optionId;
  }
}

export class PermissionForbiddenError extends ServeError {
  override readonly name = 'PermissionForbiddenError';
  readonly requestId: string;
  readonly sessionId: string;
  readonly reason: string;

  constructor(requestId: string, sessionId: string, reason: string) {
    super(`Permission ${requestId} on session ${sessionId}: vote rejected by policy (${reason}).`, {
      status: 403,
      code: 'permission_forbidden',
      fields: { requestId, sessionId, reason },
    });
    this.requestId = requestId;
    this.sessionId = sessionId;
    this.reason = reason;
  }
}

export class PermissionPolicyNotImplementedError extends ServeError {
  override readonly name = 'PermissionPolicyNotImplementedError';
  readonly policy: string;

  constructor(policy: string) {
    super(
      `Permission policy "${policy}" is declared in the contract but not yet implemented in this daemon build.`,
      { status: 501, code: 'permission_policy_not_implemented', fields: { policy } },
    );
    this.policy = policy;
  }
}

export class CancelSentinelCollisionError extends ServeError {
  override readonly name = 'CancelSentinelCollisionError';
  readonly requestId: string;
  readonly sentinel: string;

  constructor(requestId: string, sentinel: string) {
    super(
      `Permission ${requestId}: agent-declared optionId set contains the cancel-vote sentinel "${sentinel}", which would prevent the daemon from disambiguating cancel intent from a real vote.`,
      { status: 500, code: 'cancel_sentinel_collision', fields: { requestId, sentinel } },
    );
    this.requestId = requestId;
    this.sentinel = sentinel;
  }
}

// Workspaces

export class WorkspaceMismatchError extends ServeError {
  override readonly name = 'WorkspaceMismatchError';
  readonly bound: string;
  readonly requested: string;

  constructor(bound: string, requestedPath: string) {
    const requested =
      requestedPath.length > MAX_WORKSPACE_PATH_LENGTH
        ? `${requestedPath.slice(0, MAX_WORKSPACE_PATH_LENGTH)}…[truncated]`
        : requestedPath;
    super(
      `Workspace mismatch: runtime is bound to "${bound}" but request asked for "${requested}". Select a registered runtime for "${requested}" or register it before retrying; this bridge will not fall back to the primary workspace.`,
      { status: 400, code: 'workspace_mismatch', fields: { bound, requested } },
    );
    this.bound = bound;
    this.requested = requested;
  }
}

export class WorkspaceDrainingError extends ServeError {
  override readonly name = 'WorkspaceDrainingError';
  readonly workspaceCwd: string;

  constructor(workspaceCwd: string, cause?: unknown) {
    super(`Workspace ${JSON.stringify(workspaceCwd)} is being removed`, {
      status: 503,
      code: 'workspace_draining',
      fields: { workspaceCwd },
      cause,
    });
    this.workspaceCwd = workspaceCwd;
  }
}

export class WorkspaceInitConflictError extends ServeError {
  override readonly name = 'WorkspaceInitConflictError';
  readonly path: string;
  readonly existingSize: number;

  constructor(path: string, existingSize: number) {
    super(
      `Workspace file ${path} already exists (${existingSize} bytes); pass {force: true} to overwrite.`,
      { status: 409, code: 'workspace_init_conflict', fields: { path, existingSize } },
    );
    this.path = path;
    this.existingSize = existingSize;
  }
}

export class WorkspaceInitPathEscapeError extends ServeError {
  override readonly name = 'WorkspaceInitPathEscapeError';
  readonly filename: string;
  readonly boundWorkspace: string;

  constructor(filename: string, boundWorkspace: string) {
    super(
      `Configured workspace context filename ${JSON.stringify(filename)} resolves outside the bound workspace ${JSON.stringify(boundWorkspace)}. Refusing to write.`,
      { status: 400, code: 'workspace_init_path_escape', fields: { filename, boundWorkspace } },
    );
    this.filename = filename;
    this.boundWorkspace = boundWorkspace;
  }
}

export class McpServerRestartFailedError extends ServeError {
  override readonly name = 'McpServerRestartFailedError';
  readonly serverName: string;
  readonly mcpStatus: string;

  constructor(serverName: string, mcpStatus: string) {
    super(
      `MCP server ${JSON.stringify(serverName)} did not reach a connected state after restart (status: ${mcpStatus}).`,
      { status: 502, code: 'mcp_restart_failed', fields: { serverName, mcpStatus } },
    );
    this.serverName = serverName;
    this.mcpStatus = mcpStatus;
  }
}

// Agents

export class MissingCliEntryError extends ServeError {
  override readonly name = 'MissingCliEntryError';
  readonly entryScript: string;

  constructor(entryScript: string) {
    super(
      `The program of the agent is missing: ${entryScript}. It may have been updated or removed; start tarn again.`,
      { status: 503, code: 'agent_unavailable' },
    );
    this.entryScript = entryScript;
  }
}

/** `problem` ends with what the agent has said last on its standard error. */
export class AgentStartError extends ServeError {
  override readonly name = 'AgentStartError';

  constructor(problem: string, cause?: unknown) {
    // A late agent is answered as such.
    const { status = 503, code = 'agent_unavailable' } = cause instanceof ServeError ? cause : {};
    super(`The agent could not be started: ${problem}`, { status, code, cause });
  }
}

export class BridgeTimeoutError extends ServeError {
  override readonly name = 'BridgeTimeoutError';
  readonly label: string;
  readonly timeoutMs: number;

  constructor(label: string, timeoutMs: number) {
    super(`The agent did not answer ${label} within ${timeoutMs}ms`, {
      status: 504,
      code: 'agent_timeout',
      fields: { label, timeoutMs },
    });
    this.label = label;
    this.timeoutMs = timeoutMs;
  }
}

/** `context` names what was waiting for the agent. */
export class BridgeChannelClosedError extends ServeError {
  override readonly name = 'BridgeChannelClosedError';
  readonly context: string;

  constructor(context: string, cause?: unknown) {
    super(`The agent ended before it had answered: ${context}`, {
      status: 503,
      code: 'channel_closed',
      cause,
    });
    this.context = context;
  }
}

const QUARANTINE_MESSAGES = {
  restore_settlement_overdue: 'while an abandoned session restore has not settled',
  new_session_settlement_overdue: 'while an abandoned session initialization has not settled',
  new_session_cleanup_failed: 'while timed-out session initialization cleanup is pending',
  restore_cleanup_failed: 'while timed-out restore cleanup is pending',
} as const;

export type QuarantineReason = keyof typeof QUARANTINE_MESSAGES;

export class BridgeChannelQuarantinedError extends ServeError {
  override readonly name = 'BridgeChannelQuarantinedError';
  readonly reason: QuarantineReason;

  constructor(
    reason: QuarantineReason = 'restore_cleanup_failed',
    retryAfterSeconds = RESTORE_IN_PROGRESS_RETRY_AFTER_SECONDS,
  ) {
    super(`The ACP channel is unavailable for new sessions ${QUARANTINE_MESSAGES[reason]}`, {
      status: 503,
      code: 'channel_quarantined',
      fields: { reason },
      retryAfterSeconds,
    });
    this.reason = reason;
  }
}
