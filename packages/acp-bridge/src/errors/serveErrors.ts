/**
 * An expected failure of the daemon or its agents. Each one says itself how a request is answered, so a
 * room with failures of its own makes subclasses there, and no table has to know them.
 */
export class ServeError extends Error {
  /**
   * Typed as string and not as its literal, so that subclasses can put their own names here.
   */
  override readonly name: string = 'ServeError';
  /** As in HTTP. */
  readonly status: number;
  /**
   * Programs tell failures apart by this; the message is for people.
   */
  readonly code: string;
  /** What the body of the answer holds beside message and code. */
  readonly fields: Readonly<Record<string, unknown>>;
  /**
   * In whole seconds where this module sets it; undefined when no time for another try can be
   * named.
   */
  readonly retryAfterSeconds: number | undefined;

  constructor(message: string, answer: ServeErrorAnswer) {
    // The option is passed only when there is a cause, because `{ cause: undefined }` would still
    // give the error a `cause` member of its own.
    super(message, answer.cause === undefined ? undefined : { cause: answer.cause });
    this.status = answer.status;
    this.code = answer.code;
    this.fields = answer.fields ?? {};
    this.retryAfterSeconds = answer.retryAfterSeconds;
  }
}

/**
 * How a failure is answered, apart from its message. Subclasses written by hand pass it to the
 * constructor; those from `defineServeError` get it put together from their defaults and their
 * description.
 */
export interface ServeErrorAnswer {
  status: number;
  code: string;
  fields?: Readonly<Record<string, unknown>>;
  retryAfterSeconds?: number | undefined;
  cause?: unknown;
}

/**
 * What one error adds to the defaults of its class. `fields` is required, so a class without any
 * has to say `{}`, and `code` may be given as undefined, which means the default.
 */
interface Description<Fields> extends Omit<Partial<ServeErrorAnswer>, 'fields' | 'code'> {
  message: string;
  fields: Fields;
  code?: string | undefined;
}

/**
 * The members are typed from `fields`, so `error.sessionId` is known to the compiler without being
 * declared in each class.
 */
type DefinedErrorClass<Arguments extends unknown[], Fields> = new (
  ...values: Arguments
) => ServeError & Readonly<Fields>;

/** A class whose errors carry the fields of their answers as members of their own, too. */
export function defineServeError<
  Arguments extends unknown[],
  Fields extends Record<string, unknown>,
>(
  { name, status, code }: { name: string; status: number; code: string },
  describe: (...values: Arguments) => Description<Fields>,
): DefinedErrorClass<Arguments, Fields> {
  // Each call makes a class of its own, so `instanceof` tells the defined errors apart although
  // they share this body. The calls run while the module loads, so `ServeError` has to be declared
  // above them.
  class DefinedError extends ServeError {
    /**
     * The right side is the parameter of `defineServeError`, not the member itself.
     */
    override readonly name = name;

    constructor(...values: Arguments) {
      // The description is made before `super`, so it can't use `this`, only the arguments.
      const { message, ...answer } = describe(...values);
      const { fields } = answer;
      // The order matters: a status from the description replaces the default of the class. The
      // code needs `??` because a spread undefined would wipe out the default. So
      // `SessionNotFoundError` without a third argument keeps `session_not_found`, and an
      // `AgentStartError` caused by a `BridgeTimeoutError` becomes 504 `agent_timeout` instead of
      // 503 `agent_unavailable`.
      super(message, { status, ...answer, code: answer.code ?? code });
      // Comes after `super` and after the name is set, so a field called `name`, `message`,
      // `status` or `code` would overwrite that member. Fields need other names.
      Object.assign(this, fields);
    }
  }
  // The compiler doesn't see what `assign` adds.
  return DefinedError as unknown as DefinedErrorClass<Arguments, Fields>;
}

/**
 * Shared by the failures that pass by themselves, such as archiving, restoring and a quarantined
 * channel.
 */
export const RESTORE_IN_PROGRESS_RETRY_AFTER_SECONDS = 5;
/**
 * Counted in UTF-16 units. `WorkspaceMismatchError` cuts what is longer.
 */
export const MAX_WORKSPACE_PATH_LENGTH = 4_096;

// Sessions

export class SessionNotFoundError extends defineServeError(
  { name: 'SessionNotFoundError', status: 404, code: 'session_not_found' },
  (sessionId: string, extra?: string, code?: string) => ({
    message: `No session with id ${JSON.stringify(sessionId)}${extra ? `. ${extra}` : ''}`,
    fields: { sessionId },
    code,
  }),
) {}

