/** Why a session can't take messages, and what its user can do about that. */
import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import { getErrorMessage, hasErrorCode } from '../utils/errors/errors.ts';

/**
 * Most causes are derived from system error codes in CAUSES. "sibling_too_long" has no such code
 * and is set by siblingOverflowFailure; "unknown" is what remains when nothing matches.
 */
export type PeerInboxFailureCause =
  | 'permission'
  | 'missing_ancestor'
  | 'not_directory'
  | 'path_too_long'
  | 'sibling_too_long'
  | 'unsupported_platform'
  | 'unknown';

/**
 * The detail is the message of the error, and the hint is the advice for the user.
 */
export interface PeerInboxFailure {
  cause: PeerInboxFailureCause;
  socketPath: string;
  detail: string;
  hint: string;
  /** How many places were tried. */
  attempts: number;
}

/** Knows its cause already. */
export class InboxSetupError extends Error {
  /**
   * Not the standard cause of an Error, which holds an underlying error.
   */
  readonly failureCause: PeerInboxFailureCause;
  readonly hint: string | undefined;

  constructor(failureCause: PeerInboxFailureCause, message: string, hint?: string) {
    super(message);
    this.name = 'InboxSetupError';
    this.failureCause = failureCause;
    this.hint = hint;
  }
}

/**
 * Also the default of classify, for causes that bring no hint of their own.
 */
export const HINT_RUNTIME_DIR =
  'Set XDG_RUNTIME_DIR to a directory that you own and can write to, then restart.';
export const HINT_IN_THE_WAY =
  'Remove it, or set XDG_RUNTIME_DIR to a directory you own, then restart.';
export const HINT_TOO_LONG = 'Set XDG_RUNTIME_DIR or TMPDIR to a shorter directory, then restart.';

export function classify(error: unknown, socketPath: string): PeerInboxFailure {
  // The default also applies when an InboxSetupError was made without a hint. Without it the user
  // would read "undefined".
  const { cause, hint = HINT_RUNTIME_DIR } = findCause(error);
  return { cause, hint, socketPath, detail: getErrorMessage(error), attempts: 1 };
}

interface KnownCause {
  cause: PeerInboxFailureCause;
  hint?: string | undefined;
}

function findCause(error: unknown): KnownCause {
  if (error instanceof InboxSetupError) return { cause: error.failureCause, hint: error.hint };
  return CAUSES.find(({ codes }) => hasErrorCode(error, ...codes)) ?? { cause: 'unknown' };
}

/**
 * No code stands in two entries, so their order doesn't matter. Keep it so, because the first
 * match wins.
 */
const CAUSES: ReadonlyArray<KnownCause & { codes: readonly string[] }> = [
  { codes: ['EACCES', 'EPERM', 'EROFS'], cause: 'permission' },
  { codes: ['ENOENT'], cause: 'missing_ancestor' },
  { codes: ['EEXIST', 'ENOTDIR', 'ELOOP'], cause: 'not_directory', hint: HINT_IN_THE_WAY },
  { codes: ['ENAMETOOLONG'], cause: 'path_too_long', hint: HINT_TOO_LONG },
  // The system knows no such sockets, wherever they would be.
  { codes: ['EAFNOSUPPORT'], cause: 'unsupported_platform' },
];

/** Some systems say that a folder is missing when they don't let anybody create one in it. */
export function classifyMkdirFailure(
  error: unknown,
  socketPath: string,
  socketFolder: string,
): PeerInboxFailure {
  const failure = classify(error, socketPath);
  // If making "/tmp/x" fails with ENOENT although "/tmp" exists, no ancestor is missing and the
  // cause becomes "permission". The hint can stay, as both causes use the default one.
  const isRefused = failure.cause === 'missing_ancestor' && existsSync(dirname(socketFolder));
  return isRefused ? { ...failure, cause: 'permission' } : failure;
}

export function siblingOverflowFailure(socketPath: string): PeerInboxFailure {
  const message = `${socketPath} is in use or could not be verified free and a sibling name would exceed sun_path`;
  // Goes through classify like a thrown error, so that the result has the same shape and the count
  // of one attempt.
  return classify(new InboxSetupError('sibling_too_long', message, HINT_TOO_LONG), socketPath);
}

export function describeInboxFailure({ cause, detail, hint }: PeerInboxFailure): string {
  // Gives, for example, "mkdir failed (permission). Set XDG_RUNTIME_DIR to …". The full stop is
  // added here, so a detail should not end with one.
  return `${detail} (${cause}). ${hint}`;
}
