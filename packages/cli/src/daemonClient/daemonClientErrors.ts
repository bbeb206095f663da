import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readText } from '@tarn-code/core/utils/json/members';

/** What the daemon has refused, or answered in a way that can't be understood. */
export class DaemonHttpError extends Error {
  override readonly name = 'DaemonHttpError';
  /** As in HTTP. */
  readonly status: number;
  /** The fields of the answer: `error`, `code` and what belongs to the code. */
  readonly body: Readonly<Record<string, unknown>>;
  readonly code: string | undefined;
  /** Which request it was: "POST /session/:id/prompt". */
  readonly label: string | undefined;
  /** When the daemon says that it is worth trying again. */
  readonly retryAfterSeconds: number | undefined;
  /** The prompt was taken, and its turn has failed. */
  readonly _daemonTurnError: boolean;

  constructor(status: number, body: unknown, message: string, details: HttpErrorDetails = {}) {
    super(message);
    this.status = status;
    this.body = isRecord(body) ? body : {};
    this.code = readText(body, 'code');
    this.label = details.label;
    this.retryAfterSeconds = details.retryAfterSeconds;
    this._daemonTurnError = details.isTurnError ?? false;
  }
}

interface HttpErrorDetails {
  label?: string;
  retryAfterSeconds?: number | undefined;
  isTurnError?: boolean;
}

/** No answer, or only a part of it: no daemon, no network, or a browser that keeps the page from asking. */
export class DaemonUnreachableError extends Error {
  override readonly name = 'DaemonUnreachableError';

  constructor(message: string, cause: unknown) {
    super(message, { cause });
  }
}

export class DaemonTimeoutError extends Error {
  override readonly name = 'DaemonTimeoutError';

  constructor(label: string, timeoutMs: number) {
    super(`${label}: no answer within ${timeoutMs} ms`);
  }
}

/** The daemon went away or was started anew while a prompt ran, so its end can't be told. */
export class DaemonPromptLostError extends Error {
  override readonly name = 'DaemonPromptLostError';
  readonly promptId: string;

  constructor(promptId: string, message: string) {
    super(message);
    this.promptId = promptId;
  }
}

export class DaemonCapabilityMissingError extends Error {
  override readonly name = 'DaemonCapabilityMissingError';
  readonly capability: string;

  constructor(capability: string, hint: string) {
    super(
      `DaemonCapabilities.${capability} is missing — ${hint}. The daemon you are connected to likely predates the feature that added this field; upgrade the daemon or fall back to a different code path that doesn't require it.`,
    );
    this.capability = capability;
  }
}

export class DaemonPendingPromptLimitError extends Error {
  override readonly name = 'DaemonPendingPromptLimitError';
  readonly sessionId: string;
  readonly limit: number;
  readonly pendingCount: number;

  constructor(sessionId: string, limit: number, pendingCount: number) {
    super(`Pending prompts full: "${sessionId}" (${pendingCount}/${limit})`);
    this.sessionId = sessionId;
    this.limit = limit;
    this.pendingCount = pendingCount;
  }
}

/** The answer to a load or resume names another session than the one that was asked for. */
export class DaemonSessionIdProtocolError extends Error {
  override readonly name = 'DaemonSessionIdProtocolError';
  readonly requestedSessionId: string;
  readonly actualSessionId: string;

  constructor(requestedSessionId: string, actualSessionId: string) {
    super(
      `Daemon returned session "${actualSessionId}" instead of requested session "${requestedSessionId}".`,
    );
    this.requestedSessionId = requestedSessionId;
    this.actualSessionId = actualSessionId;
  }
}

export class DaemonStandaloneProtocolError extends Error {
  override readonly name = 'DaemonStandaloneProtocolError';
  readonly label: string;
  readonly detail: string;

  constructor(label: string, detail: string) {
    super(`${label}: the daemon's answer is malformed: ${detail}`);
    this.label = label;
    this.detail = detail;
  }
}

/** The session may exist or not. `recovery` says what a look at the daemon has shown. */
export class DaemonStandaloneCreationOutcomeUnknownError<Recovery = unknown> extends Error {
  override readonly name = 'DaemonStandaloneCreationOutcomeUnknownError';
  readonly sessionId: string;
  readonly recovery: Recovery;
  readonly originalError: unknown;

  constructor(sessionId: string, recovery: Recovery, originalError: unknown) {
    super(
      `Standalone session creation outcome is unknown for ${sessionId}; inspect recovery before retrying.`,
    );
    this.sessionId = sessionId;
    this.recovery = recovery;
    this.originalError = originalError;
  }
}

/** The missing session is that of a subagent, whose tool call the answer names. */
export function isSubagentSessionNotFound(error: unknown, toolCallId?: string): boolean {
  return (
    isSessionNotFound(error) &&
    (toolCallId === undefined || error.body['toolCallId'] === toolCallId)
  );
}

/** The session itself is gone. */
export function isSessionLevelNotFound(error: unknown): boolean {
  return isSessionNotFound(error) && (error.body['toolCallId'] ?? undefined) === undefined;
}

function isSessionNotFound(error: unknown): error is DaemonHttpError {
  return (
    error instanceof DaemonHttpError && error.status === 404 && error.code === 'session_not_found'
  );
}

/** A stream of events on which not even a sign of life has come. */
export class DaemonStreamSilentError extends Error {
  override readonly name = 'DaemonStreamSilentError';

  constructor(silenceMs: number) {
    super(`Nothing has come from the daemon for ${Math.round(silenceMs / 1000)} s`);
  }
}