/**
 * Gives no time for another try, because waiting doesn't help: one has to delete the session
 * first. The agent's own `session_conflict` is answered with the same status and code by
 * `AgentRequestError`.
 */
export class SessionConflictError extends defineServeError(
  { name: 'SessionConflictError', status: 409, code: 'session_conflict' },
  (sessionId: string) => ({
    message: `Session "${sessionId}" exists in both active and archived directories. Delete the session with POST /sessions/delete before loading.`,
    fields: { sessionId },
  }),
) {}

/**
 * Has no `retryAfterSeconds`, as nobody can say how long a turn will take. A `session_busy`
 * refused by the agent looks the same to clients, since `AgentRequestError` maps it to 409 as
 * well.
 */
export class SessionBusyError extends defineServeError(
  { name: 'SessionBusyError', status: 409, code: 'session_busy' },
  (sessionId: string) => ({
    message: 'The session is at work. Stop it or wait for its end first.',
    fields: { sessionId },
  }),
) {}

/**
 * The kind of lock is only in the fields; the message reads the same for each.
 */
export class SessionArchivingError extends defineServeError(
  { name: 'SessionArchivingError', status: 409, code: 'session_archiving' },
  (sessionId: string, lockKind = 'exclusive') => ({
    message: `Session "${sessionId}" is being archived or unarchived; retry later.`,
    fields: { sessionId, lockKind },
    retryAfterSeconds: RESTORE_IN_PROGRESS_RETRY_AFTER_SECONDS,
  }),
) {}

/** "spawn", or the method of the protocol by which a stored session comes back. */
export type SessionStartAction = 'spawn' | 'load' | 'resume';

/**
 * Both have defaults, so a caller without special knowledge can leave the whole object out.
 */
export interface RestoreInProgressOptions {
  reason?: 'restore_in_progress' | 'awaiting_abandoned_cleanup';
  retryAfterSeconds?: number;
}

/**
 * One start or restore of a session is under way while another is asked for. `reason` tells
 * whether the first is still running or has timed out and is not cleaned up yet, and it also picks
 * the message.
 */
export class RestoreInProgressError extends defineServeError(
  { name: 'RestoreInProgressError', status: 409, code: 'restore_in_progress' },
  (
    sessionId: string,
    activeAction: SessionStartAction,
    requestedAction: SessionStartAction,
    {
      reason = 'restore_in_progress',
      retryAfterSeconds = RESTORE_IN_PROGRESS_RETRY_AFTER_SECONDS,
    }: RestoreInProgressOptions = {},
  ) => {
    // A spawn is no method of the protocol for stored sessions, so it gets words of its own, while
    // the other actions are named as `session/load` or `session/resume`.
    const retry = requestedAction === 'spawn' ? 'the spawn' : `session/${requestedAction}`;
    const isSpawn = activeAction === 'spawn';
    const active = isSpawn ? 'a caller-supplied-id spawn' : `session/${activeAction}`;
    const state = isSpawn ? 'being registered by' : 'being restored via';
    // The waiting time stands beside `fields` and not in them, so it is found as
    // `retryAfterSeconds` and not among the details.
    return {
      message:
        reason === 'awaiting_abandoned_cleanup'
          ? `Session "${sessionId}" timed out during ${active} and its abandoned registration has not settled yet; retry ${retry} once cleanup completes`
          : `Session "${sessionId}" is already ${state} ${active}; retry ${retry} after it completes`,
      fields: { sessionId, activeAction, requestedAction, reason },
      retryAfterSeconds,
    };
  },
) {}

/**
 * No subclass of `BridgeTimeoutError`, so code that catches that one by class misses this.
 * `mapDomainErrorToErrorKind` asks for both and gives them different kinds.
 */
export class SessionRestoreTimeoutError extends defineServeError(
  { name: 'SessionRestoreTimeoutError', status: 504, code: 'restore_timeout' },
  (sessionId: string, timeoutMs: number) => ({
    message: `Session "${sessionId}" was not restored within ${timeoutMs}ms`,
    fields: { sessionId, timeoutMs },
  }),
) {}

/**
 * Only new prompts are refused, and only until the reset is over.
 */
export class SessionResetPendingError extends defineServeError(
  { name: 'SessionResetPendingError', status: 409, code: 'session_reset_pending' },
  (sessionId: string) => ({
    message: `Session ${sessionId} is mid worktree reset; prompt admission is closed until the reset completes`,
    fields: { sessionId },
  }),
) {}

/**
 * Takes unknown, since the value is wrong by definition, and writes it as JSON, so the number 1
 * and the string "1" look different in the message.
 */
