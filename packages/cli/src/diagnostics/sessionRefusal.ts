import {
  SessionWriterConflictError,
  SessionWriterError,
  SessionWriterUnavailableError,
} from '@tarn-code/core/sessions/lock/writerErrors';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { FatalError } from '@tarn-code/core/utils/errors/fatalErrors';

/** Says why a session can't be written to, and what to do. Any other error comes back as it is. */
export function describeSessionRefusal(error: unknown, sessionId: string): unknown {
  if (!(error instanceof SessionWriterError)) return error;
  const lines = [error.message];
  if (error.cause) lines.push(getErrorMessage(error.cause));
  if (error instanceof SessionWriterConflictError && error.ownerKind === 'acp') {
    lines.push(
      'An editor, a page in the browser or a chat has it. Close it there, and wait a minute.',
    );
  }
  // Without a cause, nothing has failed: somebody has been changing the lock for too long.
  const isHeld = error instanceof SessionWriterUnavailableError && error.cause === undefined;
  if (isHeld || error instanceof SessionWriterConflictError) {
    lines.push(`If no other tarn runs, free it with: tarn sessions unlock ${sessionId}`);
  }
  return new FatalError(lines.join('\n'), 1, { cause: error });
}
