/*
 * Defines the refusals that a worktree reset causes, each a 409 with a code of its own by which
 * clients can choose what to do: follow the replacement, repeat the reset, or give up.
 */
import { defineServeError } from '@tarn-code/acp-bridge/errors/serveErrors';

/** Clients follow the session that has taken the place of this one. */
export class WorktreeSessionSupersededError extends defineServeError(
  { name: 'WorktreeSessionSupersededError', status: 409, code: 'worktree_session_superseded' },
  (sessionId: string, replacementSessionId: string) => ({
    message: `Session ${sessionId} was superseded by a worktree reset; restore the replacement session instead`,
    fields: { sessionId, replacementSessionId },
  }),
) {}

/**
 * Raised when the named successor doesn't exist, or when the marker has moved on but the old
 * sidecar doesn't say so yet.
 */
export class WorktreeResetInterruptedError extends defineServeError(
  { name: 'WorktreeResetInterruptedError', status: 409, code: 'worktree_reset_interrupted' },
  (sessionId: string) => ({
    message:
      'A previous worktree reset was interrupted; retry the reset against the superseded session to finish or roll it back',
    fields: { sessionId },
  }),
) {}

/**
 * Raised for a foreign owner, a worktree outside the allowed roots, or an unusable commit or
 * branch, before any file is changed.
 */
export class WorktreeResetInvalidStateError extends defineServeError(
  { name: 'WorktreeResetInvalidStateError', status: 409, code: 'worktree_reset_invalid_state' },
  (sessionId: string) => ({
    message: `Session ${sessionId}'s worktree ownership state is invalid; the reset made no destructive change`,
    fields: { sessionId },
  }),
) {}