export class InvalidSessionScopeError extends defineServeError(
  { name: 'InvalidSessionScopeError', status: 400, code: 'invalid_session_scope' },
  (sessionScope: unknown) => ({
    message: `Invalid sessionScope: ${JSON.stringify(sessionScope)}. Expected 'single' or 'thread'.`,
    fields: { sessionScope },
  }),
) {}

/**
 * The id may be well formed; it is just not registered for this very session.
 */
export class InvalidClientIdError extends defineServeError(
  { name: 'InvalidClientIdError', status: 400, code: 'invalid_client_id' },
  (sessionId: string, clientId: string) => ({
    message: `Client id "${clientId}" is not registered for session ${sessionId}`,
    fields: { sessionId, clientId },
  }),
) {}

/**
 * The limit comes first in the arguments but last in the message: `(8, 5, 's')` would read "5/8
 * pending". Both are numbers, so the compiler doesn't notice a swap.
 */
export class PromptQueueFullError extends defineServeError(
  { name: 'PromptQueueFullError', status: 429, code: 'prompt_queue_full' },
  (limit: number, pendingCount: number, sessionId: string) => ({
    message: `Prompt queue full for session "${sessionId}" (${pendingCount}/${limit} pending)`,
    fields: { limit, pendingCount, sessionId },
  }),
) {}

// Questions of the agent

export class InvalidPermissionOptionError extends defineServeError(
  { name: 'InvalidPermissionOptionError', status: 400, code: 'invalid_option_id' },
  (requestId: string, optionId: string) => ({
    message: `Permission ${requestId}: optionId "${optionId}" is not in the set of options the agent offered.`,
    fields: { requestId, optionId },
  }),
) {}

/**
 * `reason` goes into the message as well as the fields, so it should be fit for clients to read.
 */
export class PermissionForbiddenError extends defineServeError(
  { name: 'PermissionForbiddenError', status: 403, code: 'permission_forbidden' },
  (requestId: string, sessionId: string, reason: string) => ({
    message: `Permission ${requestId} on session ${sessionId}: vote rejected by policy (${reason}).`,
    fields: { requestId, sessionId, reason },
  }),
) {}

/**
 * Answered with 501, as the request is valid but the daemon can't carry it out.
 */
export class PermissionPolicyNotImplementedError extends defineServeError(
  {
    name: 'PermissionPolicyNotImplementedError',
    status: 501,
    code: 'permission_policy_not_implemented',
  },
  (policy: string) => ({
    message: `Permission policy "${policy}" is declared in the contract but not yet implemented in this daemon build.`,
    fields: { policy },
  }),
) {}

/**
 * A 500, because the clash lies in the options that the agent has declared and no client can mend
 * it by voting differently.
 */
export class CancelSentinelCollisionError extends defineServeError(
  { name: 'CancelSentinelCollisionError', status: 500, code: 'cancel_sentinel_collision' },
  (requestId: string, sentinel: string) => ({
    message: `Permission ${requestId}: agent-declared optionId set contains the cancel-vote sentinel "${sentinel}", which would prevent the daemon from disambiguating cancel intent from a real vote.`,
    fields: { requestId, sentinel },
  }),
) {}

// Workspaces

export class WorkspaceMismatchError extends defineServeError(
  { name: 'WorkspaceMismatchError', status: 400, code: 'workspace_mismatch' },
  (bound: string, path: string) => {
    // The cut comes before both message and fields, as the message holds the path twice. A path of
    // 4096 units stays whole; one of 5000 keeps its first 4096 and gets the 12 of the mark, 4108
    // in all.
    const isTooLong = path.length > MAX_WORKSPACE_PATH_LENGTH;
    const requested = isTooLong ? `${path.slice(0, MAX_WORKSPACE_PATH_LENGTH)}…[truncated]` : path;
    return {
      message: `Workspace mismatch: runtime is bound to "${bound}" but request asked for "${requested}". Select a registered runtime for "${requested}" or register it before retrying; this bridge will not fall back to the primary workspace.`,
      fields: { bound, requested },
    };
  },
) {}

/**
 * The cause is optional, and without one the error has no `cause` member.
 */
export class WorkspaceDrainingError extends defineServeError(
  { name: 'WorkspaceDrainingError', status: 503, code: 'workspace_draining' },
  (workspaceCwd: string, cause?: unknown) => ({
    message: `Workspace ${JSON.stringify(workspaceCwd)} is being removed`,
    fields: { workspaceCwd },
    cause,
  }),
) {}

/** The next runtime of the workspace is on its way. */
export class WorkspaceGenerationClosedError extends defineServeError(
  { name: 'WorkspaceGenerationClosedError', status: 503, code: 'workspace_generation_closed' },
  () => ({
    message: 'The workspace was restarted while the request ran. Send it again.',
    fields: {},
    retryAfterSeconds: 1,
  }),
) {}

