/*
 * Gives each failure around conversations a code, an HTTP status and a message for the client.
 * `STATUSES` is the one table for this: the type of the codes comes from its keys, and the
 * constructor looks up the status there. `describeIdentityError` turns what the disk checks throw
 * into such errors. `batchError` goes the other way and flattens an error into a plain entry, so
 * that one failure does not end a whole batch.
 */
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { SessionWriterError } from '@tarn-code/core/sessions/lock/writerErrors';
import { ConversationDirectoryIdentityError } from './conversationDirectoryIdentity.ts';
import { StandaloneDeletionJournalError } from './deletionJournal.ts';

const STATUSES = {
  invalid_request: 400,
  standalone_session_not_found: 404,
  standalone_session_conflict: 409,
  session_busy: 409,
  working_directory_missing: 409,
  working_directory_compromised: 409,
  deletion_recovery_compromised: 409,
  conversation_runtime_ownership_compromised: 409,
  standalone_session_operation_failed: 500,
  standalone_creation_outcome_unknown: 503,
  working_directory_recovery_failed: 503,
} as const;

export type StandaloneErrorCode = keyof typeof STATUSES;

export class StandaloneSessionServiceError extends ServeError {
  override readonly name = 'StandaloneSessionServiceError';

  constructor(code: StandaloneErrorCode, message: string, details: StandaloneErrorDetails = {}) {
    const { sessionId, isRetryable, cause } = details;
    // `sessionId` and the delay are spread in only when they are given, so an error without them
    // has no such keys.
    super(message, {
      status: STATUSES[code],
      code,
      fields: { ...(sessionId !== undefined && { sessionId }) },
      ...(isRetryable && { retryAfterSeconds: 2 }),
      cause,
    });
  }
}

interface StandaloneErrorDetails {
  sessionId?: string;
  /** The same request may succeed in a moment. */
  isRetryable?: boolean;
  cause?: unknown;
}

/**
 * `deleteMany` and `archive` recognise this code and put the id into `notFound`, not into
 * `errors`.
 */
export function createNotFoundError(sessionId: string): StandaloneSessionServiceError {
  const message = `There is no conversation ${sessionId}.`;
  return new StandaloneSessionServiceError('standalone_session_not_found', message, { sessionId });
}

export function createBusyError(sessionId: string): StandaloneSessionServiceError {
  const message =
    'The conversation is open or at work. Close it everywhere, or wait until it has ended.';
  return new StandaloneSessionServiceError('session_busy', message, {
    sessionId,
    isRetryable: true,
  });
}

/** What was found on the disk, in words that tell what to do. Other errors stay as they are. */
export function describeIdentityError(error: unknown, sessionId: string, path: string): unknown {
  // The journal serves all conversations, so its failure is reported for their common directory
  // and not for this one.
  if (error instanceof StandaloneDeletionJournalError) {
    return createOwnershipError(Storage.getConversationsDir(), error);
  }
  // The result is returned and not thrown: the caller throws it, and gets unknown errors back
  // untouched.
  if (!(error instanceof ConversationDirectoryIdentityError)) return error;
  // With a damaged root, the given id and path are not used.
  if (error.scope === 'root') return createOwnershipError(Storage.getConversationRoot(), error);
  return new StandaloneSessionServiceError(
    'working_directory_compromised',
    `The folder of the conversation, ${path}, is not the one that it had (${error.reason}). Put the old one back, or move the other one away.`,
    { sessionId, cause: error },
  );
}

/** It concerns all conversations. */
export function createOwnershipError(path: string, cause: Error): StandaloneSessionServiceError {
  return new StandaloneSessionServiceError(
    'conversation_runtime_ownership_compromised',
    `The folder of all conversations, ${path}, is not as it was left: ${cause.message}. Make sure that it is yours and that nobody else can enter it, then start the daemon again.`,
    { cause },
  );
}

/** One entry of the list of failures of a batch. What nobody expected says nothing about this machine. */
export function batchError(
  sessionId: string,
  error: unknown,
): { sessionId: string; code: string; message: string } {
  // This also covers `StandaloneSessionServiceError`, which extends `ServeError`, so its code and
  // message reach the client unchanged.
  if (error instanceof ServeError) return { sessionId, code: error.code, message: error.message };
  if (error instanceof SessionWriterError) {
    return { sessionId, code: error.errorKind, message: error.message };
  }
  if (error instanceof StandaloneDeletionJournalError) {
    const message = `${error.message}. Nothing was deleted.`;
    return { sessionId, code: 'deletion_recovery_compromised', message };
  }
  const message = 'The conversation could not be changed. The log of the daemon says why.';
  return { sessionId, code: 'standalone_session_operation_failed', message };
}
