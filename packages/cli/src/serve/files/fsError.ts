/*
 * Gives file failures one shape: a kind, an HTTP status, a message and perhaps a hint. Code that
 * finds a problem itself throws the class with a kind. Other errors go through the wrapper, which
 * tries the text reader's classes, then the system's error codes, and otherwise settles for an
 * internal error.
 */
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import {
  CursorNotAtLineBoundaryError,
  LargeNonUtf8TextError,
  TextScanBudgetExceededError,
} from '@tarn-code/core/files/content/largeTextReader';
import { getErrorMessage, hasErrorCode } from '@tarn-code/core/utils/errors/errors';

/**
 * Taken from the table's keys, so a kind can't exist without a default status.
 */
export type FsErrorKind = keyof typeof DEFAULT_STATUS_BY_KIND;

const DEFAULT_STATUS_BY_KIND = {
  parse_error: 400,
  untrusted_workspace: 403,
  path_outside_workspace: 403,
  symlink_escape: 403,
  permission_denied: 403,
  path_not_found: 404,
  file_already_exists: 409,
  hash_mismatch: 409,
  file_too_large: 413,
  internal_error: 500,
  disk_full: 507,
} as const;

export interface FsErrorDetails {
  /** What the caller can do next. */
  hint?: string | undefined;
  status?: number;
  cause?: unknown;
}

/** A file that can't be read or written, or may not be. */
export class FsError extends ServeError {
  override readonly name = 'FsError';
  readonly kind: FsErrorKind;
  readonly hint: string | undefined;

  constructor(
    kind: FsErrorKind,
    message: string,
    { hint, cause, ...details }: FsErrorDetails = {},
  ) {
    // A status given by the thrower wins over the one that belongs to the kind.
    const status = details.status ?? DEFAULT_STATUS_BY_KIND[kind];
    const fields = { errorKind: kind, ...(hint !== undefined && { hint }), status };
    super(message, { status, code: kind, fields, ...(cause !== undefined && { cause }) });
    this.kind = kind;
    this.hint = hint;
  }
}

/** The system's own messages name places in which files are only reached for a moment. */
export function wrapAsFsError(error: unknown, path: string): ServeError {
  // These keep their own code and status. Without this line a hash_mismatch with 409 would match
  // nothing below and end as internal_error with 500.
  if (error instanceof ServeError) return error;
  if (TEXT_ERRORS.some(each => error instanceof each)) {
    return new FsError('parse_error', `${path}: ${getErrorMessage(error)}`, {
      hint: 'go on with the cursor of an earlier read, or read bytes with GET /file/bytes',
      cause: error,
    });
  }
  const row = SYSTEM_ERRORS.find(([codes]) => hasErrorCode(error, ...codes));
  if (!row) {
    return new FsError('internal_error', `${path}: ${getErrorMessage(error)}`, { cause: error });
  }
  // The system's message survives only as the cause. EACCES for a/b becomes permission_denied with
  // 403 and the text "the user of the daemon may not do this: a/b".
  const [, kind, text, hint] = row;
  return new FsError(kind, `${text}: ${path}`, { hint, cause: error });
}

const TEXT_ERRORS = [
  CursorNotAtLineBoundaryError,
  LargeNonUtf8TextError,
  TextScanBudgetExceededError,
] as const;

/**
 * The first row with a matching code wins. No code stands in two rows, so their order is free;
 * keep it that way when adding one.
 */
const SYSTEM_ERRORS: ReadonlyArray<
  readonly [codes: readonly string[], kind: FsErrorKind, text: string, hint?: string]
> = [
  [['ENOENT'], 'path_not_found', 'no such file or folder'],
  [['ENOTDIR'], 'parse_error', 'path component is not a directory'],
  [['EISDIR'], 'parse_error', 'path is a directory'],
  [['ENAMETOOLONG', 'EINVAL'], 'parse_error', 'the file system does not take this name'],
  [['ELOOP'], 'symlink_escape', 'path is a symlink', 're-resolve the path before retrying'],
  [['EEXIST'], 'file_already_exists', 'file already exists'],
  [['EACCES', 'EPERM', 'EROFS'], 'permission_denied', 'the user of the daemon may not do this'],
  [
    ['ENOSPC', 'EDQUOT'],
    'disk_full',
    'there is no room left on the disk',
    'nothing was changed; free some space and retry',
  ],
];