/**
 * Carries the size of the existing file, so a client can show what would be overwritten before it
 * asks again with `force`.
 */
export class WorkspaceInitConflictError extends defineServeError(
  { name: 'WorkspaceInitConflictError', status: 409, code: 'workspace_init_conflict' },
  (path: string, existingSize: number) => ({
    message: `Workspace file ${path} already exists (${existingSize} bytes); pass {force: true} to overwrite.`,
    fields: { path, existingSize },
  }),
) {}

/**
 * A 400 although the name comes from the configuration: the same request fails until that name is
 * changed.
 */
export class WorkspaceInitPathEscapeError extends defineServeError(
  { name: 'WorkspaceInitPathEscapeError', status: 400, code: 'workspace_init_path_escape' },
  (filename: string, boundWorkspace: string) => ({
    message: `Configured workspace context filename ${JSON.stringify(filename)} resolves outside the bound workspace ${JSON.stringify(boundWorkspace)}. Refusing to write.`,
    fields: { filename, boundWorkspace },
  }),
) {}

/**
 * `mcpStatus` is the state that the server was in instead of connected; it tells more than the
 * status of the answer.
 */
export class McpServerRestartFailedError extends defineServeError(
  { name: 'McpServerRestartFailedError', status: 502, code: 'mcp_restart_failed' },
  (serverName: string, mcpStatus: string) => ({
    message: `MCP server ${JSON.stringify(serverName)} did not reach a connected state after restart (status: ${mcpStatus}).`,
    fields: { serverName, mcpStatus },
  }),
) {}

// Agents

export class MissingCliEntryError extends defineServeError(
  { name: 'MissingCliEntryError', status: 503, code: 'agent_unavailable' },
  (entryScript: string) => ({
    message: `The program of the agent is missing: ${entryScript}. It may have been updated or removed; start tarn again.`,
    fields: { entryScript },
  }),
) {}

/** `problem` ends with what the agent has said last on its standard error. */
export class AgentStartError extends defineServeError(
  { name: 'AgentStartError', status: 503, code: 'agent_unavailable' },
  (problem: string, cause?: unknown) => ({
    message: `The agent could not be started: ${problem}`,
    fields: {},
    cause,
    // A late agent is answered as such.
    ...(cause instanceof ServeError && { status: cause.status, code: cause.code }),
  }),
) {}

/**
 * `label` names the request that got no answer. As the cause of an `AgentStartError` this one
 * hands on its status and code.
 */
export class BridgeTimeoutError extends defineServeError(
  { name: 'BridgeTimeoutError', status: 504, code: 'agent_timeout' },
  (label: string, timeoutMs: number) => ({
    message: `The agent did not answer ${label} within ${timeoutMs}ms`,
    fields: { label, timeoutMs },
  }),
) {}

/** `context` names what was waiting for the agent. */
export class BridgeChannelClosedError extends defineServeError(
  { name: 'BridgeChannelClosedError', status: 503, code: 'channel_closed' },
  (context: string, cause?: unknown) => ({
    message: `The agent ended before it had answered: ${context}`,
    fields: { context },
    cause,
  }),
) {}

/**
 * Each text ends the sentence that `BridgeChannelQuarantinedError` begins, so it has to start in
 * lower case with "while" and have no full stop.
 */
const QUARANTINE_REASONS = {
  restore_settlement_overdue: 'while an abandoned session restore has not settled',
  new_session_settlement_overdue: 'while an abandoned session initialization has not settled',
  new_session_cleanup_failed: 'while timed-out session initialization cleanup is pending',
  restore_cleanup_failed: 'while timed-out restore cleanup is pending',
} as const;

/**
 * Taken from the keys, so a new reason needs only its text above.
 */
export type QuarantineReason = keyof typeof QUARANTINE_REASONS;

/**
 * Without arguments it speaks of a failed cleanup after a restore and suggests 5 seconds. Only new
 * sessions are named as refused; the message says nothing of those that run already.
 */
export class BridgeChannelQuarantinedError extends defineServeError(
  { name: 'BridgeChannelQuarantinedError', status: 503, code: 'channel_quarantined' },
  (
    reason: QuarantineReason = 'restore_cleanup_failed',
    retryAfterSeconds: number = RESTORE_IN_PROGRESS_RETRY_AFTER_SECONDS,
  ) => ({
    message: `The ACP channel is unavailable for new sessions ${QUARANTINE_REASONS[reason]}`,
    fields: { reason },
    retryAfterSeconds,
  }),
) {}
