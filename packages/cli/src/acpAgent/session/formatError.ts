/*
 * Turns whatever was thrown into a single string: an `Error` gives its message, its cause's
 * message and its `status`, with the missing ones left out.
 */
import { readMember } from '@tarn-code/core/utils/json/members';

/** For the log: with what was behind the error. */
export function formatError(error: unknown): string {
  if (error instanceof Error) {
    const status = readMember(error, 'status');
    return [
      error.message,
      error.cause instanceof Error && `cause: ${error.cause.message}`,
      status !== undefined && `status: ${String(status)}`,
    ]
      .filter(Boolean)
      .join(' | ');
  }
  try {
    // `JSON.stringify` gives undefined for undefined or a function, and throws on cycles.
    return JSON.stringify(error) ?? String(error);
  } catch {
    return String(error);
  }
}
