/*
 * Sorts a failure into one of a few kinds, or into none. Classes are asked first, then the name of
 * the error, and last its system code, so the more telling sign wins.
 */
import {
  AgentStartError,
  BridgeChannelClosedError,
  BridgeTimeoutError,
  MissingCliEntryError,
  SessionRestoreTimeoutError,
} from './serveErrors.ts';

export type ServeErrorKind =
  | 'restore_timeout'
  | 'init_timeout'
  | 'protocol_error'
  | 'missing_binary'
  | 'parse_error'
  | 'missing_file'
  | 'auth_env_error';

/** What a client can tell its user about a failure without reading its message. Never throws. */
export function mapDomainErrorToErrorKind(error: unknown): ServeErrorKind | undefined {
  // The wrapper says nothing of the reason, so its cause is judged; without a cause the result is
  // undefined.
  if (error instanceof AgentStartError) return mapDomainErrorToErrorKind(error.cause);
  if (error instanceof SessionRestoreTimeoutError) return 'restore_timeout';
  if (error instanceof BridgeTimeoutError) return 'init_timeout';
  if (error instanceof BridgeChannelClosedError) return 'protocol_error';
  if (error instanceof MissingCliEntryError) return 'missing_binary';
  if (error instanceof SyntaxError) return 'parse_error';
  if (!(error instanceof Error)) return undefined;
  const code = 'code' in error && typeof error.code === 'string' ? error.code : '';
  // Returns even when the code is unlisted, so a skill error with `ENOENT` doesn't fall through to
  // `missing_file`.
  if (error.name === 'SkillError') return SKILL_KINDS.get(code);
  if (AUTH_ERROR_NAMES.has(error.name)) return 'auth_env_error';
  return FS_MISSING_CODES.has(code) ? 'missing_file' : undefined;
}

const SKILL_KINDS: ReadonlyMap<string, ServeErrorKind> = new Map([
  ['PARSE_ERROR', 'parse_error'],
  ['FILE_ERROR', 'missing_file'],
]);

const AUTH_ERROR_NAMES: ReadonlySet<string> = new Set([
  'TrustGateError',
  'ModelConfigError',
  'MissingApiKeyError',
  'StrictMissingCredentialsError',
]);

/**
 * `ENOTDIR` means that a part of the path is not a directory, so the file can't be there either.
 */
const FS_MISSING_CODES: ReadonlySet<string> = new Set(['ENOENT', 'ENOTDIR']);
